// A page's content taken apart by its objects. Every part knows where its words stand and what is set
// there, so that it can be changed, taken out or drawn elsewhere in the words of the original.

import { IDENTITY, type Matrix, multiply } from '../matrix'
import { ContentScanner } from './content-scanner'
import { OBJECT } from './content-types'

/** One thing that is set for all that is drawn after it, and what was set before. */
export interface Setting {
  text: string
  /** What it sets. A later setting of the same makes it needless; matrices and clips add up. */
  sets: readonly string[]
  matrix?: Matrix
  /** Texts that clip, by their parts, and what is set at their end. */
  clip?: { texts: readonly number[]; state: ContentState }
  before?: Setting
}

/** What is set at one place of the content. */
export interface ContentState {
  readonly settings?: Setting
  /** From user space to page space. */
  readonly matrix: Matrix
  /** The last clip by text that is in force. */
  readonly textClip?: Setting
  readonly leading: number
  readonly rise: number
  readonly textMode: number
  /** Opacity of what is filled and what is stroked. */
  readonly alphas: readonly [number, number]
  /** Where the line of text begins. */
  readonly line: Matrix
  /** The state that comes back, and how many there are. */
  readonly outer?: ContentState
  readonly depth: number
}

/** Marked content that is open. */
export interface OpenMark {
  /** The words that open it. */
  readonly start: number
  readonly end: number
  /** Where the word that closes it stands. */
  close?: { start: number; end: number }
  readonly inText: boolean
  readonly outer?: OpenMark
  readonly depth: number
}

export interface ContentPlace {
  readonly at: number
  readonly state: ContentState
  readonly mark?: OpenMark
  readonly inText: boolean
}

/** The words that draw one object. */
export interface ContentPart extends ContentPlace {
  readonly type: number
  readonly op: string
  readonly end: number
  /** Whether a text stands where its line begins. */
  readonly startsLine: boolean
}

/** An operation that moves the line of text, and where the line began before. */
export interface LineMove {
  readonly at: number
  readonly line: Matrix
  /** Whether it starts from there. */
  readonly relative: boolean
}

/** What the names in the content stand for. */
interface ContentNames {
  /** "/Image" or "/Form". */
  kindOf(xobject: string): string | undefined
  /** The opacities that a graphics state sets. */
  alphasOf(state: string): [fill?: number, stroke?: number]
}

export const FILL = ['fill space', 'fill color']
export const STROKE = ['stroke space', 'stroke color']
const SETTINGS: Record<string, readonly string[]> = {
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
  Tc: ['letter space'],
  Tw: ['word space'],
  Tz: ['text scale'],
  TL: ['leading'],
  Tf: ['font'],
  Tr: ['text mode'],
  Ts: ['rise']
}
const NUMERIC: Record<string, keyof ContentState> = { TL: 'leading', Ts: 'rise', Tr: 'textMode' }
/** Operators that draw a path, and how many points each adds. */
const POINTS: Record<string, number> = { m: 1, l: 1, c: 3, v: 3, y: 3, re: 4, h: 0 }
const PAINTS = new Set(['f', 'F', 'f*', 'B', 'B*', 'b', 'b*', 'S', 's', 'n'])
/** Text modes from here on clip what comes after the text. */
const CLIPPING = 4

export class PageContent {
  readonly parts: ContentPart[] = []
  /** Before each part, and after the last: where something can be put in with the least to close. */
  readonly gaps: ContentPlace[] = []
  readonly moves: LineMove[] = []
  /** Words that bring a state back although none was kept. */
  readonly strays: { start: number; end: number }[] = []
  private state: ContentState = {
    matrix: IDENTITY,
    leading: 0,
    rise: 0,
    textMode: 0,
    alphas: [1, 1],
    line: IDENTITY,
    depth: 0
  }
  private mark?: OpenMark
  private inText = false
  private startsLine = true
  /** The texts since "BT" that will clip what comes after "ET". */
  private clipping: number[] = []
  private path = { start: -1, points: 0 }
  private clip = ''
  private gap: ContentPlace

  constructor(
    readonly text: string,
    private readonly names: ContentNames
  ) {
    this.gap = this.placeAt(0)
    const scan = new ContentScanner(text)
    while (scan.next()) {
      this.step(scan)
      const here = this.placeAt(scan.end)
      if (this.path.start < 0 && this.costOf(here) < this.costOf(this.gap)) this.gap = here
    }
    this.gaps.push(this.placeAt(text.length))
  }

  /** What is open at the end. */
  get end(): ContentPlace {
    return this.gaps[this.gaps.length - 1]
  }

  private placeAt(at: number): ContentPlace {
    const { state, mark, inText } = this
    return { at, state, mark, inText }
  }

  private costOf({ state, mark, inText }: ContentPlace): number {
    return (inText ? 1e6 : 0) + (mark?.depth ?? 0) * 1e3 + state.depth
  }

  private change(change: Partial<ContentState>): void {
    this.state = { ...this.state, ...change }
  }

  private set(sets: readonly string[], text: string, change: Partial<ContentState> = {}): void {
    const { settings } = this.state
    this.change({ ...change, settings: { text, sets, before: settings } })
  }

  private add(type: number, { op, end }: ContentScanner, start: number): void {
    this.gaps.push(this.gap)
    const { startsLine } = this
    this.parts.push({ ...this.placeAt(start), type, op, end, startsLine })
    this.gap = this.placeAt(end)
  }

  private step(scan: ContentScanner): void {
    const { op, start, end } = scan
    const sets = SETTINGS[op]
    if (sets) this.setBy(scan, sets)
    else if (op in POINTS) {
      if (this.path.start < 0) this.path = { start, points: 0 }
      // A later beginning takes the place of one that nothing was drawn from.
      if (op !== 'm' || !this.path.points) this.path.points += POINTS[op]
    } else if (op === 'W' || op === 'W*') this.clip = op
    else if (PAINTS.has(op)) this.paint(scan)
    else if (op === 'q') this.change({ outer: this.state, depth: this.state.depth + 1 })
    else if (op === 'Q') {
      if (this.state.outer) this.state = this.state.outer
      else this.strays.push({ start, end })
    } else if (op === 'cm') this.transform(scan.numbers(6) as Matrix)
    else if (op === 'gs') {
      const name = scan.operand()
      const [fill = this.state.alphas[0], stroke = this.state.alphas[1]] = this.names.alphasOf(name)
      this.set([`state ${name}`], this.text.slice(start, end), { alphas: [fill, stroke] })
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
    const numeric = NUMERIC[scan.op]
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
    if (clip) this.set([], `${this.text.slice(path.start, scan.start)} n`)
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
      this.set(['word space'], `${scan.operand(2)} Tw`)
      this.set(['letter space'], `${scan.operand(1)} Tc`)
    }
    if ((op === 'Tj' || op === 'TJ' || showsNextLine) && SHOWS.test(scan.operand())) {
      if (this.state.textMode >= CLIPPING) this.clipping.push(this.parts.length)
      this.add(OBJECT.text, scan, start)
      this.startsLine = false
    }
  }
}

/** Whether some string in the operand isn't empty. */
const SHOWS = /\([^)]|<\s*[0-9a-f]/i

/** A mark with those around it, the outermost first. */
export function openMarks(mark: OpenMark | undefined): OpenMark[] {
  const marks: OpenMark[] = []
  for (let at = mark; at; at = at.outer) marks.unshift(at)
  return marks
}
