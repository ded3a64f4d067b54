// The logical order of a page's characters where it has right-to-left text. PDFium turns such lines
// around by a rule of thumb, which reverses the Latin words and numbers in them, so the order is worked
// out again here from where the characters stand.
import {
  hasRightToLeft,
  isMostlyRightToLeft,
  logicalOrder,
  readsRightToLeft
} from '../../common/bidi'
import type { EngineHost } from '../host'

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
}

/** Stands for the hyphen and the line break in a word hyphenated at a line end. */
export const LINE_END_HYPHEN = '\ufffe'
const PDFIUM_HYPHEN = 2
const RETURN = 13

const isMark = (text: string) => /^\p{M}+$/u.test(text)
const middle = ({ from, to }: Unit) => (from + to) / 2
const joined = (parts: { text: string }[]) => parts.map(({ text }) => text).join('')

/** All characters of a text page in logical order; null where PDFium's own order is right. */
export function readingOrder(host: EngineHost, textPage: number): TextChar[] | null {
  const { m, mem } = host
  const count = textPage ? m.FPDFText_CountChars(textPage) : 0
  if (count <= 0) return null
  const all = mem.with((count * 2 + 1) * 2, ptr =>
    m.FPDFText_GetText(textPage, 0, count, ptr) > 1 ? m.pdfium.UTF16ToString(ptr) : ''
  )
  if (!hasRightToLeft(all)) return null
  const mostlyRtl = isMostlyRightToLeft(all)
  const ordered: TextChar[] = []
  let line: TextChar[] = []
  let rtl = false
  const endLine = () => {
    const units = hasRightToLeft(joined(line)) && visualUnits(host, textPage, line)
    // A line with a word of each direction at its ends goes by the page, or by the line before it.
    if (line.length) rtl = !!units && readsRightToLeft(joined(units), mostlyRtl || rtl || undefined)
    const logical = units && logicalOrder(units, rtl)
    for (const char of logical ? logical.flatMap(charsOf) : line) ordered.push(char)
    line = []
  }
  for (let index = 0; index < count; index++) {
    const code = m.FPDFText_GetUnicode(textPage, index)
    const text = code === PDFIUM_HYPHEN ? LINE_END_HYPHEN : String.fromCodePoint(code % 0x110000)
    const isLastSpace = text === ' ' && m.FPDFText_GetUnicode(textPage, index + 1) === RETURN
    const endsLine = isLastSpace || /[\r\n\ufffe]/.test(text)
    if (endsLine) endLine()
    const target = endsLine ? ordered : line
    target.push({ index, text })
  }
  endLine()
  return ordered
}

/** A bracket may have been mirrored on the way. */
function charsOf({ text, chars }: Unit): TextChar[] {
  return chars.length === 1 ? [{ ...chars[0], text }] : chars
}

/** A line from left to right; null when its characters don't share a baseline. */
function visualUnits(host: EngineHost, textPage: number, line: TextChar[]): Unit[] | null {
  const { m, mem } = host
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
      const unit = byOrigin.get(origin) ?? { text: '', chars: [], from, to }
      byOrigin.set(origin, unit)
      unit.chars.push(char)
      unit.text += char.text
      unit.from = Math.min(unit.from, from)
      unit.to = Math.max(unit.to, to)
    }
  })
  if (bottom > top) return null
  const units = withMarksAttached([...byOrigin.values()]).sort((a, b) => middle(a) - middle(b))
  return withSignsAttached(withBracketsAsDrawn(withSpaces(units, spaces)))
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

/** The spaces that PDFium made up have no place of their own: they go into the widest gaps. */
function withSpaces(units: Unit[], spaces: TextChar[]): Unit[] {
  const gapAfter = (i: number) =>
    !units[i + 1] || units[i].text === ' ' || units[i + 1].text === ' '
      ? -1e9
      : units[i + 1].from - units[i].to
  const widest = [...units.keys()].sort((a, b) => gapAfter(b) - gapAfter(a))
  const after = units.map(unit => [unit])
  for (const [n, space] of spaces.entries())
    after[widest[n % widest.length]].push({ text: space.text, chars: [space], from: 0, to: 0 })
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
