// PDFium sorts text objects that begin level with each other from left to right. That reverses the words of
// upside-down lines, and the lines of text that runs down the page, be it turned or vertical writing.
import type { PdfEngine } from '../pdf-engine'
import { LEAST_SPACE } from './char-gaps'
import type { DrawnLine } from './drawn-lines'
import { charAngle } from './text-directions'

/** Every how many characters the text's direction is looked at, before anything is sorted. */
const SAMPLE = 5
const IDEOGRAPHS = /[\u3040-\u30ff\u3400-\u9fff]/
const MARK = /\p{M}/u
const SPACE = 32
const SAME_ANGLE = 0.01

/** In sizes of the text: a wider gap parts two columns. */
const COLUMN_GAP = 1

/** The characters of one text object; `end` is the index behind the last. */
interface Run {
  start: number
  end: number
  angle: number
  /** Vertical writing, whose characters stand upright below each other. */
  isVertical?: boolean
  /** Where it begins on the displayed page, and about how large its text is. */
  x: number
  y: number
  size: number
  /** Its extent along its line. */
  from: number
  to: number
}

type Range = [start: number, end: number]

export interface RowOrder {
  /** PDFium's indices in the order in which the text reads. */
  order: number[]
  /** Characters that PDFium put between the runs of one line, and what should be there. */
  spaces: Map<number, ' ' | '\n' | ''>
  /** Characters before which PDFium has dropped a space, since it took that for the end of a line. */
  dropped?: number[]
  /** Whether the places of its characters say nothing more about their order. */
  isFinal?: true
}

/** Null where PDFium's own order and spaces are right. `all` is the page's text. */
export function rowOrder(
  engine: PdfEngine,
  textPage: number,
  turns: number,
  all: string,
  lines: DrawnLine[]
): RowOrder | null {
  const { m } = engine
  const count = m.FPDFText_CountChars(textPage)
  const angleOf = (i: number) => charAngle(engine, textPage, i, turns)
  const isLevel = !turns && isAllLevel(count, all, lines, angleOf)
  if (isLevel && !(IDEOGRAPHS.test(all) && hasVerticalWriting(engine, textPage, count))) return null
  const runs = textRuns(engine, textPage, count, turns, angleOf)
  const order = [...Array(runs[0]?.start ?? count).keys()]
  /** What follows each run. */
  const gaps = runs.map(({ end }, i): Range => [end, runs[i + 1]?.start ?? count])
  /** The runs that PDFium has at the ends of its lines, though others follow them. */
  const ends = new Set<Run>()
  let isSorted = true
  for (let from = 0, to = 1; from < runs.length; from = to++) {
    while (to < runs.length && isSortedBehind(runs[to - 1], runs[to])) to++
    if (to - from === 1) continue
    isSorted = false
    runs.splice(from, to - from, ...runs.slice(from, to).reverse())
    ends.add(runs[from])
    gaps.splice(from, to - from - 1, ...gaps.slice(from, to - 1).reverse())
    // PDFium puts no break behind a hyphen, and took the line above for the one below.
    for (let i = from + 1; i < to; i++)
      if (m.FPDFText_IsHyphen(textPage, runs[i].end - 1) === 1)
        [gaps[i - 1], gaps[i]] = [gaps[i], gaps[i - 1]]
  }
  const spaces: RowOrder['spaces'] = new Map()
  const dropped: number[] = []
  for (const [i, next] of runs.entries()) {
    const before = runs[i - 1]
    const [start, end] = gaps[i - 1] ?? []
    if (start === end && ends.has(before) && spaceBetween(engine, textPage, before, next) === ' ')
      dropped.push(next.start)
    if (!(start < end)) continue
    const isSpace = end === start + 1 && m.FPDFText_GetUnicode(textPage, start) === SPACE
    // PDFium takes the end of a vertical line for a space.
    const endsLine = isSpace && before.isVertical && !isOnLineOf(before, next)
    const space = endsLine ? '\n' : spaceBetween(engine, textPage, before, next)
    if (space === null || (space === ' ' && isSpace)) continue
    for (let at = start; at < end; at++) spaces.set(at, at === start ? space : '')
  }
  if (isSorted && !spaces.size) return null
  const add = (start: number, end: number) => {
    for (let at = start; at < end; at++) order.push(at)
  }
  for (const [i, { start, end }] of runs.entries()) {
    add(start, end)
    add(...gaps[i])
  }
  return { order, spaces, dropped }
}

/** As far as samples tell. One letter of a text object tells of them all, but no blank that PDFium has made up does. */
function isAllLevel(
  count: number,
  all: string,
  lines: DrawnLine[],
  angleOf: (index: number) => number
): boolean {
  let line = 0
  let known = 0
  for (let i = 0; i < count; i += SAMPLE) {
    while (line < lines.length && lines[line].to <= i) line++
    const object = lines[line]?.from <= i ? lines[line].object : 0
    if (object && object === known) continue
    if (angleOf(i)) return false
    if (all.charCodeAt(i) > SPACE) known = object
  }
  return true
}

/** Whether neighbours of one text object stand below each other. */
function hasVerticalWriting(engine: PdfEngine, textPage: number, count: number): boolean {
  const { m } = engine
  for (let i = 0; i + 1 < count; i += SAMPLE) {
    const object = m.FPDFText_GetTextObject(textPage, i)
    if (object && object === m.FPDFText_GetTextObject(textPage, i + 1))
      if (runsDown(engine, textPage, i, i + 1)) return true
  }
  return false
}

/** Whether upright characters of one text object run down, and not along a turned baseline. */
function runsDown({ m, mem }: PdfEngine, textPage: number, start: number, last: number): boolean {
  if (start === last || m.FPDFText_GetCharAngle(textPage, start) !== 0) return false
  return mem.with(32, ptr => {
    m.FPDFText_GetCharOrigin(textPage, start, ptr, ptr + 8)
    m.FPDFText_GetCharOrigin(textPage, last, ptr + 16, ptr + 24)
    const [x, y, lastX, lastY] = [0, 1, 2, 3].map(i => mem.f64(ptr, i))
    return y - lastY > Math.abs(lastX - x)
  })
}

/** What parts two runs of one line; null for others. PDFium looks for the next run where it would be in level text. */
function spaceBetween({ m }: PdfEngine, textPage: number, run: Run, next: Run): ' ' | '' | null {
  const gap = (next.from - run.to) / run.size
  // Beside turned text PDFium ends the lines of level text, too, where their cells stand apart.
  const isNear = gap < COLUMN_GAP || (!run.angle && !run.isVertical)
  if (!isOnLineOf(run, next) || !(gap > -COLUMN_GAP / 2 && isNear)) return null
  const isSpace = (i: number) => m.FPDFText_GetUnicode(textPage, i) === SPACE
  return gap < LEAST_SPACE || isSpace(run.end - 1) || isSpace(next.start) ? '' : ' '
}

function isOnLineOf(run: Run, next: Run): boolean {
  const [cos, sin] = [Math.cos(run.angle), Math.sin(run.angle)]
  const across = (next.y - run.y) * cos - (next.x - run.x) * sin
  return Math.abs(next.angle - run.angle) < SAME_ANGLE && Math.abs(across) < 0.3 * run.size
}

/** Whether text at this angle has its words, or else its lines, from right to left. */
function runsAgainstRows(angle: number): boolean {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  return Math.abs(sin) < 0.5 ? cos < 0 : sin > 0
}

function textRuns(
  engine: PdfEngine,
  textPage: number,
  count: number,
  turns: number,
  angleOf: (index: number) => number
): Run[] {
  const { m } = engine
  const runs: Run[] = []
  let lastObject = 0
  for (let i = 0; i < count; i++) {
    if (m.FPDFText_IsGenerated(textPage, i) === 1) continue
    const object = m.FPDFText_GetTextObject(textPage, i)
    const last = runs.at(-1)
    if (last && object === lastObject) last.end = i + 1
    else runs.push({ start: i, end: i + 1, angle: angleOf(i), x: 0, y: 0, size: 0, from: 0, to: 0 })
    lastObject = object
  }
  for (const run of runs) {
    run.isVertical = runsDown(engine, textPage, run.start, run.end - 1)
    if (run.isVertical) run.angle += Math.PI / 2
    measure(engine, textPage, turns, run)
  }
  return runs
}

function measure({ m, mem }: PdfEngine, textPage: number, turns: number, run: Run): void {
  const [cos, sin] = [Math.cos(run.angle), Math.sin(run.angle)]
  const displayed = (right: number, up: number) =>
    [
      [right, -up],
      [up, right],
      [-right, up],
      [-up, -right]
    ][turns]
  mem.with(16, ptr => {
    /** The ends of a character's box, along the line; a slanted one has no such box. */
    const endsOf = (index: number) => {
      m.FPDFText_GetLooseCharBox(textPage, index, ptr)
      const [left, top, right, bottom] = [0, 1, 2, 3].map(i => mem.f32(ptr, i))
      run.size ||= Math.max(right - left, top - bottom)
      const ends = [displayed(left, top), displayed(right, bottom)].map(
        ([x, y]) => x * cos + y * sin
      )
      return Math.abs(cos * sin) > SAME_ANGLE
        ? [Number.NaN, Number.NaN]
        : ends.sort((a, b) => a - b)
    }
    run.from = endsOf(run.start)[0]
    // A mark ends before its letter does.
    let last = run.end - 1
    while (
      last > run.start &&
      MARK.test(String.fromCharCode(m.FPDFText_GetUnicode(textPage, last)))
    )
      last--
    run.to = Math.max(endsOf(last)[1], endsOf(run.end - 1)[1])
    m.FPDFText_GetCharOrigin(textPage, run.start, ptr, ptr + 8)
    ;[run.x, run.y] = displayed(mem.f64(ptr), mem.f64(ptr, 1))
  })
}

function isSortedBehind(run: Run, next: Run): boolean {
  return (
    runsAgainstRows(run.angle) &&
    Math.abs(next.angle - run.angle) < SAME_ANGLE &&
    Math.abs(next.y - run.y) < 0.3 * run.size &&
    next.x > run.x
  )
}
