// A document's page pictures are asked for one after the other: nearest pages first, and few at a time.
import { noteFault } from '../../../common/faults'

interface RenderJob {
  /** Names what the job draws; one key is queued at most once. */
  key: string
  /** The lowest runs first. */
  prio: number
  /** Its failure is ignored. */
  run: () => Promise<unknown>
}

/**
 * The engine takes requests in order, so an edit waits for all pictures that were asked for before it.
 * Those that take longer are asked for one by one.
 */
const SLOW_MS = 50
/** A change that takes longer lets pictures through: the document can be read meanwhile. */
const LONGEST_HOLD_MS = 500

export class RenderQueue {
  readonly jobs = new Map<string, RenderJob>()
  running = 0
  /** Until the first picture has come, it may be a slow one. */
  #isSlow = true
  #holds = 0

  constructor(readonly max = 2) {}

  add(job: RenderJob): void {
    const queued = this.jobs.get(job.key)
    if (queued) queued.prio = Math.min(queued.prio, job.prio)
    else this.jobs.set(job.key, { ...job })
    this.#next()
  }

  /** Removes the queued jobs whose key passes the test; running ones go on. */
  cancel(test: (key: string) => boolean): void {
    for (const key of this.jobs.keys()) if (test(key)) this.jobs.delete(key)
  }

  /** Lets a change go first, each step of which would wait for another picture. The answer ends that. */
  hold(): () => void {
    this.#holds++
    const release = () => {
      if (!timer) return
      clearTimeout(timer)
      timer = undefined
      this.#holds--
      this.#next()
    }
    let timer: ReturnType<typeof setTimeout> | undefined = setTimeout(release, LONGEST_HOLD_MS)
    return release
  }

  /** For a job that waits for another engine: others get their turn until the answer is called. */
  stepAside(): () => void {
    this.running--
    this.#next()
    return () => {
      this.running++
    }
  }

  #next(): void {
    while (!this.#holds && this.running < (this.#isSlow ? 1 : this.max) && this.jobs.size) {
      // Strictly lower, so that among equals the one queued first wins.
      const job = [...this.jobs.values()].reduce((a, b) => (b.prio < a.prio ? b : a))
      this.jobs.delete(job.key)
      this.running++
      this.#run(job)
    }
  }

  async #run(job: RenderJob): Promise<void> {
    const begun = performance.now()
    try {
      await job.run()
    } catch (failure) {
      // A page that can't be drawn stays as it is; the queue goes on.
      noteFault(failure)
    } finally {
      this.#isSlow = performance.now() - begun > SLOW_MS
      this.running--
      this.#next()
    }
  }
}
