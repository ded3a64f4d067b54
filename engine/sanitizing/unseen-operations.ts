// Finds the operations of a content stream that paint nothing a reader sees: invisible text, and what
// lies in hidden layers.
import { IDENTITY, type Matrix, multiply } from '../../common/matrix'
import { ContentScanner } from '../content/content-scanner'
import { PATH_PAINTING, PATH_POINTS, TEXT_SHOWING } from '../content/page-content'
import type { HiddenTest } from '../document/layer-visibility'
import { type EditedFile, named } from '../file/edited-file'
import { type PdfDict, type PdfValue, readValue } from '../file/pdf-syntax'
import { FillColors } from './fill-colors'

export interface Unseen {
  /** Whether invisible text is looked for. */
  text: boolean
  /** Given when layers are. */
  isHidden?: HiddenTest
}

/** The part of the graphics state that makes text invisible. A form XObject inherits it. */
export interface Ink {
  /** The text rendering mode. */
  mode: number
  fillAlpha: number
  strokeAlpha: number
  /** Inside a transparency group that is invisible as a whole. */
  inFaintGroup: boolean
}

export const PLAIN_INK: Ink = { mode: 0, fillAlpha: 1, strokeAlpha: 1, inFaintGroup: false }

/** Less opacity than this can't be seen. */
export const FAINT = 0.02

const CLIP_ONLY = 7

export function isInvisible({ mode, fillAlpha, strokeAlpha, inFaintGroup }: Ink): boolean {
  const [fills, strokes] = [mode % 4 === 0 || mode % 4 === 2, mode % 4 === 1 || mode % 4 === 2]
  return inFaintGroup || !((fills && fillAlpha >= FAINT) || (strokes && strokeAlpha >= FAINT))
}

interface PaintedObject {
  xobject: PdfValue | undefined
  ink: Ink
  /** To the space in which the content stream begins. */
  matrix: Matrix
}

/** Operations are known by their offsets in the stream. */
export interface Findings {
  /** Text-showing operations that go. */
  texts: Set<number>
  /** Those among them that are invisible text, rather than in a hidden layer. */
  invisible: Set<number>
  /** Some text that stays takes its position from text that goes. */
  movesText: boolean
  /** What stands in the place of other operations. */
  replacements: Map<number, string>
  /** The XObjects that stay, by the offset of their Do. */
  painted: Map<number, PaintedObject>
  colors: FillColors
}

const REPOSITIONING = new Set(['Td', 'TD', 'Tm', 'T*', 'BT', "'", '"'])

export function findUnseen(
  file: EditedFile,
  content: string,
  resources: PdfDict,
  inherited: Ink,
  { text, isHidden }: Unseen
): Findings {
  const found: Findings = {
    texts: new Set(),
    invisible: new Set(),
    movesText: false,
    replacements: new Map(),
    painted: new Map(),
    colors: new FillColors(file, resources)
  }
  const scan = new ContentScanner(content)
  const resource = (kind: string) => named(file.dict(resources.get(kind)), scan.operand())
  /** `clipping` lists the text that is part of the clipping path. */
  let state = { ink: inherited, matrix: IDENTITY, clipping: [] as number[] }
  const saved: (typeof state)[] = []
  const marks: { isLayer: boolean; hides: boolean }[] = []
  let path = { operations: [] as number[], clips: false }
  let followsRemoved = false

  const hidden = () => marks.at(-1)?.hides ?? false
  const setInk = (change: Partial<Ink>) => {
    state = { ...state, ink: { ...state.ink, ...change } }
  }
  // Letters that a picture or a gradient is painted through can be read like any others.
  const paint = () => {
    for (const offset of state.clipping.splice(0)) {
      found.texts.delete(offset)
      found.invisible.delete(offset)
      found.movesText = true
    }
  }
  const showText = () => {
    const invisible = text && isInvisible(state.ink)
    if (!invisible && !hidden()) {
      found.movesText ||= followsRemoved
      return paint()
    }
    followsRemoved = true
    found.texts.add(scan.start)
    // Some only move the text position.
    if (invisible && /\([^)]|<\s*\w/.test(scan.operand())) found.invisible.add(scan.start)
    if (state.ink.mode === CLIP_ONLY && !hidden())
      state = { ...state, clipping: [...state.clipping, scan.start] }
  }
  // Hidden content still changes the graphics state and clips (ISO 32000-1, 8.11.3.1).
  const endPath = () => {
    if (hidden()) {
      found.replacements.set(scan.start, path.clips ? 'n' : '')
      if (!path.clips) for (const offset of path.operations) found.replacements.set(offset, '')
    } else if (scan.op !== 'n') paint()
    path = { operations: [], clips: false }
  }
  const paintObject = () => {
    const xobject = scan.op === 'Do' ? resource('XObject') : undefined
    if (hidden() || isHidden?.(file.dict(xobject).get('OC'))) {
      found.replacements.set(scan.start, '')
      return
    }
    paint()
    if (xobject) found.painted.set(scan.start, { xobject, ink: state.ink, matrix: state.matrix })
  }
  const beginMark = () => {
    const isLayer = !!isHidden && scan.op === 'BDC' && scan.operand(1) === '/OC'
    const group = () => resource('Properties') ?? readValue(scan.operand(), 0)?.value
    marks.push({ isLayer, hides: hidden() || (isLayer && isHidden(group())) })
    if (isLayer) found.replacements.set(scan.start, '')
  }
  const setAlphas = (entries: PdfDict) => {
    if (entries.has('ca')) setInk({ fillAlpha: Number(file.resolve(entries.get('ca'))) })
    if (entries.has('CA')) setInk({ strokeAlpha: Number(file.resolve(entries.get('CA'))) })
  }

  while (scan.next()) {
    const { op } = scan
    if (text) found.colors.see(scan, state.ink.fillAlpha, state.matrix)
    if (REPOSITIONING.has(op)) followsRemoved = false
    if (PATH_POINTS.has(op)) path.operations.push(scan.start)
    else if (TEXT_SHOWING.has(op)) showText()
    else if (PATH_PAINTING.has(op)) endPath()
    else if (op === 'W' || op === 'W*') path.clips = true
    else if (op === 'q') saved.push(state)
    else if (op === 'Q') state = saved.pop() ?? state
    else if (op === 'cm')
      state = { ...state, matrix: multiply(scan.numbers(6) as Matrix, state.matrix) }
    else if (op === 'Tr') setInk({ mode: scan.numbers(1)[0] })
    else if (op === 'gs') setAlphas(file.dict(resource('ExtGState')))
    else if (op === 'Do' || op === 'BI' || op === 'sh') paintObject()
    else if (op === 'BMC' || op === 'BDC') beginMark()
    else if (op === 'EMC' && marks.pop()?.isLayer) found.replacements.set(scan.start, '')
  }
  return found
}
