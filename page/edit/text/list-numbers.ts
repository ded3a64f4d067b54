// Counts a numbered list on when a new entry comes into its middle.
import { listMarkerOf } from '../../../common/list-markers'
import type { BlockChange } from '../../../engine/editing/editing-types'
import type { Doc } from '../../core/document/doc'
import { type ContentBlock, pageBlocks } from '../blocks/blocks'
import { runText } from './rich-runs'
import { blockRuns } from './set-text'

/** A number in a text that is to become another one. */
interface Recount {
  at: number
  length: number
  number: number
}

const numberOf = (line: string): number | undefined => {
  const marker = listMarkerOf(line)
  return marker?.kind === 'number' ? Number.parseInt(marker.text, 10) : undefined
}

/** What to change in the entries behind `at`, whose line has the same number as the next one. */
export function recounted(text: string, at: number): Recount[] {
  const changes: Recount[] = []
  const start = text.lastIndexOf('\n', at - 1) + 1
  let last = numberOf(text.slice(start))
  if (last === undefined) return []
  for (let end = text.indexOf('\n', start); end >= 0; end = text.indexOf('\n', end + 1)) {
    const number = numberOf(text.slice(end + 1))
    if (number === undefined) continue
    if (number !== last) break
    last++
    changes.push({ at: end + 1, length: String(number).length, number: last })
  }
  return changes
}

const numbersIn = (text: string) => text.split('\n').flatMap(line => numberOf(line) ?? [])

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
  const [old, now] = [before, text].map(numbersIn)
  const added = now!.length - old!.length
  let last = old!.at(-1)
  if (added <= 0 || last === undefined || now!.at(-1) !== last + added) return []
  const { blocks } = await pageBlocks(doc, page)
  const isNext = ({ kind, box, size }: ContentBlock) =>
    kind === 'text' &&
    box.y >= block.box.y + block.box.h - size / 2 &&
    Math.abs(box.x - block.box.x) < SAME_START * size &&
    Math.abs(size - block.size) < 0.05 * size
  const changes: [ContentBlock, BlockChange][] = []
  for (const next of blocks.filter(isNext).sort((a, b) => a.box.y - b.box.y)) {
    const [first] = numbersIn(next.text)
    if (first === undefined) continue
    if (first !== last + 1) break
    const own = runText(await blockRuns(doc, page, next))
    const counted = own.split('\n').map(line => {
      if (numberOf(line) !== last! + 1) return line
      last!++
      return line.replace(/\d+/, String(last! + added))
    })
    changes.push([next, { runs: [{ text: counted.join('\n') }] }])
  }
  return changes
}
