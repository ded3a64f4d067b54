// Joins a page's text objects into lines, without joining across the gutter between two columns.

import { hasRightToLeft, readFromRight, readsRightToLeft } from '../../../common/bidi'
import { leaderOf } from '../../../common/leaders'
import { markerOf } from '../../../common/list-markers'
import { median } from '../../../common/median'
import type { SetLine } from '../../../common/text-lines'
import type { PageObject } from '../../../engine/content/content-types'
import type { Rect } from '../../../engine/types'
import { unionRects } from '../../core/util'

/** The text rendering mode of text that can only be searched and selected. */
export const INVISIBLE = 3

/** Where the text of object `k` stands in a longer text. */
export interface TextPart {
  k: number
  at: number
  len: number
}

export type TextObject = PageObject & { text: string; size: number; base: [number, number] }

export interface BlockLine extends SetLine {
  /** Its text objects, from left to right. */
  ks: number[]
  text: string
  /** Where its first glyph has its origin, which may lie beside its ink. */
  start: number
  /** The first object in the size that most of the line has. */
  obj: TextObject
  parts: TextPart[]
  /** How many characters each PDF font sets. */
  fonts: Map<string, number>
  /** Thin paths that underline it or strike it out. */
  bars: number[]
  /** The objects that draw its bullet: a shape, and the number on it. */
  bullet?: number[]
  /** Whether dots lead to its end, as in a table of contents. */
  leads: boolean
  /** Whether other text stands in its row, as in a table. */
  inRow: boolean
  /** Whether it has raised or lowered text, for which many programs leave more room. */
  hasScript: boolean
  /** Whether objects stand in the gaps of others, so that `text` has their letters in another order. */
  isMixed: boolean
  /** Whether it is the row of a table, with its cells: no text flows on from it. */
  isRow?: boolean
  /** What the page's layout or the file's tags know of it. */
  part?: LinePart
  /** Whether it flows on from the line before, instead of following a line break. */
  soft?: boolean
  /** Whether it does so without a space, when that is known. */
  joined?: boolean
  /** Whether the hyphen at its end belongs to a compound; unset until somebody has asked. */
  compound?: boolean
}

export interface LinePart {
  /** The cell, paragraph or line of its own that it belongs to. */
  id: number
  /** Whether the file itself says so, or a table shows it: nothing else can belong to that. */
  isNamed: boolean
  /** Of a cell: those below each other share it. */
  column?: string
  /** Of a cell: how long its lines may be. */
  room?: number
  /** Of a cell: how far down the page it reaches. */
  end?: number
  /** Lines that flow on from each other share it. */
  flow?: number
}

/** A line to write on leads to its end as the dots of a leader do. */
const BLANK = /(?:_ ?){5,}\S{0,8}$/

// Distances in ems.
const SAME_BASELINE = 0.35
const MAX_GAP = 2.2
const MAX_OVERLAP = 0.6
/** Of a list's text behind its bullet. */
const MAX_INDENT = 2
/** So few characters may belong into the gaps of other text. */
const MAX_SCRAP = 2
/** Hardly any text is wider than so many ems a character. */
const MAX_WIDTH = 0.75
const [WORD_GAP, DRAWN_GAP] = [0.18, 0.35]
const MIN_GUTTER = 0.6
/** A typewriter's single space is as wide as a letter, and some letters leave white beside them. */
const MIN_TYPED_GUTTER = 1
const MIN_LEADER = 3
/** So many words must show how askew a page lies, and by how much more than a letter's place may be rounded. */
const [MIN_SLOPES, MIN_SLOPE] = [20, 0.003]
/** How far above or below a gap other lines must leave it free for it to be a gutter. */
const GUTTER_REACH = 3.8
/**
 * The rows of a table may stand further apart, and a column may end with a heading and a single line. Then the gap
 * is wider than those of most justified words, or parts whole lines.
 */
const FAR_REACH = 8
const [TABLE_GAP, MIN_LINE] = [1.2, 10]

const rightOf = ({ box }: { box: Rect }) => box.x + box.w
const textOf = (objects: TextObject[]) => objects.map(({ text }) => text).join('')
export const hasInk = ({ text, box }: TextObject) =>
  text.trim() !== '' || (box.w > 0.1 && box.h > 0.1)

/**
 * The lines of straight text objects, from the top down. None crosses one of the `rules` of a table. Of those
 * in `elsewhere` the lines are known already. Invisible words are in no line, but hold the others of theirs together.
 */
export function groupLines(
  objects: TextObject[],
  rules: Rect[],
  elsewhere = new Set<number>()
): BlockLine[] {
  const inked = objects.filter(hasInk)
  const lines: TextObject[][] = []
  /** The lines that an object further right may still join. Their text is `solid` up to there. */
  let open: { objects: TextObject[]; main: TextObject; right: number; solid: number }[] = []
  const free = objects.filter(({ k }) => !elsewhere.has(k))
  const level = levelled(inked)
  for (const object of free.toSorted(fromLeft)) {
    const left = hasInk(object) ? object.box.x : object.base[0]
    // Some programs draw the dots of a leader from the right.
    const from = Math.min(left, object.base[0])
    open = open.filter(({ right, main }) => from - right < 2 * MAX_GAP * main.size)
    const distance = ({ main }: { main: TextObject }) => Math.abs(level(main) - level(object))
    const [line] = open
      .filter(({ objects: joined, main, right, solid }) => {
        const size = Math.max(main.size, object.size)
        const gap = (left - right) / size
        if (!sharesLine(main, object, distance({ main }), gap, joined.length)) return false
        // Accents, and text that is printed twice to look bold, lie on top of other glyphs. What another font
        // had to set is drawn into the gaps that it left.
        if (gap <= -MAX_OVERLAP) {
          const fits = left - solid > -MAX_OVERLAP * size
          return fits || isScrap(object) || hasRoom(object)
        }
        const y = main.base[1] - 0.3 * size
        const divides = ({ x, w, y: top, h }: Rect) =>
          x + w / 2 > right && x + w / 2 < left && top < y && top + h > y && h > size
        if (gap >= MAX_GAP || (gap > WORD_GAP && rules.some(divides))) return false
        const isMarker = right - joined[0].box.x < 2 * size && !!markerOf(textOf(joined))
        const least = object.mono ? MIN_TYPED_GUTTER : MIN_GUTTER
        const widths = [right - joined[0].box.x, object.box.w]
        const areLines = widths.every(w => w > MIN_LINE * size) && !leaderOf(textOf(joined))
        const reaches = gap > TABLE_GAP || areLines ? [GUTTER_REACH, FAR_REACH] : [GUTTER_REACH]
        const isGutter = () =>
          reaches.some(reach =>
            isFree(inked, { from: right, to: left, y: level(main), size, reach, level })
          )
        return gap < least || isMarker || !isGutter()
      })
      .sort((a, b) => distance(a) - distance(b))
    if (line) {
      line.objects.push(object)
      if (!hasInk(object)) continue
      line.right = Math.max(line.right, rightOf(object))
      if (isSmaller(line.main, object)) line.main = object
      if (hasRoom(object)) continue
      if (line.solid === Number.NEGATIVE_INFINITY && !isSmaller(object, line.main))
        line.main = object
      line.solid = Math.max(line.solid, rightOf(object))
    } else if (hasInk(object)) {
      const right = rightOf(object)
      const solid = hasRoom(object) ? Number.NEGATIVE_INFINITY : right
      const started = { objects: [object], main: object, right, solid }
      lines.push(started.objects)
      open.push(started)
    }
  }
  return lines
    .map(objects => objects.filter(({ mode }) => mode !== INVISIBLE))
    .filter(objects => textOf(objects).trim())
    .map(lineOf)
    .sort(byPlace)
}

/** Where an object's baseline would be if the lines of its page were level. */
type Level = (object: TextObject) => number

/** The words of a scan that lies askew climb or fall along their lines. */
export function slopeOf(objects: TextObject[]): number {
  const slopes = objects.slice(1).flatMap((next, i) => {
    const last = objects[i]!
    const [along, down] = [next.base[0] - last.base[0], next.base[1] - last.base[1]]
    const follows = along > 0 && next.box.x - rightOf(last) < next.size
    return follows && Math.abs(down) < SAME_BASELINE * next.size ? down / along : []
  })
  const slope = slopes.length < MIN_SLOPES ? 0 : median(slopes)!
  return Math.abs(slope) > MIN_SLOPE ? slope : 0
}

function levelled(objects: TextObject[]): Level {
  const slope = slopeOf(objects)
  return object => baselineBy(object) - slope * object.base[0]
}

/** In ems: so tall are the sums and brackets of TeX's formulas, which hang from their baseline. */
const TALL = 0.95
/** In ems: the middle of a line's formulas above its baseline. */
const AXIS = 0.25

const hangs = ({ box, base, size }: TextObject) =>
  box.h > TALL * size && box.y > base[1] - 0.1 * size

/** The baseline of the line in which an object stands. */
const baselineBy = (object: TextObject) => {
  const { box, base, size } = object
  return hangs(object) ? box.y + box.h / 2 + AXIS * size : base[1]
}

/** Whether these are a few characters, which another font may have lacked. */
const isScrap = ({ text }: TextObject) => text.replace(/[\s\p{M}]/gu, '').length <= MAX_SCRAP

/** Whether there is room for others between these characters. */
const hasRoom = ({ text, box, size }: TextObject) =>
  box.w > MAX_WIDTH * text.replace(/[\s\p{M}]/gu, '').length * size

export const fromLeft = (a: TextObject, b: TextObject) => a.base[0] - b.base[0] || a.k - b.k

/** From the top down, and from left to right. */
export const byPlace = (a: BlockLine, b: BlockLine) =>
  Math.round(a.base - b.base) || a.start - b.start

/** Notes which of a page's sorted lines stand beside others. */
export function noteRows(lines: BlockLine[]): void {
  const sharesRow = (a: BlockLine, b?: BlockLine) => !!b && Math.abs(a.base - b.base) < 0.2 * a.size
  lines.forEach((line, i) => {
    line.inRow = sharesRow(line, lines[i - 1]) || sharesRow(line, lines[i + 1])
  })
}

const isListMarker = ({ text }: TextObject) => !!markerOf(text.trim())

const isSmaller = (a: TextObject, b: TextObject) => a.size < 0.85 * b.size

function sharesLine(
  main: TextObject,
  next: TextObject,
  shift: number,
  gap: number,
  count: number
): boolean {
  if (shift < SAME_BASELINE * next.size && Math.abs(main.size - next.size) < 0.3 * next.size)
    return true
  const [small, large] = main.size < next.size ? [main, next] : [next, main]
  // Slides have small bullets and numbers, which are raised to the middle of their line.
  if (isListMarker(main) && shift < 0.5 * large.size && gap < MAX_INDENT) return true
  // A single large letter is a drop cap, which stands beside several lines.
  if (shift < 0.05 * small.size && gap < 0.6 && large.text.length > 1) return true
  // Superscripts and subscripts belong to the line that they touch; a footnote starts with one.
  const isScript = small.size > 0.45 * large.size && shift < 0.5 * large.size && gap < 0.6
  return isScript && (small === next || (count < 4 && small.text.length < 4 && shift > 0.5))
}

/** Whether the gap goes on through the lines above or below, with a column to the right of it. */
function isFree(
  all: TextObject[],
  gap: { from: number; to: number; y: number; size: number; reach: number; level: Level }
): boolean {
  const { from, to, y, size, reach, level } = gap
  // Above, below, or on both sides of the middle line of a short column.
  return [-1, 1, 0].some(side => {
    const near = all.filter(object => {
      const below = level(object) - y
      const distance = (side ? side * below : Math.abs(below)) / size
      return distance > 0.5 && distance < reach
    })
    let [left, right] = [from, to]
    for (const object of near) {
      if (object.box.x >= right || rightOf(object) <= left) continue
      if (object.box.x - left > right - rightOf(object)) right = object.box.x
      else left = rightOf(object)
    }
    const column = near.filter(({ box }) => box.x >= right && box.x < to + 2 * size)
    const baselines = new Set(column.map(object => Math.round(level(object) / size)))
    return right - left >= MIN_GUTTER * size && baselines.size >= 2
  })
}

export function lineOf(objects: TextObject[]): BlockLine {
  const inked = objects.filter(hasInk)
  const usual = median(inked.flatMap(({ text, size }) => Array.from(text || ' ', () => size)))!
  const isUsual = ({ size }: TextObject) => Math.abs(size - usual) < 0.15 * usual
  const obj = inked.find(one => isUsual(one) && !hangs(one)) ?? inked.find(isUsual)!
  const parts: TextPart[] = []
  const fonts = new Map<string, number>()
  let text = ''
  let right = Number.POSITIVE_INFINITY
  let isMixed = false
  // Where blanks are drawn, other gaps are mostly white beside the letters.
  const least = inked.length < objects.length ? DRAWN_GAP : WORD_GAP
  let isAfterBlank = false
  for (const object of objects) {
    if (!hasInk(object)) {
      isAfterBlank = true
      continue
    }
    // PDFium reports a hyphen at the end of a line as U+0002.
    const own = object.text.replaceAll('\x02', '-')
    const isApart = isAfterBlank || object.box.x - right > least * object.size
    isAfterBlank = false
    if (isApart && !/\s$/.test(text) && /^\S/.test(own)) text += ' '
    parts.push({ k: object.k, at: text.length, len: own.length })
    text += own
    isMixed ||= object !== inked[0] && object.box.x < right - MAX_OVERLAP * object.size
    right = object === inked[0] ? rightOf(object) : Math.max(right, rightOf(object))
    fonts.set(object.font ?? '', (fonts.get(object.font ?? '') ?? 0) + own.length)
  }
  const last = inked[inked.length - 1]
  // The dots of some leaders are no characters.
  const isUnreadLeader = !last.text && last.box.w > MIN_LEADER * last.size
  return {
    ks: objects.map(({ k }) => k),
    text,
    start: inked[0].base[0],
    base: obj.base[1],
    size: obj.size,
    ...unionRects(inked.map(({ box }) => box)),
    obj,
    parts,
    fonts,
    bars: [],
    leads: isUnreadLeader || !!leaderOf(text) || BLANK.test(text.trimEnd()),
    inRow: false,
    isMixed,
    hasScript: inked.some(one => isSmaller(one, obj) && one.base[1] !== obj.base[1])
  }
}

/**
 * Lines that read from the right, as if they read from the left: what tells an indent, a full line or the entry
 * of a list is then the same for all scripts.
 */
export function asFromLeft(lines: BlockLine[]): BlockLine[] {
  const text = lines.map(line => line.text).join(' ')
  if (!hasRightToLeft(text) || !readsRightToLeft(text)) return lines
  return lines.map(line => ({ ...line, x: -line.x - line.w, text: readFromRight(line.text) }))
}
