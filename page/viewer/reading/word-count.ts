// How much text a document has.
import { withWholeWords } from '../../../common/hyphens'
import type { Doc } from '../../core/document/doc'
import { noneUnread, readOrNote, type UnreadPages } from '../../core/document/unread-pages'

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

/**
 * `progress` is told before each batch, and may fail to end the counting. Pages that can't be read are noted in
 * `unread`.
 */
export async function countWords(
  doc: Doc,
  pages: number[],
  unread: UnreadPages,
  progress: (done: number, total: number) => void = () => {}
): Promise<TextCounts> {
  const total = countText([])
  for (let done = 0; done < pages.length; done += BATCH) {
    progress(done, pages.length)
    const counts = countText(await textsOf(doc, pages.slice(done, done + BATCH), unread))
    for (const key of Object.keys(total) as (keyof TextCounts)[]) total[key] += counts[key]
  }
  return { ...total, pages: pages.length, minutes: minutesFor(total.words) }
}

async function textsOf(doc: Doc, pages: number[], unread: UnreadPages): Promise<string[]> {
  const read = (some: number[]) => doc.engine.call('extractText', doc.id, some)
  const all = await readOrNote(doc, pages[0]!, noneUnread(), () => read(pages))
  if (all) return all
  const texts: string[] = []
  for (const page of pages)
    texts.push(...((await readOrNote(doc, page, unread, () => read([page]))) ?? []))
  return texts
}
