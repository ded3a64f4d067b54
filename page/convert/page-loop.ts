// Going through a document's pages as part of a job.
import type { Job } from '../core/job'

/** Enough to keep an engine busy while an earlier page is handed to a worker. */
export const PAGES_AHEAD = 3
/** Showing progress redraws the window, which takes longer than reading a page. */
const PROGRESS_EVERY_MS = 200

/** Gives what `read` answers for each page, in order, with up to `ahead` pages asked for at once. */
export async function* readPages<Read>(
  pages: number[],
  job: Job,
  read: (page: number) => Promise<Read>,
  ahead = 1
): AsyncGenerator<[page: number, read: Read]> {
  const unasked = [...pages]
  const asked: Promise<Read>[] = []
  let shownAt = Number.NEGATIVE_INFINITY
  for (const [done, page] of pages.entries()) {
    job.signal.throwIfAborted()
    if (performance.now() - shownAt > PROGRESS_EVERY_MS) {
      job.step(done, pages.length)
      shownAt = performance.now()
    }
    for (const next of unasked.splice(0, ahead - asked.length)) {
      asked.push(read(next))
      // A failure counts when the page's turn comes, and that may never be.
      asked.at(-1)!.catch(() => {})
    }
    yield [page, await asked.shift()!]
  }
  job.step(pages.length, pages.length)
}
