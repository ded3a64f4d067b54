// Tells the hyphen of a compound ("well-known") at the end of a line from one that only divides a word.
import type { Doc } from '../../core/document/doc'
import { velm } from '../../core/velm'
import { cachedBlocks } from '../blocks/blocks'
import type { BlockLine } from '../blocks/lines'

const DIVIDED = /(\p{L}+)-\s*$/u

/** Notes the answer on each line that ends in a hyphen, so that reading and rewriting agree. */
export async function noteCompounds(doc: Doc, page: number, lines: BlockLine[]): Promise<void> {
  if (!lines.some(({ text }) => DIVIDED.test(text))) return
  const all = (cachedBlocks(doc, page)?.blocks ?? []).flatMap(block => block.lines)
  const pageText = all.map(({ text }) => text.toLowerCase()).join('\n')
  const isDividing = dividesWords(all)
  for (const [i, line] of lines.entries()) {
    const head = DIVIDED.exec(line.text)?.[1]
    const tail = lines[i + 1]?.soft && /^\p{Ll}+/u.exec(lines[i + 1].text)?.[0]
    if (head && tail)
      line.compound ??= (await isCompound(head, tail, pageText)) ?? (isDividing ? false : undefined)
  }
}

/** Whether so many of a page's lines end in a hyphen that they can't all happen to end within compounds. */
function dividesWords(lines: BlockLine[]): boolean {
  const divided = lines.filter(
    ({ text }, i) => DIVIDED.test(text) && /^\p{Ll}/u.test(lines[i + 1]?.text ?? '')
  )
  const compounds = lines.flatMap(({ text }) => text.match(/\p{L}-(?=\p{Ll})/gu) ?? [])
  return divided.length > 1 && divided.length > compounds.length
}

/** Shorter halves, such as "in" and "re", are syllables more often than words. */
const SHORTEST_HALF = 3

/** Undefined where neither the page nor the dictionary tells. */
async function isCompound(
  head: string,
  tail: string,
  pageText: string
): Promise<boolean | undefined> {
  if (pageText.includes(`${head}-${tail}`.toLowerCase())) return true
  if (pageText.includes((head + tail).toLowerCase())) return false
  if (Math.min(head.length, tail.length) < SHORTEST_HALF) return undefined
  // Without its dictionary the text can still be edited: no word counts as wrong then.
  await velm.spellReady().catch(() => {})
  return (
    (velm.spellWrong(head + tail) && !velm.spellWrong(head) && !velm.spellWrong(tail)) || undefined
  )
}
