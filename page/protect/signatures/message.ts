// The line of the message bar that says that a document is signed.
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { addMessage, dismiss } from '../../core/document/messages'
import { choosePane } from '../../viewer/panes/pane-header'

/** Shows the line, and again whenever the number of signatures changes. */
export function announceSignatures(doc: Doc): void {
  let announced = 0
  const announce = () => {
    const count = doc.info?.signatureCount ?? 0
    if (count === announced) return
    announced = count
    if (!count || !app.settings.messageBar) return dismiss(doc, 'signed')
    const signatures = count === 1 ? 'a certificate signature' : `${count} certificate signatures`
    addMessage(doc, {
      id: 'signed',
      rank: 3,
      kind: 'info',
      icon: 'badge-check',
      text: `This PDF is signed with ${signatures}.`,
      actions: [{ label: 'Check signatures', run: () => choosePane('signatures') }]
    })
  }
  doc.listeners.add(announce)
  announce()
}
