// Applying redaction marks, all at once or those that a review kept, and the questions around it.
import { REDACTION } from '../../../common/annot-subtypes'
import { groupBy } from '../../../common/group-by'
import type { Annot } from '../../../engine/types'
import { piecesOf } from '../../comments/records'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { engineJob } from '../../core/document/engine-job'
import { buildsOwnPages } from '../../core/document/file-pages'
import { mayBreakSignatures, mustAllow } from '../../core/document/permissions'
import { pagesText, tellUnread } from '../../core/document/unread-pages'
import { type Job, runJob } from '../../core/job'
import { plural } from '../../core/util'
import { forgetAnswers } from '../../forms/fill/remembered'
import { clearSearch } from '../../viewer/search/search'
import { noteRedacted, reportDone } from '../sanitizing/sanitize'
import { markedWords, withOwnTexts } from './marked-words'
import { takeUnread } from './searchable'

export interface Mark {
  page: number
  annot: Annot
}

export interface RedactLook {
  /** Written on each box that it fits in. */
  reason: string
  fill: string
}

export const BLACK = '#000000'

const REASON_FONT = 'Helvetica-Bold'
const LARGEST_REASON = 10
const SMALLEST_REASON = 4

export const fillOf = ({ overlayColor }: Annot) =>
  !overlayColor || overlayColor === 'transparent' ? BLACK : overlayColor

/** In the order of their pages. */
export async function redactionMarks(doc: Doc): Promise<Mark[]> {
  const marks: Mark[] = []
  for (const page of await doc.engine.call('redactionPages', doc.id))
    for (const annot of await doc.annots(page))
      if (annot.type === REDACTION) marks.push({ page, annot })
  return marks
}

const pagesOf = (marks: Mark[]) => [...new Set(marks.map(({ page }) => page))]

/** Asks all that has to be asked before marks are applied; `question` says what will happen. */
export async function mayRedact(doc: Doc, question: string): Promise<boolean> {
  mustAllow(doc, 'modify')
  const broken = 'Redacting changes the signed content, so the signatures will no longer be valid.'
  if (doc.protection.incremental && !(await mayBreakSignatures(doc, broken, 'Redact anyway')))
    return false
  const formLost =
    'This form builds its own pages (XFA), and would repeat what you redact. Redacting removes it with all its answers: only the pages stored in the file stay.'
  const ask = (title: string, text: string, ok: string) =>
    app.confirm(title, text, ok, 'Cancel', true)
  if (buildsOwnPages(doc) && !(await ask('Remove the form?', formLost, 'Redact anyway')))
    return false
  return ask('Apply redactions?', question, 'Apply')
}

export async function applyRedactions(doc: Doc): Promise<void> {
  const marks = await redactionMarks(doc)
  if (!marks.length) return app.toast('Nothing is marked for redaction. Mark text or areas first.')
  const what = `${plural(marks.length, 'mark')} on ${plural(pagesOf(marks).length, 'page')}`
  const question =
    `${what}. Text, pictures and drawings under ${marks.length === 1 ? 'it' : 'them'} are removed for good and replaced with a black box.` +
    '\n\nAfter you save, this cannot be undone.'
  if (!(await mayRedact(doc, question))) return
  const result = await runJob('Removing marked content', job =>
    applyChosen(doc, marks, [], null, job)
  )
  await offerCleaning(doc, result, 'Redacted. Save the file to keep the change.')
}

/** Says where some of the marked words may be left; '' when that is nowhere. */
export function leftOnPages(showing: number[]): string {
  if (!showing.length) return ''
  return `On ${pagesText(showing)}, some of the marked words may be left, beside their boxes or under them. Mark more around them, or the whole page.`
}

/** Where something may be left, nobody is told that all is redacted. */
const PARTLY = 'Removed what was found under the marks. Save the file to keep the change.'

/** Shows the notice unless the user goes on to clean up. */
export async function offerCleaning(
  doc: Doc,
  { words, showing }: Redacted,
  notice: string
): Promise<void> {
  const cleans = await app.confirm(
    'Also clean hidden information?',
    'The visible content is gone. Do you also want to remove hidden information such as document properties, attachments and scripts that might mention it?',
    'Clean up…',
    'Not now'
  )
  if (showing.length) app.toast(leftOnPages(showing), 'error')
  // The redacted words may stand there, too.
  const unread = takeUnread(doc)
  if (words) tellUnread(unread)
  if (cleans) await app.dialog('sanitize', { doc, redacted: words })
  // What stands on other pages was left unmarked.
  else await reportDone(doc, showing.length ? PARTLY : notice, words, false)
}

export interface Redacted {
  /** How many marks were applied. */
  applied: number
  /** The pages that may still show some of what was marked. */
  showing: number[]
  /** Finds the redacted texts elsewhere. */
  words: RegExp | undefined
}

/**
 * Takes the `dropped` marks away and applies the `chosen` ones, as one undo step; together they are all
 * the document's marks. Without a look, each leaves a box of its own colour.
 */
export async function applyChosen(
  doc: Doc,
  chosen: Mark[],
  dropped: Mark[],
  look: RedactLook | null,
  job: Job
): Promise<Redacted> {
  const texts: Awaited<ReturnType<typeof withOwnTexts>> = []
  // Each page is searched for its own words: those of all may be thousands.
  const wordsOn = new Map<number, RegExp>()
  for (const [page, marks] of groupBy(chosen, mark => mark.page)) {
    const own = await withOwnTexts(doc, marks)
    texts.push(...own)
    const found = markedWords(own)
    if (found) wordsOn.set(page, found)
  }
  const words = markedWords(texts)
  const showing = await doc.change('Apply redactions', async () => {
    const { engine, id } = doc
    await doc.syncXfa()
    doc.contentRemoved()
    doc.makeStepFinal()
    for (const page of pagesOf(dropped))
      await engine.call('removeAnnots', id, page, annotsOn(dropped, page))
    for (const { page, annot } of chosen)
      if (look && fillOf(annot) !== look.fill)
        await engine.call('updateAnnot', id, page, { ...annot, overlayColor: look.fill })
    const left = await engineJob(doc, job, 'redact', id, pagesOf(chosen), wordsOn)
    if (look?.reason.trim()) await writeReason(doc, chosen, look)
    return left
  })
  doc.sel = null
  // Its results quote the text.
  clearSearch(doc)
  if (words) {
    noteRedacted(doc, words)
    await forgetAnswers(words)
  }
  return { applied: chosen.length, showing, words }
}

const annotsOn = (marks: Mark[], page: number) =>
  marks.filter(mark => mark.page === page).map(({ annot }) => annot)

async function writeReason({ engine, id }: Doc, marks: Mark[], look: RedactLook): Promise<void> {
  const text = look.reason.trim()
  const widthPerPoint =
    (await engine.call('measureText', id, REASON_FONT, LARGEST_REASON, text)) / LARGEST_REASON
  const color = inkOn(look.fill)
  for (const { page, annot } of marks)
    for (const { x, y, w, h, corners } of piecesOf(annot)) {
      // The reason is written level, and a slanted box has no room for that.
      if (corners) continue
      const size = Math.min(LARGEST_REASON, 0.7 * h)
      const width = widthPerPoint * size
      if (size < SMALLEST_REASON || width > w - 2) continue
      const lines = [{ text, x: x + (w - width) / 2, y: y + h / 2 + 0.35 * size }]
      await engine.call('addText', id, page, { lines, font: REASON_FONT, size, color })
    }
}

function inkOn(fill: string): string {
  const [red, green, blue] = [1, 3, 5].map(at => Number.parseInt(fill.slice(at, at + 2), 16))
  return (red * 299 + green * 587 + blue * 114) / 1000 > 140 ? BLACK : '#ffffff'
}
