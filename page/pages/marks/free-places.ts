// Places at the edges of pages where a mark can be read, because nothing stands there yet.
import { noteFault } from '../../../common/faults'
import type { MarkItem, MarkLine } from '../../../engine/marks/mark-types'
import type { Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { overlaps, unitOf } from '../../core/util'
import { NO_SLOTS, pagesOf, SLOTS, type Slot, type StampSpec } from './mark-specs'
import { stampItems } from './page-marks'

/** Dialogs wait for these, so a long document is looked at here and there. */
const MOST_PAGES = 40
const MOST_TIME_MS = 2000
const PIXELS_PER_POINT = 2

/** Points between the mark and its neighbours. */
const [GAP_X, GAP_Y] = [6, 2]
/** In ems: how far apart marks stand below each other, where they have to. */
const LINE = 1.6
const MOST_LINES = 4
/** In ems, from the baseline. */
const [ASCENT, DESCENT] = [0.8, 0.25]

/** Where else a mark may go, nearest in looks first. */
const OTHERS: Record<Slot, Slot[]> = {
  tl: ['tr', 'tc', 'bl', 'br', 'bc'],
  tc: ['tr', 'tl', 'bc', 'br', 'bl'],
  tr: ['tl', 'tc', 'br', 'bl', 'bc'],
  bl: ['br', 'bc', 'tl', 'tr', 'tc'],
  bc: ['br', 'bl', 'tc', 'tr', 'tl'],
  br: ['bl', 'bc', 'tr', 'tl', 'tc']
}

/** Without a signal, somebody waits in a dialog. */
function timeLimit(signal?: AbortSignal): () => boolean {
  const until = performance.now() + MOST_TIME_MS
  return () => (signal ? signal.aborted : performance.now() > until)
}

const filledSlots = ({ slots }: StampSpec) => SLOTS.filter(slot => slots[slot].trim())

const withOnly = (spec: StampSpec, slot: Slot, text = spec.slots[slot]): StampSpec => ({
  ...spec,
  slots: { ...NO_SLOTS, [slot]: text }
})

interface FreePlaces {
  slots: StampSpec['slots']
  /** On some pages, something stands even there. */
  isTaken: boolean
}

/**
 * The spec's slots, of which those that would land on something have moved to free ones. Marks with
 * the subtypes `leaving` count as gone. With a signal, this takes its time.
 */
export async function freeSlots(
  doc: Doc,
  spec: StampSpec,
  leaving: string[],
  signal?: AbortSignal
): Promise<FreePlaces> {
  const slots = { ...spec.slots }
  let isTaken = false
  const isOver = timeLimit(signal)
  const marked = await markedAreas(doc, spreadOf(doc, spec), leaving)
  for (const slot of filledSlots(spec)) {
    const text = slots[slot]
    const open = [slot, ...OTHERS[slot].filter(place => !slots[place].trim())]
    // On scans there may be no time to draw more than a page, but where marks stand is known.
    const clashes = new Map<Slot, number>()
    for (const place of open)
      clashes.set(place, (await pagesOnMarks(doc, withOnly(spec, place, text), marked)).length)
    const fewest = Math.min(...clashes.values())
    const [usual, ...others] = open.filter(place => clashes.get(place) === fewest)
    const specFor = (place: Slot) => withOnly(spec, place, text)
    let best = usual!
    const [taken] = await takenPages(doc, specFor(usual!), leaving, isOver, 1)
    if (taken !== undefined) {
      const specs = [usual!, ...others].map(specFor)
      const counts = await countTaken(doc, specs, taken, leaving, timeLimit(signal))
      // A cover picture takes all places of one page, which says nothing about the others.
      const least = Math.min(...counts)
      best = [usual!, ...others][counts.indexOf(least)]!
      isTaken ||= least > 0
    }
    Object.assign(slots, { [slot]: '', [best]: text })
  }
  return { slots, isTaken }
}

/**
 * On how many pages something stands where each spec's text would go. Where time is short, `first` and one from
 * the middle have to do: the first pages of a document are the least like the others.
 */
async function countTaken(
  doc: Doc,
  specs: StampSpec[],
  first: number,
  leaving: string[],
  isOver: () => boolean
): Promise<number[]> {
  const counts = specs.map(() => 0)
  const pages = spreadOf(doc, specs[0]!)
  const areas = await Promise.all(specs.map(spec => areasOf(doc, pages, spec)))
  const middle = pages.length >> 1
  const order = new Set([first, ...pages.slice(middle), ...pages])
  for (const page of order) {
    // All at once, since a scan is decoded for each request.
    const own = areas.flatMap((of, i) => (of.get(page) ?? []).map(area => ({ area, i })))
    const taken = await areTaken(
      doc,
      page,
      own.map(({ area }) => area),
      specs[0]!,
      leaving
    )
    for (const i of new Set(own.flatMap(({ i }, k) => (taken[k] ? i : [])))) counts[i]!++
    if (doc.closed || (page !== first && isOver())) break
  }
  return counts
}

function areTaken(
  doc: Doc,
  page: number,
  areas: Rect[],
  { color }: StampSpec,
  leaving: string[]
): Promise<boolean[]> {
  const scale = PIXELS_PER_POINT * unitOf(doc.pages[page]!)
  return doc.engine.call('takenAreas', doc.id, page, areas, { color, leaving, scale })
}

/** The spec, further inside the page where none of its places is free of the program's own marks. */
export async function besideMarks(doc: Doc, spec: StampSpec): Promise<StampSpec> {
  const marked = await markedAreas(doc, spreadOf(doc, spec))
  for (let lines = 0; lines < MOST_LINES; lines++) {
    const inset = lines * LINE * spec.size
    const { t, b, ...sides } = spec.margins
    const moved = { ...spec, margins: { ...sides, t: t + inset, b: b + inset } }
    if (!(await pagesOnMarks(doc, moved, marked)).length) return moved
  }
  return spec
}

/** The first slot of the spec that would land on something, the first page on which it does, and whether others follow. */
export async function findClash(
  doc: Doc,
  spec: StampSpec,
  leaving: string[],
  signal?: AbortSignal
): Promise<{ slot: Slot; page: number; isAlone: boolean } | null> {
  const isLate = timeLimit()
  const isOver = () => signal?.aborted || isLate()
  const marked = await markedAreas(doc, spreadOf(doc, spec), leaving)
  for (const slot of filledSlots(spec)) {
    const alone = withOnly(spec, slot)
    const [page, next] = await pagesOnMarks(doc, alone, marked)
    if (page !== undefined) return { slot, page, isAlone: next === undefined }
  }
  for (const slot of filledSlots(spec)) {
    const [page, next] = await takenPages(doc, withOnly(spec, slot), leaving, isOver, 2)
    if (page !== undefined) return { slot, page, isAlone: next === undefined }
  }
  return null
}

type Areas = Map<number, Rect[]>

/** Where the marks stand that the program itself has put on the pages: their settings say it. */
export async function markedAreas(
  doc: Doc,
  pages: number[],
  leaving: string[] = []
): Promise<Areas> {
  const pagesWith = new Map<string, number[]>()
  for (const [page, specs] of await doc.engine.call('storedSpecs', doc.id, pages))
    for (const json of new Set(specs)) pagesWith.set(json, [...(pagesWith.get(json) ?? []), page])
  const found: Areas = new Map()
  for (const [json, pages] of pagesWith)
    try {
      const areas = await areasOf(doc, pages, JSON.parse(json), leaving)
      for (const [page, own] of areas) found.set(page, [...(found.get(page) ?? []), ...own])
    } catch (failure) {
      noteFault(failure)
      // Settings that can't be read say nothing; the marks are seen where there is time to draw.
    }
  return found
}

/** The pages on which the spec's text would land on one of these areas. */
async function pagesOnMarks(doc: Doc, spec: StampSpec, marked: Areas): Promise<number[]> {
  if (!marked.size) return []
  const areas = await areasOf(doc, [...marked.keys()], spec)
  return [...areas].flatMap(([page, own]) =>
    own.some(area => marked.get(page)!.some(other => overlaps(area, other))) ? page : []
  )
}

/** What the spec's text takes of each page, apart from marks with the subtypes `leaving`. */
async function areasOf(
  doc: Doc,
  pages: number[],
  spec: StampSpec,
  leaving: string[] = []
): Promise<Areas> {
  const items = stampItems(doc, pages, spec)
  const ems = await longestEms(doc, spec.font, [...items])
  const onPage = ([page, marks]: [number, MarkItem[]]): [number, Rect[]] => {
    const unit = unitOf(doc.pages[page]!)
    const staying = marks.filter(({ mark }) => !leaving.includes(mark.sub))
    const areas = staying.flatMap(mark =>
      'lines' in mark ? mark.lines.map(line => areaOf(line, mark.size, ems, unit)) : []
    )
    return [page, areas]
  }
  return new Map(Array.from(items, onPage))
}

/** The pages on which something stands where the spec's text would go; no more than `most`. */
async function takenPages(
  doc: Doc,
  spec: StampSpec,
  leaving: string[],
  isOver: () => boolean | undefined,
  most = MOST_PAGES
): Promise<number[]> {
  const found: number[] = []
  for (const [page, areas] of await areasOf(doc, spreadOf(doc, spec), spec)) {
    if (doc.closed || isOver() || found.length >= most) break
    if ((await areTaken(doc, page, areas, spec, leaving)).includes(true)) found.push(page)
  }
  return found
}

function spreadOf(doc: Doc, spec: StampSpec): number[] {
  const pages = pagesOf(doc, spec.pages) ?? []
  if (pages.length <= MOST_PAGES) return pages
  const step = (pages.length - 1) / (MOST_PAGES - 1)
  return Array.from({ length: MOST_PAGES }, (_, i) => pages[Math.round(i * step)]!)
}

/** The numbers of the last page are the longest. */
async function longestEms(doc: Doc, font: string, items: [number, MarkItem[]][]): Promise<number> {
  const lines = items.at(-1)?.[1].flatMap(mark => ('lines' in mark ? mark.lines : [])) ?? []
  const widths = lines.map(({ text }) => doc.engine.call('measureText', doc.id, font, 1, text))
  return Math.max(0, ...(await Promise.all(widths)))
}

function areaOf({ x, y, align }: MarkLine, size: number, ems: number, unit: number): Rect {
  const w = ems * size
  const [gapX, gapY] = [GAP_X / unit, GAP_Y / unit]
  return {
    x: x - align * w - gapX,
    y: y - ASCENT * size - gapY,
    w: w + 2 * gapX,
    h: (ASCENT + DESCENT) * size + 2 * gapY
  }
}
