// Breaking a document into several files: where the cuts go, and writing the parts.
import type { BookmarkNode } from '../../../engine/types'
import { app, type ToastAction } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { Refusal } from '../../core/errors'
import { openAction, safeName, unprotectedNote } from '../../core/files/results'
import { type Job, runJob } from '../../core/job'
import { parseRanges, plural, stripExt } from '../../core/util'
import { velm } from '../../core/velm'
import { flatBookmarks } from '../tools/bookmark-text'

export type SplitRule =
  | { by: 'count'; pages: number }
  | { by: 'ranges'; text: string }
  | { by: 'bookmarks' }
  | { by: 'size'; megabytes: number }

interface Part {
  pages: number[]
  /** A file name, or a bookmark's title while the parts are worked out. */
  name?: string
}

/** Pages a request: enough to be worth the trip, few enough to cancel at once. */
const BATCH_PAGES = 64
const BATCHES_AT_ONCE = 3

const span = (from: number, to: number) => Array.from({ length: to - from }, (_, i) => from + i)

/** Asks for a folder and writes the parts into it. False when nothing was written. */
export async function splitDocument(doc: Doc, rule: SplitRule): Promise<boolean> {
  const parts = await runJob('Finding where to split', job => partsOf(doc, rule, job))
  // One range may well be all that is wanted, unless it is the whole document.
  if (parts.length < 2 && (parts[0]?.pages.length ?? doc.count) >= doc.count)
    throw new Refusal(`Nothing to split: ${await reasonForOnePart(doc, rule)}`)
  const title = 'Choose a folder for the new files'
  const [folder] = await velm.openDialog({ title, folder: true })
  if (!folder) return false
  const named = parts.map(({ pages, name }, i) => {
    const own = name?.replace(/[\\/:*?"<>|]+/g, ' ').slice(0, 80)
    const number = String(i + 1).padStart(2, '0')
    return { pages, name: `${number} ${own ?? `${stripExt(doc.name)} - part ${i + 1}`}.pdf` }
  })
  await runJob('Splitting the document', job => writeParts(doc, named, folder, job))
  const files = plural(parts.length, 'file')
  app.toast(`Split into ${files}.${unprotectedNote(doc, parts.length)}`, 'ok', showFolder(folder))
  return true
}

async function reasonForOnePart(doc: Doc, rule: SplitRule): Promise<string> {
  switch (rule.by) {
    case 'count':
      return `the document has only ${plural(doc.count, 'page')}.`
    case 'ranges':
      return 'these pages are the whole document.'
    case 'bookmarks':
      return (await doc.engine.call('bookmarks', doc.id)).length
        ? 'no top-level bookmark leads to a later page.'
        : 'the document has no bookmarks.'
    case 'size':
      return `the whole document fits into ${rule.megabytes} MB.`
  }
}

export function showFolder(folder: string): ToastAction {
  return openAction(folder, 'Show')
}

/** The parts of so many pages each. */
export const partsOfPages = (count: number, every: number): number[][] =>
  span(0, Math.ceil(count / every)).map(part =>
    span(part * every, Math.min(count, (part + 1) * every))
  )

/** Writes each part as a PDF of its name, or a free one like it. Their paths are added to `written`. */
export async function writeParts(
  doc: Doc,
  parts: Required<Part>[],
  folder: string,
  job: Job,
  written: string[] = []
): Promise<void> {
  let next = 0
  let done = 0
  const writeBatches = async () => {
    while (next < parts.length) {
      job.step(done, parts.length)
      const batch: Required<Part>[] = []
      for (let pages = 0; next < parts.length && pages < BATCH_PAGES; next++) {
        batch.push(parts[next]!)
        pages += parts[next]!.pages.length
      }
      const lists = batch.map(({ pages }) => pages)
      const { files, bytes } = await doc.engine.call('extractParts', doc.id, lists)
      const named = batch.map(({ name }, i) => ({ name: safeName(name), ranges: files[i]! }))
      written.push(...(await velm.writeNewFiles(folder, named, bytes)))
      done += batch.length
    }
  }
  // The engine makes a batch while the host writes others.
  const lanes = Array.from({ length: BATCHES_AT_ONCE }, writeBatches)
  try {
    await Promise.all(lanes)
  } finally {
    next = parts.length
    await Promise.allSettled(lanes)
  }
}

async function partsOf(doc: Doc, rule: SplitRule, job: Job): Promise<Part[]> {
  const { count } = doc
  switch (rule.by) {
    case 'count':
      return partsOfPages(count, rule.pages).map(pages => ({ pages }))
    case 'ranges':
      return (partsOfRanges(rule.text, count) ?? []).map(pages => ({ pages }))
    case 'bookmarks':
      return partsOfBookmarks(await doc.engine.call('bookmarks', doc.id), count)
    case 'size':
      return partsBySize(count, async (from, to) => {
        job.step(from, count)
        const size = await doc.engine.call('extractedSize', doc.id, span(from, to))
        return size <= rule.megabytes * 1024 * 1024
      })
  }
}

/** A part for each piece between commas; null when one of them is no page range. */
export function partsOfRanges(text: string, count: number): number[][] | null {
  const pieces = text.split(',').filter(piece => piece.trim())
  const parts = pieces.map(piece => parseRanges(piece, count) ?? [])
  return parts.every(pages => pages.length) ? parts : null
}

function partsOfBookmarks(bookmarks: BookmarkNode[], count: number): Part[] {
  const titles = new Map<number, string>()
  for (const { title, page } of flatBookmarks(bookmarks, 1))
    if (page !== null && page < count && !titles.has(page)) titles.set(page, title)
  const starts = [...new Set([0, ...titles.keys()])].sort((a, b) => a - b)
  return starts.map((start, i) => ({
    pages: span(start, starts[i + 1] ?? count),
    name: titles.get(start) || `Pages from ${start + 1}`
  }))
}

/** Makes each part as long as `fits` allows: doubling until it is too long, then bisecting. */
export async function partsBySize(
  count: number,
  fits: (from: number, to: number) => Promise<boolean>
): Promise<Part[]> {
  const parts: Part[] = []
  for (let from = 0; from < count; ) {
    // A page that is too large by itself is a part all the same.
    let good = from + 1
    let bad = count + 1
    while (bad - good > 1) {
      const to = bad > count ? Math.min(count, 2 * good - from) : (good + bad) >> 1
      if (await fits(from, to)) good = to
      else bad = to
    }
    parts.push({ pages: span(from, good) })
    from = good
  }
  return parts
}
