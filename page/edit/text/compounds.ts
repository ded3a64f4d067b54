// Tells the hyphen of a compound ("well-known") at the end of a line from one that only divides a word.
import type { Doc } from '../../core/document/doc'
import { velm } from '../../core/velm'
import { cachedBlocks } from '../blocks/blocks'
import type { BlockLine } from '../blocks/lines'

const DIVIDED = /(\p{L}+)-\s*$/u

/** Notes the answer on each line that ends in a hyphen, so that reading and rewriting agree. */
export async function noteCompounds(doc: Doc, page: number, lines: BlockLine[]): Promise<void> {
  if (!lines.some(({ text }) => DIVIDED.test(text))) return
  const pageText = (cachedBlocks(doc, page)?.blocks ?? [])
    .flatMap(block => block.lines.map(line => line.text.toLowerCase()))
    .join('\n')
  for (const [i, line] of lines.entries()) {
    const head = DIVIDED.exec(line.text)?.[1]
    const tail = lines[i + 1]?.soft && /^\p{Ll}+/u.exec(lines[i + 1].text)?.[0]
    if (head && tail) line.compound ??= await isCompound(head, tail, pageText)
  }
}

/** Shorter halves, such as "in" and "re", are syllables more often than words. */
const SHORTEST_HALF = 3

/** French and Russian hang these on other words, and no word but "voilà" ends in one of them as a syllable. */
const ATTACHED =
  /(?<!^voi)-(?:êtres?|mêmes?|vous|nous|elles?|ils?|eux|moi|toi|là|delà|dessus|dessous|нибудь|либо)$/iu

async function isCompound(head: string, tail: string, pageText: string): Promise<boolean> {
  const whole = `${head}-${tail}`
  if (pageText.includes(whole.toLowerCase()) || ATTACHED.test(whole)) return true
  if (pageText.includes((head + tail).toLowerCase())) return false
  if (Math.min(head.length, tail.length) < SHORTEST_HALF) return false
  // Without its dictionary the text can still be edited: no word counts as wrong then.
  await velm.spellReady().catch(() => {})
  return velm.spellWrong(head + tail) && !velm.spellWrong(head) && !velm.spellWrong(tail)
}
