// Sentences that go on in the next column or on the next page, for formats whose text flows.
import { continuedRuns, isMidSentence, isOpenEnded, textOfRuns } from './lines'
import { isText, type PageBlock, type TextBlock } from './model'

const isParagraph = (block: PageBlock): block is TextBlock =>
  isText(block) && block.kind === 'p' && !block.code && !block.aside && !block.tabs.length

/**
 * Joins the paragraphs that a column's or a page's end divides. Pictures, tables and footnotes that stand
 * between the two parts follow the whole paragraph.
 */
export function withWholeSentences(pages: PageBlock[][]): PageBlock[][] {
  const found: PageBlock[][] = []
  /** The last paragraph so far, and where it is. */
  let open: { list: PageBlock[]; at: number; block: TextBlock } | undefined
  let column = ''
  for (const [i, blocks] of pages.entries()) {
    const list: PageBlock[] = []
    found.push(list)
    for (const block of blocks) {
      const isBody = isText(block) && !block.aside
      const place = `${i} ${block.cols?.band} ${block.cols?.col}`
      const isFirst = isBody && place !== column
      if (isBody) column = place
      if (isFirst && open && isParagraph(block) && goesOn(open.block, block)) {
        const whole = {
          ...open.block,
          runs: continuedRuns(open.block, block),
          lines: [...open.block.lines, ...block.lines]
        }
        whole.text = textOfRuns(whole.runs)
        open.list[open.at] = open.block = whole
        continue
      }
      list.push(block)
      if (!isBody) continue
      // Neither a footnote nor a coloured box is an end of the text beside it.
      const isBeside =
        open && (block.size < 0.93 * open.block.size || (block.shade && !open.block.shade))
      if (isParagraph(block) && !isBeside) open = { list, at: list.length - 1, block }
      else if (!isBeside) open = undefined
    }
  }
  return found
}

function goesOn(open: TextBlock, next: TextBlock): boolean {
  if (Math.abs(open.size - next.size) > 0.07 * open.size || !isOpenEnded(open.text)) return false
  if (open.shade?.color !== next.shade?.color) return false
  if (isMidSentence(open.text, next.text)) return true
  // A name or a number may begin the next page, too, if the last line is full.
  const last = open.lines.at(-1)!
  return open.lines.length > 1 && !next.indent && last.w > 0.9 * open.bb.w
}
