// One header and footer for all pages, where not each page may have its own.
import { groupBy } from '../../../common/group-by'
import { textOfRuns } from '../../../common/layout/lines'
import {
  isText,
  type PageBlock,
  type RichPage,
  type RunningLine,
  type TextBlock
} from '../../../common/layout/model'
import { isPageNumber } from './numerals'

const SIDES = ['header', 'footer'] as const

/** A line that is on this share of the left or the right pages may stand on all. */
const MOST_PAGES = 0.6

/** Without the page's number, which only its own page has. */
function ownWords({ block, number }: RunningLine): TextBlock {
  let at = 0
  const runs = block.runs.map(run => {
    const [from, to] = number
      ? [number.from - at, number.to - at].map(place => Math.max(0, place))
      : [0, 0]
    at += run.text.length
    return { ...run, text: run.text.slice(0, from) + run.text.slice(to) }
  })
  return { ...block, runs, text: textOfRuns(runs), aside: true }
}

/** What a running line says, without the page's number. */
export function patternOf({ block, number }: RunningLine): string {
  const text = textOfRuns(block.runs)
  return number ? `${text.slice(0, number.from)}\0${text.slice(number.to)}` : text
}

/**
 * The pages with the running lines of most of them. What is only on some, such as a chapter's name, comes into the text
 * where it is first said.
 */
export function withSharedMargins(pages: RichPage[]): RichPage[] {
  const lines = pages.flatMap(page =>
    SIDES.flatMap(side => page[side].map(line => ({ page, pattern: patternOf(line) })))
  )
  const pagesWith = new Map(
    Array.from(
      groupBy(lines, ({ pattern }) => pattern),
      ([pattern, alike]) => [pattern, new Set(alike.map(({ page }) => page))]
    )
  )
  const isShared = (line: RunningLine, { i }: RichPage) => {
    const isBeside = (other: RichPage) => other.i % 2 === i % 2
    const having = [...pagesWith.get(patternOf(line))!].filter(isBeside)
    return having.length >= MOST_PAGES * pages.filter(isBeside).length
  }
  let said: string | undefined
  const isNew = (line: RunningLine, { i }: RichPage) => {
    const pattern = patternOf(line)
    if (pagesWith.get(pattern)!.size === pages.length || isPageNumber(line.block.text, i))
      return false
    said ??= wordsOf(pages.flatMap(({ blocks }) => blocks.map(textOfBlock)).join('\n'))
    const pieces = pattern
      .split(/[^\p{L}\p{M}\p{N}\s]|\s{3,}/u)
      .filter(piece => /[\p{L}\p{N}]/u.test(piece))
      .map(wordsOf)
    const unsaid = pieces.filter(piece => !said!.includes(piece))
    said += unsaid.join('')
    return unsaid.length > 0
  }
  return pages.map(page => {
    const [above, below] = SIDES.map(side =>
      page[side].filter(line => isNew(line, page)).map(ownWords)
    )
    const [header, footer] = SIDES.map(side => page[side].filter(line => isShared(line, page)))
    return {
      ...page,
      header: header!,
      footer: footer!,
      blocks: [...above!, ...page.blocks, ...below!]
    }
  })
}

/** With a blank on either side, so that no word is found in another one. */
const wordsOf = (text: string) =>
  ` ${
    text
      .toLowerCase()
      .match(/[\p{L}\p{M}\p{N}]+/gu)
      ?.join(' ') ?? ''
  } `

function textOfBlock(block: PageBlock): string {
  if (isText(block)) return block.text
  return block.kind === 'table'
    ? block.rows
        .flat()
        .map(({ text }) => text)
        .join('\n')
    : ''
}
