// Lays the pieces of an edited block out in lines, disturbing as little as it can: a line whose words are
// the same stays exactly as it was, and a changed line keeps its old break while its words still fit.

import { bidiLevels, visualOrder } from '../../common/bidi'
import { leaderOf } from '../../common/leaders'
import { median } from '../../common/median'
import { DEFAULT_LEAD } from '../../common/text-metrics'
import { breakOpportunities } from '../text/line-breaking'
import { isAmount, withFittingBlanks } from './blank-columns'
import { type BlockChange, CENTER, JUSTIFY, LEFT, RIGHT } from './editing-types'
import {
  type Cluster,
  markerLength,
  type OldLine,
  type OldText,
  openingOf,
  readsFromRight,
  typedSpace,
  usualSpace
} from './old-text'
import { isSilent, SOFT_HYPHEN, widthOf } from './page-glyphs'
import { ASCENT } from './page-things'
import { roomAt } from './pictures-beside'
import type { Piece } from './pieces'
import { apartFromCells, CELL_GAP, type Cell, restsIn, rightEdges } from './table-cells'

export interface PlacedPiece {
  piece: Piece
  x: number
  w: number
  /** The cell of a table that has wrapped. */
  cell?: Cell
}

export interface NewLine {
  /** The offset in the text at which it starts. */
  at: number
  /** Whether it flows on from the line before. */
  soft: boolean
  /** From left to right. */
  placed: PlacedPiece[]
  baseline: number
  /** The old line that it repeats, perhaps higher or lower. */
  repeats?: OldLine
  /** The old line by which it is indented. */
  indentedBy?: OldLine
  /** The cell that it belongs to, if that has wrapped. */
  cell?: Cell
}

/** In ems, for a block that has no space to go by, in a font that has none either. */
const DEFAULT_SPACE = 0.28
/** How far, in ems, a ragged line may reach beyond the longest old one. */
const OVERHANG = 0.35
/** The same where it is known how long lines may be. */
const ROUNDING = 0.02
/** By how many ems the usual spaces of unstretched lines may differ. */
const EVEN_SPACES = 0.004
/** By how many ems the spaces of a line that was stretched differ from others, and how exactly such lines end flush. */
const [STRETCHED_SPACE, FLUSH] = [0.015, 0.1]
/** How many ems nearer a single line may come to what stands beside it before it breaks. */
const CLOSER = 0.2
/** In ems: places are rounded by less. */
const EXACT = 0.002
/** How much of its width a space can give up. */
const SHRINK = 0.33
/** An old break of a justified line is kept while its words fill this part of the width. */
const FULL_ENOUGH = 0.85
/** How many ems must be left beside the next word for it to move up to a ragged line. */
const MOVES_UP = 0.6

/** A title or a row of names has fewer wide gaps than this. */
const MIN_HEAD_GAPS = 3

/** As in "− 25.80", "1 250" and "20 %", which no line parts. */
const SPACE_IN_FIGURE = /(?<=(?:^|\s)[-+−–\p{Sc}]) (?=\d)|(?<=\d) (?=\d{3}(?!\d)|[%‰\p{Sc}])/gu

const isSpace = ({ text }: { text: string }) => /^[^\S\n]$/.test(text)
const textOf = (pieces: { text: string }[]) => pieces.map(({ text }) => text).join('')
const sum = (values: number[]) => values.reduce((a, b) => a + b, 0)

/** In ems: single entries that are further apart than this are no lines of one text. */
const WIDEST_LEAD = 1.5

/** In ems: lines that are closer run into each other. */
const LEAST_LEAD = 0.75

/** In ems: how near an amount or a single word may come to the cell before it. */
const AMOUNT_GAP = 0.3

/** No space shrinks below this many ems: readers would take its two words for one. */
const MIN_SPACE = 0.17

/** The lines of a block's new text. */
export function reflow(
  old: OldText,
  align: number,
  change: BlockChange,
  pieces: Piece[],
  /** The lines around it, which may be other rows of its table. */
  rows: OldLine[] = []
): NewLine[] {
  const set = (isTight: boolean) => new Reflow(old, align, change, isTight, rows).run(pieces)
  let lines = set(false)
  if (lines.length > old.lines.length && change.width === undefined) {
    // One line more may run into what stands below, so setting the words closer is the lesser evil.
    const tight = set(true)
    if (tight.length === old.lines.length) lines = tight
  }
  return lines.flatMap(apartFromCells)
}

class Reflow {
  private readonly align: number
  private readonly left: number
  private readonly right: number
  /** The same for the next line, which may leave room for a picture. */
  private end: number
  /** How much further in it begins than others, beside a picture. */
  private inset = 0
  /** Whether the lines may become longer than the block is wide. */
  private readonly grows: boolean
  /** Whether the change affects every line. */
  private readonly resets: boolean
  /** The width of the block's unstretched spaces, in ems. */
  private readonly space: number | undefined
  private readonly breaks: Set<number>
  private readonly levels: Uint8Array
  private readonly rtl: boolean
  private readonly lines: NewLine[] = []
  /** What stands between the lines of a cell that was wrapped before. */
  private readonly joints = new Set<Piece>()
  /** Whether each line stays in its row of a table, however wide it becomes. */
  private keepsRows = false
  /** How far a ragged line may reach beyond the longest one, once that is known. */
  private free?: number
  private readonly overlong: Set<OldLine>
  private readonly steps: { step: number; isSoft: boolean; size: number }[]

  constructor(
    private readonly old: OldText,
    private readonly oldAlign: number,
    private readonly change: BlockChange,
    /** Whether changed lines take as many words as their spaces can make room for. */
    private readonly tight: boolean,
    private readonly rows: OldLine[]
  ) {
    const text = change.runs.map(run => run.text).join('')
    this.rtl = readsFromRight(old, text)
    this.levels = bidiLevels(text, this.rtl)
    this.breaks = breakOpportunities(text)
    for (const { index } of text.matchAll(SPACE_IN_FIGURE)) this.breaks.delete(index + 1)
    this.align = change.align ?? (old.rtl && oldAlign === LEFT ? RIGHT : oldAlign)
    this.resets = [change.align, change.width, change.indent, change.replacesFont].some(
      set => set !== undefined
    )
    this.overlong = overlongLines(old, oldAlign, change.room)
    const { left, right, isKnown } = edgesOf(old, oldAlign, change)
    this.grows = !isKnown
    this.left = left
    this.right = right
    this.end = right
    const spacesOf = (lines: OldLine[]) => lines.flatMap(line => usualSpace(line) ?? [])
    const loose = spacesOf(old.lines.filter(line => !this.isStretched(line)))
    const usual = median(loose) ?? narrowestSpace(old.lines)
    this.space = change.replacesFont?.space ?? (usual && usual < 0.7 ? usual : undefined)
    this.steps = old.lines.slice(1).map((line, i) => ({
      step: old.lines[i]!.baseline - line.baseline,
      isSoft: line.soft,
      size: Math.max(...line.clusters.map(({ look }) => look.size))
    }))
  }

  /** Whether the lines have started at a left edge, and still do. */
  private get isFlushLeft(): boolean {
    return [this.align, this.oldAlign].every(align => align === LEFT || align === JUSTIFY)
  }

  /** Whether only the look of entries in the rows of a table has changed, and there is room for their size. */
  private fitsInRows(pieces: Piece[]): boolean {
    const { lines, clusters, inRows } = this.old
    const { width, lead, paraSpace } = this.change
    if (!inRows || [width, lead, paraSpace].some(set => set !== undefined)) return false
    const size = Math.max(...pieces.map(({ look }) => look.size))
    return (
      textOf(pieces) === textOf(clusters) &&
      lines.slice(1).every((line, i) => lines[i]!.baseline - line.baseline > LEAST_LEAD * size)
    )
  }

  private isStretched(line: OldLine): boolean {
    return this.oldAlign === JUSTIFY && line.wraps
  }

  run(pieces: Piece[]): NewLine[] {
    this.keepsRows = this.fitsInRows(pieces)
    const paragraphs: Piece[][] = [[]]
    // Without a hyphen in its font, no line can end at a soft one.
    for (const { text, at, glyphs } of pieces)
      if (text === SOFT_HYPHEN && glyphs.every(isSilent)) this.breaks.delete(at + 1)
    for (const piece of pieces)
      if (piece.text === '\n') paragraphs.push([])
      else paragraphs[paragraphs.length - 1].push(piece)
    for (const whole of this.withRests(paragraphs)) {
      let start = this.repeatLine(whole, 0) ?? 0
      if ((start === whole.length && start) || (!start && this.setCells(whole))) continue
      const paragraph = start ? whole : this.inColumns(this.withFittingLeader(whole))
      do start = this.repeatLine(paragraph, start) ?? this.setLine(paragraph, start)
      while (start < paragraph.length)
    }
    return this.lines
  }

  /** The rows of a table with the lines below that go on with their cells, when something in them has changed. */
  private withRests(paragraphs: Piece[][]): Piece[][] {
    const { lines, clusters } = this.old
    if (this.resets || !clusters.some(({ isTab }) => isTab)) return paragraphs
    const homes = paragraphs.map(([first]) => first?.owner.line)
    const isAsItWas = (own: Piece[], i: number) =>
      own.length === homes[i]!.clusters.length && own.every(({ intact }) => intact)
    const rows: Piece[][] = []
    const restsOf = restsIn(lines)
    for (let i = 0; i < paragraphs.length; i++) {
      const row = paragraphs[i]!
      const rests = homes[i] ? restsOf(homes[i]!) : []
      const areThere = rests.every(({ line }, k) => homes[i + 1 + k] === line)
      const all = paragraphs.slice(i, i + 1 + rests.length)
      // An emptied row, or one that Enter has made, has no line and nothing that goes on with it.
      if (!rests.length || !areThere || all.every((own, k) => isAsItWas(own, i + k))) {
        rows.push(row)
        continue
      }
      const cells = atTabs(row)
      for (const [k, rest] of rests.entries())
        for (const [part, { own }] of atTabs(all[k + 1]!).entries()) {
          const cell = cells[rest.cells[part]!]
          const last = cell?.own.at(-1)
          if (!last) continue
          const joint = { ...last, text: ' ', glyphs: [], w: 0, kept: false, intact: false }
          this.joints.add(joint)
          cell!.own.push(joint, ...own)
        }
      rows.push(cells.flatMap(({ own, tab }) => (tab ? [...own, tab] : own)))
      i += rests.length
    }
    return rows
  }

  /** Adds the old line that starts here if nothing in it has changed; returns where the next starts. */
  private repeatLine(paragraph: Piece[], start: number): number | undefined {
    const line = paragraph[start]?.owner.line
    if (!line || this.resets) return undefined
    this.enterLine(start > 0, line.size)
    if (line.right > this.end + OVERHANG * line.size && !this.overlong.has(line)) return undefined
    if (this.insetOf(line) !== this.inset || (line.wraps && !this.hasRoomOf(line))) return undefined
    const end = start + line.clusters.length
    const pieces = paragraph.slice(start, end)
    const isSame = line.clusters.every((one, i) => pieces[i]?.intact && pieces[i].owner === one)
    if (!isSame || line.soft !== start > 0 || line.wraps !== end < paragraph.length)
      return undefined
    if (this.drawsUp(paragraph, start, end)) return undefined
    if (this.change.breaks && end !== start + this.knownLength(paragraph.slice(start)))
      return undefined
    const placed = pieces.flatMap((piece, i) => {
      const at = { piece, x: piece.owner.x, w: piece.w }
      return line.wraps && i === pieces.length - 1 ? at : silenced(at)
    })
    this.add(
      placed.sort((a, b) => a.x - b.x),
      paragraph,
      start
    ).repeats = line
    return end
  }

  /** Whether an old line takes in another word because what followed it has changed. */
  private drawsUp(paragraph: Piece[], start: number, end: number): boolean {
    if (end === paragraph.length) return false
    const { lines } = this.old
    const following = lines[lines.indexOf(paragraph[start]!.owner.line) + 1]?.clusters ?? []
    const wordEnd = following.findIndex(isSpace) + 1 || following.length
    const isSame = (one: Cluster, i: number) =>
      paragraph[end + i]?.owner === one && paragraph[end + i]!.intact
    if (wordEnd && following.slice(0, wordEnd).every(isSame)) return false
    const left = this.leftOf(paragraph, start)
    const widths = this.widthsFrom(paragraph, start, left)
    return start + this.lengthOf(paragraph.slice(start), widths, left) > end
  }

  /** Sets the line of a table: each cell stays in its column, and wraps there when it needs more room. */
  private setCells(paragraph: Piece[]): boolean {
    const home = paragraph[0]?.owner.line
    if (!home || home.soft || home.wraps || this.resets || this.old.rtl) return false
    const isColumnGap = ({ kept, owner }: Piece) => kept && owner.isTab && owner.line === home
    const tabs = [...paragraph.keys()].filter(i => isColumnGap(paragraph[i]!))
    // The head of a table that stands in the middle of the page looks like a title.
    const isTitle =
      this.align === CENTER && tabs.length < MIN_HEAD_GAPS && /\p{L}/u.test(textOf(paragraph))
    if (isTitle) return false
    if (!tabs.length || leaderOf(paragraph.map(({ text }) => text[0] || '-').join(''))) return false
    const left = this.isFlushLeft ? this.leftOf(paragraph, 0) : home.left
    const widths = this.widthsFrom(paragraph, 0, left)
    const edges = rightEdges(home, [...this.old.lines, ...this.rows], this.align === RIGHT)
    if (this.align === RIGHT && edges.length !== tabs.length + 1) return false
    const cells = [...tabs, paragraph.length].map((to, i) => {
      const { x, w } = i ? paragraph[tabs[i - 1]!]!.owner : { x: left, w: 0 }
      const from = i ? tabs[i - 1]! + 1 : 0
      const right = edges.length === tabs.length + 1 ? edges[i] : undefined
      if (right === undefined) return { from, to, x: x + w }
      // It grows towards the cell before it, and wraps there unless it is an amount or a single word.
      const text = textOf(paragraph.slice(from, to))
      const gap = isAmount(text) || !/\s/.test(text.trim()) ? AMOUNT_GAP : CELL_GAP
      const free = i ? x + Math.min(w, gap * home.size) : Number.NEGATIVE_INFINITY
      return { from, to, x: Math.max(free, right - sum(widths.slice(from, to))), right }
    })
    const { room = Number.POSITIVE_INFINITY, roomBeside = room } = this.change
    const right = this.grows
      ? Math.max(this.right, this.left + Math.min(room, roomBeside))
      : this.right
    const rows: { placed: PlacedPiece[]; start: number }[] = []
    for (const [i, { from, to, x, right: edge }] of cells.entries()) {
      const next = cells[i + 1]?.x
      const end = edge ?? (next === undefined ? right : next - CELL_GAP * home.size)
      const cell = { x, room: end - x + 0.01 }
      const own = paragraph.slice(from, to)
      const isSame = own.every(piece => piece.intact || this.joints.has(piece))
      const joints = own.flatMap((piece, i) => (this.joints.has(piece) ? from + i + 1 : []))
      const ends =
        this.keepsRows || isSame
          ? [...joints, to]
          : this.rowEnds(paragraph, widths, { from, to, room: cell.room })
      for (const [row, end] of ends.entries()) {
        const start = ends[row - 1] ?? from
        rows[row] ??= { placed: [], start }
        const last = paragraph.slice(start, end).findLastIndex(piece => !isSpace(piece)) + 1
        let at = Math.max(x, (edge ?? x) - sum(widths.slice(start, start + last)))
        const pieces = paragraph
          .slice(start, end)
          .map((piece, i) => ({ piece, w: widths[start + i]!, level: this.levels[piece.at]! }))
        for (const { piece, w } of visualOrder(pieces)) {
          const placed = { piece, x: at, w, cell: ends.length > 1 ? cell : undefined }
          rows[row].placed.push(...silenced(placed))
          at += w
        }
        if (!row && next !== undefined)
          rows[row].placed.push({ piece: paragraph[to]!, x: at, w: next - at })
      }
    }
    for (const { placed, start } of rows) this.add(placed, paragraph, start)
    return true
  }

  /** Where the rows of a cell end, which has so much room. */
  private rowEnds(
    paragraph: Piece[],
    widths: number[],
    { from, to, room }: { from: number; to: number; room: number }
  ): number[] {
    const ends: number[] = []
    let start = from
    let best = from
    for (let i = from; i < to; i++) {
      const piece = paragraph[i]!
      if (i > start && this.breaks.has(piece.at)) best = i
      if (isSpace(piece) || best === start || sum(widths.slice(start, i + 1)) <= room) continue
      ends.push(best)
      start = best
    }
    return [...ends, to]
  }

  /**
   * Takes dots out of the leader of a line that has grown, or gives it more when it has shrunk, so that its page number
   * stays in its column.
   */
  private withFittingLeader(paragraph: Piece[]): Piece[] {
    const line = paragraph[0]?.owner.line
    const leader = leaderOf(paragraph.map(({ text }) => text[0] || '-').join(''))
    if (!line || !leader?.from || line.wraps || this.resets) return paragraph
    const { from, to: dots } = leader
    // The gap behind the dots can't give way.
    const widths = this.widthsFrom(paragraph, 0, this.leftOf(paragraph, 0)).map((w, i) =>
      i >= dots && isTab(paragraph[i]!) ? paragraph[i]!.owner.w : w
    )
    let excess = sum(widths) - (line.right - line.left)
    if (Math.abs(excess) < ROUNDING * line.size) return paragraph
    const added: Piece[] = []
    let to = from
    // Spaced dots come with their spaces.
    const unit = isSpace(paragraph[from + 1]!) ? 2 : 1
    const step = sum(widths.slice(from, from + unit))
    // Some fonts say that their dots take no room.
    const takesRoom = step > ROUNDING * line.size
    for (; takesRoom && excess <= -step; excess += step)
      added.push(...paragraph.slice(from, from + unit).map(dot => ({ ...dot, intact: false })))
    while (excess > 0 && to < dots - 4) excess -= widths[to++]
    if (excess > 0) return paragraph
    // What is left is room before the first dot.
    const last = paragraph.findLastIndex((piece, i) => i < from && !isSpace(piece))
    const before = { ...paragraph[last]!, intact: false }
    before.w -= excess
    const title = [...paragraph.slice(0, last), before, ...paragraph.slice(last + 1, from)]
    return [...title, ...added, ...paragraph.slice(to)]
  }

  private inColumns(paragraph: Piece[]): Piece[] {
    const line = paragraph[0]?.owner.line
    if (!line || line.wraps || this.resets || this.old.rtl) return paragraph
    // The currency at the left edge of a cell stays there when the amount behind the blanks changes.
    const staysRight = [this.align, this.oldAlign].every(align => align === RIGHT)
    if (!this.isFlushLeft && !staysRight) return paragraph
    return withFittingBlanks(paragraph, this.widthsFrom(paragraph, 0, line.left), line)
  }

  private setLine(paragraph: Piece[], start: number): number {
    if (paragraph[start]) this.enterLine(start > 0, paragraph[start].look.size)
    const left = this.leftOf(paragraph, start)
    const widths = this.widthsFrom(paragraph, start, left)
    const end = start + this.lengthOf(paragraph.slice(start), widths, left)
    const pieces = paragraph.slice(start, end)
    const count = pieces.findLastIndex(piece => !isSpace(piece)) + 1
    const isLast = end === paragraph.length
    const hasHyphen = !isLast && pieces[count - 1]?.text === SOFT_HYPHEN
    if (hasHyphen) widths[count - 1] = pieces[count - 1].w
    const slack = this.end - left - sum(widths.slice(0, count))
    const spaces = pieces.slice(0, count).filter(piece => isSpace(piece) && !isTab(piece))
    const isOver = slack < (this.align === JUSTIFY ? 0 : -this.overhang)
    const fills =
      spaces.length > 0 && !this.grows && (isOver || (this.align === JUSTIFY && !isLast))
    const align = this.align === JUSTIFY && this.rtl ? RIGHT : this.align
    // A ragged line whose words are set closer still reaches as far beyond the edge as it may.
    const stretch = fills ? slack + this.overhang : 0
    const shift = slack - stretch
    let x = left + (align === CENTER ? shift / 2 : align === RIGHT ? shift : 0)
    const base = Number(this.rtl)
    const ordered = visualOrder(
      pieces.map((piece, i) => ({
        piece,
        w: widths[i] + (spaces.includes(piece) ? stretch / spaces.length : 0),
        // Spaces at the end of a line hang beyond its end.
        level: i < count ? this.levels[piece.at] : base
      }))
    )
    if (this.rtl) x -= sum(widths.slice(count, pieces.length))
    if (this.rtl && align === RIGHT && !stretch) x += this.offsetOf(pieces[0], x + sum(widths))
    const placed = ordered.flatMap(({ piece, w }) => {
      x += w
      const placed = { piece, x: x - w, w }
      return hasHyphen && piece === pieces[count - 1] ? placed : silenced(placed)
    })
    const line = this.add(placed, paragraph, start)
    if (start && !this.resets) line.indentedBy = this.flowingLine(paragraph[start]!.owner.line)
    return end
  }

  /** What puts the first word of a right-to-left line exactly where it was: lines end a little apart. */
  private offsetOf(first: Piece | undefined, right: number): number {
    const { x, w, line } = first?.owner ?? { x: 0, w: 0 }
    const offset = x + w - right
    const wasFirst = first?.intact && first.owner === line?.clusters[0]
    return wasFirst && Math.abs(offset) < 0.05 * line!.size ? offset : 0
  }

  /** Where a line starts when it is flush left. */
  private leftOf(paragraph: Piece[], start: number): number {
    const { indent } = this.change
    const edge = this.left + this.inset
    if (indent !== undefined) return edge + Math.max(0, start ? -indent : indent)
    if (!this.isFlushLeft || this.old.rtl) return edge
    const { lines } = this.old
    const [first] = paragraph
    const own = (paragraph[start] ?? first)?.owner.line ?? lines[0]
    const opening = openingOf(this.old, own)
    const leftAs = (line: OldLine, left: number) => left + this.inset - this.insetOf(line)
    if (!start) return leftAs(opening, opening.clusters[0].x)
    const flowing = this.flowingLine(own)
    if (flowing) return leftAs(flowing, flowing.left)
    const { usualIndent } = this.change
    if (usualIndent !== undefined && Math.abs(opening.left - lines[0]!.left) < FLUSH * own.size)
      return leftAs(opening, opening.left) - usualIndent
    // The later lines of a list item start under its text.
    const hang = this.widthsFrom(paragraph, 0, opening.left).slice(0, markerLength(paragraph))
    return leftAs(opening, opening.left) + sum(hang)
  }

  private insetOf({ baseline, size }: OldLine): number {
    return roomAt(this.old.pictures, baseline, size).inset
  }

  /** Whether the next line ends where an old one did: beside the same picture, or beside none. */
  private hasRoomOf({ baseline, size }: OldLine): boolean {
    return this.end === Math.min(this.right, roomAt(this.old.pictures, baseline, size).end)
  }

  /** The old line that shows where a later line of the same paragraph starts. */
  private flowingLine(own: OldLine): OldLine | undefined {
    const { lines } = this.old
    return [own, lines[lines.indexOf(own) + 1]].find(line => line?.soft)
  }

  /** The natural widths of the pieces, for a line that starts at `left`. */
  private widthsFrom(paragraph: Piece[], start: number, left: number): number[] {
    const { tracking, replacesFont } = this.change
    const home = paragraph[start]?.owner.line
    const hasStops = !!home && !this.old.rtl && this.isFlushLeft && this.change.indent === undefined
    const markerEnd = start ? 0 : markerLength(paragraph)
    const item = home ? openingOf(this.old, home).clusters : []
    let x = left
    return paragraph.slice(start).map((piece, i) => {
      const { owner, kept, text } = piece
      let w = text === SOFT_HYPHEN ? 0 : piece.w
      if (isSpace(piece)) {
        const usual = this.spaceOf(piece) + (tracking ?? owner.line.tracking) - owner.line.tracking
        // What follows a tab stays at its stop, and a new list item lines up with the one before.
        const listTab = i + 1 === markerEnd && item[markerLength(item) - 1]
        const tab = listTab || (isTab(piece) && owner.line === home && owner)
        const wasLast = owner === owner.line.clusters.at(-1)
        const isStale = wasLast || replacesFont || this.align === JUSTIFY
        if (tab && hasStops) w = Math.max(Math.min(usual, tab.w), tab.x + tab.w - x)
        else if (!kept || (isStale && !isTab(piece))) w = usual
      }
      x += w
      return w
    })
  }

  private spaceOf({ glyphs, look, owner }: Piece): number {
    if (this.space === undefined && glyphs.length)
      return Math.max(...glyphs.map(widthOf)) + owner.line.tracking
    return (this.space ?? DEFAULT_SPACE) * look.size
  }

  /** How many of these pieces go on the line when its end is given. */
  private knownLength(pieces: Piece[]): number {
    const end = this.change.breaks!.find(at => at > pieces[0]!.at)
    const length = end === undefined ? -1 : pieces.findIndex(({ at }) => at >= end)
    return length < 0 ? pieces.length : length
  }

  /** How many of these pieces go on the line. */
  private lengthOf(pieces: Piece[], widths: number[], left: number): number {
    if (this.change.breaks && pieces.length) return this.knownLength(pieces)
    if (this.keepsRows) return pieces.length
    const { room = Number.POSITIVE_INFINITY, roomBeside = room } = this.change
    const closer = this.tight && pieces.length ? CLOSER * pieces[0]!.look.size : 0
    const reach = this.end + this.overhang
    const availableIn = (room: number) =>
      (this.grows ? Math.max(reach, this.left + room + closer) : reach) - left + 0.01
    const available = availableIn(Math.min(room, roomBeside))
    const widest = availableIn(room)
    const shrinks = !this.grows && (this.tight || this.align === JUSTIFY)
    let [width, inked, spare, give] = [0, 0, 0, 0]
    let best = 0
    for (let i = 0; i < pieces.length; i++) {
      const piece = pieces[i]
      const next = pieces[i + 1]
      width += widths[i]
      if (!isSpace(piece)) [inked, give] = [width, spare]
      else if (shrinks && !isTab(piece))
        spare += Math.max(0, Math.min(SHRINK * widths[i], widths[i] - MIN_SPACE * piece.look.size))
      // Without a break so far, a word is wider than the block and breaks at the edge.
      if (inked > available + give && (best || inked > widest + give))
        return best || figureLength(pieces) || Math.max(1, i)
      if (inked > available + give && next && !isSpace(next) && this.breaks.has(next.at))
        return i + 1
      const needed = inked + (piece.text === SOFT_HYPHEN ? piece.w : 0)
      if (!next || isSpace(next) || needed > available + give) continue
      if (!this.resets && wasBreak(piece, next) && this.isFull(needed, left, pieces, widths, i + 1))
        return i + 1
      // All the give is for keeping an old break; a new one is made where the words fit with ease.
      const ease = this.old.measure ? 0 : give / 2
      const fits = this.tight || !best || needed <= available + ease
      if (fits && this.breaks.has(next.at)) best = i + 1
    }
    return pieces.length
  }

  /** Whether a line may end before piece `next`, as it did, although its other words have changed. */
  private isFull(needed: number, left: number, pieces: Piece[], widths: number[], next: number) {
    const { line } = pieces[next - 1]!.owner
    if (!this.hasRoomOf(line)) return false
    const isKnown = this.old.measure !== undefined
    if (this.align === JUSTIFY && !isKnown) return needed >= FULL_ENOUGH * (line.right - left)
    const from = pieces.findIndex((piece, i) => i >= next && !isSpace(piece))
    if (from < 0) return true
    // In Chinese, a line may end after most characters.
    const endsBefore = (piece: Piece) => isSpace(piece) || this.breaks.has(piece.at)
    const end = pieces.findIndex((piece, i) => i > from && endsBefore(piece))
    const widthFrom = (first: number) => sum(widths.slice(first, end < 0 ? undefined : end))
    const room = this.end - left - needed
    // What an earlier edit has pushed to the next line comes back as soon as it fits again.
    if (isKnown) return room + this.overhang < widthFrom(next)
    // A reader takes the line for the end of a paragraph if the next word could have followed.
    return room < widthFrom(from) + MOVES_UP * line.size
  }

  /** How far a line may reach beyond the right edge. */
  private get overhang(): number {
    if (this.align === JUSTIFY || this.resets) return 0
    const { lines, measure } = this.old
    if (measure) return ROUNDING * lines[0].size
    const most = OVERHANG * lines[0].size
    this.free ??= this.isFlushLeft ? Math.min(most, freeBeyond(this.old, this.right)) : most
    return this.free
  }

  private add(placed: PlacedPiece[], paragraph: Piece[], start: number): NewLine {
    const sizes = placed.filter(({ piece }) => !isSpace(piece)).map(({ piece }) => piece.look.size)
    const size = sizes.length ? Math.max(...sizes) : this.old.lines[0].size
    const growth = this.lines.length || this.keepsRows ? 0 : growthOf(placed)
    const baseline = this.nextBaseline(start > 0, size) - growth
    const line = { placed, baseline, at: paragraph[start]?.at ?? 0, soft: start > 0 }
    this.lines.push(line)
    return line
  }

  private nextBaseline(soft: boolean, size: number): number {
    const { lead, paraSpace = 0 } = this.change
    const last = this.lines.at(-1)
    if (!last) return this.old.lines[0].baseline
    const step = lead === undefined ? this.stepTo(soft, size) : lead * size
    return last.baseline - step - (soft ? 0 : paraSpace)
  }

  /** Finds out what room the next line has. */
  private enterLine(soft: boolean, size: number): void {
    const { pictures } = this.old
    if (!pictures.length) return
    const { end, inset } = roomAt(pictures, this.nextBaseline(soft, size), size)
    this.end = Math.min(this.right, end)
    this.inset = inset
  }

  /** From the last baseline to the next: as far as there before, or else as between other lines of its kind. */
  private stepTo(soft: boolean, size: number): number {
    const { steps } = this
    const there = steps[this.lines.length - 1]
    if (there && this.keepsRows) return there.step
    if (there?.isSoft === soft && Math.abs(size - there.size) < 0.05 * size) return there.step
    const alike = steps.filter(({ isSoft }) => isSoft === soft)
    const { entryStep } = this.change
    if (!soft && !alike.length && entryStep) return entryStep * size
    if (!steps.length) return (this.change.usualLead ?? DEFAULT_LEAD) * size
    const leads = (alike.length ? alike : steps).map(({ step, size }) => step / size)
    const lead = median(leads)!
    if (!soft || alike.length) return lead * size
    // The rows of a table and the entries of a list are further apart than the lines in them.
    const { usualLead = lead > WIDEST_LEAD ? DEFAULT_LEAD : lead } = this.change
    return Math.min(lead, usualLead) * size
  }
}

/** The pieces of each cell in a table's row, with the gap behind it. */
function atTabs(row: Piece[]): { own: Piece[]; tab?: Piece }[] {
  const cells: { own: Piece[]; tab?: Piece }[] = [{ own: [] }]
  for (const piece of row)
    if (piece.kept && piece.owner.isTab) {
      cells.at(-1)!.tab = piece
      cells.push({ own: [] })
    } else cells.at(-1)!.own.push(piece)
  return cells
}

/** How many pieces the first word has if it is a figure: half of one would be another one. */
function figureLength(pieces: Piece[]): number {
  const end = pieces.findIndex(isSpace)
  const word = end < 0 ? pieces : pieces.slice(0, end)
  return isAmount(textOf(word)) ? word.length : 0
}

/**
 * How far each full line reaches from the edge where lines begin, and how far it would have with the first word of the
 * next one, for which it had no room.
 */
function reachesOf(old: OldText, align: number): { line: OldLine; to: number; withNext: number }[] {
  const isFromRight = old.rtl ? align !== CENTER : align === RIGHT
  return old.lines.flatMap((line, i) => {
    const next = old.lines[i + 1]?.clusters ?? []
    if (!line.wraps || isNarrowed(old, line) || !next.length) return []
    const { left, right, size } = line
    const to = align === CENTER ? right - left : isFromRight ? -left : right
    const word = next
      .slice(0, next.findIndex(isSpace) + 1 || undefined)
      .filter(one => !isSpace(one))
    const withNext = to + (usualSpace(line) ?? 0) * size + sum(word.map(({ w }) => w))
    return [{ line, to, withNext }]
  })
}

/** The room beyond the longest line of a text. */
function freeBeyond(old: OldText, right: number): number {
  const ends = reachesOf(old, LEFT).map(({ withNext }) => withNext)
  return Math.max(0, Math.min(...ends) - right - EXACT * old.lines[0]!.size)
}

/** As a part of a line. The lines of a title end where it reads well, so that one may be longer by a short word. */
const LONG_WORD = 0.5

/**
 * The lines that a word reaches out of which is too long for them, such as a web address: most others have ended
 * although their next word would have been no further out.
 */
function overlongLines(old: OldText, align: number, room = Number.POSITIVE_INFINITY): Set<OldLine> {
  const reaches = reachesOf(old, align)
  if (align === JUSTIFY) {
    // All others end at one edge.
    const edge = median(reaches.map(({ to }) => to))!
    const over = reaches.filter(({ line, to }) => to > edge + OVERHANG * line.size)
    return new Set(over.map(({ line }) => line))
  }
  const ends = reaches.map(({ withNext }) => withNext).sort((a, b) => a - b)
  const usual = ends[(ends.length - 1) >> 1]!
  const isOverlong = ({ clusters, left, right, size }: OldLine, excess: number) => {
    const word = clusters.slice(
      clusters.findLastIndex((one, i) => isSpace(one) && i < clusters.length - 1) + 1
    )
    const width = sum(word.map(({ w }) => w))
    return excess > OVERHANG * size && width > Math.max(excess, LONG_WORD * (right - left - excess))
  }
  if (reaches.length > 1)
    return new Set(reaches.flatMap(({ line, to }) => (isOverlong(line, to - usual) ? line : [])))
  // Where hardly a line has wrapped, only the page tells how long they may be.
  const over = old.lines.filter(line => isOverlong(line, line.right - line.left - room))
  return new Set(over.length < old.lines.length ? over : [])
}

/** How much lower a first line stands whose type has grown: it would run into what stands above. */
function growthOf(placed: PlacedPiece[]): number {
  const largest = (sizes: number[]) => Math.max(0, ...sizes)
  const now = largest(placed.map(({ piece }) => piece.look.size))
  return ASCENT * (now - largest(placed.map(({ piece }) => piece.owner.look.size)))
}

/** Between which edges a block's lines are broken, and whether that is known: one that never wrapped may grow. */
export function edgesOf(
  old: OldText,
  oldAlign: number,
  change: BlockChange
): { left: number; right: number; isKnown: boolean } {
  const overlong = overlongLines(old, oldAlign, change.room)
  const lines = old.lines.filter(line => !overlong.has(line))
  const left = Math.min(...lines.map(line => line.left))
  if (change.width !== undefined) return { left, right: left + change.width, isKnown: true }
  const widest = Math.max(...lines.map(line => line.right))
  const align = change.align ?? oldAlign
  if (old.measure) {
    const free = old.measure - (widest - left)
    const before = align === CENTER ? free / 2 : align === RIGHT || old.rtl ? free : 0
    return { left: left - before, right: widest + free - before, isKnown: true }
  }
  const wrapped = lines.filter(line => line.wraps)
  const staysJustified = oldAlign === JUSTIFY && align === JUSTIFY
  // Those beside a picture end before it.
  const full = wrapped.filter(line => !isNarrowed(old, line))
  const flush = staysJustified ? median(full.map(line => line.right)) : undefined
  return { left, right: flush ?? widest, isKnown: wrapped.length > 0 }
}

function wasBreak({ kept, owner }: Piece, next: Piece): boolean {
  const { clusters, wraps } = owner.line
  const { line } = next.owner
  const startsLine = next.kept && line.soft && next.owner === line.clusters[0]
  return kept && wraps && (owner === clusters.at(-1) || (startsLine && owner.text === ' '))
}

/**
 * The alignment of a block, whose spaces tell more than where its lines end: those of justified lines were stretched.
 * The lines of a ragged paragraph may only happen to end flush, and a single full line always does.
 */
export function alignmentOf(old: OldText, align: number): number {
  const { lines, measure, rtl } = old
  const spaces = lines.flatMap(line => usualSpace(line) ?? [])
  if (align === JUSTIFY) {
    const isStretched = spaces.length < 2 || spread(spaces) > EVEN_SPACES
    // TeX also stretches the letters, and then hardly the spaces.
    return isStretched || spread(lines.map(stretchOf)) > EXACT ? JUSTIFY : LEFT
  }
  const overlong = overlongLines(old, align)
  const full = lines.filter(line => line.wraps && !overlong.has(line))
  if (align !== LEFT || measure || !full.length) return align
  const usual = median(lines.flatMap(line => (line.wraps ? [] : (usualSpace(line) ?? []))))
  const typed = typedSpace(lines)
  const own = usual ?? typed
  const isStretched = (line: OldLine) => {
    const space = usualSpace(line)
    if (own === undefined) return false
    // There is nothing to stretch in a single word.
    if (space === undefined) return full.length > 1
    if (Math.abs(space - own) > STRETCHED_SPACE) return true
    // A line that was nearly full is stretched by little, but each of its spaces is by the same.
    const isSame = (one?: number) =>
      one !== undefined && Math.abs(space - one) <= Math.max(EXACT, 3 * unevenness(line))
    return !isSame(usual) && !isSame(typed)
  }
  const beside = full.filter(line => isNarrowed(old, line))
  const isFlush = [beside, full.filter(line => !beside.includes(line))].every(
    some =>
      !some.length ||
      spread(usualEnds(rtl ? some.map(({ left }) => left) : endsOf(some))) < FLUSH * lines[0].size
  )
  return isFlush && full.every(isStretched) && spaces.length ? JUSTIFY : LEFT
}

/** How much wider than usual a line's letters are. */
const stretchOf = ({ clusters }: OldLine): number =>
  median(clusters.map(({ like }) => like.style.matrix[0] / like.style.matrix[3])) ?? 1

/** Where lines end. Some programs hang a hyphen over the edge. */
function endsOf(lines: OldLine[]): number[] {
  const edge = median(lines.map(({ right }) => right))!
  return lines.map(({ clusters, right }) => {
    const last = clusters.findLast(one => !isSpace(one))
    const hangs = last && /^[-\u00ad\u2010]$/.test(last.text) && right - last.w / 2 > edge
    return hangs ? right - last.w : right
  })
}

/** Without the one that is furthest off, if there are enough others: some programs don't stretch a line with a formula right. */
function usualEnds(ends: number[]): number[] {
  if (ends.length < 4) return ends
  const usual = median(ends)!
  return ends.toSorted((a, b) => Math.abs(a - usual) - Math.abs(b - usual)).slice(0, -1)
}

/** Whether a line ends before others because a picture stands beside it. */
const isNarrowed = ({ pictures }: OldText, { baseline, size }: OldLine): boolean =>
  Number.isFinite(roomAt(pictures, baseline, size).end)

/** By how many ems the spaces of a line differ from each other. */
function unevenness({ clusters, size }: OldLine): number {
  const widths = clusters.slice(1, -1).filter(isSpace)
  return widths.length > 4 ? spread(widths.map(({ w }) => w / size)) : Number.POSITIVE_INFINITY
}

const spread = (values: number[]) => Math.max(...values) - Math.min(...values)

/** In ems, for a justified block whose lines are all stretched. The font's own space is as wide as it was typed. */
function narrowestSpace(lines: OldLine[]): number | undefined {
  const widths = [...lines.flatMap(line => usualSpace(line) ?? []), typedSpace(lines) || Infinity]
  const least = Math.min(...widths)
  return Number.isFinite(least) ? least : undefined
}

/** A soft hyphen at which no line ends shows nothing. Other pieces stay as they are. */
function silenced(placed: PlacedPiece): PlacedPiece[] {
  const { piece } = placed
  if (piece.text !== SOFT_HYPHEN) return [placed]
  const glyphs = piece.glyphs.filter(isSilent)
  return glyphs.length ? [{ ...placed, piece: { ...piece, glyphs }, w: 0 }] : []
}

/** Whether a space is an old gap that lines text up, such as that after a list marker. */
function isTab({ kept, owner }: Piece): boolean {
  const { clusters } = owner.line
  return kept && (!!owner.isTab || owner === clusters[markerLength(clusters) - 1])
}
