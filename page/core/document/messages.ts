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

/** The bar shows the first three, so what matters most comes first. */
const ORDER = ['pdfa', 'xfa', 'signed', 'secured', 'form', 'scan', 'media', 'cjk', 'attach']

/** Shows a message; one with the same id is replaced. */
export function addMessage(doc: Doc, message: DocMessage): void {
  const others = messagesOf(doc).filter(({ id }) => id !== message.id)
  const place = ({ id }: DocMessage) => ORDER.indexOf(id)
  messages.set(
    doc,
    [...others, message].sort((a, b) => place(a) - place(b))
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
