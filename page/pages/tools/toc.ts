// Contents pages: the bookmarks listed with their page numbers, each line a link.
import { LINK } from '../../../common/annot-subtypes'
import type { TextLine } from '../../../engine/content/content-types'
import type { Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import type { NewAnnot } from '../../core/document/doc-changes'
import { runJob } from '../../core/job'
import { PAPER, plural, toE, uid } from '../../core/util'
import { measure } from '../../edit/blocks/standard-fonts'
import { goPage } from '../../viewer/navigate'
import { shiftSelection } from '../organize/page-ops'
import { type FlatBookmark, flatBookmarks } from './bookmark-text'

/**
 * Writes a document's bookmarks as rows of text with a link over each. `insertToc` leads:
 * `tocEntries` picks the bookmarks, `layOut` spreads them over pages and gives each row a box, and
 * `linesOf` and `linkOver` turn that box into text and a link. The layout must be finished before
 * pages are inserted, because the number of new pages decides how far later targets move. Page
 * numbers are indices from 0 throughout; only the printed number adds 1.
 */
interface TocOptions {
  /** The heading; "" for none. */
  title: string
  /**
   * How many levels of bookmarks to list, counted from the top.
   */
  levels: number
  /** The contents pages go in front of the page with this index. */
  at: number
  /**
   * The text size in points; row height and heading size are multiples of it.
   */
  size: number
  /** Dot leaders between titles and page numbers. */
  dots: boolean
}

type TocEntry = FlatBookmark & { page: number }

/**
 * Also the default font of every `addText` call here, so page numbers are measured in the font
 * they are drawn in.
 */
const REGULAR = 'Helvetica'
const BOLD = 'Helvetica-Bold'
const INK = '#111111'
const LEADER = '. '
const LEADER_INK = '#888888'
/**
 * Fixed, whatever the text size: the largest size in the dialog, 16, gives a heading of 27 points,
 * which still fits.
 */
const HEADING_HEIGHT = 44
const HEADING_SCALE = 1.7
const LINE_SPACING = 1.55
const INDENT = 16

/** The bookmarks that a contents page would list. */
export async function tocEntries(doc: Doc, levels: number): Promise<TocEntry[]> {
  const flat = flatBookmarks(await doc.engine.call('bookmarks', doc.id), levels)
  // Compares with null because page 0 is a valid target that a plain truth test would drop.
  return flat.filter((entry): entry is TocEntry => entry.title !== '' && entry.page !== null)
}

/** Answers how many contents pages were added; 0 when there is nothing to list. */
export async function insertToc(doc: Doc, options: TocOptions): Promise<number> {
  const { title, levels, at, size } = options
  // Read before the insertion, so the entries hold the old page indices that `shifted` expects.
  const entries = await tocEntries(doc, levels)
  if (!entries.length) {
    app.toast(
      'This PDF has no bookmarks to list. Add bookmarks first (Edit > Bookmarks from headings makes them for you).'
    )
    return 0
  }
  const [letterW, letterH] = PAPER.Letter
  // The new pages copy the size of the page they go in front of. At the end there is none, so the
  // last page serves: in a document of 3 pages, `at` 3 looks at index 2.
  const beside = doc.pages[Math.min(at, doc.count - 1)] ?? { w: letterW, h: letterH }
  const { w, h, unit } = beside
  // An inch at most, less on narrow pages: a width of 400 gives 48.
  const margin = Math.min(72, 0.12 * w)
  const sheets = layOut(
    entries,
    { x: margin, y: margin, w: w - 2 * margin, h: h - 2 * margin },
    options
  )
  // From an old page index to the new one. With 2 sheets at index 1, page 0 stays and page 2
  // becomes 4.
  const shifted = (page: number) => (page < at ? page : page + sheets.length)
  const { engine, id } = doc
  const addText = (page: number, lines: TextLine[], size: number) =>
    engine.call('addText', id, page, { lines, size, font: REGULAR, color: INK })

  await runJob('Adding the contents page', job =>
    doc.change('Insert contents page', async () => {
      // Comes first, since the text and links below address these pages by their new indices.
      await engine.call('insertBlank', id, at, w, h, sheets.length, unit)
      const heading = { text: title, x: margin, y: margin + HEADING_SCALE * size, font: BOLD }
      // A call of its own, because the heading has another size: 11 gives 18.7, rounded to 19.
      if (title) await addText(at, [heading], Math.round(HEADING_SCALE * size))
      // All text first: the engine writes a run of text additions in one go.
      for (const [i, rows] of sheets.entries()) {
        // Text is the first half of the progress and links the second: 2 sheets report steps 0 to
        // 3 of 4.
        job.step(i, 2 * sheets.length)
        const lines = rows.flatMap(row => linesOf(row, shifted(row.page), options))
        await addText(at + i, lines, size)
      }
      for (const [i, rows] of sheets.entries()) {
        job.step(sheets.length + i, 2 * sheets.length)
        for (const { box, page } of rows)
          await engine.call('createAnnot', id, at + i, linkOver(box, shifted(page)))
      }
    })
  )
  // Moves the selection by the same rule as the links, so it stays on the pages it was on.
  shiftSelection(doc, shifted)
  goPage(doc, at)
  const listed = plural(entries.length, 'bookmark')
  app.toast(`Added ${plural(sheets.length, 'contents page')} listing ${listed}.`, 'ok')
  return sheets.length
}

interface TocRow extends TocEntry {
  /** From the title's start to the page number's end. */
  box: Rect
}

/** The rows of each contents page, inside the area between its margins. */
function layOut(entries: TocEntry[], area: Rect, { title, size }: TocOptions): TocRow[][] {
  const advance = LINE_SPACING * size
  const sheets: TocRow[][] = []
  for (let next = 0; next < entries.length; ) {
    const heading = title && !sheets.length ? HEADING_HEIGHT : 0
    // On a page 792 high with margins of 72 and size 11, a row takes 17.05: 35 rows fit under the
    // heading and 38 on later pages. At least one row is taken even if none fits, or the loop
    // would never end.
    const count = Math.max(1, Math.floor((area.h - heading) / advance))
    const rows = entries.slice(next, next + count).map((entry, line) => {
      // The indent is taken off the width too, so the right edges line up at every level.
      const indent = INDENT * entry.level
      const y = area.y + heading + line * advance
      return { ...entry, box: { x: area.x + indent, y, w: area.w - indent, h: advance } }
    })
    sheets.push(rows)
    next += count
  }
  return sheets
}

function linesOf({ title, level, box }: TocRow, page: number, options: TocOptions): TextLine[] {
  const { size, levels, dots } = options
  // Bold sets the top level apart, which is pointless when it is the only one.
  const font = level === 0 && levels > 1 ? BOLD : REGULAR
  const y = box.y + size
  const number = String(page + 1)
  const numberX = box.x + box.w - measure(number, REGULAR, size)
  // Keeps 14 points free between title and number.
  const text = shortened(title, part => measure(part, font, size) <= numberX - box.x - 14)
  const lines: TextLine[] = [{ text, x: box.x, y, font }]
  const step = measure(LEADER, REGULAR, size)
  const [from, to] = [box.x + measure(text, font, size) + 6, numberX - 6]
  // Whole leaders are counted back from the number, so dots line up between rows whose numbers are
  // equally wide. Fewer than three are left out.
  const count = Math.floor((to - from) / step)
  if (dots && count > 2)
    lines.push({ text: LEADER.repeat(count).trimEnd(), x: to - count * step, y, color: LEADER_INK })
  return [...lines, { text: number, x: numberX, y }]
}

/**
 * Drops two characters at a time until the text fits or no more than 4 are left. Spreading splits
 * by code point, so a surrogate pair is never cut in half.
 */
function shortened(title: string, fits: (text: string) => boolean): string {
  let text = title
  while ([...text].length > 4 && !fits(text)) text = [...text].slice(0, -2).join('').trimEnd()
  return text === title ? title : `${text}…`
}

/** A link to the whole page (/Fit). */
function linkOver({ x, y, w, h }: Rect, page: number): NewAnnot {
  return {
    type: LINK,
    id: uid(),
    flags: ['print'],
    strokeWidth: 0,
    rect: toE({ x: x - 2, y: y - 1, w: w + 4, h }),
    target: { type: 'destination', destination: { pageIndex: page, zoom: { mode: 2 }, view: [] } }
  }
}
