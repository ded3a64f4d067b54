// How much text a document has.
import { withWholeWords } from '../../../common/hyphens'
import type { Doc } from '../../core/document/doc'

export interface TextCounts {
  pages: number
  words: number
  /** Without line breaks. */
  chars: number
  charsNoSpaces: number
  /** Those that aren't blank. */
  lines: number
  /** To read it. */
  minutes: number
}

const WORD = /[\p{L}\p{N}][\p{L}\p{M}\p{N}'’-]*/gu
const WORDS_A_MINUTE = 230
const minutesFor = (words: number) => words && Math.max(1, Math.round(words / WORDS_A_MINUTE))

/** Pages that are read at once: few enough for steady progress. */
const BATCH = 20

export function countText(pages: string[]): TextCounts {
  const counts = { pages: pages.length, words: 0, chars: 0, charsNoSpaces: 0, lines: 0 }
  for (const page of pages) {
    const lines = page.replaceAll('\r', '').split('\n')
    counts.words += withWholeWords(page).match(WORD)?.length ?? 0
    for (const line of lines) {
      const characters = [...line]
      counts.chars += characters.length
      counts.charsNoSpaces += characters.filter(character => character.trim()).length
      if (line.trim()) counts.lines++
    }
  }
  return { ...counts, minutes: minutesFor(counts.words) }
}

/** `progress` is told before each batch, and may fail to end the counting. */
export async function countWords(
  doc: Doc,
  pages: number[],
  progress: (done: number, total: number) => void = () => {}
): Promise<TextCounts> {
  const total = countText([])
  for (let done = 0; done < pages.length; done += BATCH) {
    progress(done, pages.length)
    const batch = pages.slice(done, done + BATCH)
    const counts = countText(await doc.engine.call('extractText', doc.id, batch))
    for (const key of Object.keys(total) as (keyof TextCounts)[]) total[key] += counts[key]
  }
  return { ...total, minutes: minutesFor(total.words) }
}
