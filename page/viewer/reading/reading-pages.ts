// Reads a document's pages for the reading view, one after the other and only as they are needed.
import type { PackedSource } from '../../../common/layout/source-types'
import type { Doc } from '../../core/document/doc'
import { sentenceOf } from '../../core/errors'
import { withWorker } from '../../core/task-worker'

/** What the worker does (page/convert/reading/worker.ts). */
export type ReadingTasks = {
  /** Takes note of the usual text size, by which headings are told. */
  begin(sources: PackedSource[]): void
  /** Takes note of the words that other pages write with a hyphen. Answers the pages that this changes. */
  learn(texts: string[]): number[]
  /** The page's text and pictures as markup. */
  page(source: PackedSource): string
  /** Frees the page's pictures. */
  forget(page: number): void
}

const WORKER = { script: 'reading.js', crashed: 'The reading view stopped unexpectedly.' }
/** So many pages' words are looked at while nothing else is to do. */
const BATCH = 10
/** The pages that are kept once read. */
const KEPT = 200

export class ReadingPages {
  /** Markup by page. */
  readonly read = new Map<number, string>()
  readonly #doc: Doc
  readonly #over = new AbortController()
  /** What shall be read next, most wanted first. */
  #wanted: number[] = []
  #wake = () => {}

  constructor(doc: Doc) {
    this.#doc = doc
  }

  want(pages: number[]): void {
    this.#wanted = pages
    this.#wake()
  }

  end(): void {
    this.#over.abort()
  }

  /** Reads until `end`, and fails when it can't go on. */
  async run(show: () => void): Promise<void> {
    const { engine, id, view, count } = this.#doc
    const { signal } = this.#over
    const job = { signal, step() {} }
    const start = view.page
    const samples = [0, 1, 2].filter(page => page < count && page !== start)
    try {
      await withWorker<ReadingTasks, void>(WORKER, job, async ask => {
        const source = (page: number, pictures: boolean) =>
          engine.call('pageSource', id, page, { pictures, answers: true })
        const first = source(start, true)
        const sampled = await Promise.allSettled([
          first,
          ...samples.map(page => source(page, false))
        ])
        await ask('begin', [sampled.flatMap(one => (one.status === 'fulfilled' ? one.value : []))])
        let learned = 0
        while (!signal.aborted) {
          const page = this.#next()
          if (page === undefined && learned < count) {
            const batch = Array.from({ length: Math.min(BATCH, count - learned) }, () => learned++)
            const texts = await engine.call('extractText', id, batch).catch(() => [])
            for (const stale of await ask('learn', [texts])) {
              const again = await source(stale, true)
              await ask('forget', [stale])
              this.read.set(stale, await ask('page', [again]))
              show()
            }
            continue
          }
          if (page === undefined) {
            await new Promise<void>(resolve => {
              this.#wake = resolve
            })
            continue
          }
          const found = await (page === start ? first : source(page, true)).catch(sentenceOf)
          const isFailure = typeof found === 'string'
          this.read.set(page, isFailure ? failureNote(found) : await ask('page', [found]))
          const far = this.#farthest(page)
          if (far !== undefined) {
            this.read.delete(far)
            await ask('forget', [far])
          }
          show()
        }
      })
    } catch (failure) {
      if (!signal.aborted) throw failure
    }
  }

  #next(): number | undefined {
    return this.#wanted.find(page => !this.read.has(page))
  }

  /** The page to forget, once too many are kept. */
  #farthest(from: number): number | undefined {
    if (this.read.size <= KEPT) return undefined
    return [...this.read.keys()].reduce((a, b) => (Math.abs(b - from) > Math.abs(a - from) ? b : a))
  }
}

function failureNote(text: string): string {
  const note = document.createElement('p')
  note.textContent = text
  return note.outerHTML
}
