// What may be done with a document: the permission bits of its encryption, and what its signatures
// tolerate. Every route to printing, copying or changing passes here.
import { ALL_PERMS, PERM } from '../../../common/permissions'
import type { SourceInfo } from '../../../engine/types'
import { app } from '../app'
import { Refusal } from '../errors'
import { hook } from '../hook'
import type { Doc } from './doc'
import type { CertLock } from './protection'

/** "assemble" is inserting, deleting, moving and turning pages; "copy" covers exporting too. */
export type ChangeAct = 'annotate' | 'fill' | 'assemble' | 'modify'
export type Act = ChangeAct | 'print' | 'copy'

/** Any one of the bits allows the act. */
const ACTS: Record<Act, { bits: number; words: string }> = {
  print: { bits: PERM.print, words: 'printing' },
  copy: { bits: PERM.copy, words: 'copying its content' },
  annotate: { bits: PERM.annotate, words: 'commenting' },
  fill: { bits: PERM.fill | PERM.annotate, words: 'filling in its form' },
  assemble: { bits: PERM.assemble | PERM.modify, words: 'organizing its pages' },
  modify: { bits: PERM.modify, words: 'changing it' }
}

/** Revision 2 of the standard security handler gives the other bits no meaning. */
const REVISION_2_BITS = PERM.print | PERM.modify | PERM.copy | PERM.annotate

/** The way out of a refusal. */
export const removeSecurity = hook<(doc: Doc) => unknown>('removeSecurity')

/** What a file that is encrypted for certificates allows its reader; the engine sees only the plain file. */
export function rightsUnder({ perms, isOwn }: CertLock) {
  const ownerUnlocked = !!isOwn || (perms & ALL_PERMS) === ALL_PERMS
  return { encrypted: true, permissions: perms, ownerUnlocked }
}

export function allows(info: SourceInfo | null, act: Act): boolean {
  if (!info?.encrypted || info.ownerUnlocked) return true
  const known = info.securityRevision === 2 ? REVISION_2_BITS : ~0
  return (info.permissions & known & ACTS[act].bits) !== 0
}

const refusalText = (name: string, act: Act) =>
  `The security settings of ${name} do not allow ${ACTS[act].words}.`

/** Fails with a sentence that offers "Remove security" when the file forbids the act. */
export function mustAllow(doc: Doc, act: Act): void {
  if (allows(doc.info, act)) return
  throw new Refusal(refusalText(doc.name, act), {
    label: 'Remove security',
    run: () => removeSecurity(doc),
    docId: doc.id
  })
}

/** The same for a file that is read without a tab of its own. */
export function mustAllowFile(info: SourceInfo, name: string, act: Act): void {
  if (!allows(info, act)) throw new Refusal(refusalText(name, act))
}

/** The lowest DocMDP level that tolerates each change (ISO 32000-1, 12.8.2.2); there is no level 4. */
const LEVEL_NEEDED: Record<ChangeAct, number> = { fill: 2, annotate: 3, assemble: 4, modify: 4 }

const CERTIFIED_FOR = [
  'no changes',
  'only filling in its form and signing',
  'only commenting, filling in its form and signing'
]

const hasSignaturesToKeep = ({ info, protection, canLoseSignatures }: Doc) =>
  !!info?.signatureCount && protection.incremental && !canLoseSignatures

/** Asks before a change that the document's certification forbids. False: the user declined. */
export async function mayChangeCertified(doc: Doc, act: ChangeAct): Promise<boolean> {
  if (!hasSignaturesToKeep(doc)) return true
  const levels = (await doc.engine.call('signatures', doc.id)).map(({ docMDP }) => docMDP)
  const level = Math.min(...levels.filter(level => level > 0))
  if (level >= LEVEL_NEEDED[act]) return true
  const text = `${doc.name} is certified, and its author allows ${CERTIFIED_FOR[level - 1]}. After this change the certification will no longer be valid.`
  return mayGiveUp(doc, 'Break the certification?', text)
}

/**
 * Asks when a save would no longer hold all the signatures that the document had: their page was deleted,
 * or the file had to be written anew, as a damaged one always has. The change may have been made in a copy
 * of the document. False: the user declined.
 */
export async function mayLoseSignatures(doc: Doc, changed = doc): Promise<boolean> {
  if (!hasSignaturesToKeep(doc)) return true
  const kept = await changed.engine.call('keptSignatures', changed.id)
  if (kept >= doc.info!.signatureCount) return true
  return mayBreakSignatures(doc, 'After this change, not all of them will be valid any more.')
}

/** Asks before a change that writes the whole file anew. False: the user declined. */
export async function mayBreakSignatures(
  doc: Doc,
  consequence = 'This change rewrites the file, so the signatures will no longer be valid.',
  ok?: string
): Promise<boolean> {
  if (!doc.info?.signatureCount) return true
  const text = `This PDF has certificate signatures. ${consequence}`
  return mayGiveUp(doc, 'Break signatures?', text, ok)
}

async function mayGiveUp(doc: Doc, title: string, text: string, ok = 'Continue'): Promise<boolean> {
  if (doc.unattended) throw new Refusal(text)
  const agreed = await app.confirm(title, text, ok, 'Cancel', true)
  if (agreed) doc.agreeToLoseSignatures()
  return agreed
}
