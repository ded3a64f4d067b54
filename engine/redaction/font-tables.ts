// The tables of a font in the file, such as its widths, with only some of its character codes.
import { codeNumber, readToUnicode, withCodes } from '../editing/to-unicode'
import { decodeName, type EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, toText } from '../file/pdf-syntax'
import { descriptorWith } from './embedded-glyphs'

/** Whether a table that lists these codes lists no others than a document uses or has used. */
type Tells = (listed: number[]) => boolean

/**
 * The font without what its tables say of other codes than the shown ones. A table that has more than was ever shown
 * says nothing of the text, unless it belongs to a subset, which was made for that text.
 */
export function withLetters(
  file: EditedFile,
  font: PdfDict,
  shown: Set<string>,
  redacted: Set<string>,
  hasOwnProgram: boolean
): PdfDict {
  const kept = new Set(Array.from(shown, codeNumber))
  const known = new Set([...kept, ...Array.from(redacted, codeNumber)])
  const isSubset = /^\/[A-Z]{6}\+/.test(String(file.resolve(font.get('BaseFont'))))
  const tells: Tells = listed => isSubset || listed.every(code => known.has(code))
  const texts = readToUnicode(file.joined(font.get('ToUnicode')))
  // Readers find the gaps between words by a space's width, even if no text shows a space.
  const isSpace = (code: number) =>
    texts.has(code) ? texts.get(code) === ' ' : code === 32 && font.has('Widths')
  const isKept = (code: number) => kept.has(code) || isSpace(code)
  const rest = new Map(font)
  for (const [key, table] of [
    ['ToUnicode', unicodeTable(file, font, isKept, tells)],
    ['Widths', simpleWidths(file, font, isKept, tells)],
    ['Encoding', encoding(file, font, isKept, tells)],
    ['DescendantFonts', descendants(file, font, isKept, tells)]
  ] as const)
    if (table) rest.set(key, table)
  const descriptor = isSubset && hasOwnProgram && descriptorWith(file, font, kept)
  if (!descriptor) return rest
  const [descendant] = file.list(rest.get('DescendantFonts'))
  if (!descendant) return rest.set('FontDescriptor', descriptor)
  const cidFont = new Map(file.dict(descendant)).set('FontDescriptor', descriptor)
  return rest.set('DescendantFonts', [file.add(cidFont)])
}

type IsKept = (code: number) => boolean

function unicodeTable(file: EditedFile, font: PdfDict, isKept: IsKept, tells: Tells) {
  const table = file.stream(font.get('ToUnicode'))
  const text = table ? toText(file.decoded(table)) : ''
  const listed = [...readToUnicode(text).keys()]
  if (!table || listed.every(isKept) || !tells(listed)) return null
  return file.addCompressed(file.dict(table.value), withCodes(text, isKept))
}

function simpleWidths(file: EditedFile, font: PdfDict, isKept: IsKept, tells: Tells) {
  const first = Number(file.resolve(font.get('FirstChar'))) || 0
  const widths = file.numbers(font.get('Widths'))
  const listed = widths.flatMap((width, i) => (width ? first + i : []))
  if (listed.every(isKept) || !tells(listed)) return null
  return file.list(font.get('Widths')).map((width, i) => (isKept(first + i) ? width : '0'))
}

/** The glyph names of a simple font. */
function encoding(file: EditedFile, font: PdfDict, isKept: IsKept, tells: Tells) {
  const dict = file.dict(font.get('Encoding'))
  const listed: number[] = []
  let code = 0
  const names = file.list(dict.get('Differences')).map((item): PdfValue => {
    const value = file.resolve(item) ?? '0'
    if (typeof value !== 'string' || !value.startsWith('/')) {
      code = Number(value)
      return value
    }
    if (decodeName(value) !== '/.notdef') listed.push(code)
    return isKept(code++) ? value : '/.notdef'
  })
  if (listed.every(isKept) || !tells(listed)) return null
  return new Map(dict).set('Differences', names)
}

/** The widths of a composite font, if its codes are its CIDs (ISO 32000-1, 9.7.4.3). */
function descendants(file: EditedFile, font: PdfDict, isKept: IsKept, tells: Tells) {
  const [descendant] = file.list(font.get('DescendantFonts'))
  const cidFont = file.dict(descendant)
  if (!/^\/Identity-[HV]$/.test(String(file.resolve(font.get('Encoding'))))) return null
  const items = file.list(cidFont.get('W')).map(item => file.resolve(item) ?? '0')
  const widths = new Map<number, PdfValue>()
  for (let i = 0; i < items.length; ) {
    const [first, next, width] = [Number(items[i]), items[i + 1], items[i + 2]]
    if (Array.isArray(next)) {
      for (const [k, own] of next.entries()) widths.set(first + k, own)
      i += 2
    } else {
      if (width === undefined || Number(next) - first > MOST_CIDS) return null
      for (let cid = first; cid <= Number(next); cid++) widths.set(cid, width)
      i += 3
    }
  }
  const listed = [...widths.keys()]
  if (listed.every(isKept) || !tells(listed)) return null
  const W = listed.filter(isKept).flatMap((cid): PdfValue[] => [String(cid), [widths.get(cid)!]])
  return [file.add(new Map(cidFont).set('W', W))]
}

const MOST_CIDS = 0xffff
