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

/** Pages that have come or gone move all later ones, which are known by their texts. */
export function pairsByText(older: string[], newer: string[]): PagePair[] {
  // Page numbers change with the pages' places.
  const [was, is] = [older, newer].map(texts => texts.map(text => text.replace(/[\d\s]+/g, '')))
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
  const textsOf = async ({ engine, id, count }: Doc) => {
    const texts: string[] = []
    for (let page = 0; page < count; page++) {
      signal.throwIfAborted()
      texts.push(...(await engine.call('extractText', id, [page])))
    }
    return texts
  }
  return pairsByText(...(await Promise.all([textsOf(older), textsOf(newer)])))
}
