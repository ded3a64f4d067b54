// Where each page stands in the reading view's column: known for the pages that were drawn, guessed for
// the others, so that a long document scrolls as if all of it were there.

/** A place in the text, which stays when the text changes its size. */
export interface Place {
  page: number
  /** How far into the page, as a part of its height. */
  share: number
}

const GUESS_PX = 900
/** The first pages drawn show how long the others will be. Later ones would only make the text jump. */
const MEASURED_FOR_GUESS = 6

export class Column {
  /** The first page of the column. */
  start: number
  readonly count: number
  #heights = new Map<number, number>()
  #guess = GUESS_PX

  constructor(start: number, count: number) {
    this.start = start
    this.count = count
  }

  heightOf(page: number): number {
    return this.#heights.get(page) ?? this.#guess
  }

  /** True when that is new. */
  setHeight(page: number, height: number): boolean {
    const known = this.#heights.get(page)
    // Browsers round them, each time a little differently.
    if (known !== undefined && Math.abs(known - height) < 0.5) return false
    this.#heights.set(page, height)
    if (this.#heights.size <= MEASURED_FOR_GUESS) {
      const all = [...this.#heights.values()]
      this.#guess = all.reduce((sum, one) => sum + one, 0) / all.length
    }
    return true
  }

  /** Call it when the text gets another size or width. */
  forgetHeights(): void {
    this.#heights.clear()
  }

  /** Where a page begins, from the top of the column. */
  topOf(page: number): number {
    let top = 0
    for (let i = this.start; i < page; i++) top += this.heightOf(i)
    return top
  }

  placeAt(y: number): Place {
    let top = 0
    for (let page = this.start; page < this.count; page++) {
      const height = this.heightOf(page)
      if (y < top + height || page === this.count - 1)
        return { page, share: Math.min(1, Math.max(0, (y - top) / height)) }
      top += height
    }
    return { page: this.start, share: 0 }
  }
}
