// Short notices about a document, shown over its pages until they are hidden.

import type { IconName } from '../controls/icons'
import type { Doc } from './doc'

export interface DocMessage {
  id: string
  /** Decides the colours. */
  kind: 'lock' | 'info' | 'warn'
  icon: IconName
  text: string
  actions: { label: string; run: () => unknown }[]
}

const messages = new WeakMap<Doc, DocMessage[]>()

export function messagesOf(doc: Doc): DocMessage[] {
  return messages.get(doc) ?? []
}

/** Shows a message; one with the same id is replaced. */
export function addMessage(doc: Doc, message: DocMessage): void {
  messages.set(doc, [...messagesOf(doc).filter(({ id }) => id !== message.id), message])
  doc.touch()
}

export function dismiss(doc: Doc, id: string): void {
  messages.set(
    doc,
    messagesOf(doc).filter(message => message.id !== id)
  )
  doc.touch()
}
