// Earlier revisions of a signed file: opening one as it was signed, and going back behind the last signature.
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { mustAllow } from '../../core/document/permissions'
import { keyOf } from '../../core/document/protection'
import { Refusal } from '../../core/errors'
import { saveAction } from '../../core/files/saving'
import { stripExt } from '../../core/util'
import { verifyAll } from './verify'

/** The file as far as a signature covers it. Signatures count in the order of `verifyAll`. */
async function signedVersion(doc: Doc, index: number): Promise<Uint8Array> {
  const { bytes: plain, protection } = doc.saved
  const bytes = protection.lock?.signedFile ?? plain
  const range = (await verifyAll(doc))[index]?.byteRange
  if (!range || !bytes) throw new Error('That signature is not in the file.')
  return bytes.slice(0, range[2] + range[3])
}

const signedName = (doc: Doc, index: number) =>
  `${stripExt(doc.name)} (as signed${index ? ` ${index + 1}` : ''}).pdf`

export async function openSignedVersion(doc: Doc, index: number): Promise<Doc | null> {
  const { password } = doc.saved.protection
  return app.openBytes(await signedVersion(doc, index), signedName(doc, index), null, password)
}

/** Shows which words have changed since a signature. */
export async function compareWithSigned(doc: Doc, index: number): Promise<void> {
  const { compareDocs, openVersion } = await import('../../convert/compare/compare')
  const signed = await openVersion(
    await signedVersion(doc, index),
    signedName(doc, index),
    keyOf(doc.saved.protection)
  )
  try {
    await compareDocs(signed, doc)
  } finally {
    signed.dispose()
  }
}

/** True when the signature that was made last is off. The file on disk changes with the next save. */
export async function removeLastSignature(doc: Doc): Promise<boolean> {
  mustAllow(doc, 'fill')
  const { bytes, protection } = doc.saved
  if (protection.lock?.signedFile)
    throw new Refusal('A signature cannot be taken off a file that is encrypted for people.')
  const checks = await verifyAll(doc)
  const last = checks.at(-1)
  if (!last?.byteRange || !bytes) return false
  const length = revisionBefore(bytes, last.byteRange[1])
  if (!length) {
    app.toast(
      'This signature was written into the file in one piece, so it cannot be taken off. Ask the signer for the unsigned file.',
      'error'
    )
    return false
  }
  const several = checks.length > 1
  const question = doc.dirty
    ? 'Your unsaved changes would be lost: the file goes back to how it was before this signature was added. Save first if you want to keep them.'
    : [
        `The file goes back to how it was before ${several ? 'the last' : 'this'} signature was added.`,
        last.covers === 'earlier' && 'What was saved after it goes too.',
        several &&
          checks.every(check => check === last || check.status !== 'bad') &&
          'The earlier signatures stay valid.',
        'This cannot be undone, but nothing changes on disk until you save.'
      ]
        .filter(Boolean)
        .join(' ')
  if (!(await app.confirm('Remove signature?', question, 'Remove signature', 'Cancel', true)))
    return false
  await doc.inTurn(() => doc.startOver(bytes.slice(0, length), protection))
  doc.dirty = true
  doc.touch()
  app.toast('The signature is off. Save to keep the file this way.', 'ok', saveAction(doc))
  return true
}

const latin1 = new TextDecoder('latin1')
const PERCENT = 0x25

/** The length of the last whole revision that ends before this offset; 0 when there is none. */
function revisionBefore(bytes: Uint8Array, offset: number): number {
  const text = (from: number, to: number) => latin1.decode(bytes.subarray(Math.max(0, from), to))
  for (let at = offset; at > 0; ) {
    at = bytes.lastIndexOf(PERCENT, at - 1)
    if (bytes[at + 1] !== PERCENT || text(at, at + 5) !== '%%EOF') continue
    // The first page of a linearized file ends like this too, and so does an attached PDF.
    const xref = Number(/startxref\s+(\d+)\s*$/.exec(text(at - 40, at))?.[1])
    if (xref && /^\s*(xref|\d+\s+\d+\s+obj)/.test(text(xref, xref + 40)))
      return at + /^%%EOF[\r\n]*/.exec(text(at, at + 16))![0].length
  }
  return 0
}
