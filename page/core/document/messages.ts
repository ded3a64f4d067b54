// Short notices about a document, shown over its pages until they are hidden.

import type { IconName } from '../controls/icons'
import type { Doc } from './doc'

export interface DocMessage {
  id: string
  /** The bar shows the three lowest: from 1 for what stands in the way of work, to 9 for mere hints. */
  rank: number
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
  const others = messagesOf(doc).filter(({ id }) => id !== message.id)
  messages.set(
    doc,
    [...others, message].sort((a, b) => a.rank - b.rank)
  )
  doc.touch()
}

export function dismiss(doc: Doc, id: string): void {
  messages.set(
    doc,
    messagesOf(doc).filter(message => message.id !== id)
  )
  doc.touch()
}
