// Writes page content whose objects have changed. What hasn't changed stays in the words of the original.

import { apply, IDENTITY, invert, type Matrix, multiply } from '../matrix'
import { endsInPath } from './closing-off'
import { ContentScanner } from './content-scanner'
import { ALL_DEFAULTS, settingsOf, settingsSince, TEXT, transform } from './content-settings'
import { OBJECT } from './content-types'
import {
  type ContentPart,
  type ContentPlace,
  type ContentState,
  type OpenMark,
  openMarks,
  type PageContent,
  type Setting
} from './page-content'
import { setLine, TextLine } from './text-line'

/** How one object is drawn otherwise than before. */
export interface PartChange {
  /** A move in page space. */
  matrix?: Matrix
  /** Whether the clips around the object move with it. */
  movesClips?: boolean
  /** What is set for this object alone, and the names of what that replaces. */
  settings?: { words: string; names: readonly string[] }[]
  /** Opacities for this object alone. */
  alphas?: Alphas
  /** Another operator that paints the path. */
  paint?: string
  /** Words that open more marks around it. */
  marks?: string[]
  /** Other words that draw it. */
  words?: string
  /** Words in page space that draw something else in its place, with its settings. */
  instead?: string
}

type Alphas = readonly [fill: number, stroke: number]

interface Rewriting {
  /** What is to be seen, from the bottom up: parts of the original, and new content. */
  order: (number | string)[]
  changes: Map<number, PartChange>
  /** Marks that go; what they mark stays. */
  lostMarks: Set<OpenMark>
  /** Where a text begins in page space. */
  originOf(part: number): [x: number, y: number]
  /** The name of a graphics state with these opacities. */
  alphaState(alphas: Alphas): string
  /** Words that draw a form with this content. */
  asForm(words: string): string
}

/** Content of which nothing changes. */
export const UNCHANGED: Rewriting = {
  order: [],
  changes: new Map(),
  lostMarks: new Set(),
  originOf: () => [0, 0],
  alphaState: () => '',
  asForm: words => words
}

/** What is put in before a part, and the clips by text that it comes from. */
interface Group {
  words: string[]
  clips: Set<Setting | undefined>
}

const joined = (words: string[]): string => words.filter(word => word).join('\n')

export class ContentRewriter {
  private readonly edits: { start: number; end: number; words: string }[] = []
  /** Whether the original gets a state of its own, which can be left. */
  private isWrapped = false
  /** Whether something would be clipped by text otherwise than before. */
  private isLost = false
  private readonly line: TextLine

  constructor(
    private readonly content: PageContent,
    private readonly rewriting: Rewriting
  ) {
    this.line = new TextLine(content.moves, (at, words) => this.replace(at, at, words))
  }

  private replace(start: number, end: number, words: string): void {
    this.edits.push({ start, end, words })
  }

  /** Null when the changes can't be told in words of the original. */
  run(): string | null {
    const { content, edits, rewriting } = this
    const { parts, gaps, strays } = content
    const staying = new Set(longestRise(rewriting.order.filter(item => typeof item === 'number')))
    const groups = this.newNeighbours(staying)
    const [lowest] = staying
    parts.forEach((part, index) => {
      const group = index === lowest ? undefined : groups.get(index)
      if (group) this.putIn(gaps[index], group)
      const change = rewriting.changes.get(index)
      if (part.type === OBJECT.text) this.line.goTo(part.at)
      if (!staying.has(index)) this.remove(part)
      else if (change) this.change(part, index, change)
      else if (part.type === OBJECT.text) this.keepText(part, index)
    })
    for (const { start, end, close } of rewriting.lostMarks) {
      this.replace(start, end, '')
      if (close) this.replace(close.start, close.end, '')
    }
    const { state, mark, inText } = content.end
    const over = groups.get(parts.length)?.words ?? []
    if (over.length && (state.settings || state.depth || mark || inText)) this.isWrapped = true
    if (this.isWrapped) for (const { start, end } of strays) this.replace(start, end, '')
    edits.sort((a, b) => a.start - b.start)
    let at = 0
    let text = ''
    for (const { start, end, words } of edits) {
      // Words may stand without a space between them, as in "Td[(".
      text += `${content.text.slice(at, start)} ${words} `
      at = Math.max(at, end)
    }
    text += content.text.slice(at)
    if (endsInPath(text)) text += ' n'
    if (this.isLost) return null
    if (this.isWrapped)
      text = joined(['q', text, this.leave(content.end, this.marksAt(content.end))])
    return joined([...(groups.get(lowest)?.words ?? []), text, ...over])
  }

  /** What comes directly before each staying part, or last of all, and didn't before. */
  private newNeighbours(staying: Set<number>): Map<number | undefined, Group> {
    const groups = new Map<number | undefined, Group>()
    let next = this.content.parts.length
    for (const item of this.rewriting.order.toReversed()) {
      if (typeof item === 'number' && staying.has(item)) next = item
      else {
        const words = typeof item === 'number' ? this.alone(item) : item
        const clip = typeof item === 'number' ? this.content.parts[item].state.textClip : undefined
        const { words: others = [], clips = new Set<Setting | undefined>() } =
          groups.get(next) ?? {}
        groups.set(next, { words: [words, ...others], clips: clips.add(clip) })
      }
    }
    return groups
  }

  /** Draws something outside of all that is open at this place. */
  private putIn(place: ContentPlace, { words, clips }: Group): void {
    const { at, inText, state } = place
    this.line.goTo(at)
    const marks = this.marksAt(place)
    if (state.textClip) {
      // A clip by text can't be left and set again. What comes from within it can stay there.
      this.isLost ||= inText || clips.size > 1 || !clips.has(state.textClip)
      const neutral = `${transform(invert(state.matrix))} ${ALL_DEFAULTS}`
      const opaque = `${this.rewriting.alphaState([1, 1])} gs`
      const closed = 'EMC '.repeat(marks.length)
      const reopened = this.openings(marks)
      this.replace(at, at, joined([closed, 'q', neutral, opaque, ...words, 'Q', ...reopened]))
      return
    }
    this.replace(at, at, this.outside(place, marks, words))
    if (inText) this.line.pass(at, { pen: true, line: false })
  }

  private outside(place: ContentPlace, marks: OpenMark[], words: string[]): string {
    const { state, inText } = place
    if (!state.settings && !state.depth && !marks.length && !inText) return joined(words)
    this.isWrapped = true
    const states = [state]
    while (states[0].outer) states.unshift(states[0].outer)
    return joined([
      this.leave(place, marks),
      ...words,
      ...states.map((one, i) => `q ${settingsSince(one, states[i - 1])}`),
      ...this.openings(marks),
      inText ? `BT ${setLine(state.line)}` : ''
    ])
  }

  /** The marks that are open at a place, outermost first. */
  private marksAt({ mark }: ContentPlace): OpenMark[] {
    return openMarks(mark).filter(one => !this.rewriting.lostMarks.has(one))
  }

  private leave({ state, inText }: ContentPlace, marks: OpenMark[]): string {
    return `${inText ? 'ET ' : ''}${'EMC '.repeat(marks.length)}${'Q '.repeat(state.depth + 1)}`
  }

  private openings(marks: OpenMark[]): string[] {
    return marks.map(({ start, end }) => this.content.text.slice(start, end))
  }

  /** Words that draw a part wherever they stand. */
  alone(index: number, marks = this.marksAt(this.content.parts[index])): string {
    const part = this.content.parts[index]
    const change = this.rewriting.changes.get(index) ?? {}
    const drawing = this.wordsOf(part, change, true)
    const isText = part.type === OBJECT.text && change.instead === undefined
    const words = isText ? `BT ${setLine(this.penAt(index))} ${drawing} ET` : drawing
    const settings = settingsSince(part.state, undefined, clip => this.clipBy(clip))
    const own = [settings, this.settingsFor(change)]
    const openings = [...this.openings(marks), ...(change.marks ?? [])]
    // The text that clips it mustn't become one more text of the page.
    const content = part.state.textClip
      ? [...openings, this.rewriting.asForm(joined([...own, words]))]
      : [...own, ...openings, words]
    const moved = change.matrix ? transform(change.matrix) : ''
    return joined(['q', moved, ...content, 'EMC '.repeat(openings.length), 'Q'])
  }

  private clipBy({ texts, state }: NonNullable<Setting['clip']>): string {
    const shown = texts.map(index => {
      const part = this.content.parts[index]
      const words = this.wordsOf(part, {}, true)
      return `${settingsOf(part.state, TEXT)} 7 Tr ${setLine(this.penAt(index))} ${words}`
    })
    return joined(['BT', ...shown, 'ET', settingsOf(state, TEXT)])
  }

  private settingsFor({ settings = [], alphas }: PartChange): string {
    const words = settings.map(setting => setting.words)
    if (alphas) words.push(`${this.rewriting.alphaState(alphas)} gs`)
    return words.join(' ')
  }

  /**
   * The words that draw a part, without what they set for later ones. A text that stands where the one
   * before it ends may be `placed` by itself instead.
   */
  wordsOf(part: ContentPart, change: PartChange = {}, placed = false): string {
    const { type, op, at, end, state } = part
    const { paint, words, instead } = change
    if (instead !== undefined) return joined(['q', transform(invert(state.matrix)), instead, 'Q'])
    if (words !== undefined) return words
    const original = this.content.text.slice(at, end)
    if (type === OBJECT.text) {
      const steps = placed ? firstSteps(part, original) : ''
      const operand = steps ? `[${original.slice(steps.length)}` : operandsOf(original)[0]
      return steps ? operand : `${operand} ${op === 'TJ' ? 'TJ' : 'Tj'}`
    }
    if (type !== OBJECT.path) return original
    const { path } = readPath(original)
    return `${path} ${paint ? `${/^(s|b\*?)$/.test(op) ? 'h ' : ''}${paint}` : op}`
  }

  /** The matrix with which a text begins. */
  private penAt(index: number): Matrix {
    const { state, startsLine } = this.content.parts[index]
    const back = invert(state.matrix)
    if (startsLine || !back.every(Number.isFinite)) return state.line
    const [a, b, c, d] = state.line
    const [x, y] = apply(back, ...this.rewriting.originOf(index))
    return [a, b, c, d, x - state.rise * c, y - state.rise * d]
  }

  private keepText(part: ContentPart, index: number): void {
    const { at, end } = part
    const steps = this.line.penMoved ? firstSteps(part, this.content.text.slice(at, end)) : ''
    this.line.keep(part, () => this.penAt(index))
    if (steps) this.replace(at, at + steps.length, '[')
  }

  private remove(part: ContentPart): void {
    this.rewrite(part, '')
    if (part.type === OBJECT.text) this.line.pass(part.end, { pen: true })
  }

  /** Writes something else in the place of a part, and keeps what it sets for later ones. */
  private rewrite({ type, op, at, end }: ContentPart, words: string): void {
    const original = this.content.text.slice(at, end)
    let before = op === "'" ? 'T*' : ''
    let after = ''
    if (op === '"') {
      const [, letterSpace, wordSpace] = operandsOf(original)
      before = `${wordSpace} Tw ${letterSpace} Tc T*`
    } else if (type === OBJECT.path) {
      const { path, others, clip } = readPath(original)
      before = others
      if (clip) after = `${path} ${clip} n`
    }
    this.replace(at, end, joined([before, words, after]))
  }

  private change(part: ContentPart, index: number, change: PartChange): void {
    const { matrix, movesClips, marks = [] } = change
    const isText = part.type === OBJECT.text
    // Marks that were opened in a text can't stay open outside of it.
    const inner = this.marksAt(part).filter(mark => mark.inText)
    if (isText && change.instead !== undefined) {
      const closed = 'EMC '.repeat(inner.length)
      const opened = this.openings(inner)
      const words = [...opened, this.wordsOf(part, change), closed, ...opened]
      this.rewrite(part, joined(['ET', closed, ...words, `BT ${setLine(part.state.line)}`]))
      this.line.pass(part.end, { pen: true, line: false })
      return
    }
    if (matrix && movesClips && !part.state.textClip) {
      this.rewrite(part, this.outside(part, inner, [this.alone(index, inner)]))
      if (isText) this.line.pass(part.end, { pen: true, line: false })
      return
    }
    const settings = this.settingsFor(change)
    const move = matrix && inUserSpace(matrix, part.state)
    const isPlaced = isText && (move !== undefined || this.line.penMoved)
    const drawing = this.wordsOf(part, change, isPlaced)
    const words = joined([...marks, drawing, 'EMC '.repeat(marks.length)])
    if (!isText) {
      const moved = move ? transform(move) : ''
      this.rewrite(part, moved || settings ? joined(['q', moved, settings, words, 'Q']) : words)
      return
    }
    const pen = isPlaced ? this.penAt(index) : undefined
    const names = (change.settings ?? []).flatMap(setting => setting.names)
    const alphas = change.alphas ? `${this.rewriting.alphaState(part.state.alphas)} gs` : ''
    const set = pen ? setLine(move ? multiply(pen, move) : pen) : ''
    this.rewrite(part, joined([set, settings, words, settingsOf(part.state, names), alphas]))
    const isOther = move !== undefined || change.words !== undefined
    this.line.pass(part.end, { pen: isOther, ...(pen && { line: true }) })
  }
}

/** The steps with which a text begins. PDFium tells where it stands after them. */
function firstSteps({ op, startsLine }: ContentPart, words: string): string {
  if (op !== 'TJ' || startsLine) return ''
  return /^\[(?:[\0\t\n\f\r ]|[-+.\d]+|\(\)|<>)+/.exec(words)?.[0] ?? ''
}

/** A move in page space, as one in the space in which something is drawn. */
function inUserSpace(matrix: Matrix, { matrix: user }: ContentState): Matrix {
  const back = invert(user)
  return back.every(Number.isFinite) ? multiply(multiply(user, matrix), back) : IDENTITY
}

/** The operands of an operation, the last first. */
function operandsOf(words: string): string[] {
  const scan = new ContentScanner(words)
  scan.next()
  return Array.from({ length: scan.count }, (_, i) => scan.operand(i))
}

/** The words that draw a path, others among them, and the operator that makes it a clip. */
function readPath(words: string): { path: string; others: string; clip: string } {
  const scan = new ContentScanner(words)
  const path: string[] = []
  const others: string[] = []
  let clip = ''
  while (scan.next()) {
    const word = words.slice(scan.start, scan.end)
    if (/^([mlcvyh]|re)$/.test(scan.op)) path.push(word)
    else if (/^W\*?$/.test(scan.op)) clip = scan.op
    else if (scan.end < words.length) others.push(word)
  }
  return { path: path.join(' '), others: others.join(' '), clip }
}

/** The longest part of a list whose numbers rise; the rest has to move. */
function longestRise(list: number[]): number[] {
  /** By length: the place of the lowest number that such a part ends with. */
  const ends: number[] = []
  const before = list.map((number, place) => {
    let low = 0
    for (let high = ends.length; low < high; ) {
      const middle = (low + high) >> 1
      if (list[ends[middle]] < number) low = middle + 1
      else high = middle
    }
    ends[low] = place
    return low ? ends[low - 1] : -1
  })
  const rise: number[] = []
  for (let at = ends.at(-1) ?? -1; at >= 0; at = before[at]) rise.push(list[at])
  return rise.reverse()
}
