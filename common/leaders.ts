// The dots that lead the eye from a text to its page number or figure, or to the edge.

const LEADER = /(?:[.·…] ?){5,}/g
/** Before the page numbers of a narrow column, spaced dots may be few. */
const SHORT = /(?:[.·] ){2,}(?=[\d, –-]+$)/
/** Those of an appendix have its letter: "A-3". */
const PAGE_NUMBERS = /^(?:[A-Z][.–-]?(?=\d))?[\dixv][\divxlc, –-]*$/
/** One word, an amount, or a number with a code: "from € 20", "7.50 EUR", "420 A1.24". */
const SHORT_TARGET =
  /^(?:(?:\d+ )?\S{0,8}|(?:\p{L}{1,4} )?(?:\p{Sc} ?)?\d[\d.,]*(?: ?(?:\p{Sc}|[A-Z]{3}))?)$/u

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
  const last = [...text.matchAll(LEADER)].at(-1) ?? SHORT.exec(text)
  if (!last) return undefined
  const to = last.index + last[0].trimEnd().length
  const target = text.slice(to).trim()
  const isToPage = PAGE_NUMBERS.test(target)
  return isToPage || SHORT_TARGET.test(target)
    ? { from: last.index, to, target, isToPage }
    : undefined
}
