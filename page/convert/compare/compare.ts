// Comparing two versions of a document and showing the result: marked copies, or a report of the look.
import { app } from '../../core/app'
import { Doc } from '../../core/document/doc'
import { mustAllow } from '../../core/document/permissions'
import { type FileKey, keyOf } from '../../core/document/protection'
import { currentBytes } from '../../core/document/scratch'
import { cancelled } from '../../core/errors'
import { isCertLocked, openForMe } from '../../core/files/hooks'
import { withPassword } from '../../core/files/other-pdf'
import { unprotectedNote } from '../../core/files/results'
import { sealed } from '../../core/files/sealing'
import { attempt, type Job, runJob } from '../../core/job'
import { listed } from '../../core/listed'
import { stripExt } from '../../core/util'
import { showPane } from '../../viewer/panes/pane-header'
import { setSide, workIn } from '../../viewer/side-by-side'
import { lookChanges, otherDifferences, wordChanges } from './differences'
import { type Mark, newerMarks, olderMarks } from './marks'
import type { WordChange } from './word-diff'

export interface CompareChoice {
  older: Doc
  newer: Doc
  /** Those of the two that have no tab; whoever gets the choice ends them. */
  temp: Doc[]
  look: boolean
  noHeaders: boolean
}

/** Waiting for each answer of the engine takes longer than making the comment. */
const MARKS_AT_ONCE = 25

export const COMPARE_FAILED = 'Vellumora could not compare the documents.'

export async function compareCommand(): Promise<void> {
  const choice = await app.dialog<CompareChoice>('compare', { doc: app.doc })
  if (!choice) return
  const { older, newer, temp, look, noHeaders } = choice
  await attempt(
    () => (look ? visualCompare(older, newer) : compareDocs(older, newer, { noHeaders })),
    COMPARE_FAILED
  )
  for (const doc of temp) doc.dispose()
}

/** Opens a version without a tab, asking for what unlocks it. The caller disposes of it. */
export async function openVersion(file: Uint8Array, name: string, key?: FileKey): Promise<Doc> {
  const plain = isCertLocked(file) ? await openForMe(file, name, key) : { bytes: file }
  if (!plain) throw cancelled()
  const doc = new Doc()
  doc.name = name
  try {
    const password = typeof key === 'string' ? key : undefined
    await withPassword(name, tried => doc.open(plain.bytes, plain.lock ?? tried), password)
    return doc
  } catch (failure) {
    doc.dispose()
    throw failure
  }
}

/** The pages that a form builds for itself; the file has only a placeholder for them. */
export async function openBuilt(form: Doc): Promise<Doc> {
  mustAllow(form, 'copy')
  const { builtPagesPdf } = await import('../../forms/xfa/paper')
  return openVersion(
    await builtPagesPdf(await currentBytes(form), form.name, form.protection.password),
    form.name
  )
}

async function visualCompare(older: Doc, newer: Doc) {
  const { pages, report } = await runJob('Comparing how the pages look', job =>
    lookChanges(older, newer, job)
  )
  const doc = await app.openBytes(report, `Visual comparison - ${stripExt(newer.name)}.pdf`)
  if (doc) {
    doc.dirty = true
    // A copy from an earlier comparison has nothing to do with it.
    setSide(null)
    const note = unprotectedNote(older) || unprotectedNote(newer)
    if (note) app.toast(note.trim())
  }
  return { pages, doc }
}

export async function compareDocs(
  older: Doc,
  newer: Doc,
  { noHeaders = false, sideBySide = true } = {}
): Promise<void> {
  const { changes, hasWords, unread, failed, others } = await runJob('Comparing', async job => {
    const found = await wordChanges(older, newer, noHeaders, job)
    return { ...found, others: await otherDifferences(older, newer) }
  })
  const reasons = [
    unread.length &&
      `The text of ${listed(unread, ' and ')} was not compared: recognize it first, or compare how the pages look.`,
    failed.length &&
      `The text of ${listed(failed, ' and ')} could not be read and was not compared. Compare how the pages look instead.`
  ]
  const note = reasons.filter(Boolean).join(' ')
  const lacking = [older, newer].filter((_, side) => !hasWords[side])
  if (lacking.length === 2 && !failed.length) {
    app.toast('Neither document has words to compare. Compare how the pages look instead.')
    return
  }
  if (lacking.length && note) {
    // All words of the other would count as changes.
    app.toast(note)
    return
  }
  if (!changes.length) {
    if (others.length) {
      const text = `The pages have the same text, but their ${listed(others, ' and ')} differ.`
      const canShow = others.includes('comments') && newer === app.doc
      const show = { label: 'Show comments', run: () => showPane('comments') }
      app.toast(`${text} ${note}`.trim(), 'info', canShow ? show : undefined)
    } else app.toast(`The two documents have the same text. ${note}`.trim(), note ? 'info' : 'ok')
    return
  }
  const [olderCopy, newerCopy] = await runJob('Marking the changes', job =>
    markedCopies(older, newer, changes, job)
  )
  if (sideBySide && olderCopy && newerCopy) {
    workIn(newerCopy)
    app.ui.sideSync = true
    // What is opened next has nothing to do with them.
    setSide(olderCopy, newerCopy)
  }
  const names = { olderName: older.name, newerName: newer.name }
  const also = others.length ? `The ${listed(others, ' and ')} differ, too.` : ''
  const notes = `${also} ${note}`.trim()
  await app.dialog('compare-result', { changes, note: notes, olderCopy, newerCopy, ...names })
}

/** Null for a copy that didn't open. A failure or Cancel leaves no half-marked copy behind. */
async function markedCopies(older: Doc, newer: Doc, changes: WordChange[], job: Job) {
  const before = app.doc
  const marks = [olderMarks(changes), newerMarks(changes, newer)] as const
  const total = marks[0].length + marks[1].length
  const copies: (Doc | null)[] = []
  let done = 0
  const add = async (version: Doc, role: string, own: Mark[]) => {
    job.step(done, total)
    const copy = await openCopy(version, `${stripExt(version.name)} (${role}, compared).pdf`)
    copies.push(copy)
    if (!copy) return
    for (let at = 0; at < own.length; at += MARKS_AT_ONCE) {
      const some = own.slice(at, at + MARKS_AT_ONCE)
      await Promise.all(
        some.map(({ page, annot }) => copy.engine.call('createAnnot', copy.id, page, annot))
      )
      done += some.length
      job.step(done, total)
    }
    copy.invalidate('all')
  }
  try {
    await add(older, 'older', marks[0])
    await add(newer, 'newer', marks[1])
    job.step(total, total)
    return copies
  } catch (failure) {
    for (const copy of copies) if (copy) await app.closeDoc(copy, false)
    if (before) workIn(before)
    throw failure
  }
}

async function openCopy(version: Doc, name: string): Promise<Doc | null> {
  // The copy is for the same readers only.
  const bytes = await sealed(version, await currentBytes(version))
  return app.openBytes(bytes, name, null, keyOf(version.protection))
}
