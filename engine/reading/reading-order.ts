// The logical order of a page's characters where PDFium's own is wrong. It turns lines of right-to-left text
// around by a rule of thumb, which reverses the Latin words and numbers in them, so the order is worked
// out again here from where the characters stand.
import {
  hasRightToLeft,
  isMostlyRightToLeft,
  logicalOrder,
  readsRightToLeft
} from '../../common/bidi'
import type { PdfEngine } from '../pdf-engine'
import { interleavedOrder } from './interleaved-text'
import { rowOrder } from './row-order'

/** A character, and its index in PDFium's text page. */
export interface TextChar {
  index: number
  text: string
}

/** What one glyph stands for, or a letter with its marks. */
interface Unit {
  text: string
  chars: TextChar[]
  /** Its extent along the baseline, in user space. */
  from: number
  to: number
  /** Its extent across the baseline. */
  height: number
}

interface Column {
  units: Unit[]
  rtl: boolean
  /** Where the units of the line go on behind its last character. */
  end: number
}

/** Stands for the hyphen and the line break in a word hyphenated at a line end. */
export const LINE_END_HYPHEN = '\ufffe'
const PDFIUM_HYPHEN = 2
const RETURN = 13
/** Gutters are hardly narrower, in heights of a character, and word spaces seldom wider. */
const COLUMN_GAP = 0.8
const LEAST_SPACE = 0.05

/**
 * PDFium turns the letters of an Arabic ligature around with their line, unless the file has a presentation
 * form for it. An alef joins no letter after it, so one at the end is in its place.
 */
const isTurned = (text: string) =>
  /^(?=\p{Script=Arabic}+$)\p{L}+[^\u0622\u0623\u0625\u0627\u0671]$/u.test(text) && text !== 'الله'

const isMark = (text: string) => /^\p{M}+$/u.test(text)
const middle = ({ from, to }: Unit) => (from + to) / 2
const joined = (parts: { text: string }[]) => parts.map(({ text }) => text).join('')

/**
 * All characters of a text page in logical order; null where PDFium's own order is right. `turns` is the
 * page's rotation in quarters.
 */
export function readingOrder(
  engine: PdfEngine,
  textPage: number,
  turns: number
): TextChar[] | null {
  const { m, mem } = engine
  const count = textPage ? m.FPDFText_CountChars(textPage) : 0
  if (count <= 0) return null
  const all = mem.with((count * 2 + 1) * 2, ptr =>
    m.FPDFText_GetText(textPage, 0, count, ptr) > 1 ? m.pdfium.UTF16ToString(ptr) : ''
  )
  const isLeftToRight = !hasRightToLeft(all)
  const rows =
    rowOrder(engine, textPage, turns) ??
    (isLeftToRight && !turns ? interleavedOrder(engine, textPage, all) : null)
  if (!rows && isLeftToRight) return null
  const mostlyRtl = isMostlyRightToLeft(all)
  const ordered: TextChar[] = []
  let line: TextChar[] = []
  /** What PDFium put into the line, and doesn't belong there. */
  let spare: TextChar[] = []
  let rtl = false
  const endLine = () => {
    const units = hasRightToLeft(joined(line)) && visualUnits(engine, textPage, line, spare)
    // A line with a word of each direction at its ends goes by the page, or by the line before it.
    if (line.length) rtl = !!units && readsRightToLeft(joined(units), mostlyRtl || rtl || undefined)
    const columns = units ? columnsOf(units, rtl) : null
    if (rtl) columns?.reverse()
    const logical = columns?.flatMap(({ units, rtl }) => logicalOrder(units, rtl).flatMap(charsOf))
    for (const char of logical ?? line) ordered.push(char)
    ordered.push(...spare)
    line = []
    spare = []
  }
  const indexAt = (i: number) => (rows ? rows.order[i] : i)
  // A mark has a baseline of its own, and PDFium may put it behind the words that follow its letter.
  const letterBefore = (i: number) => {
    const textAt = (at: number) =>
      String.fromCodePoint(m.FPDFText_GetUnicode(textPage, indexAt(at)) % 0x110000)
    let at = i - 1
    if (!isMark(textAt(at))) return at
    while (at > 0 && /^[\p{M} ]$/u.test(textAt(at))) at--
    return at
  }
  const goesOn = (i: number) =>
    i > 0 &&
    i < count - 2 &&
    m.FPDFText_GetUnicode(textPage, indexAt(i)) === RETURN &&
    isLevel(engine, textPage, indexAt(letterBefore(i)), indexAt(i + 2))
  for (let i = 0; i < count; i++) {
    const index = indexAt(i)
    const space = rows?.spaces.get(index)
    if (space !== undefined) {
      const part = space ? line : spare
      part.push({ index, text: ' ' })
      continue
    }
    if (goesOn(i)) {
      line.push({ index, text: ' ' })
      spare.push({ index: indexAt(++i), text: ' ' })
      continue
    }
    const code = m.FPDFText_GetUnicode(textPage, index)
    const text = code === PDFIUM_HYPHEN ? LINE_END_HYPHEN : String.fromCodePoint(code % 0x110000)
    const isLastSpace =
      text === ' ' && m.FPDFText_GetUnicode(textPage, indexAt(i + 1)) === RETURN && !goesOn(i + 1)
    const endsLine = isLastSpace || /[\r\n\ufffe]/.test(text)
    if (endsLine) endLine()
    const target = endsLine ? ordered : line
    target.push({ index, text })
  }
  endLine()
  return ordered
}

/**
 * Whether two letters share a level baseline. Between the parts of a right-to-left line PDFium may see a line
 * break.
 */
function isLevel({ m, mem }: PdfEngine, textPage: number, a: number, b: number): boolean {
  return mem.with(16, ptr => {
    const baselines = [a, b].map(index => {
      const isLetter = m.FPDFText_GetUnicode(textPage, index) > 32
      if (!isLetter || m.FPDFText_GetCharAngle(textPage, index) !== 0) return Number.NaN
      m.FPDFText_GetCharOrigin(textPage, index, ptr, ptr + 8)
      return mem.f64(ptr, 1)
    })
    return Math.abs(baselines[0] - baselines[1]) < 0.01
  })
}

/**
 * Parts of a line that stand far apart and run in different directions: each column has an order of its own,
 * and the numbers in it belong to it. The spaces between two columns are a part, too.
 */
function columnsOf(units: Unit[], rtl: boolean): Column[] {
  const inked = [...units.keys()].filter(i => units[i].text.trim())
  const gaps = inked.slice(1).map((i, n) => units[i].from - units[inked[n]].to)
  const wordGaps = gaps.filter((_, n) => inked[n + 1] > inked[n] + 1).sort((a, b) => a - b)
  // In a justified line all gaps may be wide.
  const usual = wordGaps.length > 1 ? wordGaps[(wordGaps.length - 1) >> 1] : 0
  const columns: Column[] = []
  let start = 0
  for (const [n, i] of inked.entries()) {
    const isWide = gaps[n] > units[i].height * COLUMN_GAP && gaps[n] > 2 * usual
    if (!isWide && n < inked.length - 1) continue
    const part = units.slice(start, isWide ? i + 1 : undefined)
    const runsLeft = /\p{L}/u.test(joined(part)) ? readsRightToLeft(joined(part), rtl) : rtl
    const last = columns.at(-1)
    const spaces = last ? units.slice(last.end, start) : []
    if (last?.rtl === runsLeft) {
      last.units.push(...spaces, ...part)
      last.end = i + 1
    } else {
      if (spaces.length) columns.push({ units: spaces, rtl, end: start })
      columns.push({ units: part, rtl: runsLeft, end: i + 1 })
    }
    start = inked[n + 1]
  }
  return columns
}

/** A bracket may have been mirrored on the way. */
function charsOf({ text, chars }: Unit): TextChar[] {
  return chars.length === 1 ? [{ ...chars[0], text }] : chars
}

/** A line from left to right; null when its characters don't share a baseline. Needless spaces become `spare`. */
function visualUnits(
  engine: PdfEngine,
  textPage: number,
  line: TextChar[],
  spare: TextChar[]
): Unit[] | null {
  const { m, mem } = engine
  const first = line.find(({ text }) => hasRightToLeft(text))!
  const angle = m.FPDFText_GetCharAngle(textPage, first.index)
  // PDFium measures this angle clockwise.
  const [cos, sin] = [Math.cos(angle), -Math.sin(angle)]
  const byOrigin = new Map<string, Unit>()
  const spaces: TextChar[] = []
  let [top, bottom] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY]
  mem.with(16, ptr => {
    for (const char of line) {
      m.FPDFText_GetCharOrigin(textPage, char.index, ptr, ptr + 8)
      const origin = `${mem.f64(ptr)} ${mem.f64(ptr, 1)} ${char.text === ' '}`
      m.FPDFText_GetLooseCharBox(textPage, char.index, ptr)
      const [x1, y1, x2, y2] = [0, 1, 2, 3].map(i => mem.f32(ptr, i))
      // In right-to-left text PDFium forgets which spaces it generated, but their boxes are points.
      if (char.text === ' ' && x1 === x2 && y1 === y2) {
        spaces.push(char)
        continue
      }
      const along = [x1 * cos + y1 * sin, x2 * cos + y2 * sin]
      const across = [y1 * cos - x1 * sin, y2 * cos - x2 * sin]
      if (/\p{L}/u.test(char.text)) {
        top = Math.min(top, Math.max(...across))
        bottom = Math.max(bottom, Math.min(...across))
      }
      const [from, to] = [Math.min(...along), Math.max(...along)]
      const height = Math.max(...across) - Math.min(...across)
      const unit = byOrigin.get(origin) ?? { text: '', chars: [], from, to, height }
      byOrigin.set(origin, unit)
      unit.chars.push(char)
      unit.text += char.text
      unit.from = Math.min(unit.from, from)
      unit.to = Math.max(unit.to, to)
    }
  })
  if (bottom > top) return null
  for (const unit of byOrigin.values())
    if (isTurned(unit.text)) {
      unit.chars.reverse()
      unit.text = joined(unit.chars)
    }
  const units = withMarksAttached([...byOrigin.values()]).sort((a, b) => middle(a) - middle(b))
  return withSignsAttached(withBracketsAsDrawn(withSpaces(units, spaces, spare)))
}

/** Puts each mark behind the letter that it stands on. */
function withMarksAttached(units: Unit[]): Unit[] {
  const bases = units.filter(({ text }) => !isMark(text))
  const letters = bases.filter(({ text }) => /\p{L}/u.test(text))
  if (!letters.length) return units
  for (const mark of units.filter(({ text }) => isMark(text))) {
    const distance = ({ from, to }: Unit) => Math.max(from - middle(mark), middle(mark) - to)
    letters.reduce((a, b) => (distance(b) < distance(a) ? b : a)).chars.push(...mark.chars)
  }
  for (const unit of letters) {
    if (unit.chars.length === 1) continue
    unit.chars = inCanonicalOrder(unit.chars)
    unit.text = joined(unit.chars)
  }
  return bases
}

/** PDFium leaves the marks of one letter in either order, before or behind it. */
function inCanonicalOrder(chars: TextChar[]): TextChar[] {
  const marks = chars.filter(({ text }) => isMark(text))
  const others = chars.filter(({ text }) => !isMark(text))
  if (others.length > 1 && !isMark(chars[0].text)) return chars
  const canonical = joined(marks).normalize('NFD')
  return [...others, ...marks.sort((a, b) => canonical.indexOf(a.text) - canonical.indexOf(b.text))]
}

/**
 * The spaces that PDFium made up have no place of their own: they go into the widest gaps. Those for which
 * no gap is left are spare, because it also sees some within a word or a number.
 */
function withSpaces(units: Unit[], spaces: TextChar[], spare: TextChar[]): Unit[] {
  const gapAfter = (i: number) =>
    !units[i + 1] || units[i].text === ' ' || units[i + 1].text === ' '
      ? -1e9
      : units[i + 1].from - units[i].to
  const widest = [...units.keys()].sort((a, b) => gapAfter(b) - gapAfter(a))
  const after = units.map(unit => [unit])
  const isGap = (i: number) => gapAfter(i) > units[i].height * LEAST_SPACE
  for (const [n, space] of spaces.entries()) {
    const i = widest[n]
    if (i !== undefined && isGap(i))
      after[i].push({ text: space.text, chars: [space], from: 0, to: 0, height: 0 })
    else spare.push(space)
  }
  return after.flat()
}

/** A sign to the left of a number is read before it, although the algorithm would put it behind. */
function withSignsAttached(units: Unit[]): Unit[] {
  const isSign = (i: number) =>
    /^[-+\u2212]$/.test(units[i]?.text) &&
    /^\d$/.test(units[i + 1]?.text) &&
    !units[i - 1]?.text.trim()
  return units.flatMap((unit, i) => {
    if (isSign(i)) return []
    return isSign(i - 1) ? { ...unit, chars: [...units[i - 1].chars, ...unit.chars] } : unit
  })
}

const BRACKETS = '()[]{}'

/**
 * Files disagree on whether a bracket in right-to-left text maps to the character that was typed or to
 * the one that is drawn. Its neighbours tell: a bracket opens towards the word that it touches.
 * Where that doesn't decide, it closes a bracket that is open.
 */
function withBracketsAsDrawn(units: Unit[]): Unit[] {
  const closeness = ({ text }: { text: string } = { text: ' ' }) =>
    /[\p{L}\p{N}]/u.test(text) ? 2 : text.trim() ? 1 : 0
  let open = 0
  return units.map((unit, i) => {
    const kind = unit.text.length === 1 ? BRACKETS.indexOf(unit.text) : -1
    if (kind < 0) return unit
    const towardsRight = closeness(units[i + 1]) - closeness(units[i - 1])
    const opens = towardsRight ? towardsRight > 0 : !open
    open = Math.max(0, open + (opens ? 1 : -1))
    return { ...unit, text: BRACKETS[(kind & ~1) + (opens ? 0 : 1)] }
  })
}
