// Finds the position of every glyph in a content stream. PDFium knows the metrics of every font, so
// it is given a copy with only the text, each glyph in a marked-content sequence of its own.

import type { Matrix } from '../../common/matrix'
import { type AddObject, dictionary, type EditedFile, named } from '../file/edited-file'
import {
  hexString,
  type PdfDict,
  type PdfValue,
  stringBytes,
  toBytes,
  tokens,
  toText
} from '../file/pdf-syntax'
import type { PdfEngine } from '../pdf-engine'
import type { Bounds, Polygon, Spot } from '../polygons'
import { type CodeSplitter, codeSplitterOf, isVertical } from '../text/character-codes'
import { INVISIBLE } from '../text/text-layer'
import { ContentScanner } from './content-scanner'
import { hasEmptyString } from './empty-strings'
import { clipBounds } from './objects/object-clips'
import { TEXT_SHOWING } from './page-content'

export interface Glyph {
  code: string
  font: Font
  /** Absent when PDFium doesn't draw it. */
  place?: GlyphPosition
}

interface Font {
  value: PdfValue | undefined
  split: CodeSplitter
  /** Whether it is a Type 3 font, whose glyphs are content streams and can be of any size. */
  drawn: boolean
  /** Whether it uses vertical writing mode. */
  vertical: boolean
}

/** In the content stream's initial user space. */
export interface GlyphPosition {
  /** The glyph's bounding box; empty for a glyph that paints nothing. */
  ink: Polygon
  /** From text space; the translation is the glyph origin. */
  matrix: Matrix
  size: number
  /** Around the clipping paths that cut it off. */
  clip?: Bounds
  /** It belongs to a text layer: a picture shows the letter, about there. */
  isInvisible: boolean
}

/** What a text-showing operator shows: glyphs, and TJ adjustments between them. */
type AppearanceTextSpec = (Glyph | number)[]

/** The text state that a form XObject inherits from the content stream that paints it. */
export interface TextState {
  font?: PdfValue
  /** The operands of each text state operator, by operator. */
  settings: Record<string, string>
}

/** Operators that affect where glyphs are painted. */
const POSITIONING = new Set('q Q cm BT ET Tc Tw Tz TL Tf Tr Ts Td TD Tm T* gs'.split(' '))

/** Operators that construct a path. */
const PATH = new Set('m l c v y re h'.split(' '))

/** By the offset of each text-showing operation in the content stream. */
export type ShownTexts = Map<number, AppearanceTextSpec>

/** The glyphs of a content stream with their positions, or with those that PDFium has of them. */
export function positionedTexts(
  engine: PdfEngine,
  file: EditedFile,
  content: string,
  resources: PdfDict,
  state: TextState,
  areMisplaced = false
): ShownTexts {
  const needed = areMisplaced ? 'misplaced' : 'placed'
  const { texts, glyphs, marked } = readTexts(file, content, resources, state, needed)
  if (glyphs.length)
    file.asPdf(
      add => ({ page: textPage(file, marked, resources, state, add) }),
      docPtr => readPositions(engine, docPtr, glyphs)
    )
  return texts
}

/** The glyphs of a content stream, without positions; `marked` is the numbered copy for PDFium, if it is `needed`. */
export function readTexts(
  file: EditedFile,
  content: string,
  resources: PdfDict,
  state: TextState,
  needed?: 'placed' | 'misplaced'
): { texts: ShownTexts; glyphs: Glyph[]; marked: string } {
  const fonts = file.dict(resources.get('Font'))
  const states = file.dict(resources.get('ExtGState'))
  const known = new Map<PdfValue | undefined, Font>()
  const texts: ShownTexts = new Map()
  const glyphs: Glyph[] = []
  const out: string[] = []
  const saved: (PdfValue | undefined)[] = []
  let font = state.font
  let path = -1
  const scan = new ContentScanner(content)
  while (scan.next()) {
    const { op, start, end } = scan
    if (needed) {
      if (POSITIONING.has(op)) out.push(content.slice(start, end))
      const clips = op === 'W' || op === 'W*'
      if (clips && path >= 0) out.push(content.slice(path, end), 'n')
      if (!PATH.has(op)) path = -1
      else if (path < 0) path = start
    }
    if (op === 'q') saved.push(font)
    else if (op === 'Q' && saved.length) font = saved.pop()
    else if (op === 'Tf') font = named(fonts, scan.operand(1))
    else if (op === 'gs')
      font = file.list(file.dict(named(states, scan.operand())).get('Font'))[0] ?? font
    if (!TEXT_SHOWING.has(op)) continue
    const read = known.get(font) ?? readFont(file, font)
    known.set(font, read)
    const text = elementsOf(scan, read)
    texts.set(start, text)
    if (!needed) {
      for (const item of text) if (typeof item !== 'number') glyphs.push(item)
      continue
    }
    if (op === '"') out.push(`${scan.operand(2)} Tw ${scan.operand(1)} Tc`)
    if (op !== 'Tj' && op !== 'TJ') out.push('T*')
    let adjustments = ''
    for (const item of text) {
      if (typeof item === 'number') adjustments += `${item} `
      else {
        out.push(`/V <</I ${glyphs.length}>> BDC [${adjustments}${hexString(item.code)}] TJ EMC`)
        glyphs.push(item)
        adjustments = ''
      }
    }
    const isForgotten = needed === 'misplaced' && op === 'TJ' && hasEmptyString(scan.operand())
    if (adjustments && !isForgotten) out.push(`[${adjustments}] TJ`)
  }
  return { texts, glyphs, marked: out.join('\n') }
}

function readFont(file: EditedFile, value: PdfValue | undefined): Font {
  const dict = file.dict(value)
  const drawn = file.resolve(dict.get('Subtype')) === '/Type3'
  return { value, drawn, split: codeSplitterOf(file, dict), vertical: isVertical(file, dict) }
}

/** The glyphs and TJ adjustments of the current text-showing operation. */
function elementsOf(scan: ContentScanner, font: Font): AppearanceTextSpec {
  const operand = scan.operand()
  const elements = scan.op === 'TJ' ? Array.from(tokens(operand.slice(1, -1))) : [operand]
  return elements.flatMap((element): AppearanceTextSpec => {
    if (/^[(<]/.test(element)) return font.split(stringBytes(element)).map(code => ({ code, font }))
    const adjustment = Number(element)
    return element.trim() && adjustment ? [adjustment] : []
  })
}

/** A page dictionary that shows `text` with the same fonts and inherited text state. */
function textPage(
  file: EditedFile,
  text: string,
  resources: PdfDict,
  { font, settings }: TextState,
  add: AddObject
): PdfDict {
  const fonts = Array.from(file.dict(resources.get('Font')), ([name, own]): [string, PdfValue] => [
    name,
    withMeasuredGlyphs(file, own, add)
  ])
  const states = file.dict(resources.get('ExtGState'))
  const before = Object.entries(settings)
    .map(([op, operands]) => `${operands} ${op}\n`)
    .join('')
  const data = toBytes(before + text)
  const withFonts = Array.from(states, ([name, value]): [string, PdfValue] => {
    const own = file.dict(value).get('Font')
    const [font, size] = file.list(own)
    return [
      name,
      own ? dictionary({ Font: [withMeasuredGlyphs(file, font, add), size] }) : new Map()
    ]
  })
  return dictionary({
    MediaBox: ['0', '0', '1000', '1000'],
    Contents: add(dictionary({ Length: String(data.length) }), data),
    Resources: dictionary({
      Font: new Map(
        font ? [...fonts, [INHERITED_FONT, withMeasuredGlyphs(file, font, add)]] : fonts
      ),
      ExtGState: new Map(withFonts)
    })
  })
}

const GLYPH_BOX = /^(\s*\S+\s+\S+)(?:\s+\S+){4}\s+d1(?!\S)/

/** PDFium believes a Type 3 glyph that says how large it is, though it may be anywhere. It measures those that don't. */
function withMeasuredGlyphs(file: EditedFile, value: PdfValue, add: AddObject): PdfValue {
  const font = file.dict(value)
  if (file.resolve(font.get('Subtype')) !== '/Type3') return value
  const procs = Array.from(file.dict(font.get('CharProcs')), ([name, own]): [string, PdfValue] => {
    const proc = file.stream(own)
    const text = proc ? toText(file.decoded(proc)) : ''
    if (!GLYPH_BOX.test(text)) return [name, own]
    const data = toBytes(text.replace(GLYPH_BOX, '$1 d0'))
    return [name, add(dictionary({ Length: String(data.length) }), data)]
  })
  return new Map(font).set('CharProcs', new Map(procs))
}

/** Resource name for the font that a form XObject inherits. */
export const INHERITED_FONT = 'VelmInherited'

function readPositions(engine: PdfEngine, docPtr: number, glyphs: Glyph[]): void {
  const { m, mem } = engine
  const page = m.FPDF_LoadPage(docPtr, 0)
  mem.with(64, ptr => {
    const floats = (count: number) => Array.from({ length: count }, (_, i) => mem.f32(ptr, i))
    for (let k = m.FPDFPage_CountObjects(page) - 1; k >= 0; k--) {
      const object = m.FPDFPage_GetObject(page, k)
      const mark = m.FPDFPageObj_GetMark(object, 0)
      if (!m.FPDFPageObjMark_GetParamIntValue(mark, 'I', ptr)) continue
      const glyph = glyphs[mem.i32(ptr)]
      if (!glyph || !m.FPDFPageObj_GetMatrix(object, ptr)) continue
      const matrix = floats(6) as Matrix
      m.FPDFTextObj_GetFontSize(object, ptr)
      const size = mem.f32(ptr)
      const corners = m.FPDFPageObj_GetRotatedBounds(object, ptr) ? floats(8) : []
      const ink = [0, 2, 4, 6].map((i): Spot => [corners[i] ?? 0, corners[i + 1] ?? 0])
      const clip = clipBounds(engine, object) ?? undefined
      const isInvisible = m.FPDFTextObj_GetTextRenderMode(object) === INVISIBLE
      glyph.place = { ink, matrix, size, clip, isInvisible }
    }
  })
  m.FPDF_ClosePage(page)
}
