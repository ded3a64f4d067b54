// The comparison worker. It collects pages one by one, and answers for all of them at the end.
import type { PackedPageText, PagePixels, Rect } from '../../../engine/types'
import { serveTasks } from '../../core/task-server'
import { compareVersions } from './asides'
import { doubtfulArea, type Look, lookAt, lookCloser, markDifferences } from './pixel-diff'
import { drawReport, type ReportPage } from './visual-report'
import { type DocWord, isBodyWord, type PageWord, pageWords } from './word-diff'

/** Null for a page that this version lacks. */
type WrittenPage = { text: PackedPageText; height: number } | null

/** As records that can leave the worker. */
const plain = (words: DocWord[]) => words.map(({ w, page, rects }) => ({ w, page, rects }))

const words: [older: PageWord[], newer: PageWord[]] = [[], []]
const pictures: ReportPage[] = []
let look: Look | undefined

const TASKS = {
  addWords(page: number, sides: [WrittenPage, WrittenPage], noHeaders: boolean): void {
    sides.forEach((written, side) => {
      if (!written) return
      const text = { ...written.text, chars: written.text.chars.split('\0') }
      for (const word of pageWords(text, page))
        if (!noHeaders || isBodyWord(word, written.height)) words[side]!.push(word)
    })
  },
  changes() {
    return {
      changes: compareVersions(...words).map(change => ({
        ...change,
        oldWords: plain(change.oldWords),
        newWords: plain(change.newWords)
      })),
      /** The pages of each version that have words. */
      written: words.map(side => new Set(side.map(({ page }) => page)))
    }
  },
  /** Answers the part of the picture, in pixels, that `lookCloser` needs in more detail, if any. */
  lookAt(older: PagePixels | null, newer: PagePixels | null): Rect | null {
    look = lookAt(older, newer)
    return doubtfulArea(look)
  },
  lookCloser(area: Rect, older: PagePixels | null, newer: PagePixels | null): void {
    lookCloser(look!, area, older, newer)
  },
  /** The page that was looked at last becomes one of the report. */
  async addPicture(page: Pick<ReportPage, 'i' | 'page' | 'scale' | 'missing' | 'isResized'>) {
    const { indices, ...marked } = markDifferences(look!)
    const stream = new Response(indices).body!.pipeThrough(new CompressionStream('deflate'))
    const deflated = new Uint8Array(await new Response(stream).arrayBuffer())
    pictures[page.i] = { ...page, ...marked, deflated }
    return marked.changed
  },
  report: () => drawReport(pictures)
}

export type Tasks = typeof TASKS

serveTasks(TASKS)
