// Reads the texts of files, several engines at a time. A file that stops an engine, or keeps it busy for
// ever, costs only itself.
import type { SearchTexts } from '../../../engine/reading/unread-pages'
import { type Engine, takeEngine } from '../../core/document/engine-client'
import { noneUnread } from '../../core/document/unread-pages'

const PAGES_AT_ONCE = 25
/** A step of reading a file that takes longer comes to no end. */
const LONGEST_STEP_MS = 20_000
export const LARGE_BYTES = 50_000_000
/** The engine's memory only grows: after a large or laborious file the next one gets a new engine. */
const LONG_MS = 5000

/** A file on its way: whoever reads takes the next pages that nobody has taken yet. */
export class FileTexts {
  readonly pages: string[] = []
  readonly unread = noneUnread()
  /** The readers that came to help. The file isn't done before they are. */
  readonly helpers: Promise<void>[] = []
  /** Known from the first answer. */
  count = 0
  #taken = 0

  constructor(readonly bytes: Uint8Array) {}

  get hasMore(): boolean {
    return this.#taken < this.count
  }

  take(): number[] {
    const first = this.#taken
    this.#taken += PAGES_AT_ONCE
    return Array.from({ length: PAGES_AT_ONCE }, (_, i) => first + i)
  }

  put(first: number, { texts, failed, withoutText }: SearchTexts): void {
    this.unread.failed.push(...failed)
    this.unread.withoutText.push(...withoutText)
    for (const [i, text] of texts.entries()) this.pages[first + i] = text
  }
}

export class TextReader {
  #engine: Engine | null = null

  /** Reads until no page is left. Fails with the code "password" for a file that needs one. */
  async read(file: FileTexts): Promise<void> {
    const begun = performance.now()
    const engine = (this.#engine ??= takeEngine())
    const id = 'file'
    try {
      await engine.ready
      const pages = file.take()
      const read = await this.#step(engine.call('fileTexts', id, file.bytes, pages))
      const { count } = read
      file.count = count
      file.put(pages[0]!, read)
      while (file.hasMore) {
        const next = file.take().filter(page => page < count)
        file.put(next[0]!, await this.#step(engine.call('searchTexts', id, next)))
      }
    } finally {
      const isWorn = file.bytes.length > LARGE_BYTES || performance.now() - begun > LONG_MS
      if (engine.dead || isWorn) this.end()
    }
  }

  async #step<Result>(work: Promise<Result>): Promise<Result> {
    const timer = setTimeout(() => this.end(), LONGEST_STEP_MS)
    try {
      return await work
    } finally {
      clearTimeout(timer)
    }
  }

  end(): void {
    this.#engine?.terminate()
    this.#engine = null
  }
}
