// How fast a view scrolls: what isn't urgent, or would be gone before it shows, waits until it rests.

const STILL_MS = 100
/** How long a link or an overlay may wait for the scrolling to end. */
const LONGEST_WAIT_MS = 600

export class Pace {
  #lastScroll = Number.NEGATIVE_INFINITY
  /** Pixels a millisecond, while the view scrolls. */
  #speed = 0
  /** How long a page picture takes to come. */
  drawMs = 0

  /** Takes note of a new scroll position. */
  scrolledBy(pixels: number): void {
    const now = performance.now()
    const elapsed = now - this.#lastScroll
    // After a rest it is a jump, which says nothing about the next one.
    const speed = Math.abs(pixels) / Math.max(elapsed, 8)
    this.#speed = elapsed > STILL_MS ? 0 : (this.#speed + speed) / 2
    this.#lastScroll = now
  }

  /** Whether a page of this height in pixels is gone again before its picture comes. */
  outruns(height: number): boolean {
    const scrolling = performance.now() - this.#lastScroll < STILL_MS
    return scrolling && this.#speed * this.drawMs > height
  }

  /**
   * Runs a job once the view has stopped scrolling, so that it doesn't keep the engine from pages
   * that come into view. Answers what calls it off.
   */
  whenStill(job: () => void): () => void {
    const asked = performance.now()
    let timer: ReturnType<typeof setTimeout>
    const look = () => {
      const now = performance.now()
      const rest = this.#lastScroll + STILL_MS - now
      if (rest <= 0 || now - asked > LONGEST_WAIT_MS) job()
      else timer = setTimeout(look, rest)
    }
    timer = setTimeout(look, 0)
    return () => clearTimeout(timer)
  }
}
