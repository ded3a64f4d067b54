// Which pages of two documents are versions of each other.
import { diff, editOf } from '../../../common/diff'
import type { Doc } from '../../core/document/doc'
import type { Job } from '../../core/job'

/** Page indices; null where one version lacks the page. */
export type PagePair = [older: number | null, newer: number | null]

/** The pages in the order in which they come. */
export function pairsByIndex(older: number, newer: number): PagePair[] {
  return Array.from({ length: Math.max(older, newer) }, (_, page) => [
    page < older ? page : null,
    page < newer ? page : null
  ])
}

const withoutNumbers = (text: string) => text.replace(/[\d\s]+/g, '')

/** Pages that have come or gone move all later ones, which are known by their texts. */
export function pairsByText(older: string[], newer: string[]): PagePair[] {
  // Page numbers change with the pages' places.
  const [was, is] = [older, newer].map(texts => texts.map(withoutNumbers))
  const edits = diff(was!, is!)
  if (!edits) return pairsByIndex(older.length, newer.length)
  const pairs: PagePair[] = []
  let [a, b] = [0, 0]
  for (const [, a0, a1, , b1] of [
    ...edits,
    editOf(older.length, older.length, newer.length, newer.length)
  ]) {
    while (a < a0) pairs.push([a++, b++])
    while (a < a1 || b < b1) pairs.push([a < a1 ? a++ : null, b < b1 ? b++ : null])
  }
  return pairs
}

export async function matchingPages(older: Doc, newer: Doc, { signal }: Job): Promise<PagePair[]> {
  if (older.count === newer.count) return pairsByIndex(older.count, newer.count)
  const marksOf = async (doc: Doc) => {
    const marks: string[] = []
    for (let page = 0; page < doc.count; page++) {
      signal.throwIfAborted()
      const [text = ''] = await doc.engine.call('extractText', doc.id, [page])
      marks.push(withoutNumbers(text).length < LEAST_LETTERS ? await sketchOf(doc, page) : text)
    }
    return marks
  }
  return pairsByText(...(await Promise.all([marksOf(older), marksOf(newer)])))
}

/** Scans and drawings may have a stamped number, or a few words that all of them share. */
const LEAST_LETTERS = 40
const SKETCH_WIDTH_PX = 40

/** What a page looks like from afar, in letters. */
async function sketchOf({ engine, id, pages }: Doc, page: number): Promise<string> {
  const scale = SKETCH_WIDTH_PX / pages[page]!.w
  const { data } = await engine.call('render', id, page, { scale, annots: false })
  const greens = data.filter((_, i) => i % 4 === 1)
  return Array.from(greens, green => 'abcd'[green >> 6]).join('')
}
