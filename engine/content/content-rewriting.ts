// Rewrites a content stream whose objects have changed. Unchanged objects keep their original
// operators.

import { longestIncreasing } from '../../common/diff'
import { apply, IDENTITY, invert, type Matrix, multiply } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import { ContentScanner } from './content-scanner'
import {
  ALL_DEFAULTS,
  stateOperatorsOf,
  stateOperatorsSince,
  TEXT,
  transform
} from './graphics-state'
import {
  type GraphicsObject,
  type GraphicsState,
  type MarkedSequence,
  openMarks,
  type PageContent,
  type StateOperation,
  type StreamPosition
} from './page-content'
import { endsInPath } from './state-isolation'
import { setTextMatrix, TextMatrixTracker } from './text-matrix'

/** How one object is to be painted differently. */
export interface ObjectChange {
  /** A move in page space. */
  matrix?: Matrix
  /** Whether the clips and soft masks around the object move with it. */
  movesClips?: boolean
  /** Whether it leaves the clipping paths around it. */
  unclipped?: boolean
  /** Graphics state operators for this object alone, and the parameters that they set. */
  settings?: { operators: string; names: readonly string[] }[]
  /** Opacities for this object alone. */
  alphas?: Alphas
  /** Another operator that paints the path. */
  paint?: string
  /** Operators that replace the object's own. */
  operators?: string
  /** Operators in page space that paint another object in its place, with its graphics state. */
  instead?: string
}

type Alphas = readonly [fill: number, stroke: number]

interface Rewriting {
  /** Paint order: indices of original objects, and operators of new content. */
  order: (number | string)[]
  changes: Map<number, ObjectChange>
  /** Sequences that open with another BMC or BDC operation than before. */
  reopened?: Map<MarkedSequence, string>
  /** Sequences that are taken out; their content stays. */
  unwrapped?: Set<MarkedSequence>
  /** The BMC or BDC operations that open a new sequence around single objects. */
  wrapped?: Map<number, string>
  /** Where a text begins in page space. */
  originOf(object: number): [x: number, y: number]
  /** The resource name of an ExtGState with these alphas. */
  alphaState(alphas: Alphas): string
  /** Wraps operators in a form XObject and returns the Do that paints it. */
  asForm(operators: string): string
}

/** Content of which nothing changes. */
export const UNCHANGED: Rewriting = {
  order: [],
  changes: new Map(),
  originOf: () => [0, 0],
  alphaState: () => '',
  asForm: operators => operators
}

/** The operators to insert before an object, and the text clips that they come from. */
interface Group {
  operators: string[]
  clips: Set<StateOperation | undefined>
}

const joined = (operators: string[]): string => operators.filter(operation => operation).join('\n')

export class ContentRewriter {
  private readonly edits: { start: number; end: number; operators: string }[] = []
  /** Whether the original stream must be wrapped in q and Q, so that its state can be left. */
  private isWrapped = false
  /** Whether an object would end up under another text clip than before. */
  private isLost = false
  private readonly line: TextMatrixTracker

  constructor(
    private readonly content: PageContent,
    private readonly rewriting: Rewriting
  ) {
    this.line = new TextMatrixTracker(content.moves, (at, operators) =>
      this.replace(at, at, operators)
    )
  }

  private replace(start: number, end: number, operators: string): void {
    this.edits.push({ start, end, operators })
  }

  /** The new content stream; null when the changes can't be expressed by editing the original. */
  run(): string | null {
    const { content, edits, rewriting } = this
    const { objects, gaps, unmatchedRestores } = content
    const staying = new Set(
      longestIncreasing(rewriting.order.filter(item => typeof item === 'number'))
    )
    const groups = this.newNeighbours(staying)
    const [lowest] = staying
    const joins = (index: number) =>
      staying.has(index - 1) &&
      staying.has(index) &&
      !groups.has(index) &&
      this.sharesWrapping(index - 1, index)
    objects.forEach((object, index) => {
      const group = index === lowest ? undefined : groups.get(index)
      if (group) this.insertAt(gaps[index], group)
      const change = rewriting.changes.get(index)
      if (object.type === OBJECT.text) this.line.goTo(object.at)
      const opening = staying.has(index) ? rewriting.wrapped?.get(index) : undefined
      if (opening && !joins(index)) this.replace(object.at, object.at, opening)
      if (!staying.has(index)) this.remove(object)
      else if (change) this.change(object, index, change)
      else if (object.type === OBJECT.text) this.keepText(object, index)
      if (opening && !joins(index + 1)) this.replace(object.end, object.end, 'EMC')
    })
    for (const { start, end, close } of rewriting.unwrapped ?? []) {
      this.replace(start, end, '')
      this.replace(close!.start, close!.end, '')
    }
    for (const [{ start, end }, opening] of rewriting.reopened ?? [])
      this.replace(start, end, opening)
    const { state, mark, inText } = content.end
    const over = groups.get(objects.length)?.operators ?? []
    if (over.length && (state.settings || state.depth || mark || inText)) this.isWrapped = true
    if (this.isWrapped) for (const { start, end } of unmatchedRestores) this.replace(start, end, '')
    edits.sort((a, b) => a.start - b.start)
    let at = 0
    let text = ''
    for (const { start, end, operators } of edits) {
      // Tokens need no white space between them, as in "Td[(", so some is added.
      text += `${content.text.slice(at, start)} ${operators} `
      at = Math.max(at, end)
    }
    text += content.text.slice(at)
    if (endsInPath(text)) text += ' n'
    if (this.isLost) return null
    if (this.isWrapped)
      text = joined(['q', text, this.leave(content.end, this.marksAt(content.end))])
    return joined([...(groups.get(lowest)?.operators ?? []), text, ...over])
  }

  /** Whether one new sequence can hold both of these neighbours. */
  private sharesWrapping(index: number, next: number): boolean {
    const { content, rewriting } = this
    const [one, other] = [content.objects[index], content.objects[next]]
    return (
      rewriting.wrapped!.get(index) === rewriting.wrapped!.get(next) &&
      one.mark === other.mark &&
      !/\b(?:ET|EMC|BMC|BDC)\b/.test(content.text.slice(one.end, other.at))
    )
  }

  /** The new or reordered objects to insert before each staying object, or at the end. */
  private newNeighbours(staying: Set<number>): Map<number | undefined, Group> {
    const groups = new Map<number | undefined, Group>()
    let next = this.content.objects.length
    for (const item of this.rewriting.order.toReversed()) {
      if (typeof item === 'number' && staying.has(item)) next = item
      else {
        const operators = typeof item === 'number' ? this.alone(item) : item
        const clip =
          typeof item === 'number' ? this.content.objects[item].state.textClip : undefined
        const { operators: others = [], clips = new Set<StateOperation | undefined>() } =
          groups.get(next) ?? {}
        groups.set(next, { operators: [operators, ...others], clips: clips.add(clip) })
      }
    }
    return groups
  }

  /** Inserts operators outside every q, BT and marked-content sequence that is open here. */
  private insertAt(place: StreamPosition, { operators, clips }: Group): void {
    const { at, inText, state } = place
    this.line.goTo(at)
    const marks = this.marksAt(place)
    if (state.textClip) {
      // A text clip can't be left and restored, so only objects from the same clip can go here.
      this.isLost ||= inText || clips.size > 1 || !clips.has(state.textClip)
      const neutral = `${transform(invert(state.matrix))} ${ALL_DEFAULTS}`
      const opaque = `${this.rewriting.alphaState([1, 1])} gs`
      const closed = 'EMC '.repeat(marks.length)
      const reopened = this.openings(marks)
      this.replace(at, at, joined([closed, 'q', neutral, opaque, ...operators, 'Q', ...reopened]))
      return
    }
    this.replace(at, at, this.outside(place, marks, operators))
    if (inText) this.line.pass(at, { textMatrix: true, line: false })
  }

  private outside(place: StreamPosition, marks: MarkedSequence[], operators: string[]): string {
    const { state, inText } = place
    if (!state.settings && !state.depth && !marks.length && !inText) return joined(operators)
    this.isWrapped = true
    const states = [state]
    while (states[0].outer) states.unshift(states[0].outer)
    return joined([
      this.leave(place, marks),
      ...operators,
      ...states.map((one, i) => `q ${stateOperatorsSince(one, states[i - 1])}`),
      ...this.openings(marks),
      inText ? `BT ${setTextMatrix(state.line)}` : ''
    ])
  }

  /** The marks that are open at a place, outermost first. */
  private marksAt({ mark }: StreamPosition): MarkedSequence[] {
    return openMarks(mark).filter(one => !this.rewriting.unwrapped?.has(one))
  }

  private leave({ state, inText }: StreamPosition, marks: MarkedSequence[]): string {
    return `${inText ? 'ET ' : ''}${'EMC '.repeat(marks.length)}${'Q '.repeat(state.depth + 1)}`
  }

  private openings(marks: MarkedSequence[]): string[] {
    return marks.map(
      mark => this.rewriting.reopened?.get(mark) ?? this.content.text.slice(mark.start, mark.end)
    )
  }

  /** Self-contained operators that paint an object anywhere in a content stream. */
  alone(index: number, marks = this.marksAt(this.content.objects[index])): string {
    const object = this.content.objects[index]
    const change = this.rewriting.changes.get(index) ?? {}
    const wrapping = this.rewriting.wrapped?.get(index)
    const own = this.operatorsOf(object, change, true)
    const painting = wrapping ? `${wrapping} ${own} EMC` : own
    const isText = object.type === OBJECT.text && change.instead === undefined
    const operators = isText
      ? `BT ${setTextMatrix(this.textMatrixAt(index))} ${painting} ET`
      : painting
    const settings = stateOperatorsSince(
      object.state,
      undefined,
      clip => this.clipBy(clip),
      change.unclipped
    )
    const setup = [settings, this.stateOperatorsFor(change)]
    const openings = this.openings(marks)
    // In a form XObject, the clipping text doesn't become one more text object of the page.
    const content = object.state.textClip
      ? [...openings, this.rewriting.asForm(joined([...setup, operators]))]
      : [...setup, ...openings, operators]
    const moved = change.matrix ? transform(change.matrix) : ''
    return joined(['q', moved, ...content, 'EMC '.repeat(openings.length), 'Q'])
  }

  private clipBy({ texts, state }: NonNullable<StateOperation['clip']>): string {
    const shown = texts.map(index => {
      const object = this.content.objects[index]
      const operators = this.operatorsOf(object, {}, true)
      return `${stateOperatorsOf(object.state, TEXT)} 7 Tr ${setTextMatrix(this.textMatrixAt(index))} ${operators}`
    })
    return joined(['BT', ...shown, 'ET', stateOperatorsOf(state, TEXT)])
  }

  private stateOperatorsFor({ settings = [], alphas }: ObjectChange): string {
    const operators = settings.map(setting => setting.operators)
    if (alphas) operators.push(`${this.rewriting.alphaState(alphas)} gs`)
    return operators.join(' ')
  }

  /**
   * The painting operators of an object, without side effects on the graphics state. With `placed`,
   * the caller sets the text matrix, so leading TJ adjustments are dropped.
   */
  operatorsOf(object: GraphicsObject, change: ObjectChange = {}, placed = false): string {
    const { type, op, at, end, state } = object
    const { paint, operators, instead } = change
    if (instead !== undefined) return joined(['q', transform(invert(state.matrix)), instead, 'Q'])
    if (operators !== undefined) return operators
    const original = this.content.text.slice(at, end)
    if (type === OBJECT.text) {
      const adjustments = placed ? leadingAdjustments(object, original) : ''
      const operand = adjustments
        ? `[${original.slice(adjustments.length)}`
        : operandsOf(original)[0]
      return adjustments ? operand : `${operand} ${op === 'TJ' ? 'TJ' : 'Tj'}`
    }
    if (type !== OBJECT.path) return original
    const { path } = readPath(original)
    return `${path} ${paint ? `${/^(s|b\*?)$/.test(op) ? 'h ' : ''}${paint}` : op}`
  }

  /** The text matrix at the first glyph of a text object. */
  private textMatrixAt(index: number): Matrix {
    const { state, startsLine } = this.content.objects[index]
    const back = invert(state.matrix)
    if (startsLine || !back.every(Number.isFinite)) return state.line
    const [a, b, c, d] = state.line
    const [x, y] = apply(back, ...this.rewriting.originOf(index))
    return [a, b, c, d, x - state.rise * c, y - state.rise * d]
  }

  private keepText(object: GraphicsObject, index: number): void {
    const { at, end } = object
    const adjustments = this.line.textMatrixMoved
      ? leadingAdjustments(object, this.content.text.slice(at, end))
      : ''
    this.line.keep(object, () => this.textMatrixAt(index))
    if (adjustments) this.replace(at, at + adjustments.length, '[')
  }

  private remove(object: GraphicsObject): void {
    this.rewrite(object, '')
    if (object.type === OBJECT.text) this.line.pass(object.end, { textMatrix: true })
  }

  /** Replaces an object's operators, but keeps their side effects on the graphics state. */
  private rewrite({ type, op, at, end }: GraphicsObject, operators: string): void {
    const original = this.content.text.slice(at, end)
    let before = op === "'" ? 'T*' : ''
    let after = ''
    if (op === '"') {
      const [, charSpacing, wordSpace] = operandsOf(original)
      before = `${wordSpace} Tw ${charSpacing} Tc T*`
    } else if (type === OBJECT.path) {
      const { path, others, clip } = readPath(original)
      before = others
      if (clip) after = `${path} ${clip} n`
    }
    this.replace(at, end, joined([before, operators, after]))
  }

  private change(object: GraphicsObject, index: number, change: ObjectChange): void {
    const { matrix } = change
    const movesClips = change.movesClips || object.state.isMasked
    const isText = object.type === OBJECT.text
    // Marked content opened inside BT and ET must be closed there too.
    const inner = this.marksAt(object).filter(mark => mark.inText)
    if (isText && change.instead !== undefined) {
      const closed = 'EMC '.repeat(inner.length)
      const opened = this.openings(inner)
      const operators = [...opened, this.operatorsOf(object, change), closed, ...opened]
      this.rewrite(
        object,
        joined(['ET', closed, ...operators, `BT ${setTextMatrix(object.state.line)}`])
      )
      this.line.pass(object.end, { textMatrix: true, line: false })
      return
    }
    if (((matrix && movesClips) || change.unclipped) && !object.state.textClip) {
      this.rewrite(object, this.outside(object, inner, [this.alone(index, inner)]))
      if (isText) this.line.pass(object.end, { textMatrix: true, line: false })
      return
    }
    const settings = this.stateOperatorsFor(change)
    const move = matrix && inUserSpace(matrix, object.state)
    const isPlaced = isText && (move !== undefined || this.line.textMatrixMoved)
    const operators = this.operatorsOf(object, change, isPlaced)
    if (!isText) {
      const moved = move ? transform(move) : ''
      this.rewrite(
        object,
        moved || settings ? joined(['q', moved, settings, operators, 'Q']) : operators
      )
      return
    }
    const textMatrix = isPlaced ? this.textMatrixAt(index) : undefined
    const names = (change.settings ?? []).flatMap(setting => setting.names)
    const alphas = change.alphas ? `${this.rewriting.alphaState(object.state.alphas)} gs` : ''
    const set = textMatrix ? setTextMatrix(move ? multiply(textMatrix, move) : textMatrix) : ''
    this.rewrite(
      object,
      joined([set, settings, operators, stateOperatorsOf(object.state, names), alphas])
    )
    const isOther = move !== undefined || change.operators !== undefined
    this.line.pass(object.end, { textMatrix: isOther, ...(textMatrix && { line: true }) })
  }
}

/** The adjustments that open a TJ array. PDFium's origin of the object already includes them. */
function leadingAdjustments({ op, startsLine }: GraphicsObject, operators: string): string {
  if (op !== 'TJ' || startsLine) return ''
  return /^\[(?:[\0\t\n\f\r ]|[-+.\d]+|\(\)|<>)+/.exec(operators)?.[0] ?? ''
}

/** Converts a transformation in page space to one in the object's user space. */
function inUserSpace(matrix: Matrix, { matrix: user }: GraphicsState): Matrix {
  const back = invert(user)
  return back.every(Number.isFinite) ? multiply(multiply(user, matrix), back) : IDENTITY
}

/** The operands of an operation, the last first. */
function operandsOf(operators: string): string[] {
  const scan = new ContentScanner(operators)
  scan.next()
  return Array.from({ length: scan.count }, (_, i) => scan.operand(i))
}

/** Splits a path object into construction operators, stray other ones, and its clipping operator. */
function readPath(operators: string): { path: string; others: string; clip: string } {
  const scan = new ContentScanner(operators)
  const path: string[] = []
  const others: string[] = []
  let clip = ''
  while (scan.next()) {
    const operation = operators.slice(scan.start, scan.end)
    if (/^([mlcvyh]|re)$/.test(scan.op)) path.push(operation)
    else if (/^W\*?$/.test(scan.op)) clip = scan.op
    else if (scan.end < operators.length) others.push(operation)
  }
  return { path: path.join(' '), others: others.join(' '), clip }
}
