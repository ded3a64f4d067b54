// Pages that are one form filled in several times: letters to many people, payslips, badges.
import { textOfWords } from '../../../common/layout/lines'
import type { PageSource } from '../../../common/layout/source-types'
import { withoutNumerals } from './numerals'

/** Such pages have this share of their texts in common. Those of a book hardly have more than their headers. */
const LEAST_SHARED = 0.25
/** Pages in a row with fewer texts are told apart by nothing else: they have no text that runs on. */
const FEW = 8
/** A letter may have so many pages. */
const MOST_PAGES = 4

/** Each page with those that are filled in like it. Most are alone. */
export function filledInAlike(sources: PageSource[]): Map<PageSource, PageSource[]> {
  const groups: { pages: PageSource[]; texts: Set<string> }[] = []
  for (const source of sources) {
    const texts = new Set(
      source.phrases
        .map(({ words }) => withoutNumerals(textOfWords(words)))
        .filter(text => /\p{L}{2}/u.test(text))
    )
    const isLike = ({ pages, texts: others }: (typeof groups)[number]) => {
      const most = Math.max(texts.size, others.size)
      if (most < FEW && pages.at(-1)!.i === source.i - 1) return true
      const shared = [...texts].filter(text => others.has(text)).length
      return shared >= LEAST_SHARED * most
    }
    const at = groups.findLastIndex((group, i) => i >= groups.length - MOST_PAGES && isLike(group))
    const pages = at < 0 ? [] : groups.splice(at, 1)[0]!.pages
    pages.push(source)
    groups.push({ pages, texts })
  }
  return new Map(groups.flatMap(({ pages }) => pages.map(page => [page, pages])))
}
