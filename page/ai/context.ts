// The document's text as it goes to an AI service: whole, or the pages that matter most to the question.
import type { Doc } from '../core/document/doc'
import { noneUnread, readOrNote, tellUnread } from '../core/document/unread-pages'
import { clamp, rangesText, stripExt } from '../core/util'
import { aiSettings } from './settings'

interface DocContext {
  text: string
  /** Those included, ascending. */
  pages: number[]
  /** Some pages were left out. */
  partial: boolean
  /** Every included page is blank. */
  empty: boolean
}

const PAGES_AT_ONCE = 20
const LEAST_BUDGET = 4000

const CURRENT_PAGE = 1000
const NEXT_TO_IT = 5
const FIRST_PAGES = 50

/** The texts of documents, until something on a page changes. */
const known = new WeakMap<Doc, { ver: string; texts: string[] }>()
/** Stands for the text of a page that can't be read. */
const UNREAD = '(the text of this page could not be read)'

/** Each page's text, with the answers that were filled in. `step` hears how many pages are done, and may end the reading by failing. */
export async function pageTexts(doc: Doc, step?: (done: number) => void): Promise<string[]> {
  // Annotations count, too: form fields are among them.
  const ver = `${doc.annVer.join()}|${doc.count}`
  const before = known.get(doc)
  if (before?.ver === ver) return before.texts
  const texts: string[] = []
  const unread = noneUnread()
  while (texts.length < doc.count) {
    step?.(texts.length)
    const length = clamp(doc.count - texts.length, 0, PAGES_AT_ONCE)
    const reading = Array.from({ length }, (_, i) => {
      const page = texts.length + i
      return readOrNote(doc, page, unread, () => doc.engine.call('textWithAnswers', doc.id, page))
    })
    texts.push(...(await Promise.all(reading)).map(text => (text === null ? UNREAD : tidy(text))))
  }
  tellUnread(unread)
  known.set(doc, { ver, texts })
  return texts
}

const tidy = (text: string) =>
  text
    .replace(/\r\n?/g, '\n')
    // Half a character is no valid JSON for some services.
    .replace(/[\p{Cs}\0]/gu, '')
    .replace(/[ \t]+/g, ' ')
    .replace(/\n{3,}/g, '\n\n')
    .trim()

export async function docContext(
  doc: Doc,
  question: string,
  only?: number[],
  step?: (done: number) => void
): Promise<DocContext> {
  const texts = await pageTexts(doc, step)
  const candidates = only ?? texts.map((_, page) => page)
  const blocks = new Map(candidates.map(page => [page, pageBlock(doc, page, texts[page]!)]))
  const budget = Math.max(LEAST_BUDGET, aiSettings().maxChars)
  const length = candidates.reduce((sum, page) => sum + blocks.get(page)!.length, 0)
  const partial = length > budget
  const pages = partial
    ? fitting(ranked(doc, question, candidates, texts), blocks, budget)
    : candidates
  const title = asContent(doc.info?.metadata.title?.trim() || stripExt(doc.name))
  const note = `\nOnly some pages are included here, because the document is long: ${numbers(pages)}.`
  return {
    text: `<document>\nTitle: ${title}\nPages: ${doc.count}${partial ? note : ''}\n\n${pages
      .map(page => blocks.get(page))
      .join('\n')}</document>`,
    pages,
    partial,
    empty: pages.every(page => !texts[page])
  }
}

const numbers = (pages: number[]) => pages.map(page => page + 1).join(', ')

const MOST_NUMBERS = 20

/** Pages for people: "1, 2, 7", and many as ranges. */
export const pageList = (pages: number[]): string =>
  pages.length > MOST_NUMBERS ? rangesText(pages) : numbers(pages)

function pageBlock(doc: Doc, page: number, text: string): string {
  const number = String(page + 1)
  const label = doc.pages[page]?.label
  const labelled = label && label !== number ? ` (labelled ${label})` : ''
  return `--- Page ${number}${labelled} ---\n${asContent(text) || '(no text on this page)'}\n`
}

/** A text that ends the document by itself could pass off its next words as the user's. */
const asContent = (text: string) => text.replace(/<(?=\/?document>)/gi, '‹')

const wordsOf = (text: string) => text.toLowerCase().match(/[\p{L}\p{M}\p{N}]{3,}/gu) ?? []

/** The pages, best first: those with the question's rarest words, and those around the current one. */
function ranked(doc: Doc, question: string, pages: number[], texts: string[]): number[] {
  const wanted = new Set(wordsOf(question))
  const found = new Map(
    pages.map(page => [page, wanted.size ? countWords(texts[page]!, wanted) : new Map()])
  )
  const weights = new Map(
    [...wanted].map(word => {
      const frequency = pages.filter(page => found.get(page)!.has(word)).length
      return [word, Math.log(1 + pages.length / frequency)]
    })
  )
  const scores = new Map(
    pages.map(page => {
      const away = Math.abs(page - doc.view.page)
      let score = away === 0 ? CURRENT_PAGE : away === 1 ? NEXT_TO_IT : 0
      if (!wanted.size) score += Math.max(0, FIRST_PAGES - page)
      for (const [word, count] of found.get(page)!) score += count * weights.get(word)!
      return [page, score]
    })
  )
  return pages.toSorted((a, b) => scores.get(b)! - scores.get(a)! || a - b)
}

const LETTER = /[\p{L}\p{M}\p{N}]/u

/** How often each wanted word stands in the text. Looking for them takes a fifth of the time of splitting it. */
function countWords(text: string, wanted: Set<string>): Map<string, number> {
  const lower = text.toLowerCase()
  const isLetter = (at: number) => LETTER.test(lower[at] ?? '')
  const counts = new Map<string, number>()
  for (const word of wanted)
    for (let at = lower.indexOf(word); at >= 0; at = lower.indexOf(word, at + word.length))
      if (!isLetter(at - 1) && !isLetter(at + word.length))
        counts.set(word, (counts.get(word) ?? 0) + 1)
  return counts
}

/** The best pages that fit together, in page order; the very best one even when it is too long. */
function fitting(best: number[], blocks: Map<number, string>, budget: number): number[] {
  const taken: number[] = []
  let used = 0
  for (const page of best) {
    const { length } = blocks.get(page)!
    if (taken.length && used + length > budget) continue
    taken.push(page)
    used += length
    if (used >= budget) break
  }
  return taken.sort((a, b) => a - b)
}
