// Names each place after the words that are printed for it.
import { bottomOf, overlaps, padRect, rightOf } from '../../../common/rects'
import type { Rect } from '../../types'
import type { Caption, Captions } from './captions'
import {
  type Blank,
  cleanCaption,
  cleanLabel,
  cleanLeadIn,
  isTelling,
  kindFor,
  withContext
} from './labels'
import { holds, SLACK } from './rules'
import type { Spot } from './spots'
import { type Cell, columnHeader, rowHeader } from './table-headers'
import { inRows } from './tick-marks'

/** Farther behind a mark stands other text. */
const BEHIND_MARK = 30
/** "____ days": the word behind a gap in running text names it where nothing else does. */
const BEHIND_GAP = 10
const LAST_CHOICE = 12
/** What a missing caption costs a row of marks, in points of distance. */
const MISSING = 40
/** Between the words of a row and the cells of its table there may be a leader. */
const BEFORE_TABLE = { reach: 400, overRules: 240 }
const OVER_TABLE = 30
/** How far up the heading of a section is looked for. */
const SECTION = 150
/** How far its places may be set in. */
const INDENT = 30

type Names = Map<Spot, string>

export function nameSpots(spots: Spot[], captions: Captions, cells: Cell[]): Blank[] {
  const names: Names = new Map()
  const marks = spots.filter(({ kind }) => kind !== 'text')
  const places = spots.filter(({ kind }) => kind === 'text')
  for (const spot of places) {
    const { label, frame } = spot
    if (!label || !frame) continue
    names.set(spot, label)
    for (const caption of captions.all) if (holds(frame, caption)) caption.spot = spot
  }
  const choices = nameMarks(marks, captions, cells)
  const inTables = places.filter(({ frame, label }) => frame && !label && isInTable(frame, cells))
  namePlaces(
    places.filter(spot => !names.has(spot) && !inTables.includes(spot)),
    captions,
    names
  )
  nameCells(inTables, captions, cells, names)
  for (const [mark, choice] of choices) if (mark.kind === 'check') names.set(mark, choice)
  tellApart(marks, captions, cells, names)
  nameGroups(marks, captions, names)
  continueNames(places, names)
  for (const spot of places) {
    if (names.get(spot) || !spot.frame) continue
    const before = captions.beside(spot.frame, 'left', BEFORE_TABLE)
    if (before && !before.caption.spot) names.set(spot, cleanLabel(captions.whole(before.caption)))
  }
  return spots.flatMap(spot => blankOf(spot, spots, names, choices) ?? [])
}

function blankOf(spot: Spot, spots: Spot[], names: Names, choices: Names): Blank | null {
  const { kind, rect, maxLen, group, room, isPart } = spot
  const name = names.get(spot) ?? ''
  if (kind === 'check') return { kind, rect, name }
  if (kind === 'radio') {
    const buttons = spots.filter(other => other.group === group)
    const option = choices.get(spot) || `Choice ${buttons.indexOf(spot) + 1}`
    return { kind, rect, name, group, option }
  }
  if (maxLen) return { kind, rect, name, maxLen }
  if (!room) return { kind: isPart ? kind : kindFor(name), rect, name }
  if (!name) return null
  const wanted = / \d+$/.test(name) ? kind : kindFor(name)
  return { kind: wanted, rect: wanted === 'sig' ? roomToSign(spot, room, spots) : rect, name }
}

function roomToSign({ rect }: Spot, room: number, spots: Spot[]): Rect {
  const h = Math.max(12, Math.min(30, room - 2))
  const high = { ...rect, y: bottomOf(rect) - h, h }
  return spots.some(other => other.rect !== rect && overlaps(other.rect, high)) ? rect : high
}

/** The captions of a row of marks stand all behind them, or all before them. */
function nameMarks(marks: Spot[], captions: Captions, cells: Cell[]): Names {
  const choices: Names = new Map()
  for (const row of rowsOf(marks)) {
    const ways = (['right', 'left'] as const).map(side => {
      const found = row.map(({ rect }) => {
        const next = captions.beside(rect, side, side === 'right' ? { reach: BEHIND_MARK } : {})
        return next && captions.isSpotBetween(rect, next.caption) ? null : next
      })
      const cost = found.reduce(
        (sum, next) => sum + (next ? Math.min(next.gap, BEHIND_MARK) : MISSING),
        0
      )
      return { found, cost: cost + (side === 'left' ? 4 * row.length : 0) }
    })
    const { found } = ways[0].cost <= ways[1].cost ? ways[0] : ways[1]
    // A few of many have their words from elsewhere: the others are cells under headers.
    if (2 * found.filter(Boolean).length <= row.length) continue
    for (const [i, next] of found.entries()) if (next) next.caption.spot ??= row[i]
  }
  for (const caption of captions.all) {
    const { spot } = caption
    if (spot && spot.kind !== 'text' && !choices.has(spot))
      choices.set(spot, cleanCaption(captions.whole(caption)))
  }
  for (const mark of inRows(marks, ({ rect }) => rect)) {
    if (choices.has(mark)) continue
    const frame = around(mark, cells)[0] ?? mark.frame
    const header = frame && headersOf(frame, captions, cells).join(' ').trim()
    // Over a column of round buttons stands their question, over a row of them the answers.
    const isAnswer = mark.kind === 'check' || marks.some(other => isBesideMark(other, mark))
    const over = header || !isAnswer ? undefined : captions.over(mark.rect)[0]?.caption
    if (over) over.spot ??= mark
    // In a column, the words over the first mark are for all.
    const above = [...choices.keys()].findLast(({ rect }) => {
      const down = mark.rect.y - rect.y
      return down > 4 && down <= 30 && Math.abs(mark.rect.x - rect.x) <= 3
    })
    const name = header || over?.text || (above && choices.get(above)) || ''
    choices.set(mark, cleanCaption(name))
  }
  return choices
}

const isBesideMark = (a: Spot, b: Spot) => a !== b && Math.abs(a.rect.y - b.rect.y) <= 4

function rowsOf(marks: Spot[]): Spot[][] {
  const rows: Spot[][] = []
  for (const mark of inRows(marks, ({ rect }) => rect)) {
    const last = rows.at(-1)?.at(-1)?.rect
    if (last && Math.abs(last.y - mark.rect.y) <= 4 && last.x < mark.rect.x) rows.at(-1)!.push(mark)
    else rows.push([mark])
  }
  return rows
}

/** Whether another cell touches it. */
function isInTable(frame: Rect, cells: Cell[]): boolean {
  const [outer, inner] = [padRect(frame, 3), padRect(frame, -1)]
  return cells.some(cell => overlaps(cell, outer) && !overlaps(cell, inner))
}

/** The cells that it lies in, from the smallest. */
const around = ({ rect }: Spot, cells: Cell[]): Cell[] =>
  cells.filter(cell => holds(cell, rect)).sort((a, b) => a.w * a.h - b.w * b.h)

/** What heads a cell's row and its column, in the table or at its edge. */
function headersOf(frame: Rect, captions: Captions, cells: Cell[]): [row: string, column: string] {
  const [row, column] = [rowHeader(cells, frame), columnHeader(cells, frame)]
  const textOf = (caption?: Caption) => (caption ? cleanLabel(captions.whole(caption)) : '')
  const before = () =>
    captions.beside(row.last, cells[0].rtl ? 'right' : 'left', BEFORE_TABLE)?.caption
  const rowText = row.text || textOf(before()) || row.mark
  const isAlone = !cells.some(cell => cell !== frame && isOnRow(cell, frame))
  const columnText = column.text || column.mark
  if (columnText || (rowText && isAlone)) return [rowText, columnText]
  const over = captions.over(column.last, OVER_TABLE).filter(({ caption }) => !caption.spot)
  return [rowText, textOf(over.sort((a, b) => a.cost - b.cost)[0]?.caption)]
}

const isOnRow = (a: Rect, b: Rect) =>
  Math.abs(a.y - b.y) <= SLACK && Math.abs(a.h - b.h) <= SLACK && Math.abs(a.w - b.w) <= b.w / 2

/** Those of a column without row headers are numbered. */
function nameCells(places: Spot[], captions: Captions, cells: Cell[], names: Names): void {
  const counts = new Map<string, number>()
  for (const spot of places) {
    const [row, column] = headersOf(spot.frame!, captions, cells)
    const count = (counts.get(column) ?? 0) + 1
    if (row) names.set(spot, `${row} ${column}`.trim())
    else if (column) {
      counts.set(column, count)
      names.set(spot, `${column} ${count}`)
    }
  }
}

/** Each place takes the words that fit it best, and no words name two places. */
function namePlaces(places: Spot[], captions: Captions, names: Names): void {
  const pairs: { spot: Spot; caption: Caption; cost: number }[] = []
  for (const spot of places) {
    const box = spot.frame ?? spot.rect
    const own: typeof pairs = []
    for (const side of ['left', 'right'] as const) {
      const fits = ({ rtl }: Caption) => rtl === (side === 'right')
      const next = captions.beside(box, side, { fits, reach: spot.frame && BEFORE_TABLE.reach })
      if (!next || captions.isSpotBetween(box, next.caption)) continue
      const { caption, gap } = next
      own.push({ spot, caption, cost: /[:?]$/.test(caption.text) ? gap / 30 : gap / 8 })
    }
    if (!spot.frame && !spot.room) {
      const behind = captions.beside(box, 'right', { reach: BEHIND_GAP })
      if (behind) own.push({ spot, caption: behind.caption, cost: LAST_CHOICE })
    }
    // Words belong to the line over them and to the box under them.
    const [under, over] = captions.isClosed(box) ? [3, 0] : [0, 3]
    const below = captions.under(box)
    for (const { caption, cost } of below)
      if (!caption.spot) own.push({ spot, caption, cost: cost + under })
    // Under a heading, a line is mostly an ornament.
    if (own.length || below.length || !spot.room)
      for (const { caption, cost } of captions.over(box))
        if (!caption.spot) own.push({ spot, caption, cost: cost + over })
    pairs.push(...own)
  }
  for (const pair of pairs) if (!pair.caption.telling) pair.cost += 8
  const chosen = new Map<Spot, Caption>()
  for (const { spot, caption } of pairs.sort((a, b) => a.cost - b.cost)) {
    // "[ ] Other: ____" has one caption for both.
    if (chosen.has(spot) || caption.spot?.kind === 'text') continue
    caption.spot = spot
    chosen.set(spot, caption)
  }
  for (const [spot, caption] of chosen) {
    const text = captions.whole(caption)
    names.set(spot, spot.frame ? cleanLabel(text) : cleanLeadIn(text))
  }
}

function isBehind({ rect: first }: Spot, { rect: second }: Spot): boolean {
  const gap = second.x - rightOf(first)
  return Math.abs(bottomOf(first) - bottomOf(second)) <= SLACK && gap >= -SLACK && gap <= 20
}

/** Further places behind or under a named one take its name and the next number. */
function continueNames(places: Spot[], names: Names): void {
  const numbers = new Map<Spot, { base: string; number: number }>()
  for (const spot of inRows(places, ({ rect }) => rect)) {
    const { rect } = spot
    const name = names.get(spot)
    if (name && isTelling(name)) {
      numbers.set(spot, { base: name, number: 1 })
      continue
    }
    const isFollowed = (other: Spot) => {
      const down = bottomOf(rect) - bottomOf(other.rect)
      const isAligned = Math.abs(rightOf(other.rect) - rightOf(rect)) <= 3
      const isUnder = down > 8 && down <= 32 && isAligned && other.rect.x - rect.x <= 203
      return isUnder || (!spot.room && isBehind(other, spot))
    }
    const before = [...numbers.keys()].findLast(isFollowed)
    if (!before) continue
    // "__ / __ / ____" is no place for a whole date.
    if (isBehind(before, spot)) before.isPart = spot.isPart = true
    const { base, number } = numbers.get(before)!
    numbers.set(spot, { base, number: number + 1 })
    names.set(spot, `${base} ${number + 1}`)
  }
}

/** A group of round buttons is named after its question. */
function nameGroups(marks: Spot[], captions: Captions, names: Names): void {
  const questions = new Map<number, string>()
  for (const mark of marks) {
    if (!mark.group) continue
    if (!questions.has(mark.group)) questions.set(mark.group, questionOf(mark, marks, captions))
    names.set(mark, questions.get(mark.group)!)
  }
}

function questionOf(mark: Spot, marks: Spot[], captions: Captions): string {
  const isFree = ({ spot, telling }: Caption) => !spot && telling
  // Before the first mark of its row.
  for (let { rect } = mark; ; ) {
    const before = captions.beside(rect, 'left', { reach: BEFORE_TABLE.reach, fits: isFree })
    if (before) return cleanLabel(captions.whole(before.caption))
    const { x, y } = rect
    const next = marks.findLast(
      other => Math.abs(other.rect.y - y) <= 4 && other.rect.x < x && x - other.rect.x < 240
    )
    if (!next) break
    rect = next.rect
  }
  const over = captions
    .over({ ...mark.rect, w: 0 })
    .filter(({ caption }) => isFree(caption))
    .sort((a, b) => a.cost - b.cost)
  return over.length ? cleanLabel(captions.whole(over[0].caption)) : ''
}

/** Like captions get what tells them apart: their question, their row's header or their section. */
function tellApart(marks: Spot[], captions: Captions, cells: Cell[], names: Names): void {
  const owners = new Map<Spot, Caption>()
  for (const caption of captions.all)
    if (caption.spot && !owners.has(caption.spot)) owners.set(caption.spot, caption)
  const alike = new Map<string, Spot[]>()
  for (const [spot, name] of names)
    if (owners.has(spot)) alike.set(name, [...(alike.get(name) ?? []), spot])
  const contextOf = (spot: Spot) =>
    (spot.kind === 'text' ? '' : questionOf(spot, marks, captions)) ||
    around(spot, cells)
      .map(cell => rowHeader(cells, cell).text)
      .find(Boolean) ||
    sectionOf(owners.get(spot)!, captions)
  for (const [name, group] of alike) {
    if (group.length < 2) continue
    const contexts = group.map(contextOf)
    if (new Set(contexts).size < 2) continue
    for (const [i, spot] of group.entries())
      if (contexts[i] !== name) names.set(spot, withContext(name, contexts[i]))
  }
}

/** The nearest text above a caption, in line with it, that names nothing else. */
function sectionOf(own: Caption, captions: Captions): string {
  const above = captions.all.filter(
    ({ spot, telling, text, x, y, h }) =>
      !spot &&
      telling &&
      text.length <= 60 &&
      x <= own.x + 4 &&
      x >= own.x - INDENT &&
      y + h <= own.y + SLACK &&
      y + h > own.y - SECTION
  )
  const [heading] = above.sort((a, b) => b.y - a.y)
  return heading ? cleanLabel(captions.whole(heading)) : ''
}
