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
    for (const [i, j] of pairsByLikeness(older.slice(a, a1), newer.slice(b, b1)))
      pairs.push([i === null ? null : a + i, j === null ? null : b + j])
    a = a1
    b = b1
  }
  return pairs
}

/** More are paired in their order: each is a comparison of two pages' words. */
const MOST_LIKENESSES = 5000

/** Pages that all have changed, be it only in a page number such as "iv": those with most words in common belong together. */
function pairsByLikeness(older: string[], newer: string[]): PagePair[] {
  if (older.length > newer.length)
    return pairsByLikeness(newer, older).map(([b, a]): PagePair => [a, b])
  const spare = newer.length - older.length
  if (!older.length || !spare || older.length * (spare + 1) > MOST_LIKENESSES)
    return pairsByIndex(older.length, newer.length)
  const [was, is] = [older, newer].map(texts => texts.map(text => new Set(text.split(/\s+/))))
  const likeness = (i: number, j: number) => {
    const [one, other] = [was![i]!, is![j]!]
    let shared = 0
    for (const word of one) if (other.has(word)) shared++
    return shared / Math.max(one.size, other.size)
  }
  // best[i][skipped]: of the pages from i on, once so many new ones have been passed over.
  const best = [...older, ''].map(() => new Float64Array(spare + 1))
  const isPair = older.map(() => new Uint8Array(spare + 1))
  for (let i = older.length - 1; i >= 0; i--)
    for (let skipped = spare; skipped >= 0; skipped--) {
      const paired = likeness(i, i + skipped) + best[i + 1]![skipped]!
      const passed = skipped < spare ? best[i]![skipped + 1]! : -1
      isPair[i]![skipped] = Number(paired >= passed)
      best[i]![skipped] = Math.max(paired, passed)
    }
  const pairs: PagePair[] = []
  for (let [i, j] = [0, 0]; j < newer.length; j++)
    pairs.push([i < older.length && isPair[i]![j - i] ? i++ : null, j])
  return pairs
}

export async function matchingPages(older: Doc, newer: Doc, { signal }: Job): Promise<PagePair[]> {
  const marksOf = async (doc: Doc) => {
    const marks: string[] = []
    for (let page = 0; page < doc.count; page++) {
      signal.throwIfAborted()
      const [text = ''] = await doc.engine.call('extractText', doc.id, [page])
      marks.push(withoutNumbers(text).length < LEAST_LETTERS ? await sketchOf(doc, page) : text)
    }
    return marks
  }
  const [was, is] = await Promise.all([marksOf(older), marksOf(newer)])
  const pairs = pairsByText(was, is)
  if (was.length !== is.length) return pairs
  // One page may have gone and another come. Else they stay in their places.
  const inPlace = pairsByIndex(was.length, is.length)
  const alike = ([a, b]: PagePair) =>
    a !== null && b !== null && withoutNumbers(was[a]!) === withoutNumbers(is[b]!)
  return pairs.filter(alike).length > inPlace.filter(alike).length ? pairs : inPlace
}

/** Scans and drawings may have a stamped number, or a few words that all of them share. */
const LEAST_LETTERS = 40
const SKETCH_WIDTH_PX = 40

/** What a page looks like from afar, in letters, with a word for each row. */
async function sketchOf({ engine, id, pages }: Doc, page: number): Promise<string> {
  const scale = SKETCH_WIDTH_PX / pages[page]!.w
  const { w, data } = await engine.call('render', id, page, { scale, annots: false })
  const greens = data.filter((_, i) => i % 4 === 1)
  return Array.from(greens, (green, i) => (i % w ? '' : ' ') + 'abcd'[green >> 6]).join('')
}
