// Sentences that go on in the next column or on the next page, for formats whose text flows.

import { fitsAfter } from '../../../common/layout/line-flow'
import { continuedRuns, textOfRuns } from '../../../common/layout/lines'
import { isText, type PageBlock, type TextBlock } from '../../../common/layout/model'
import { rightOf } from '../../../common/rects'
import { endsSentence, isMidSentence, isOpenEnded } from '../../../common/text-lines'

/** Ends of justified lines differ by no more than this, in points. */
const FLUSH = 0.5

const isBody = (block: PageBlock): block is TextBlock =>
  isText(block) && !block.aside && !block.inset

const isRunning = (block: PageBlock): block is TextBlock =>
  isBody(block) && !/^h/.test(block.kind) && !block.code && !isRow(block)

/** A paragraph may have a tab after its number. */
const isRow = ({ tabs, lines }: TextBlock) => tabs.length > (lines.length > 1 ? 1 : 0)

/**
 * Joins the paragraphs that a column's or a page's end divides. Pictures, tables and footnotes that stand
 * between the two parts follow the whole paragraph.
 */
export function withWholeSentences(pages: PageBlock[][]): PageBlock[][] {
  const joined: PageBlock[][] = []
  /** The last paragraph so far, and where it is. */
  let open: { list: PageBlock[]; at: number; block: TextBlock } | undefined
  let column = ''
  let around: TextBlock[] = []
  for (const [i, blocks] of pages.entries()) {
    const list: PageBlock[] = []
    joined.push(list)
    for (const block of blocks) {
      const place = `${i} ${block.cols?.band} ${block.cols?.col}`
      const isFirst = isBody(block) && place !== column
      const before = around
      if (isFirst) {
        column = place
        around = blocks.filter(isRunning).filter(({ cols }) => cols === block.cols)
      }
      const isRest = isFirst && block.kind === 'p' && !block.code && !block.tabs.length
      if (open && isRest && goesOn(open.block, block, before, around)) {
        const { text, runs, lines } = open.block
        const marker = text.slice(0, text.length - textOfRuns(runs).length)
        const whole = continuedRuns(open.block, block)
        open.list[open.at] = open.block = {
          ...open.block,
          text: marker + textOfRuns(whole),
          runs: whole,
          lines: [...lines, ...block.lines]
        }
        continue
      }
      list.push(block)
      if (!isBody(block)) continue
      // Neither a footnote nor a coloured box is an end of the text beside it.
      const isBeside =
        open && (block.size < 0.93 * open.block.size || (block.shade && !open.block.shade))
      if (!isBeside) open = isRunning(block) ? { list, at: list.length - 1, block } : undefined
    }
  }
  return joined
}

/** `before` and `around` are the texts of the two columns. */
function goesOn(
  open: TextBlock,
  next: TextBlock,
  before: TextBlock[],
  around: TextBlock[]
): boolean {
  const { size } = open
  if (Math.abs(size - next.size) > 0.07 * size) return false
  if (open.shade?.color !== next.shade?.color) return false
  if (isMidSentence(open.text, next.text)) return true
  const last = open.lines.at(-1)!
  // A name or a number may begin the next page, too, if the last line is full.
  if (isOpenEnded(open.text) && open.lines.length > 2 && !next.indent && last.w > 0.9 * open.bb.w)
    return true
  if (!endsSentence(open.text)) return false
  const leftOf = (blocks: TextBlock[]) =>
    Math.min(...blocks.map(({ x, left }) => Math.min(x, left)))
  const others = around.filter(block => block !== next)
  const inset = next.x - (others.length ? leftOf(around) : leftOf(before))
  const ownInset = open.left - leftOf(before)
  const isHanging = (block: TextBlock) => !!block.marker || block.left - block.x > size / 2
  const hangs = isHanging(open)
  // Among the entries of a bibliography, a line at the margin begins one.
  if (!hangs && around.some(block => !block.marker && isHanging(block))) return false
  const isLevel = Math.abs(inset - (hangs ? ownInset : 0)) < size / 2
  // Only by chance does the last line of a justified paragraph end where the others do.
  const ends = before
    .filter(({ align }) => align === 'justify')
    .map(({ lines }) => rightOf(lines[0]))
  if (isLevel && ends.some(end => Math.abs(end - rightOf(last)) < FLUSH)) return true
  // Where paragraphs are indented, one that isn't has begun before.
  const isIndented = open.marker
    ? ownInset > size
    : [...before, ...around].some(({ indent }) => indent)
  const right = Math.max(...before.map(({ bb }) => rightOf(bb)))
  return isLevel && isIndented && !fitsAfter(last, next.lines[0], right)
}
