// Names each place after the words that are printed for it.
import { bottomOf, overlaps, rightOf } from '../../../common/rects'
import type { Rect } from '../../types'
import {
  type Caption,
  type Captions,
  captionBeside,
  captionsOver,
  captionsUnder,
  isClosed,
  isSpotBetween,
  type Search,
  wholeCaption
} from './captions'
import { isLevelWith } from './drawing'
import { type Blank, cleanLabel, cleanLeadIn, isTelling, kindFor, withContext } from './labels'
import { nameGroups, nameMarks, questionOf } from './mark-names'
import { holds, SLACK } from './rules'
import type { Names, Spot } from './spots'
import {
  around,
  BEFORE_TABLE,
  type Cell,
  columnHeader,
  headersOf,
  isInTable,
  rowHeader
} from './table-headers'
import { inRows } from './tick-marks'

/** "____ days": the word behind a gap in running text names it where nothing else does. */
const BEHIND_GAP = 10
const LAST_CHOICE = 12
/** It tells nothing without its question. */
const BARE_ANSWER = /^(.|yes|no|ja|nein|oui|non|s[ií])$/i
/** How far up the heading of a section is looked for. */
const SECTION = 150
/** How far its places may be set in. */
const INDENT = 30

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
  tellApart(captions, cells, names)
  nameGroups(marks, captions, names)
  continueNames(places, names)
  nameRest(places, captions, names)
  return spots.flatMap(spot => blankOf(spot, spots, names, choices) ?? [])
}

/** Boxes still without a name take words from behind a rule, where these name nothing else. */
function nameRest(places: Spot[], captions: Captions, names: Names): void {
  for (const spot of places) {
    if (names.get(spot) || !spot.frame) continue
    const caption = captionBeside(captions, spot.frame, 'left', BEFORE_TABLE)?.caption
    if (caption && !caption.spot && !caption.isUsed)
      names.set(spot, cleanLabel(wholeCaption(captions, caption)))
  }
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

interface Pair {
  spot: Spot
  caption: Caption
  cost: number
}

/** Each place takes the words that fit it best, and no words name two places. */
function namePlaces(places: Spot[], captions: Captions, names: Names): void {
  const pairs: Pair[] = []
  for (const spot of places) {
    const box = spot.frame ?? spot.rect
    const own: Pair[] = []
    for (const side of ['left', 'right'] as const) {
      const fits = ({ rtl }: Caption) => rtl === (side === 'right')
      const search = { fits, reach: spot.frame && BEFORE_TABLE.reach }
      const next =
        captionBeside(captions, box, side, search) ?? captionAtTop(captions, spot, side, search)
      if (!next || isSpotBetween(captions, box, next.caption)) continue
      const { caption, gap } = next
      own.push({ spot, caption, cost: /[:?]$/.test(caption.text) ? gap / 30 : gap / 8 })
    }
    if (!spot.frame && !spot.room) {
      const behind = captionBeside(captions, box, 'right', { reach: BEHIND_GAP })
      const isMeant = behind?.caption.text.startsWith('(')
      if (behind) own.push({ spot, caption: behind.caption, cost: isMeant ? 0 : LAST_CHOICE })
    }
    // Words belong to the line over them and to the box under them.
    const [under, over] = isClosed(captions, box) ? [3, 0] : [0, 3]
    const below = captionsUnder(captions, box)
    for (const { caption, cost } of below)
      if (!caption.spot) own.push({ spot, caption, cost: cost + under })
    // Under a heading, a single line is mostly an ornament.
    if (own.length || below.length || !spot.room || isOneOfSeveral(spot, places))
      for (const { caption, cost } of captionsOver(captions, box))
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
  takeSubtitles(pairs, chosen)
  for (const [spot, caption] of chosen) {
    const text = wholeCaption(captions, caption)
    names.set(spot, spot.frame ? cleanLabel(text) : cleanLeadIn(text))
  }
}

/** Lines of one length under each other are there to write on. */
function isOneOfSeveral({ rect }: Spot, places: Spot[]): boolean {
  return places.some(other => {
    const step = Math.abs(bottomOf(other.rect) - bottomOf(rect))
    const isAlike = Math.abs(other.rect.x - rect.x) <= 3 && Math.abs(other.rect.w - rect.w) <= 3
    return !!other.room && isAlike && step > 8 && step <= 32
  })
}

/** "Name: ____ ____" with "First" and "Last" under it: where one place has such words, its neighbours take theirs. */
function takeSubtitles(pairs: Pair[], chosen: Map<Spot, Caption>): void {
  const isUnder = (caption: Caption, { rect }: Spot) => caption.y > bottomOf(rect) - SLACK
  const subtitles = [...chosen].filter(([spot, caption]) => isUnder(caption, spot))
  for (const { spot, caption } of pairs) {
    const own = chosen.get(spot)
    if (caption.spot || !isUnder(caption, spot) || (own && isUnder(own, spot))) continue
    const isNeighbour = ([other, subtitle]: [Spot, Caption]) =>
      Math.abs(bottomOf(other.rect) - bottomOf(spot.rect)) <= SLACK &&
      Math.abs(subtitle.base - caption.base) < 1
    if (!subtitles.some(isNeighbour)) continue
    caption.spot = spot
    chosen.set(spot, caption)
  }
}

/** In a high row the label stands at the top, and the line to write on at the bottom. */
function captionAtTop(captions: Captions, spot: Spot, side: 'left' | 'right', search: Search) {
  const { rect, room } = spot
  if (!room) return null
  const row = { ...rect, y: bottomOf(rect) - room, h: room }
  // Running text goes on below.
  const isLast = (caption: Caption) =>
    !captions.all.some(
      other =>
        other.base > caption.base + 1 &&
        other.base < bottomOf(rect) + SLACK &&
        other.x < rightOf(caption) &&
        rightOf(other) > caption.x
    )
  const fits = (caption: Caption) => !!search.fits?.(caption) && isLast(caption)
  return captionBeside(captions, row, side, { ...search, fits })
}

function isBehind({ rect: first, maxLen }: Spot, { rect: second }: Spot): boolean {
  const gap = second.x - rightOf(first)
  // Letter boxes stand in groups.
  const isNear = gap >= -SLACK && gap <= (maxLen ? 60 : 20)
  return isNear && Math.abs(bottomOf(first) - bottomOf(second)) <= SLACK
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
    const indent = spot.frame ? 3 : 203
    const isFollowed = (other: Spot) => {
      const down = bottomOf(rect) - bottomOf(other.rect)
      const isAligned = Math.abs(rightOf(other.rect) - rightOf(rect)) <= 3
      // The first line of several starts behind its label; boxes are as wide as each other.
      const isUnder = down > 8 && down <= 32 && isAligned && other.rect.x - rect.x <= indent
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

/** Like captions get what tells them apart: their question, their row's header or their section. */
function tellApart(captions: Captions, cells: Cell[], names: Names): void {
  const owners = new Map<Spot, Caption>()
  for (const caption of captions.all)
    if (caption.spot && !owners.has(caption.spot)) owners.set(caption.spot, caption)
  // Cells that share a header are no places with captions alike.
  const alike = new Map<string, Spot[]>()
  for (const [spot, name] of names) {
    const key = `${name}\n${owners.has(spot)}`
    alike.set(key, [...(alike.get(key) ?? []), spot])
  }
  const contextOf = (spot: Spot): string => {
    const own = owners.get(spot)
    const { frame } = spot
    if (!own) return frame ? columnHeader(cells, frame).title : ''
    const rows = around(spot, cells).map(cell => rowHeader(cells, cell).text)
    const question = spot.kind === 'text' ? '' : questionOf(spot, captions)
    const context = question || rows.find(Boolean) || sectionOf(own, captions)
    const before = spotBefore(spot, captions)
    if (!before || question) return context
    // "Do you smoke? Yes [ ] No [ ]"
    const asked = /^.+\?(?= )/.exec(owners.get(before)?.text ?? '')
    if (asked) return cleanLabel(asked[0])
    // What stands over a row stands over its first place.
    return context || contextOf(before)
  }
  for (const group of alike.values()) {
    const name = names.get(group[0])
    if (!name) continue
    if (group.length < 2) {
      const context = group[0].kind === 'check' ? contextOf(group[0]) : ''
      if (context.endsWith('?') || BARE_ANSWER.test(name))
        names.set(group[0], withContext(name, context))
      continue
    }
    let contexts = group.map(contextOf)
    if (new Set(contexts).size < 2) {
      // "Witness: ____ Date: ____"
      contexts = group.map(spot => names.get(spotBefore(spot, captions)!) ?? '')
      if (new Set(contexts).size < group.length) continue
    }
    for (const [i, spot] of group.entries())
      if (contexts[i] !== name) names.set(spot, withContext(name, contexts[i]))
  }
}

/** The place before it on its line, or the mark before it in its row. */
function spotBefore(spot: Spot, { spots }: Captions): Spot | undefined {
  const isMark = spot.kind !== 'text'
  const isBefore = ({ kind, rect, frame }: Spot) =>
    (kind !== 'text') === isMark &&
    (isMark || (!frame && !spot.frame)) &&
    rightOf(rect) <= spot.rect.x &&
    Math.abs(bottomOf(rect) - bottomOf(spot.rect)) <= 4
  return spots.filter(isBefore).sort((a, b) => b.rect.x - a.rect.x)[0]
}

/** The nearest text above a caption, in line with it, that names nothing else. */
function sectionOf(own: Caption, captions: Captions): string {
  // "____ lbs" and "Do you smoke? [ ]" head nothing.
  const isBesidePlace = (caption: Caption) =>
    captions.spots.some(({ rect, frame, room }) => {
      const [before, behind] = [caption.x - rightOf(rect), rect.x - rightOf(caption)]
      const isUnit = !frame && !room && before >= -SLACK && before <= BEHIND_GAP
      return isLevelWith(rect, caption) && (isUnit || (behind >= -SLACK && behind <= BEHIND_GAP))
    })
  const above = captions.all.filter(caption => {
    const { spot, telling, text, x, y, h } = caption
    return (
      !spot &&
      telling &&
      text.length <= 60 &&
      x <= own.x + 4 &&
      x >= own.x - INDENT &&
      y + h <= own.y + SLACK &&
      y + h > own.y - SECTION &&
      !isBesidePlace(caption)
    )
  })
  const [heading] = above.sort((a, b) => b.y - a.y)
  return heading ? cleanLabel(wholeCaption(captions, heading)) : ''
}
