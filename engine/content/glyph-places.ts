// Where the characters of page content stand. PDFium is asked, which knows every font: it gets the text
// alone, with each character marked.

import { type AddObject, dictionary, type EditedFile, named } from '../file/edited-file'
import {
  hexString,
  type PdfDict,
  type PdfValue,
  stringBytes,
  toBytes,
  tokens
} from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import type { Matrix } from '../matrix'
import type { Polygon, Spot } from '../polygons'
import { type CodeSplitter, codesOf, isVertical } from '../text/text-codes'
import { ContentScanner } from './content-scanner'

export interface Glyph {
  code: string
  font: Font
  /** Absent when PDFium doesn't draw it. */
  place?: GlyphPlace
}

interface Font {
  value: PdfValue | undefined
  split: CodeSplitter
  /** Whether its characters are page content of their own, of any size. */
  drawn: boolean
  /** Whether its text runs downwards. */
  vertical: boolean
}

/** All in the space of the content. */
export interface GlyphPlace {
  /** The box around its ink; without area when it has none. */
  ink: Polygon
  /** From text space; its last two numbers are where the character begins. */
  matrix: Matrix
  size: number
}

/** What a text operator shows: characters, and the steps between them. */
export type ShownText = (Glyph | number)[]

/** The text state that a form takes over from the content that shows it. */
export interface TextState {
  font?: PdfValue
  /** Operators with their operands. */
  settings: Record<string, string>
}

/** What decides where text stands. */
const PLACING = new Set('q Q cm BT ET Tc Tw Tz TL Tf Tr Ts Td TD Tm T* gs'.split(' '))
const SHOWING = new Set(['Tj', 'TJ', "'", '"'])

/** By the place in the content where each operation begins that shows text. */
export type ShownTexts = Map<number, ShownText>

/** Finds out where the characters of this content stand. */
export function placedTexts(
  host: EngineHost,
  file: EditedFile,
  content: string,
  resources: PdfDict,
  state: TextState
): ShownTexts {
  const { texts, glyphs, marked } = readTexts(file, content, resources, state)
  if (glyphs.length)
    file.asPdf(
      add => ({ page: textPage(file, marked, resources, state, add) }),
      docPtr => readPlaces(host, docPtr, glyphs)
    )
  return texts
}

/** The text of this content; `marked` is the text alone, with the number of each character. */
export function readTexts(
  file: EditedFile,
  content: string,
  resources: PdfDict,
  state: TextState
): { texts: ShownTexts; glyphs: Glyph[]; marked: string } {
  const fonts = file.dict(resources.get('Font'))
  const states = file.dict(resources.get('ExtGState'))
  const known = new Map<PdfValue | undefined, Font>()
  const texts: ShownTexts = new Map()
  const glyphs: Glyph[] = []
  const out: string[] = []
  const saved: (PdfValue | undefined)[] = []
  let font = state.font
  const scan = new ContentScanner(content)
  while (scan.next()) {
    const { op, start, end } = scan
    if (PLACING.has(op)) out.push(content.slice(start, end))
    if (op === 'q') saved.push(font)
    else if (op === 'Q' && saved.length) font = saved.pop()
    else if (op === 'Tf') font = named(fonts, scan.operand(1))
    else if (op === 'gs')
      font = file.list(file.dict(named(states, scan.operand())).get('Font'))[0] ?? font
    if (!SHOWING.has(op)) continue
    const read = known.get(font) ?? readFont(file, font)
    known.set(font, read)
    if (op === '"') out.push(`${scan.operand(2)} Tw ${scan.operand(1)} Tc`)
    if (op !== 'Tj' && op !== 'TJ') out.push('T*')
    const text = elementsOf(scan, read)
    texts.set(start, text)
    let steps = ''
    for (const item of text) {
      if (typeof item === 'number') steps += `${item} `
      else {
        out.push(`/V <</I ${glyphs.length}>> BDC [${steps}${hexString(item.code)}] TJ EMC`)
        glyphs.push(item)
        steps = ''
      }
    }
    if (steps) out.push(`[${steps}] TJ`)
  }
  return { texts, glyphs, marked: out.join('\n') }
}

function readFont(file: EditedFile, value: PdfValue | undefined): Font {
  const dict = file.dict(value)
  const drawn = file.resolve(dict.get('Subtype')) === '/Type3'
  return { value, drawn, split: codesOf(file, dict), vertical: isVertical(file, dict) }
}

/** The characters that a text operator shows, and the steps that it makes between them. */
function elementsOf(scan: ContentScanner, font: Font): ShownText {
  const operand = scan.operand()
  const parts = scan.op === 'TJ' ? Array.from(tokens(operand.slice(1, -1))) : [operand]
  return parts.flatMap((part): ShownText => {
    if (/^[(<]/.test(part)) return font.split(stringBytes(part)).map(code => ({ code, font }))
    const step = Number(part)
    return part.trim() && step ? [step] : []
  })
}

/** A page that shows this text as the content would. */
function textPage(
  file: EditedFile,
  text: string,
  resources: PdfDict,
  { font, settings }: TextState,
  add: AddObject
): PdfDict {
  const fonts = file.dict(resources.get('Font'))
  const states = file.dict(resources.get('ExtGState'))
  const before = Object.entries(settings)
    .map(([op, operands]) => `${operands} ${op}\n`)
    .join('')
  const data = toBytes(before + text)
  const withFonts = Array.from(states, ([name, value]): [string, PdfValue] => {
    const own = file.dict(value).get('Font')
    return [name, own ? dictionary({ Font: own }) : new Map()]
  })
  return dictionary({
    MediaBox: ['0', '0', '1000', '1000'],
    Contents: add(dictionary({ Length: String(data.length) }), data),
    Resources: dictionary({
      Font: font ? new Map([...fonts, [INHERITED_FONT, font]]) : fonts,
      ExtGState: new Map(withFonts)
    })
  })
}

/** The name of the font that is chosen before the content begins. */
export const INHERITED_FONT = 'VelmInherited'

function readPlaces({ m, mem }: EngineHost, docPtr: number, glyphs: Glyph[]): void {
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
      glyph.place = { ink, matrix, size }
    }
  })
  m.FPDF_ClosePage(page)
}
