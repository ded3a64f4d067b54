// The comparison worker. It collects pages one by one, and answers for all of them at the end.
import type { PackedPageText, PagePixels } from '../../../engine/types'
import { serveTasks } from '../../core/task-server'
import { markDifferences } from './pixel-diff'
import { drawReport, type ReportPage } from './visual-report'
import { compareWords, type DocWord, isBodyWord, pageWords } from './word-diff'

/** Null for a page that this version lacks. */
type WrittenPage = { text: PackedPageText; height: number } | null

/** As records that can leave the worker. */
const plain = (words: DocWord[]) => words.map(({ w, page, rects }) => ({ w, page, rects }))

const words: [older: DocWord[], newer: DocWord[]] = [[], []]
const pictures: ReportPage[] = []

const TASKS = {
  addWords(page: number, sides: [WrittenPage, WrittenPage], noHeaders: boolean): void {
    sides.forEach((written, side) => {
      if (!written) return
      const text = { ...written.text, chars: written.text.chars.split('\0') }
      for (const word of pageWords(text, page))
        if (!noHeaders || isBodyWord(word, written.height)) words[side]!.push(word)
    })
  },
  changes: () => ({
    changes: compareWords(...words).map(change => ({
      ...change,
      oldWords: plain(change.oldWords),
      newWords: plain(change.newWords)
    })),
    hasWords: words.some(side => side.length > 0)
  }),
  async addPicture(i: number, scale: number, older: PagePixels | null, newer: PagePixels | null) {
    const { indices, ...marked } = markDifferences(older, newer)
    const stream = new Response(indices).body!.pipeThrough(new CompressionStream('deflate'))
    const deflated = new Uint8Array(await new Response(stream).arrayBuffer())
    const missing = !older ? 'older' : !newer ? 'newer' : undefined
    pictures[i] = { ...marked, i, scale, deflated, missing }
    return marked.changed
  },
  report: () => drawReport(pictures)
}

export type Tasks = typeof TASKS

serveTasks(TASKS)
