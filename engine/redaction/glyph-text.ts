// What a content stream says, read from its character codes and ToUnicode CMaps. PDFium's text extraction
// sees no patterns or template pages, and misreads some fonts that other programs read.
import { shownPart } from '../content/clipped-text'
import { type Content, ContentWalker, mayPaintOthers } from '../content/content-walker'
import { type Glyph, positionedTexts, readTexts, type ShownTexts } from '../content/glyph-positions'
import { codeNumber } from '../editing/to-unicode'
import { readableFile } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { pageRefs } from '../file/page-tree'
import type { PdfDict } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pageNumbers } from '../pages/page-order'
import { type Bounds, boundsOf, rectangle, type Spot } from '../polygons'
import { textsByCode } from '../reading/page-fonts'
import type { Rect } from '../types'
import { shownRect } from './annot-texts'

interface GlyphReading {
  text: string
  /** For each UTF-16 unit of the text, the glyph that it comes from; none for a gap. */
  glyphs: (Glyph | undefined)[]
}

/** A TJ adjustment from this size on parts two words. */
const WORD_GAP = -200

/**
 * A word may or may not end where a text-showing operation does. Letters that are set one by one, with gaps between them,
 * may do so anywhere: what matches words takes a space without a width for either.
 */
const WAYS = [
  { between: '\n', gap: ' ' },
  { between: '', gap: ' ' },
  { between: '\u200b', gap: '\u200b' }
]

/**
 * The readings in so many of the ways. Codes that no CMap explains are taken for Latin-1; with `sureOnly`, just in the
 * standard fonts.
 */
export function glyphReadings(
  file: EditedFile,
  texts: ShownTexts,
  sureOnly = false,
  ways = 2
): GlyphReading[] {
  return WAYS.slice(0, ways).map(({ between, gap }) => {
    const reading: GlyphReading = { text: '', glyphs: [] }
    const add = (text: string, glyph?: Glyph) => {
      reading.text += text
      for (let i = 0; i < text.length; i++) reading.glyphs.push(glyph)
    }
    for (const items of texts.values()) {
      for (const item of items)
        if (typeof item !== 'number') add(textOfGlyph(file, item, sureOnly), item)
        else if (item <= WORD_GAP) add(gap)
      add(between)
    }
    return reading
  })
}

const unicodeMaps = new WeakMap<Glyph['font'], Map<number, string>>()

function textOfGlyph(file: EditedFile, { font, code }: Glyph, sureOnly: boolean): string {
  let map = unicodeMaps.get(font)
  if (!map) {
    map = inByteOrder(textsByCode(file, file.dict(font.value)).texts)
    unicodeMaps.set(font, map)
  }
  const number = codeNumber(code)
  const text = map.get(number)
  if (text !== undefined) return text.normalize('NFKC')
  return sureOnly && !isStandard(file, file.dict(font.value))
    ? '\ufffd'
    : String.fromCharCode(number)
}

const isStandard = (file: EditedFile, font: PdfDict) =>
  font.get('Subtype') === '/Type1' &&
  !font.has('FontDescriptor') &&
  !file.dict(font.get('Encoding')).has('Differences') &&
  !/Symbol|Dingbats/.test(String(font.get('BaseFont')))

/** Fewer ideographs than this may all end in a zero byte by chance. */
const FEWEST_SWAPPED = 4

/** Some producers write the CMap's UTF-16 with the low byte first, which turns Latin into ideographs. */
function inByteOrder(map: Map<number, string>): Map<number, string> {
  const isSwapped = (text: string) => text.length === 1 && text.charCodeAt(0) % 256 === 0
  if (map.size < FEWEST_SWAPPED || ![...map.values()].every(isSwapped)) return map
  return new Map(
    Array.from(map, ([code, text]) => [code, String.fromCharCode(text.charCodeAt(0) >> 8)])
  )
}

function pageIn(file: EditedFile, doc: OpenDocument, page: number) {
  const ref = pageRefs(file, pageNumbers(doc))[page]
  const dict = file.dict(ref)
  return { ref, dict, resources: file.dict(file.inherited(dict, 'Resources')) }
}

function contentOf(doc: OpenDocument, page: number) {
  const file = readableFile(doc)
  const { dict, resources } = pageIn(file, doc, page)
  return { file, text: file.joined(dict.get('Contents')), resources }
}

/** The readings of a page's own content stream; the last one only if words may be in parts. */
export function glyphTexts(doc: OpenDocument, page: number, areParted = false): string[] {
  const { file, text, resources } = contentOf(doc, page)
  const { texts } = readTexts(file, text, resources, { settings: {} })
  const ways = areParted ? WAYS.length : undefined
  return glyphReadings(file, texts, true, ways).map(reading => reading.text)
}

/** The readings of the forms, patterns, soft masks and Type 3 glyphs that a page paints. PDFium tells nothing of the last three. */
export function innerTexts(doc: OpenDocument, page: number): string[] {
  const file = readableFile(doc)
  const { ref, resources } = pageIn(file, doc, page)
  if (!mayPaintOthers(file, resources)) return []
  const texts: string[] = []
  const done = ({ kind, text, resources }: Content) => {
    // Most glyphs are outlines or bitmaps.
    if (kind === 'page' || (kind === 'glyph' && !text.includes('BT'))) return
    const shown = readTexts(file, text, resources, { settings: {} }).texts
    texts.push(...glyphReadings(file, shown, true).map(reading => reading.text))
  }
  new ContentWalker(file, { done }).page(ref)
  return texts.filter(text => text.trim())
}

export interface GlyphRange {
  /** Which of the page's `glyphTexts`. */
  reading: number
  start: number
  end: number
}

/** For each range, the boxes of its glyphs on the page as it shows. */
export function glyphRects(doc: OpenDocument, page: number, ranges: GlyphRange[]): Rect[][] {
  const { file, text, resources } = contentOf(doc, page)
  const texts = positionedTexts(doc.engine, file, text, resources, { settings: {} })
  const readings = glyphReadings(file, texts, true, WAYS.length)
  return ranges.map(({ reading, start, end }) =>
    linesOf(readings[reading].glyphs.slice(start, end)).map(line => shownRect(doc, page, line))
  )
}

/**
 * One box for each run of neighbours: a box for each glyph would give the word's shape away. Only a slanted run has these,
 * as its own box would cover all that lies beside it.
 */
function linesOf(glyphs: (Glyph | undefined)[]): Bounds[] {
  const lines: Spot[][][] = []
  let largest = 0
  for (const ink of glyphs.map(shownInk)) {
    const box = boundsOf(ink)
    const reach = Math.max(box.right - box.left, box.top - box.bottom)
    if (!(reach > 0)) continue
    largest = Math.max(largest, reach)
    const before = lines.at(-1)?.at(-1)?.at(-1)
    if (before && Math.hypot(before[0] - ink[0][0], before[1] - ink[0][1]) < NEIGHBOUR * reach)
      lines.at(-1)!.push(ink)
    else lines.push([ink])
  }
  return lines.flatMap(line => {
    const whole = boundsOf(line.flat())
    const isSlanted =
      Math.min(whole.right - whole.left, whole.top - whole.bottom) > SLANTED * largest
    return isSlanted ? line.map(boundsOf) : [whole]
  })
}

/** In sizes of its largest glyph, how high a line is that runs neither level nor upright. */
const SLANTED = 2

function shownInk(glyph: Glyph | undefined): Spot[] {
  const { ink = [], clip } = glyph?.place ?? {}
  return clip && ink.length ? rectangle(shownPart(boundsOf(ink), clip)) : ink
}

/** How far a glyph's neighbour may begin, in its own sizes. */
const NEIGHBOUR = 3
