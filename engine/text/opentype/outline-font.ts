// Builds an OpenType font out of glyph outlines, so that a browser can show text in the fonts that a PDF
// embeds: their own programs have no characters, or are in formats that browsers don't read.
import { BEZIER, MOVE, type PathPoint } from '../../content/objects/path-points'
import { type Tables, words, writeTables } from './sfnt'
import { wholeForms } from './whole-forms'

export interface OutlineGlyph {
  /** Several characters where they have a form of their own. */
  char: string
  /** In ems, like the points. */
  advance: number
  points: PathPoint[]
}

const EM = 1000
const [ASCENT, DESCENT] = [800, -200]
/** The strings that every CFF reader knows (Adobe Technical Note 5176, appendix A). */
const STANDARD_STRINGS = 391

const units = (ems: number) => Math.max(-0x7fff, Math.min(0x7fff, Math.round(ems * EM)))
const high = (value: number) => value >>> 16
const low = (value: number) => value & 0xffff
const ascii = (text: string) => Array.from(text, char => char.charCodeAt(0))

/** The `forms` are those of characters that look another way beside others: none of these shows by itself. */
export function outlineFont(glyphs: OutlineGlyph[], forms: OutlineGlyph[] = []): Uint8Array {
  const parts = [...new Set(forms.flatMap(({ char }) => Array.from(char)))]
  const hidden = parts.map((char): OutlineGlyph => ({ char, advance: 0, points: [] }))
  const sorted = [...glyphs, ...hidden].sort(
    (a, b) => a.char.codePointAt(0)! - b.char.codePointAt(0)!
  )
  const all = [...sorted, ...forms]
  const advances = [EM / 2, ...all.map(({ advance }) => Math.max(0, units(advance)))]
  const codes = sorted.map(({ char }) => char.codePointAt(0)!)
  const count = advances.length
  const widest = Math.max(...advances)
  const groups = codes.flatMap((code, i) => [
    high(code),
    low(code),
    high(code),
    low(code),
    0,
    i + 1
  ])
  const cmapLength = 16 + 2 * groups.length
  const mapping = [
    12,
    0,
    high(cmapLength),
    low(cmapLength),
    0,
    0,
    high(codes.length),
    low(codes.length)
  ]
  const box = [0, DESCENT, widest, ASCENT]
  const none = (length: number): number[] => new Array(length).fill(0)
  const tables: Tables = new Map([
    ['CFF ', cff(all)],
    ['cmap', words([0, 1, 3, 10, 0, 12, ...mapping, ...groups])],
    ['head', words([1, 0, 1, 0, 0, 0, 0x5f0f, 0x3cf5, 0, EM, ...none(8), ...box, 0, 8, 2, 0, 0])],
    ['hhea', words([1, 0, ASCENT, DESCENT, 0, widest, 0, 0, widest, 1, ...none(7), count])],
    ['hmtx', words(advances.flatMap(advance => [advance, 0]))],
    ['maxp', words([0, 0x5000, count])],
    ['name', words([0, 0, 6])],
    ['post', words([3, ...none(15)])],
    [
      'OS/2',
      words([
        ...[0, EM / 2, 400, 5, 0, ...none(11), ...none(5), ...none(8), 0, 0, 0x40],
        ...[codes[0], codes[codes.length - 1]].map(code => Math.min(code ?? 0, 0xffff)),
        ...[ASCENT, DESCENT, 0, ASCENT, -DESCENT]
      ])
    ]
  ])
  const glyphOf = new Map(sorted.map(({ char }, i) => [char, i + 1]))
  const whole = forms.map(({ char }, i) => ({
    parts: Array.from(char, one => glyphOf.get(one)!),
    glyph: sorted.length + i + 1
  }))
  if (whole.length) tables.set('GSUB', wholeForms(whole))
  return writeTables(tables)
}

/** The table "CFF " with one charstring for each glyph, after that of .notdef. */
function cff(glyphs: OutlineGlyph[]): Uint8Array {
  const names = index(glyphs.map((_, i) => ascii(`g${i}`)))
  const charset = glyphs.length ? [2, ...pair(STANDARD_STRINGS), ...pair(glyphs.length - 1)] : [0]
  const charStrings = index([[ENDCHAR], ...glyphs.map(({ points }) => charString(points))])
  // Header, name, top DICT and no subroutines: of the same length whatever the offsets are.
  const start = (offsets: number[]) => {
    const [toCharset, toCharStrings, toPrivate] = offsets.map(offset => [
      29,
      ...pair(high(offset)),
      ...pair(low(offset))
    ])
    const top = [...toCharset, 15, ...toCharStrings, 17, ...integer(0), ...toPrivate, 18]
    return [1, 0, 4, 4, ...index([ascii('Outlines')]), ...index([top]), ...names, 0, 0]
  }
  const atCharset = start([0, 0, 0]).length
  const atCharStrings = atCharset + charset.length
  const atPrivate = atCharStrings + charStrings.length
  return Uint8Array.from([
    ...start([atCharset, atCharStrings, atPrivate]),
    ...charset,
    ...charStrings
  ])
}

const pair = (value: number) => [(value >> 8) & 255, value & 255]

function index(items: number[][]): number[] {
  if (!items.length) return [0, 0]
  let at = 1
  const offsets = [at, ...items.map(item => (at += item.length))]
  return [
    ...pair(items.length),
    4,
    ...offsets.flatMap(offset => [...pair(high(offset)), ...pair(low(offset))]),
    ...items.flat()
  ]
}

const integer = (value: number) => (Math.abs(value) <= 107 ? [value + 139] : [28, ...pair(value)])

const [RLINETO, RRCURVETO, ENDCHAR, RMOVETO] = [5, 8, 14, 21]

/** Adobe Technical Note 5177: every operator takes the way from the point before. */
function charString(points: PathPoint[]): number[] {
  const bytes: number[] = []
  let [x, y] = [0, 0]
  points.forEach((point, i) => {
    const [nextX, nextY] = [units(point.x), units(point.y)]
    bytes.push(...integer(nextX - x), ...integer(nextY - y))
    ;[x, y] = [nextX, nextY]
    if (point.type === MOVE) bytes.push(RMOVETO)
    else if (point.type !== BEZIER) bytes.push(RLINETO)
    else if (isLastOfCurve(points, i)) bytes.push(RRCURVETO)
  })
  return [...bytes, ENDCHAR]
}

/** A curve has three points of its kind. */
function isLastOfCurve(points: PathPoint[], i: number): boolean {
  let first = i
  while (points[first - 1]?.type === BEZIER) first--
  return (i - first) % 3 === 2
}
