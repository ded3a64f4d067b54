// Many programs draw a line's text in one go, with gaps for the characters that its font lacks, and then those
// from another font. PDFium leaves them at the line's end: "a b →" for "a → b".
import type { PdfEngine } from '../pdf-engine'
import type { DrawnLine } from './drawn-lines'
import type { RowOrder } from './row-order'

/** In sizes of the text: a wider gap between two characters is a space. */
const SPACE_BETWEEN_FONTS = 0.12
/** Neighbours of two fonts hardly overlap; text that is drawn twice does. */
const MOST_OVERLAP = 0.25

interface Inked {
  index: number
  left: number
  right: number
  size: number
  object: number
}

/** What the font of a Western text may lack; a ligature comes as its letters. */
const RARE = /[^\x20-\x7e\u00a0-\u00ff\u2010-\u2026]|f[fil]/

/** Whether a word begins to the left of the one before it. */
function turnsBack({ m, mem }: PdfEngine, textPage: number, all: string, from: number, to: number) {
  return mem.with(16, ptr => {
    let last = Number.NEGATIVE_INFINITY
    for (let i = from; i < to; i++) {
      if (all[i] === ' ' || (i > from && all[i - 1] !== ' ')) continue
      m.FPDFText_GetCharOrigin(textPage, i, ptr, ptr + 8)
      const x = mem.f64(ptr)
      if (x < last) return true
      last = x
    }
    return false
  })
}

/** `all` is the text of a page whose lines run level to the right. Null where PDFium's order is right. */
export function interleavedOrder(
  engine: PdfEngine,
  textPage: number,
  all: string,
  lines: DrawnLine[]
): RowOrder | null {
  const changed: { from: number; order: number[] }[] = []
  const spaces: RowOrder['spaces'] = new Map()
  for (const { from, to, object } of lines) {
    if (object || !RARE.test(all.slice(from, to))) continue
    if (!turnsBack(engine, textPage, all, from, to)) continue
    const order = mergedLine(engine, textPage, from, to, spaces)
    if (order) changed.push({ from, order })
  }
  if (!changed.length) return null
  const order = [...Array(engine.m.FPDFText_CountChars(textPage)).keys()]
  for (const line of changed) order.splice(line.from, line.order.length, ...line.order)
  return { order, spaces }
}

function mergedLine(
  engine: PdfEngine,
  textPage: number,
  from: number,
  to: number,
  spaces: RowOrder['spaces']
): number[] | null {
  const { m } = engine
  const inked = inkedChars(engine, textPage, from, to)
  const sorted = [...inked].sort((a, b) => a.left - b.left)
  const follows = (a: Inked, b: Inked) => inked[inked.indexOf(a) + 1] === b
  const joints = sorted
    .slice(1)
    .map((next, i) => ({ last: sorted[i], next, isNew: !follows(sorted[i], next) }))
  const overlaps = ({ last, next, isNew }: (typeof joints)[number]) =>
    isNew &&
    last.right - next.left > MOST_OVERLAP * Math.min(last.right - last.left, next.right - next.left)
  if (!isInterleaved(sorted) || joints.some(overlaps)) return null
  const isSpace = ({ index }: Inked) => m.FPDFText_GetUnicode(textPage, index) === 32
  /** Those that PDFium has put between characters which are no neighbours. */
  const free: number[] = []
  const kept = new Set(joints.filter(({ isNew }) => !isNew).map(({ next }) => next.index))
  const made = new Map<number, number[]>()
  let waiting: number[] = []
  const known = new Set(inked.map(({ index }) => index))
  for (let i = from; i < to; i++) {
    if (!known.has(i)) waiting.push(i)
    else {
      if (kept.has(i)) made.set(i, waiting)
      else free.push(...waiting)
      waiting = []
    }
  }
  free.push(...waiting)
  const order = sorted.slice(0, 1).map(({ index }) => index)
  for (const { last, next, isNew } of joints) {
    const isApart = next.left - last.right > SPACE_BETWEEN_FONTS * Math.max(last.size, next.size)
    const space = isNew && isApart && !isSpace(last) && !isSpace(next) ? free.shift() : undefined
    if (space !== undefined) {
      spaces.set(space, ' ')
      order.push(space)
    }
    order.push(...(made.get(next.index) ?? []), next.index)
  }
  for (const index of free) spaces.set(index, '')
  return [...order, ...free]
}

/** Whether one text object has characters on both sides of another's. */
function isInterleaved(sorted: Inked[]): boolean {
  const left = new Set<number>()
  return sorted.some(({ object }, i) => {
    if (object === sorted[i - 1]?.object) return false
    if (left.has(object)) return true
    left.add(object)
    return false
  })
}

function inkedChars({ m, mem }: PdfEngine, textPage: number, from: number, to: number): Inked[] {
  return mem.with(16, ptr => {
    const inked: Inked[] = []
    for (let index = from; index < to; index++) {
      if (m.FPDFText_IsGenerated(textPage, index) === 1) continue
      m.FPDFText_GetLooseCharBox(textPage, index, ptr)
      const [left, top, right, bottom] = [0, 1, 2, 3].map(i => mem.f32(ptr, i))
      const object = m.FPDFText_GetTextObject(textPage, index)
      inked.push({ index, left, right, size: top - bottom, object })
    }
    return inked
  })
}
