// What the find bar has found, marked in the reading view's text.

import { typedPattern } from '../../../common/words-pattern'
import type { Doc } from '../../core/document/doc'
import { firstHitOn, hitAt, MATCH_CASE, WHOLE_WORDS } from '../search/search'

const [HIT, CURRENT] = ['reading-hit', 'reading-hit-current']

export function clearFound(): void {
  CSS.highlights.delete(HIT)
  CSS.highlights.delete(CURRENT)
}

/** Marks the hits on the pages that are drawn, and answers the current one if it is among them. */
export function markFound(view: HTMLElement, doc: Doc): Range | undefined {
  clearFound()
  const { search } = doc
  const current = search && hitAt(doc, search.index)
  if (!current) return undefined
  const { source, flags } = typedPattern(search.query, {
    matchCase: (search.flags & MATCH_CASE) > 0,
    wholeWords: (search.flags & WHOLE_WORDS) > 0
  })
  const pattern = new RegExp(source, `${flags}g`)
  const hits = new Highlight()
  let shown: Range | undefined
  for (const body of view.querySelectorAll<HTMLElement>('.reading-page > div')) {
    const ranges = rangesOf(body, pattern)
    for (const range of ranges) hits.add(range)
    if (Number(body.parentElement!.dataset.page) !== current.page) continue
    // This text may leave out a hit, such as one in a page's footer.
    shown = ranges[search.index - firstHitOn(doc, current.page)] ?? ranges.at(-1)
  }
  CSS.highlights.set(HIT, hits)
  if (shown) {
    const mark = new Highlight(shown)
    mark.priority = 1
    CSS.highlights.set(CURRENT, mark)
  }
  return shown
}

/** A match may begin in one text node, such as a bold word, and end in another. */
function rangesOf(body: HTMLElement, pattern: RegExp): Range[] {
  const nodes: { node: Node; start: number }[] = []
  let text = ''
  let block: Element | null | undefined
  const walker = document.createTreeWalker(body, NodeFilter.SHOW_TEXT)
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const own = node.parentElement?.closest(
      'p, li, td, th, pre, h1, h2, h3, h4, h5, h6, figcaption'
    )
    if (own !== block) text += '\n'
    block = own
    nodes.push({ node, start: text.length })
    text += node.textContent
  }
  const place = (at: number): [node: Node, offset: number] => {
    const { node, start } = nodes.findLast(({ start }) => start <= at)!
    return [node, Math.min(at - start, node.textContent!.length)]
  }
  return Array.from(text.matchAll(pattern), ({ index, 0: match }) => {
    const range = document.createRange()
    range.setStart(...place(index))
    const [node, offset] = place(index + match.length - 1)
    range.setEnd(node, offset + 1)
    return range
  })
}
