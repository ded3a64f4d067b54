// The glyphs of a page's text objects, with their codes, characters and positions. Positions are in the
// "frame": PDF space turned so that the edited text runs along the x axis, with y upwards.
import { OPENS_LINE } from '../../common/line-marks'
import { apply, invert, type Matrix, multiply } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import { ContentScanner } from '../content/content-scanner'
import { matrixOf, readingDirection } from '../content/objects/object-reading'
import { type GraphicsState, type MarkedSequence, openMarks } from '../content/page-content'
import type { PageStream } from '../content/page-stream'
import { named } from '../file/edited-file'
import {
  isStringToken,
  type PdfDict,
  type PdfValue,
  stringBytes,
  toBytes,
  tokens
} from '../file/pdf-syntax'
import { StructureTree } from '../file/structure-tree'
import type { PdfEngine } from '../pdf-engine'
import { type GlyphLetters, glyphLetters, type TextPage } from '../reading/glyph-letters'
import { PageFont, plainText } from './page-font'

interface GlyphStyle {
  /** The font's name operand. */
  font: string
  /** The size operand of Tf. */
  fontSize: number
  /** From text space to the frame, with horizontal scaling and without a translation. */
  matrix: Matrix
}

/** Glyphs that read as their ActualText, whatever their codes say (ISO 32000-1, 14.9.4). */
export interface Span {
  text: string
  /** The first object in it. */
  k: number
}

export interface Glyph {
  code: string
  text: string
  style: GlyphStyle
  x: number
  y: number
  /** In ems. */
  advance: number
  /** The text object that shows it. */
  k: number
  span?: Span
  /** A fill colour other than that of its object. */
  color?: string
  /** The operation that opens the marked content of its line. */
  mark?: string
}

export const sizeOf = ({ fontSize, matrix }: GlyphStyle): number =>
  Math.abs(fontSize) * Math.hypot(matrix[2], matrix[3])

export const widthOf = ({ advance, style }: Glyph): number =>
  advance * style.fontSize * style.matrix[0]

export const SOFT_HYPHEN = '\u00ad'

/** Whether a blank stands for a soft hyphen at which no line ends. The next letter is drawn over it. */
export const isSilent = ({ span, text }: Glyph): boolean =>
  span?.text === SOFT_HYPHEN && !text.trim()

/** The rotation from PDF space to a frame whose x axis has this direction. */
export function frameAlong(x: number, y: number): Matrix {
  const [cos, sin] = [x, y].map(part => part / Math.hypot(x, y))
  return [cos, -sin, sin, cos, 0, 0]
}

export class PageGlyphs {
  private readonly fonts = new Map<string, PageFont | undefined>()
  private readonly spans = new Map<MarkedSequence, Span>()
  private readonly properties = new Map<MarkedSequence, { tag: string; properties: PdfDict }>()
  /** The structure elements of the page's marked content, by MCID. */
  private elements?: PdfValue[]
  /** The character codes and TJ adjustments of each text object. */
  private readonly shown: (string | number)[][]

  /** The first object in each font. */
  private readonly firsts = new Map<string, number>()
  /** What the page tells of the letters of its bitmap fonts. */
  private letters?: GlyphLetters

  /** `loaded` is PDFium's same page, and `handles` are its objects. */
  constructor(
    readonly engine: PdfEngine,
    readonly stream: PageStream,
    private readonly loaded: TextPage,
    readonly handles: number[]
  ) {
    const { objects, text } = stream.content
    this.shown = objects.map(({ type, at, end, state }, k) => {
      const name = type === OBJECT.text ? textState(state).font : ''
      const font = name && this.font(name)
      if (!font) return []
      if (!this.firsts.has(name)) this.firsts.set(name, k)
      const elements = elementsOf(text.slice(at, end), font)
      for (const code of elements)
        if (typeof code === 'string') font.uses.set(code, (font.uses.get(code) ?? 0) + 1)
      return elements
    })
  }

  font(name: string): PageFont | undefined {
    if (!this.fonts.has(name)) {
      const { resources, file } = this.stream
      const value = named(resources.get('Font') ?? new Map(), name)
      this.fonts.set(
        name,
        file.dict(value).size
          ? new PageFont(this.engine, file, value!, code => this.letterIn(name, code))
          : undefined
      )
    }
    return this.fonts.get(name)
  }

  private letterIn(font: string, code: number): string | undefined {
    const { engine, handles, loaded } = this
    this.letters ??= glyphLetters(engine, loaded)
    const object = handles[this.firsts.get(font)!]
    return this.letters.letterIn(engine.m.FPDFTextObj_GetFont(object), code)
  }

  /** The name operand of a text object's font. */
  fontNameOf(k: number): string {
    return textState(this.stream.content.objects[k].state).font
  }

  /** The frame in which this object's text runs from left to right. */
  frameOf(k: number): Matrix {
    const [x, y] = readingDirection(
      this.engine,
      this.handles[k],
      matrixOf(this.engine, this.handles[k])
    )
    const sign = Math.sign(textState(this.stream.content.objects[k].state).fontSize) || 1
    return frameAlong(x * sign, y * sign)
  }

  /** The glyphs of a text object (ISO 32000-1, 9.4.4). */
  glyphsOf(k: number, frame: Matrix): Glyph[] {
    const {
      font: name,
      fontSize,
      charSpacing,
      wordSpacing
    } = textState(this.stream.content.objects[k].state)
    const font = this.font(name)!
    const toFrame = multiply(matrixOf(this.engine, this.handles[k]), frame)
    const style: GlyphStyle = {
      font: name,
      fontSize,
      matrix: toFrame.with(4, 0).with(5, 0) as Matrix
    }
    const span = this.spanOf(k) ?? this.softHyphenOf(k, font)
    const glyphs: Glyph[] = []
    let along = 0
    for (const code of this.shown[k]) {
      if (typeof code === 'number') {
        // PDFium's origin of the object already includes the adjustments before its first glyph.
        if (glyphs.length) along -= (code * fontSize) / 1000
        continue
      }
      const { text, advance } = font.info(code)
      const [x, y] = apply(toFrame, along, 0)
      glyphs.push({ code, text, style, x, y, advance, k, span })
      along += advance * fontSize + charSpacing + (code === ' ' ? wordSpacing : 0)
    }
    return glyphs
  }

  /** The Tm operands that put a glyph at its position, under the CTM of object `k`. */
  textMatrixFor({ style, x, y }: Glyph, k: number, frame: Matrix): Matrix {
    const [a, b, c, d] = style.matrix
    const ctm = this.stream.content.objects[k].state.matrix
    return multiply([a, b, c, d, x, y], invert(multiply(ctm, frame)))
  }

  /** The tag and property list of a marked-content sequence. */
  propertiesOf(mark: MarkedSequence): { tag: string; properties: PdfDict } {
    const { stream, properties } = this
    if (!properties.has(mark))
      properties.set(mark, stream.propertiesOf(stream.content.text.slice(mark.start, mark.end)))
    return properties.get(mark)!
  }

  /** The sequences around an object that have an ActualText, the outermost first. */
  actualTextMarks(k: number): MarkedSequence[] {
    return openMarks(this.stream.content.objects[k].mark).filter(mark =>
      this.propertiesOf(mark).properties.has('ActualText')
    )
  }

  /** The sequence that ties an object to the structure tree. */
  tagOf(k: number): MarkedSequence | undefined {
    return openMarks(this.stream.content.objects[k].mark).findLast(mark =>
      this.propertiesOf(mark).properties.has('MCID')
    )
  }

  /** The sequences around an object that tell which line of which block it is part of. */
  lineMarks(k: number): MarkedSequence[] {
    return openMarks(this.stream.content.objects[k].mark).filter(
      mark => mark.close && OPENS_LINE.test(this.stream.content.text.slice(mark.start, mark.end))
    )
  }

  private spanOf(k: number): Span | undefined {
    const mark = this.actualTextMarks(k).at(-1)
    if (!mark) return undefined
    const token = this.stream.file.resolve(this.propertiesOf(mark).properties.get('ActualText'))
    const read = typeof token === 'string' && isStringToken(token) ? decode(token) : ''
    const text = read === SOFT_HYPHEN ? read : plainText(read)
    // The text of several words can't be shared out among their glyphs, so these speak for themselves.
    // So do the dots of a leader, whose ActualText is often a tab and characters that stand for nothing.
    if (!text || /\S \S|[\p{Cc}\ufffd]/u.test(text)) return undefined
    if (!this.spans.has(mark)) this.spans.set(mark, { text, k })
    return this.spans.get(mark)
  }

  /** Of a hyphen that only divides a word, the structure tree may say so instead. */
  private softHyphenOf(k: number, font: PageFont): Span | undefined {
    const [code, ...others] = this.shown[k]
    const isHyphen = typeof code === 'string' && !others.length && font.info(code).text === '-'
    const mark = isHyphen && this.tagOf(k)
    if (!mark) return undefined
    const { file } = this.stream
    const owner = new Map([['StructParents', this.stream.entry('StructParents') ?? '']])
    this.elements ??= new StructureTree(file).elementsOf(owner)
    const mcid = Number(file.resolve(this.propertiesOf(mark).properties.get('MCID')))
    const said = file.resolve(file.dict(this.elements[mcid]).get('ActualText'))
    const isSoft = typeof said === 'string' && isStringToken(said) && decode(said) === SOFT_HYPHEN
    return isSoft ? { text: SOFT_HYPHEN, k } : undefined
  }
}

function decode(token: string): string {
  const bytes = stringBytes(token)
  return bytes.startsWith('\xfe\xff') ? new TextDecoder('utf-16be').decode(toBytes(bytes)) : bytes
}

function elementsOf(operation: string, font: PageFont): (string | number)[] {
  const scan = new ContentScanner(operation)
  scan.next()
  const operand = scan.operand()
  const elements = scan.op === 'TJ' ? Array.from(tokens(operand.slice(1, -1))) : [operand]
  return elements.flatMap((token): (string | number)[] =>
    isStringToken(token) ? font.split(stringBytes(token)) : Number(token) ? [Number(token)] : []
  )
}

interface TextState {
  font: string
  fontSize: number
  charSpacing: number
  wordSpacing: number
}

const INITIAL: TextState = { font: '', fontSize: 0, charSpacing: 0, wordSpacing: 0 }
const textStates = new WeakMap<object, TextState>()

/** Remembered for each operation: a page may set its font once, before thousands of others. */
function textState({ settings }: GraphicsState): TextState {
  const unread = []
  let at = settings
  for (; at && !textStates.has(at); at = at.before) unread.push(at)
  let state = at ? textStates.get(at)! : INITIAL
  for (const operation of unread.reverse()) {
    const scan = new ContentScanner(operation.sets.length ? operation.text : '')
    scan.next()
    const [value] = scan.numbers(1)
    if (scan.op === 'Tf') state = { ...state, font: scan.operand(1), fontSize: value }
    else if (scan.op === 'Tc') state = { ...state, charSpacing: value }
    else if (scan.op === 'Tw') state = { ...state, wordSpacing: value }
    textStates.set(operation, state)
  }
  return state
}
