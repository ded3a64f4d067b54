// The differences between two documents, found with the comparison worker. Asks nothing and shows nothing.
import type { PageInfo } from '../../../engine/types'
import { appUrl } from '../../core/addresses'
import type { Doc } from '../../core/document/doc'
import { EngineError, withEngine } from '../../core/document/engine-client'
import { mustAllow } from '../../core/document/permissions'
import { calledOffBy, type Job } from '../../core/job'
import type { TaskReply, TaskRequest, Tasks } from './tasks'
import type { PageDifference } from './visual-report'

/** Posters and plans get fewer dots per inch. */
const MOST_PIXELS = 25_000_000
const LONGEST_PX = 16_000
const LONGEST_NAME = 90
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

/** Runs `use` on one thing after the other, while the engines already read the next. */
async function pipeline<Read>(
  count: number,
  job: Job,
  read: (index: number) => Promise<Read>,
  use: (index: number, read: Read) => Promise<unknown>
): Promise<void> {
  let shownAt = Number.NEGATIVE_INFINITY
  let next = count ? await read(0) : undefined
  for (let index = 0; index < count; index++) {
    job.signal.throwIfAborted()
    if (performance.now() - shownAt > PROGRESS_EVERY_MS) {
      job.step(index, count)
      shownAt = performance.now()
    }
    const ahead = index + 1 < count ? read(index + 1) : undefined
    next = (await Promise.all([ahead, use(index, next!)]))[0]
  }
  job.step(count, count)
}

/** `hasWords` is false when neither has any text to compare, as with scans. */
export async function wordChanges(older: Doc, newer: Doc, noHeaders: boolean, job: Job) {
  for (const doc of [older, newer]) mustAllow(doc, 'copy')
  const pages = [
    ...older.pages.map(({ h }, page) => ({ side: 'older' as const, doc: older, page, h })),
    ...newer.pages.map(({ h }, page) => ({ side: 'newer' as const, doc: newer, page, h }))
  ]
  return withWorker(job, async ask => {
    await pipeline(
      pages.length,
      job,
      index => {
        const { doc, page } = pages[index]!
        return doc.engine.call('pageText', doc.id, page)
      },
      (index, text) => {
        const { side, page, h } = pages[index]!
        return ask('addWords', [side, page, text, noHeaders ? h : null])
      }
    )
    return ask('changes', [])
  })
}

/** How much of each page looks different, and the report about it as a PDF. */
export async function lookChanges(older: Doc, newer: Doc, dpi: number, job: Job) {
  const docs = [older, newer]
  for (const doc of docs) mustAllow(doc, 'copy')
  const pages: PageDifference[] = []
  const render = async (page: number) => {
    const sizes = docs.flatMap(doc => doc.pages[page] ?? [])
    const scale = scaleFor(sizes, dpi)
    const [was = null, is = null] = await Promise.all(
      docs.map(({ engine, id, count }) =>
        page < count ? engine.call('render', id, page, { scale, annots: true }) : null
      )
    )
    return { scale, was, is }
  }
  const unnamed = await withWorker(job, async ask => {
    await pipeline(Math.max(older.count, newer.count), job, render, async (i, read) => {
      const { scale, was, is } = read
      const moved = [was, is].flatMap(pixels => pixels?.data.buffer ?? [])
      pages.push({ i, changed: await ask('addPicture', [i, scale, was, is], moved) })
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
