// The dots that lead the eye from a text to its page number or figure, or to the edge.

const LEADER = /(?:[.·…] ?){5,}/g
const LONGEST_TARGET = 8
const PAGE_NUMBERS = /^[\dixv][\divxlc, –-]*$/

interface Leader {
  /** Where its first dot stands, and where its last one ends. */
  from: number
  to: number
  /** What it leads to; empty for the edge. */
  target: string
  /** Whether that is a page number, as in a table of contents, or several, as in an index. */
  isToPage: boolean
}

/** The leader at the end of a text. */
export function leaderOf(text: string): Leader | undefined {
  const last = [...text.matchAll(LEADER)].at(-1)
  if (!last) return undefined
  const to = last.index + last[0].trimEnd().length
  const target = text.slice(to).trim()
  const isToPage = PAGE_NUMBERS.test(target)
  const isShort = target.length <= LONGEST_TARGET && !/\s/.test(target)
  return isToPage || isShort ? { from: last.index, to, target, isToPage } : undefined
}
