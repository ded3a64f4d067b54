// What the engine answered about single pages, asked once for each version of a page.

interface Answer<Value> {
  /** The page's version when the engine was asked: a later change makes the answer stale. */
  ver: number
  promise: Promise<Value>
  value: Value | null
}

/** Answers of this many pages are kept: a long document has more text than fits in memory. */
const KEPT_PAGES = 200

export class PageReads<Value> {
  /** The page read last stands last. */
  readonly #answers = new Map<number, Answer<Value>>()

  read(page: number, ver: number, ask: () => Promise<Value>): Promise<Value> {
    const known = this.#answers.get(page)
    this.#answers.delete(page)
    const answer = known?.ver === ver ? known : { ver, promise: ask(), value: null }
    this.#answers.set(page, answer)
    if (answer !== known) {
      answer.promise.then(
        value => {
          answer.value = value
        },
        // Whoever asked hears of it; asking again before the page changes would fail again.
        () => {}
      )
    }
    if (this.#answers.size > KEPT_PAGES) this.#answers.delete(this.#answers.keys().next().value!)
    return answer.promise
  }

  known(page: number, ver: number): Value | null {
    const answer = this.#answers.get(page)
    return answer?.ver === ver ? answer.value : null
  }

  clear(): void {
    this.#answers.clear()
  }
}
