// Making redaction marks: of the selection, of search hits, of whole pages, and copies of one mark.
import { HIGHLIGHT, REDACTION } from '../../../common/annot-subtypes'
import { wordsPattern } from '../../../common/words-pattern'
import type { Annot, PageText, Point } from '../../../engine/types'
import { type NewComment, piecesOf } from '../../comments/records'
import { markupRecord } from '../../comments/tools/markup'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import {
  hasBox,
  selRects,
  type TextPiece,
  type TextRange,
  textOf
} from '../../core/document/text-geometry'
import {
  noneUnread,
  readOrNote,
  tellUnread,
  type UnreadPages
} from '../../core/document/unread-pages'
import { Refusal } from '../../core/errors'
import { attempt, type Job, runJob } from '../../core/job'
import { fromE, parseRanges, plural } from '../../core/util'
import { rangeOnPage } from '../../viewer/tools/text-selection'
import { applyRedactions, BLACK, fillOf } from './applying'
import type { FindResult } from './finding'
import { WHOLE_PAGE } from './marked-words'
import { noteInnerWords, searchableText } from './searchable'

/**
 * Asked page by page inside the undo step: the records of one page are written before the next
 * page is asked.
 */
type RecordsOf = (page: number) => NewComment[] | Promise<NewComment[]>

/** Adds the annotations of these pages as one undo step, and answers how many that were. */
function addAll(doc: Doc, label: string, pages: number[], recordsOf: RecordsOf, job?: Job) {
  const add = async () => {
    let count = 0
    // Progress is told before a record is written, by the index of its page: with 3 pages 0, 1 and
    // 2 of 3. A page without records tells none.
    for (const [done, page] of pages.entries())
      for (const record of await recordsOf(page)) {
        job?.step(done, pages.length)
        await doc.engine.call('createAnnot', doc.id, page, record)
        count++
      }
    return count
  }
  return doc.change(label, add, pages, 'annotate')
}

const markOf = (rects: TextPiece[], contents: string, overlayColor = BLACK): NewComment => ({
  ...markupRecord('redact', REDACTION, rects, contents),
  overlayColor
})

/** What each mark covers, without the lines above and below it. */
async function withinLines(doc: Doc, page: number, marks: TextPiece[][]): Promise<TextPiece[][]> {
  // One call serves all marks, and the answer is dealt back by their lengths: marks of 2 and 3
  // pieces send 5, then take the first 2 and the next 3. This needs one piece back for each piece
  // sent, in the same order. An empty mark takes none and keeps its place.
  const pieces = await doc.engine.call('withinLines', doc.id, page, marks.flat())
  return marks.map(({ length }) => pieces.splice(0, length))
}

/** Where a range of a page's text stands, with its letters that are squeezed to nothing. */
async function placesOf(doc: Doc, page: number, text: PageText, range: TextRange) {
  // The end of a range is exclusive, so [4, 7] looks at 4, 5 and 6. Blanks need no cover, but a
  // visible character without a box gets its place from the engine.
  const squeezed = Array.from({ length: range[1] - range[0] }, (_, i) => range[0] + i).filter(
    i => text.chars[i]!.trim() && !hasBox(text, i)
  )
  const rects = selRects(text, ...range)
  return squeezed.length
    ? [...rects, ...(await doc.engine.call('squeezedBoxes', doc.id, page, squeezed))]
    : rects
}

/** In the fill colour of the redaction tool. */
async function marksOfRanges(doc: Doc, page: number, ranges: TextRange[]): Promise<NewComment[]> {
  const seen = await doc.text(page)
  const text = seen.whole ?? seen
  const pieces: TextPiece[][] = []
  for (const range of ranges) pieces.push(await placesOf(doc, page, text, range))
  // There is one entry for each range up to here, even an empty one, so `i` still finds the range
  // whose text the mark quotes. What covers nothing is dropped last.
  return (await withinLines(doc, page, pieces)).flatMap((rects, i) =>
    rects.length ? markupRecord('redact', REDACTION, rects, textOf(text, ...ranges[i]!)) : []
  )
}

/** A notice that offers to apply the marks. */
export function toastMarked(doc: Doc, text: string): void {
  const run = () => attempt(() => applyRedactions(doc))
  app.toast(text, 'ok', { label: 'Apply', run, docId: doc.id })
}

export async function redactSelection(doc: Doc): Promise<void> {
  const { sel } = doc
  if (sel?.kind !== 'text') return
  const { page, page2 = page } = sel
  // A selection may run backwards: from page 5 to page 3 gives `first` 3 and the pages 3, 4 and 5.
  // Without `page2` it is one page.
  const first = Math.min(page, page2)
  const pages = Array.from({ length: Math.abs(page2 - page) + 1 }, (_, i) => first + i)
  const unread = noneUnread()
  const marksOn = async (page: number) =>
    marksOfRanges(doc, page, [rangeOnPage(sel, page, (await doc.text(page)).n)!])
  // A page that can't be read gives no records and is noted, while the others still get their
  // marks.
  const count = await addAll(
    doc,
    'Mark for redaction',
    pages,
    async page => (await readOrNote(doc, page, unread, () => marksOn(page))) ?? []
  )
  // Reached only once the marks are added. After a failure the selection is still there for
  // another try.
  doc.sel = null
  doc.touch()
  tellUnread(unread)
  if (count) toastMarked(doc, 'Marked for redaction. Use Apply redactions to remove it for good.')
}

/** Answers how many marks were made. */
export function markFound(doc: Doc, found: FindResult[], job: Job): Promise<number> {
  // findForRedaction gives at most one result for a page, since it takes the last one back before
  // adding to that page. A second would replace the first in this map, whose marks would be lost.
  const results = new Map(found.map(result => [result.page, result]))
  const marksOf = async (page: number) => {
    const { ranges, boxes } = results.get(page)!
    const whole = boxes.map(({ rects, text }) => markupRecord('redact', REDACTION, rects, text))
    return [...(await marksOfRanges(doc, page, ranges)), ...whole]
  }
  return addAll(doc, 'Mark for redaction', [...results.keys()], marksOf, job)
}

/**
 * Covers every hit of the document's search. Null when there is none. Pages that can't be read are noted in
 * `unread`.
 */
async function coverHits(
  doc: Doc,
  label: string,
  unread: UnreadPages,
  cover: (page: number, hits: TextPiece[][], words: string) => NewComment[] | Promise<NewComment[]>
) {
  // Null makes the callers return without a notice. Zero means that the search had hits but none
  // could be covered now.
  if (!doc.search?.total) return null
  const { query, flags, results } = doc.search
  // The document may have become shorter since the search, and its results may still name pages
  // past the end.
  const pages = results.map(({ page }) => page).filter(page => page < doc.count)
  // Asked anew: the page may have been edited since the search.
  const coversOn = async (page: number) => {
    const hits = await doc.engine.call('search', doc.id, page, query, flags)
    const seen = await doc.text(page)
    const text = seen.whole ?? seen
    // The engine's rectangles are used unless the text has angles or a hit came without any. Then
    // the places come from the characters: start 10 and count 4 give the range [10, 14].
    const pieces: TextPiece[][] = []
    for (const { start, count, rects } of hits)
      pieces.push(
        text.angles || !rects.length
          ? await placesOf(doc, page, text, [start, start + count])
          : rects
      )
    // A hit without a place would become an empty mark and still be counted in the notice.
    const covered = pieces.filter(({ length }) => length)
    return cover(page, covered, query)
  }
  const recordsOf = async (page: number) =>
    (await readOrNote(doc, page, unread, () => coversOn(page))) ?? []
  return runJob('Marking', job => addAll(doc, label, pages, recordsOf, job))
}

export async function redactSearchResults(doc: Doc): Promise<void> {
  const unread = noneUnread()
  const label = 'Mark search results for redaction'
  const count = await coverHits(doc, label, unread, async (page, hits, words) =>
    (await withinLines(doc, page, hits)).map(rects => markOf(rects, words))
  )
  if (count === null) return
  // Case and word boundaries don't matter here, whatever flags the search had, so this look is at
  // least as wide.
  const words = wordsPattern(doc.search!.query, { matchCase: false, wholeWords: false })
  try {
    // Not only on the pages with hits.
    await runJob('Looking for text that can’t be read', async job => {
      for (let page = 0; page < doc.count; page++) {
        job.step(page, doc.count)
        const text = await searchableText(doc, page, unread)
        if (text) await noteInnerWords(doc, page, words, text, unread)
      }
    })
  } finally {
    // The marks are there, also when the user doesn't wait for that.
    tellUnread(unread)
    toastMarked(doc, `Marked ${plural(count, 'place')} for redaction.`)
  }
}

export async function highlightSearchResults(doc: Doc): Promise<void> {
  const unread = noneUnread()
  const count = await coverHits(doc, 'Highlight search results', unread, (_, hits, words) =>
    hits.map(rects => markupRecord('highlight', HIGHLIGHT, rects, words))
  )
  if (count === null) return
  // Pages that the search itself couldn't read gave no hits to highlight, so they are told along
  // with those that fail now. The set names a page once that failed both times.
  const failed = new Set([...unread.failed, ...(doc.search?.unread?.failed ?? [])])
  tellUnread({ ...unread, failed: [...failed] })
  app.toast(`Highlighted ${plural(count, 'place')}.`, 'ok')
}

export async function markWholePages(doc: Doc): Promise<void> {
  const all = doc.count > 1 ? `1-${doc.count}` : '1'
  // The example names page 7, so it needs 7 pages: a document of 5 asks "(1-5)", one of 9 "(1-9,
  // for example 2, 5-7)".
  const question = `Which pages? (${all}${doc.count < 7 ? '' : ', for example 2, 5-7'})`
  const typed = await app.prompt('Redact whole pages', question, String(doc.view.page + 1))
  if (typed === null) return
  // Input such as "2, 1-3" may name a page twice, and the set keeps it from getting two marks.
  // Blank input is refused below, whereas a closed prompt has ended quietly above.
  const pages = [...new Set(typed.trim() ? parseRanges(typed, doc.count) : [])]
  if (!pages.length) throw new Refusal('Those are not pages in this document.')
  const marksOf = (page: number) => {
    const { w, h } = doc.pages[page]!
    // markedWords leaves out this very text, so the label isn't looked for elsewhere as if it had
    // been redacted.
    return [markOf([{ x: 0, y: 0, w, h }], WHOLE_PAGE)]
  }
  await runJob('Marking', job => addAll(doc, 'Mark pages for redaction', pages, marksOf, job))
  toastMarked(doc, `Marked ${plural(pages.length, 'page')}.`)
}

/** Copies a mark to the same place of these pages, moved in where it would stick out. Answers how often. */
export async function repeatMark(doc: Doc, from: number, mark: Annot, pages: number[], job: Job) {
  // On its own page the copy would lie on top of the mark. When no other page is left, no undo
  // step is begun.
  const others = [...new Set(pages)].filter(page => page !== from)
  if (!others.length) return 0
  const box = fromE(mark.rect)
  const copiesOn = (page: number) => {
    const { w, h } = doc.pages[page]!
    // Moves only left or up, never past 0 for a mark that starts on the page. On a page 600 wide,
    // a mark of width 100 at x 550 gets 500 - 550 = -50; at x 200 it stays. One wider than the
    // page goes to 0 and still sticks out.
    const dx = Math.min(0, Math.max(0, w - box.w) - box.x)
    const dy = Math.min(0, Math.max(0, h - box.h) - box.y)
    const move = <At extends Point>(at: At): At => ({ ...at, x: at.x + dx, y: at.y + dy })
    // Corners hold places of their own and must get the same shift as their piece, or the two
    // would come apart.
    const pieces = piecesOf(mark).map(piece => {
      return { ...move(piece), corners: piece.corners?.map(move) }
    })
    return [markOf(pieces, mark.contents ?? '', fillOf(mark))]
  }
  return addAll(doc, 'Repeat redaction mark', others, copiesOn, job)
}
