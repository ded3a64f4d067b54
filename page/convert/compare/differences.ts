// The differences between two documents, found with the comparison worker. Asks nothing and shows nothing.
import type { PageInfo, PagePixels, Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { EngineError, withEngine } from '../../core/document/engine-client'
import { lacksFilePages } from '../../core/document/file-pages'
import { allPages } from '../../core/document/page-selection'
import { mustAllow } from '../../core/document/permissions'
import { scaleFor } from '../../core/document/render-scale'
import {
  noneUnread,
  pagesText,
  readOrNote,
  type UnreadPages
} from '../../core/document/unread-pages'
import { Refusal } from '../../core/errors'
import type { Job } from '../../core/job'
import { type Ask, withWorker } from '../../core/task-worker'
import { rangesText } from '../../core/util'
import { scannedPages } from '../ocr/scanned-pages'
import { PAGES_AHEAD, readPages } from '../page-loop'
import { matchingPages, type PagePair, pairsByIndex } from './page-pairs'
import { CLOSER } from './pixel-diff'
import type { PageDifference } from './visual-report'
import type { Tasks } from './worker'

const DPI = 100
/** Posters and plans get fewer dots per inch. */
const MOST_PIXELS = 16_000_000
const LONGEST_NAME = 90
const WORKER = { script: 'compare.js', crashed: 'The comparison stopped unexpectedly.' }

/** Reads both pages of each pair; null where a version lacks the page. */
function readPairs<Read>(
  docs: Doc[],
  pairs: PagePair[],
  job: Job,
  read: (doc: Doc, page: number, pair: number) => Promise<Read>
) {
  const both = (pair: number) =>
    Promise.all(
      docs.map((doc, side) => {
        const page = pairs[pair]![side]!
        return page === null ? null : read(doc, page, pair)
      })
    )
  return readPages([...pairs.keys()], job, both, PAGES_AHEAD)
}

function mustBeComparable(doc: Doc): void {
  mustAllow(doc, 'copy')
  // The file's own page is a placeholder, and the same one in most such forms.
  if (lacksFilePages(doc, 'export'))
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

/**
 * `hasWords` tells it of each version; `unread` names the pages whose text nobody has recognized yet, and `failed`
 * those that could not be read.
 */
export async function wordChanges(older: Doc, newer: Doc, noHeaders: boolean, job: Job) {
  const docs = [older, newer]
  docs.forEach(mustBeComparable)
  const unreadOf = new Map(docs.map((doc): [Doc, UnreadPages] => [doc, noneUnread()]))
  const read = (doc: Doc, page: number) =>
    readOrNote(doc, page, unreadOf.get(doc)!, async () => ({
      text: await doc.engine.call('packedPageText', doc.id, page),
      height: doc.pages[page]!.h
    }))
  const { changes, written } = await withWorker(WORKER, job, async (ask: Ask<Tasks>) => {
    const pairs = pairsByIndex(older.count, newer.count)
    for await (const [page, [was, is]] of readPairs(docs, pairs, job, read)) {
      // Otherwise all words of the other version's page would count as changes.
      const isRead = docs.every(doc => !unreadOf.get(doc)!.failed.includes(page))
      if (isRead) await ask('addWords', [page, [was ?? null, is ?? null], noHeaders])
    }
    return ask('changes', [])
  })
  const unread: string[] = []
  const failed = Array.from(unreadOf, ([doc, { failed }]) =>
    failed.length ? `${pagesText(failed)} of ${doc.name}` : ''
  ).filter(Boolean)
  const isFailed = (page: number) =>
    Array.from(unreadOf.values()).some(({ failed }) => failed.includes(page))
  for (const [side, doc] of docs.entries()) {
    const wordless = allPages(doc).filter(page => !written[side]!.has(page) && !isFailed(page))
    const scans = await scannedPages(doc, wordless, job.signal)
    if (scans.length)
      unread.push(`${scans.length === 1 ? 'page' : 'pages'} ${rangesText(scans)} of ${doc.name}`)
  }
  return { changes, hasWords: written.map(({ size }) => size > 0), unread, failed }
}

/** How much of each page looks different, and the report about it as a PDF. */
export async function lookChanges(older: Doc, newer: Doc, job: Job) {
  const docs = [older, newer]
  docs.forEach(mustBeComparable)
  const pages: PageDifference[] = []
  const pairs = await matchingPages(older, newer, job)
  const scaleOf = (pair: number) =>
    commonScale(docs.flatMap((doc, side) => doc.pages[pairs[pair]![side] ?? -1] ?? []))
  const render = ({ engine, id }: Doc, page: number, pair: number) =>
    engine.call('render', id, page, { scale: scaleOf(pair), annots: true })
  const unnamed = await withWorker(WORKER, job, async (ask: Ask<Tasks>) => {
    for await (const [i, [was, is]] of readPairs(docs, pairs, job, render)) {
      const [a, b] = pairs[i]!
      const scale = scaleOf(i)
      const area = await ask('lookAt', [was, is], buffersOf(was, is))
      if (area && a !== null && b !== null) {
        const closer = [renderArea(older, a, area, scale), renderArea(newer, b, area, scale)]
        const [before, after] = await Promise.all(closer)
        await ask('lookCloser', [area, before!, after!], buffersOf(before!, after!))
      }
      const missing = a === null ? 'older' : b === null ? 'newer' : undefined
      const isResized = !missing && isOtherSize(older.pages[a!]!, newer.pages[b!]!)
      const shown = { i, page: b ?? a!, scale, missing, isResized } as const
      pages.push({ i, changed: await ask('addPicture', [shown]) })
    }
    return ask('report', [])
  })
  return { pages, report: await withNames(unnamed, older.name, newer.name, job) }
}

const buffersOf = (...pictures: (PagePixels | null)[]) =>
  pictures.flatMap(pixels => pixels?.data.buffer ?? [])

/** Programs round the size of a page in their own ways. */
const isOtherSize = (was: PageInfo, is: PageInfo) =>
  Math.max(Math.abs(was.w - is.w), Math.abs(was.h - is.h)) > 1.5

/** That part of a page's picture with more pixels; null where the page doesn't reach. */
function renderArea({ engine, id, pages }: Doc, page: number, area: Rect, scale: number) {
  const { w, h } = pages[page]!
  const [x, y] = [area.x / scale, area.y / scale]
  const rect = { x, y, w: Math.min(area.w / scale, w - x), h: Math.min(area.h / scale, h - y) }
  if (rect.w <= 0 || rect.h <= 0) return null
  return engine.call('render', id, page, { scale: scale * CLOSER, rect, annots: true })
}

function commonScale(sizes: PageInfo[]): number {
  const w = Math.max(...sizes.map(({ w }) => w))
  const h = Math.max(...sizes.map(({ h }) => h))
  return scaleFor({ w, h }, DPI, MOST_PIXELS)
}

/** Writes the names of the two versions on the report's summary. */
function withNames(report: Uint8Array, older: string, newer: string, job: Job) {
  const id = 'report'
  return withEngine(async engine => {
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
    await engine.callT('open', [report.buffer as ArrayBuffer], id, report, '')
    await writeName('Older', older, 92)
    await writeName('Newer', newer, 106)
    return engine.call('save', id)
  }, job.signal)
}
