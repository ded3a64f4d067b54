// The differences between two documents, found with the comparison worker. Asks nothing and shows nothing.
import type { PageInfo } from '../../../engine/types'
import { appUrl } from '../../core/addresses'
import type { Doc } from '../../core/document/doc'
import { EngineError, withEngine } from '../../core/document/engine-client'
import { mustAllow } from '../../core/document/permissions'
import { Refusal } from '../../core/errors'
import { calledOffBy, type Job } from '../../core/job'
import { buildsOwnPages } from '../../forms/xfa/xfa-state'
import type { TaskReply, TaskRequest, Tasks } from './tasks'
import type { PageDifference } from './visual-report'

/** Posters and plans get fewer dots per inch. */
const MOST_PIXELS = 16_000_000
const LONGEST_PX = 16_000
const LONGEST_NAME = 90
const PAGES_AHEAD = 3
/** Showing progress redraws the window, which takes longer than reading a page. */
const PROGRESS_EVERY_MS = 150

/** One task at a time. */
type Ask = <Task extends keyof Tasks>(
  task: Task,
  args: Parameters<Tasks[Task]>,
  moved?: Transferable[]
) => Promise<Awaited<ReturnType<Tasks[Task]>>>

/** Cancel ends the worker in the middle of a task. */
async function withWorker<Result>(job: Job, work: (ask: Ask) => Promise<Result>): Promise<Result> {
  const worker = new Worker(appUrl('bundle', 'compare.js'), { type: 'module' })
  const stopped = new Promise<never>((_, reject) => {
    worker.onerror = () => reject(new Error('The comparison stopped unexpectedly.'))
    job.signal.addEventListener('abort', () => reject(job.signal.reason))
  })
  const ask: Ask = (task, args, moved = []) =>
    new Promise((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<TaskReply>) =>
        'error' in data ? reject(new Error(data.error)) : resolve(data.result as never)
      worker.postMessage({ task, args } satisfies TaskRequest, moved)
    })
  try {
    return await Promise.race([work(ask), stopped])
  } finally {
    worker.terminate()
  }
}

/** Runs `use` on one page after the other, while the two engines already read the next ones. */
async function eachPage<Read>(
  docs: Doc[],
  job: Job,
  read: (doc: Doc, page: number) => Promise<Read>,
  use: (page: number, older: Read | null, newer: Read | null) => Promise<void>
): Promise<void> {
  const count = Math.max(...docs.map(doc => doc.count))
  const asked: Promise<(Read | null)[]>[] = []
  let shownAt = Number.NEGATIVE_INFINITY
  for (let [page, next] = [0, 0]; page < count; page++) {
    job.signal.throwIfAborted()
    if (performance.now() - shownAt > PROGRESS_EVERY_MS) {
      job.step(page, count)
      shownAt = performance.now()
    }
    for (; next < count && asked.length < PAGES_AHEAD; next++) {
      asked.push(Promise.all(docs.map(doc => (next < doc.count ? read(doc, next) : null))))
      // A failure counts when the page's turn comes, and that may never be.
      asked.at(-1)!.catch(() => {})
    }
    const [older = null, newer = null] = await asked.shift()!
    await use(page, older, newer)
  }
  job.step(count, count)
}

function mustBeComparable(doc: Doc): void {
  mustAllow(doc, 'copy')
  // The file's own page is a placeholder, and the same one in most such forms.
  if (buildsOwnPages(doc) && doc.xfa?.show !== false)
    throw new Refusal(
      `${doc.name} is a form that builds its own pages. Choose "Make a normal copy" in Forms, and compare that copy.`
    )
}

/** What differs besides the pages' own words, which are all that `wordChanges` sees. */
export async function otherDifferences(older: Doc, newer: Doc): Promise<string[]> {
  const [was, is] = await Promise.all([older, newer].map(wordsOverPages))
  return (['form answers', 'comments'] as const).filter(sort => was[sort] !== is[sort])
}

async function wordsOverPages({ engine, id }: Doc) {
  const answers = (await engine.call('fieldAnswers', id)).filter(({ text }) => text)
  const comments = await engine.call('allComments', id)
  const inAnyOrder = (items: unknown[]) =>
    items
      .map(item => JSON.stringify(item))
      .sort()
      .join()
  return {
    'form answers': inAnyOrder(answers.map(({ name, text }) => [name, text])),
    comments: inAnyOrder(comments.map(({ type, contents }) => [type, contents ?? '']))
  }
}

/** `hasWords` is false when neither has any text to compare, as with scans. */
export async function wordChanges(older: Doc, newer: Doc, noHeaders: boolean, job: Job) {
  const docs = [older, newer]
  docs.forEach(mustBeComparable)
  const read = async ({ engine, id, pages }: Doc, page: number) => ({
    text: await engine.call('packedPageText', id, page),
    height: pages[page]!.h
  })
  return withWorker(job, async ask => {
    await eachPage(docs, job, read, (page, was, is) =>
      ask('addWords', [page, [was, is], noHeaders])
    )
    return ask('changes', [])
  })
}

/** How much of each page looks different, and the report about it as a PDF. */
export async function lookChanges(older: Doc, newer: Doc, dpi: number, job: Job) {
  const docs = [older, newer]
  docs.forEach(mustBeComparable)
  const pages: PageDifference[] = []
  const scaleOf = (page: number) =>
    scaleFor(
      docs.flatMap(doc => doc.pages[page] ?? []),
      dpi
    )
  const render = ({ engine, id }: Doc, page: number) =>
    engine.call('render', id, page, { scale: scaleOf(page), annots: true })
  const unnamed = await withWorker(job, async ask => {
    await eachPage(docs, job, render, async (i, was, is) => {
      const moved = [was, is].flatMap(pixels => pixels?.data.buffer ?? [])
      pages.push({ i, changed: await ask('addPicture', [i, scaleOf(i), was, is], moved) })
    })
    return ask('report', [])
  })
  return { pages, report: await withNames(unnamed, older.name, newer.name, job) }
}

function scaleFor(sizes: PageInfo[], dpi: number): number {
  const w = Math.max(...sizes.map(({ w }) => w))
  const h = Math.max(...sizes.map(({ h }) => h))
  return Math.min(dpi / 72, Math.sqrt(MOST_PIXELS / (w * h)), LONGEST_PX / Math.max(w, h))
}

/** Writes the names of the two versions on the report's summary. */
function withNames(report: Uint8Array, older: string, newer: string, job: Job) {
  const id = 'report'
  return withEngine(engine => {
    const write = (text: string, y: number) =>
      engine.call('addText', id, 0, { lines: [{ text, x: 54, y }], font: 'Helvetica', size: 10 })
    const writeName = async (label: string, name: string, y: number) => {
      const text = `${label}: ${[...name].slice(0, LONGEST_NAME).join('')}`
      try {
        await write(text, y)
      } catch (failure) {
        // A name that no font can show must not cost the user the report.
        if (!(failure instanceof EngineError) || failure.code !== 'no-glyph') throw failure
        await write(text.replace(/[^ -~]/gu, '?'), y)
      }
    }
    return calledOffBy(
      job,
      () => engine.terminate(),
      async () => {
        await engine.callT('open', [report.buffer as ArrayBuffer], id, report, '')
        await writeName('Older', older, 92)
        await writeName('Newer', newer, 106)
        return engine.call('save', id)
      }
    )
  })
}
