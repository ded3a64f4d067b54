// The line of the message bar that says that a document is signed, or that this is no longer worth much.
import { noteFault } from '../../../common/faults'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { addMessage, type DocMessage, dismiss, messagesOf } from '../../core/document/messages'
import { choosePane } from '../../viewer/panes/pane-header'
import { type SignatureCheck, verifyAll } from './verify'

const ID = 'signed'
/** The pages in view are drawn first, but not for ever. */
const CHECKED_WITHIN_MS = 3000
/** Larger files are checked when the pane asks for it. */
const MOST_BYTES = 64 * 2 ** 20

/** Shows the line, and again whenever the number of signatures changes. */
export function announceSignatures(doc: Doc): void {
  let announced = 0
  const announce = () => {
    const count = doc.info?.signatureCount ?? 0
    if (count === announced) return
    announced = count
    if (!count || !app.settings.messageBar) return dismiss(doc, ID)
    const signatures = count === 1 ? 'a certificate signature' : `${count} certificate signatures`
    say(doc, `This PDF is signed with ${signatures}.`)
    // The pane tells why it can't check them.
    warnIfBroken(doc).catch(noteFault)
  }
  doc.listeners.add(announce)
  announce()
}

function say(doc: Doc, text: string, looks: Partial<DocMessage> = {}): void {
  addMessage(doc, {
    id: ID,
    rank: 3,
    kind: 'info',
    icon: 'badge-check',
    text,
    actions: [{ label: 'Check signatures', run: () => choosePane('signatures') }],
    ...looks
  })
}

/** Additions are good news, and a signer who isn't trusted yet is no bad news. */
async function warnIfBroken(doc: Doc): Promise<void> {
  const { bytes } = doc.saved
  if (app.cli || !bytes || bytes.length > MOST_BYTES) return
  await doc.engine.rested(CHECKED_WITHIN_MS)
  if (doc.closed) return
  const trouble = troubleIn(await verifyAll(doc))
  const isThere = messagesOf(doc).some(({ id }) => id === ID)
  if (trouble && isThere) say(doc, trouble, { kind: 'warn', icon: 'triangle-alert' })
}

function troubleIn(checks: SignatureCheck[]): string | undefined {
  if (checks.some(({ isChanged }) => isChanged)) return 'This PDF was changed after it was signed.'
  if (checks.some(({ status }) => status === 'bad'))
    return 'This PDF has a signature that is not valid.'
  return undefined
}
