// Parses a page's content stream into graphics objects (ISO 32000-1, 8.2). Each knows its byte
// range and graphics state, so it can be changed, removed or painted elsewhere with its original
// operators.

import { byName } from '../../common/by-name'
import { IDENTITY, type Matrix, multiply } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import { ContentScanner } from './content-scanner'

/** One operation that changes the graphics state, linked to the one before it. */
export interface StateOperation {
  text: string
  /**
   * The parameters it sets; a later operation on the same ones overrides it. Empty for cm and
   * clips.
   */
  sets: readonly string[]
  matrix?: Matrix
  /** For a clipping path: the CTM of its points. */
  pathCtm?: Matrix
  /** For a text clip: the indices of its text objects, and the graphics state at their ET. */
  clip?: { texts: readonly number[]; state: GraphicsState }
  before?: StateOperation
}

/** The graphics state at one offset of the content stream (ISO 32000-1, 8.4). */
export interface GraphicsState {
  readonly settings?: StateOperation
  /** The CTM. */
  readonly matrix: Matrix
  /** The last clip by text that is in force. */
  readonly textClip?: StateOperation
  readonly leading: number
  readonly rise: number
  readonly textMode: number
  /** Constant alpha for filling (ca) and stroking (CA). */
  readonly alphas: readonly [number, number]
  /** Whether a soft mask is in force, which lies where the CTM was when it was set. */
  readonly isMasked: boolean
  /** The text line matrix. */
  readonly line: Matrix
  /** The state that Q restores; `depth` counts the saved states. */
  readonly outer?: GraphicsState
  readonly depth: number
}

/** A marked-content sequence (ISO 32000-1, 14.6). */
export interface MarkedSequence {
  /** The byte range of its BMC or BDC operation. */
  readonly start: number
  readonly end: number
  /** The byte range of its EMC. */
  close?: { start: number; end: number }
  readonly inText: boolean
  readonly outer?: MarkedSequence
  readonly depth: number
}

export interface StreamPosition {
  readonly at: number
  readonly state: GraphicsState
  readonly mark?: MarkedSequence
  readonly inText: boolean
}

/** The operations that paint one page object, from `at` to `end`. */
export interface GraphicsObject extends StreamPosition {
  readonly type: number
  readonly op: string
  readonly end: number
  /** Whether the text matrix still equals the text line matrix here. */
  readonly startsLine: boolean
}

/** An operation that sets the text line matrix; `line` is the matrix before it. */
export interface LineMove {
  readonly at: number
  readonly line: Matrix
  /** Whether it moves relative to that matrix, as Td does and Tm doesn't. */
  readonly relative: boolean
}

/** What the parser needs to know of the page's resources. */
interface ResourceLookup {
  /** "/Image" or "/Form". */
  kindOf(xobject: string): string | undefined
  /** The ca and CA entries of an ExtGState. */
  alphasOf(state: string): [fill?: number, stroke?: number]
  /** Whether an ExtGState sets a soft mask; undefined when it leaves that as it is. */
  isMasked(state: string): boolean | undefined
}

export const FILL = ['fill space', 'fill color']
export const STROKE = ['stroke space', 'stroke color']
const STATE_OPERATORS = byName<readonly string[]>({
  w: ['width'],
  J: ['cap'],
  j: ['join'],
  M: ['miter'],
  d: ['dash'],
  ri: ['intent'],
  i: ['flatness'],
  g: FILL,
  rg: FILL,
  k: FILL,
  cs: FILL,
  sc: ['fill color'],
  scn: ['fill color'],
  G: STROKE,
  RG: STROKE,
  K: STROKE,
  CS: STROKE,
  SC: ['stroke color'],
  SCN: ['stroke color'],
  Tc: ['character spacing'],
  Tw: ['word spacing'],
  Tz: ['horizontal scaling'],
  TL: ['leading'],
  Tf: ['font'],
  Tr: ['rendering mode'],
  Ts: ['rise']
})
const NUMERIC = byName<keyof GraphicsState>({ TL: 'leading', Ts: 'rise', Tr: 'textMode' })
/** Path construction operators, and how many points each adds. */
export const PATH_POINTS = byName<number>({ m: 1, l: 1, c: 3, v: 3, y: 3, re: 4, h: 0 })
export const TEXT_SHOWING = new Set(['Tj', 'TJ', "'", '"'])
export const PATH_PAINTING = new Set(['f', 'F', 'f*', 'B', 'B*', 'b', 'b*', 'S', 's', 'n'])
/** Text rendering modes from 4 on add the glyphs to the clipping path. */
export const CLIPPING = 4

export class PageContent {
  readonly objects: GraphicsObject[] = []
  /** Before each object and after the last: the insertion point with the fewest open q, BT and BDC. */
  readonly gaps: StreamPosition[] = []
  readonly moves: LineMove[] = []
  /** Q operators without a matching q. */
  readonly unmatchedRestores: { start: number; end: number }[] = []
  private state: GraphicsState = {
    matrix: IDENTITY,
    leading: 0,
    rise: 0,
    textMode: 0,
    alphas: [1, 1],
    isMasked: false,
    line: IDENTITY,
    depth: 0
  }
  private mark?: MarkedSequence
  private inText = false
  private startsLine = true
  /** The text since BT that becomes part of the clipping path at ET. */
  private clipping: number[] = []
  private path = { start: -1, points: 0 }
  private clip = ''
  private gap: StreamPosition

  constructor(
    readonly text: string,
    private readonly names: ResourceLookup
  ) {
    this.gap = this.positionAt(0)
    const scan = new ContentScanner(text)
    while (scan.next()) {
      this.step(scan)
      const { state, mark, inText } = this
      if (this.path.start < 0 && this.costOf({ state, mark, inText }) < this.costOf(this.gap))
        this.gap = this.positionAt(scan.end)
    }
    this.gaps.push(this.positionAt(text.length))
  }

  /** The state at the end of the stream. */
  get end(): StreamPosition {
    return this.gaps[this.gaps.length - 1]
  }

  private positionAt(at: number): StreamPosition {
    const { state, mark, inText } = this
    return { at, state, mark, inText }
  }

  private costOf({ state, mark, inText }: Omit<StreamPosition, 'at'>): number {
    return (inText ? 1e6 : 0) + (mark?.depth ?? 0) * 1e3 + state.depth
  }

  private change(change: Partial<GraphicsState>): void {
    this.state = { ...this.state, ...change }
  }

  private set(sets: readonly string[], text: string, change: Partial<GraphicsState> = {}): void {
    const { settings } = this.state
    this.change({ ...change, settings: { text, sets, before: settings } })
  }

  private add(type: number, { op, end }: ContentScanner, start: number): void {
    this.gaps.push(this.gap)
    const { state, mark, inText, startsLine } = this
    this.objects.push({ at: start, state, mark, inText, type, op, end, startsLine })
    this.gap = this.positionAt(end)
  }

  private step(scan: ContentScanner): void {
    const { op, start, end } = scan
    const sets = STATE_OPERATORS.get(op)
    const points = PATH_POINTS.get(op)
    if (sets) this.setBy(scan, sets)
    else if (points !== undefined) {
      if (this.path.start < 0) this.path = { start, points: 0 }
      // Consecutive m operators leave only one point.
      if (op !== 'm' || !this.path.points) this.path.points += points
    } else if (op === 'W' || op === 'W*') this.clip = op
    else if (PATH_PAINTING.has(op)) this.paint(scan)
    else if (op === 'q') this.change({ outer: this.state, depth: this.state.depth + 1 })
    else if (op === 'Q') {
      if (this.state.outer) this.state = this.state.outer
      else this.unmatchedRestores.push({ start, end })
    } else if (op === 'cm') this.transform(scan.numbers(6) as Matrix)
    else if (op === 'gs') {
      const name = scan.operand()
      const [fill = this.state.alphas[0], stroke = this.state.alphas[1]] = this.names.alphasOf(name)
      const isMasked = this.names.isMasked(name) ?? this.state.isMasked
      this.set([`state ${name}`], this.text.slice(start, end), { alphas: [fill, stroke], isMasked })
    } else if (op === 'Do') {
      const kind = this.names.kindOf(scan.operand())
      if (kind === '/Image') this.add(OBJECT.image, scan, start)
      else if (kind === '/Form') this.add(OBJECT.form, scan, start)
    } else if (op === 'BI') this.add(OBJECT.image, scan, start)
    else if (op === 'sh') this.add(OBJECT.shading, scan, start)
    else if (op === 'BMC' || op === 'BDC') {
      const { mark: outer, inText } = this
      this.mark = { start, end, inText, outer, depth: (outer?.depth ?? 0) + 1 }
    } else if (op === 'EMC' && this.mark) {
      this.mark.close = { start, end }
      this.mark = this.mark.outer
    } else this.stepText(scan)
  }

  private setBy(scan: ContentScanner, sets: readonly string[]): void {
    const numeric = NUMERIC.get(scan.op)
    const [value] = scan.numbers(1)
    this.set(sets, this.text.slice(scan.start, scan.end), numeric && { [numeric]: value })
  }

  private transform(matrix: Matrix): void {
    const { settings } = this.state
    this.change({
      matrix: multiply(matrix, this.state.matrix),
      settings: { text: '', sets: [], matrix, before: settings }
    })
  }

  private paint(scan: ContentScanner): void {
    const { path, clip } = this
    this.path = { start: -1, points: 0 }
    this.clip = ''
    if (path.start < 0) return
    if (path.points > 1 && scan.op !== 'n') this.add(OBJECT.path, scan, path.start)
    if (!clip) return
    const { settings: before, matrix: pathCtm } = this.state
    const text = `${this.text.slice(path.start, scan.start)} n`
    this.change({ settings: { text, sets: [], pathCtm, before } })
  }

  private clipByText(): void {
    const { state, clipping: texts } = this
    if (!texts.length) return
    const textClip = { text: '', sets: [], clip: { texts, state }, before: state.settings }
    this.change({ settings: textClip, textClip })
    this.clipping = []
  }

  private stepText(scan: ContentScanner): void {
    const { op, start } = scan
    const { line, leading } = this.state
    const showsNextLine = op === "'" || op === '"'
    const relative = showsNextLine || op === 'Td' || op === 'TD' || op === 'T*'
    if (relative || op === 'Tm' || op === 'BT' || op === 'ET') {
      this.moves.push({ at: start, line, relative })
      this.startsLine = true
    }
    const moveLine = (x: number, y: number) =>
      this.change({ line: multiply([1, 0, 0, 1, x, y], line) })
    if (op === 'BT' || op === 'ET') {
      this.inText = op === 'BT'
      this.change({ line: IDENTITY })
      this.clipByText()
    } else if (op === 'Tm') this.change({ line: scan.numbers(6) as Matrix })
    else if (op === 'Td' || op === 'TD') {
      const [x, y] = scan.numbers(2)
      if (op === 'TD') this.set(['leading'], `${-y} TL`, { leading: -y })
      moveLine(x, y)
    } else if (relative) moveLine(0, -leading)
    if (op === '"') {
      this.set(['word spacing'], `${scan.operand(2)} Tw`)
      this.set(['character spacing'], `${scan.operand(1)} Tc`)
    }
    if ((op === 'Tj' || op === 'TJ' || showsNextLine) && SHOWS.test(scan.operand())) {
      if (this.state.textMode >= CLIPPING) this.clipping.push(this.objects.length)
      this.add(OBJECT.text, scan, start)
      this.startsLine = false
    }
  }
}

/** Whether some string in the operand isn't empty. */
const SHOWS = /\([^)]|<\s*[0-9a-f]/i

/** A mark with those around it, the outermost first. */
export function openMarks(mark: MarkedSequence | undefined): MarkedSequence[] {
  const marks: MarkedSequence[] = []
  for (let at = mark; at; at = at.outer) marks.unshift(at)
  return marks
}
