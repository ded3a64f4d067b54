// What changed between the words of two documents.

import { type DiffEdit, type DiffKind, diff, editOf } from '../../../common/diff'
import type { Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { regexRanges, selRects, textOf } from '../../core/document/text-geometry'

export interface DocWord {
  w: string
  page: number
  rects: Rect[]
}

export interface WordChange {
  kind: DiffKind
  oldText: string
  newText: string
  oldPage: number
  newPage: number
  oldWords: DocWord[]
  newWords: DocWord[]
}

const PAGE_LIMIT = 20_000

export async function docWords(
  doc: Doc,
  progress?: (page: number, count: number) => void
): Promise<DocWord[]> {
  const words: DocWord[] = []
  for (let page = 0; page < doc.count; page++) {
    progress?.(page, doc.count)
    const text = await doc.text(page)
    for (const range of regexRanges(text, /\S+/g))
      words.push({ w: textOf(text, ...range), page, rects: selRects(text, ...range) })
  }
  return words
}

const texts = (words: DocWord[]) => words.map(({ w }) => w)

export function compareWords(older: DocWord[], newer: DocWord[]): WordChange[] {
  const edits = diff(texts(older), texts(newer)) ?? pageByPage(older, newer)
  const pageAt = (words: DocWord[], at: number) => (words[at] ?? words.at(-1))?.page ?? 0
  return edits.map(([kind, a0, a1, b0, b1]) => {
    const [oldWords, newWords] = [older.slice(a0, a1), newer.slice(b0, b1)]
    return {
      kind,
      oldText: texts(oldWords).join(' '),
      newText: texts(newWords).join(' '),
      oldPage: pageAt(older, a0),
      newPage: pageAt(newer, b0),
      oldWords,
      newWords
    }
  })
}

/** For documents that differ too much to be compared whole. */
function pageByPage(older: DocWord[], newer: DocWord[]): DiffEdit[] {
  const edits: DiffEdit[] = []
  for (let [page, a, b] = [0, 0, 0]; a < older.length || b < newer.length; page++) {
    const [fromA, fromB] = [a, b]
    while (a < older.length && older[a]!.page <= page) a++
    while (b < newer.length && newer[b]!.page <= page) b++
    const found = diff(texts(older.slice(fromA, a)), texts(newer.slice(fromB, b)), PAGE_LIMIT)
    if (!found) edits.push(editOf(fromA, a, fromB, b))
    for (const [kind, a0, a1, b0, b1] of found ?? [])
      edits.push([kind, fromA + a0, fromA + a1, fromB + b0, fromB + b1])
  }
  return edits
}
