// Counts the entries of a list on, by numbers, letters or Roman numerals, when a new one comes into its middle.

import { groupBy } from '../../../common/group-by'
import { listMarkerOf, markerOf } from '../../../common/list-markers'
import { fromRoman, toLetters, toRoman } from '../../../common/roman'
import type { BlockChange } from '../../../engine/editing/editing-types'
import type { Doc } from '../../core/document/doc'
import { type ContentBlock, pageBlocks } from '../blocks/blocks'
import { numbersOnShapes } from '../blocks/drawn-bullets'
import { groupBlocks, isEditableText } from '../blocks/grouping'
import { ALIGN } from '../blocks/paragraphs'
import { nextMarker, runText } from './rich-runs'
import { blockRuns, changePages } from './set-text'

/** In the order in which a marker is read that may be either. */
const WAYS = {
  number: {
    read: (text: string) => (/^\d+$/.test(text) ? Number(text) : undefined),
    write: String
  },
  roman: { read: fromRoman, write: toRoman },
  letter: {
    read: (text: string) =>
      /^[a-z]$/i.test(text) ? text.toLowerCase().charCodeAt(0) - 96 : undefined,
    write: toLetters
  }
}

/** What the marker of an entry counts. "v)" may be the fifth of one list, or the 22nd of another. */
interface Entry {
  /** How its list counts, with what stands around the number. */
  list: string
  place: number
  /** The number with the place of another entry. */
  written: (place: number) => string
  /** Where the number stands in the line. */
  at: number
  length: number
}

/** All that a line may count. */
function entriesOf(line: string): Entry[] {
  const marker = markerOf(line)
  if (!marker?.gap || marker.kind === 'bullet') return []
  if (marker.kind === 'number' && !listMarkerOf(line)) return []
  const [number] = /[\p{L}\d]+/u.exec(marker.text)!
  const isUpper = number !== number.toLowerCase()
  return Object.entries(WAYS).flatMap(([way, { read, write }]) => {
    const place = read(number)
    if (!place) return []
    const written = (place: number) => (isUpper ? write(place).toUpperCase() : write(place))
    const list = marker.text.replace(number, isUpper ? way.toUpperCase() : way)
    return { list, place, written, at: marker.text.indexOf(number), length: number.length }
  })
}

/** What a line counts beside the others of its list, and whether one of them is its neighbour. */
function entryAt(lines: string[], i: number): { entry?: Entry; isCounted: boolean } {
  const own = entriesOf(lines[i]!)
  const others = [lines.slice(0, i).reverse(), lines.slice(i + 1)]
  const isNext = ({ list, place }: Entry) =>
    others.some((lines, side) => {
      const nearest = lines.flatMap(entriesOf).find(other => other.list === list)
      return nearest?.place === place + (side ? 1 : -1)
    })
  const counted = own.find(isNext)
  // A lone "v)" follows "u)", but lists begin with "i)".
  const usual = own.find(({ place, length }) => place === 1 || length > 1) ?? own.at(-1)
  return { entry: counted ?? usual, isCounted: !!counted }
}

/** Names below each other may seem to count: "J. Smith", "K. Jones". The letters of a list begin with the first one. */
const areInitials = ({ list }: Entry, lines: string[]) =>
  /^(?:letter|roman)\.$/i.test(list) &&
  !lines.some(line => entriesOf(line).some(one => one.list === list && one.place === 1))

/** What the entry behind this one begins with; nothing behind other lines. The letter of a name is no marker: "A. Smith". */
export function markerBehind(lines: string[], i: number): string | undefined {
  const marker = listMarkerOf(lines[i]!)
  if (marker) return nextMarker(marker)
  const { text, gap } = markerOf(lines[i]!) ?? {}
  const { entry, isCounted } = entryAt(lines, i)
  if (!text || !entry || areInitials(entry, lines)) return undefined
  if (!isCounted && !text.endsWith(')')) return undefined
  return (
    text.slice(0, entry.at) +
    entry.written(entry.place + 1) +
    text.slice(entry.at + entry.length) +
    gap
  )
}

/** A number in a text that is to become another one. */
interface Recount {
  at: number
  length: number
  number: string
}

/** What to change in the entries behind `at`, whose line has the same number as the next one. */
export function recounted(text: string, at: number): Recount[] {
  const changes: Recount[] = []
  const lines = text.split('\n')
  const from = text.slice(0, at).split('\n').length - 1
  const { entry } = entryAt(lines.slice(0, from + 1), from)
  if (!entry) return []
  let last = entry.place
  let start = 0
  for (const [i, line] of lines.entries()) {
    const next = i > from && entriesOf(line).find(({ list }) => list === entry.list)
    if (next) {
      if (next.place !== last) break
      last++
      changes.push({ at: start + next.at, length: next.length, number: entry.written(last) })
    }
    start += line.length + 1
  }
  return changes
}

/** In ems: the entries of one list begin so near to each other, also where their numbers end together. */
const SAME_START = 1

/** The blocks that go on with the list of an edited one, as they are when that has got more entries. */
export async function nextEntries(
  doc: Doc,
  page: number,
  block: ContentBlock,
  before: string,
  text: string
): Promise<[ContentBlock, BlockChange][]> {
  const lines = text.split('\n')
  const end = lines.findLastIndex(line => entriesOf(line).length)
  const { entry } = end < 0 ? {} : entryAt(lines, end)
  if (!entry) return []
  const inList = (line: string) => entriesOf(line).find(({ list }) => list === entry.list)
  const [old, now] = [before, text].map(some =>
    some.split('\n').flatMap(line => inList(line) ?? [])
  )
  const added = now!.length - old!.length
  let last = old!.at(-1)?.place
  if (added <= 0 || last === undefined || entry.place !== last + added) return []
  const { blocks } = await pageBlocks(doc, page)
  if (areInitials(entry, [text, ...blocks.map(one => one.text)].join('\n').split('\n'))) return []
  const isNext = ({ kind, box, size }: ContentBlock) =>
    kind === 'text' &&
    box.y >= block.box.y + block.box.h - size / 2 &&
    Math.abs(box.x - block.box.x) < SAME_START * size &&
    Math.abs(size - block.size) < 0.05 * size
  const changes: [ContentBlock, BlockChange][] = []
  for (const next of blocks.filter(isNext).sort((a, b) => a.box.y - b.box.y)) {
    const first = next.text.split('\n').flatMap(line => inList(line) ?? [])[0]
    if (!first) continue
    if (first.place !== last + 1) break
    const own = runText(await blockRuns(doc, page, next))
    const counted = own.split('\n').map(line => {
      const one = inList(line)
      if (one?.place !== last! + 1) return line
      last!++
      return line.slice(0, one.at) + entry.written(last! + added) + line.slice(one.at + one.length)
    })
    changes.push([next, { runs: [{ text: counted.join('\n') }] }])
  }
  return changes
}

/** Counts the numbers on drawn bullets on, of which a new entry has got a copy of the one above. */
export async function countBullets(doc: Doc, page: number): Promise<void> {
  const before = await doc.engine.call('objects', doc.id, page)
  const numbers = numbersOnShapes(before, before.filter(isEditableText))
  const lists = groupBy(numbers, ([shape]) => Math.round(before[shape]!.box.x))
  const blocks = new Map(groupBlocks(before).map(block => [block.ks.join(), block]))
  const changes: [ContentBlock, BlockChange][] = []
  for (const list of lists.values()) {
    let [had, has] = [0, 0]
    for (const [, { k, text }] of list.toSorted(
      ([a], [b]) => before[a]!.box.y - before[b]!.box.y
    )) {
      const own = Number(text)
      has = has && (own === had || own === had + 1) ? has + 1 : own
      had = own
      if (has !== own)
        changes.push([
          blocks.get(String(k))!,
          { runs: [{ text: String(has) }], align: ALIGN.center, texts: [] }
        ])
    }
  }
  if (changes.length) await changePages(doc, [{ page, before, changes }])
}
