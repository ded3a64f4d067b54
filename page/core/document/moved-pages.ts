// Where a page has gone after pages came, went or moved.
import type { PageInfo } from '../../../engine/types'
import { clamp } from '../util'

type Pages = readonly Pick<PageInfo, 'objectNumber'>[]

/**
 * The index that a page has now, or that of another one in its place. It is gone where its parts or the page
 * that followed it stand there.
 */
export function pageNow(
  before: Pages,
  now: Pages,
  page: number
): { page: number; isGone: boolean } {
  const number = before[page]?.objectNumber
  // Pages that were only guessed have no number yet.
  if (!number || now[page]?.objectNumber === number)
    return { page: clamp(page, 0, Math.max(0, now.length - 1)), isGone: false }
  const places = new Map(now.map(({ objectNumber }, index) => [objectNumber, index]))
  const placeOf = (index: number) => places.get(before[index]!.objectNumber)
  const found = placeOf(page)
  if (found !== undefined) return { page: found, isGone: false }
  // Between its nearest neighbours that are still there.
  let [first, end] = [page, page + 1]
  while (first > 0 && placeOf(first - 1) === undefined) first--
  while (end < before.length && placeOf(end) === undefined) end++
  const start = first > 0 ? placeOf(first - 1)! + 1 : 0
  const length = Math.max(0, (end < before.length ? placeOf(end)! : now.length) - start)
  const at = start + Math.floor(((page - first) * length) / (end - first))
  return { page: clamp(at, 0, Math.max(0, now.length - 1)), isGone: length !== end - first }
}
