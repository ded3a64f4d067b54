// Putting files together into one new PDF, in an engine of its own.
import { app } from '../../core/app'
import { type Engine, EngineError, withEngine } from '../../core/document/engine-client'
import { isQuiet, Refusal } from '../../core/errors'
import { Unreadable } from '../../core/files/other-pdf'
import { openUnsaved } from '../../core/files/results'
import { attempt, type Job, runJob } from '../../core/job'
import { fileBytes, parseRanges, stripExt } from '../../core/util'
import { openSourceFile } from '../organize/source-file'
import { insertToc } from '../tools/toc'

export interface CombineEntry {
  path: string
  name: string
  /** A PDF's page count: 0 until it is counted, -1 when it is protected or damaged. */
  pages: number
  /** "all", or page ranges as they were typed. */
  range: string
  size: number
  pdf: boolean
}

interface CombineOptions {
  /** A bookmark for each file. */
  bookmarks: boolean
  /** Every page gets the size of the first. */
  sameSize: boolean
}

interface Combined {
  bytes: Uint8Array
  /** The names of the files that could not be read or turned into PDFs. */
  leftOut: string[]
  /** Why, where the user hasn't been told yet. */
  reasons: string[]
  /** The names of the files whose protection the result lacks. */
  unprotected: string[]
}

/** Files that are being read while the engine works on an earlier one. */
const READ_AHEAD = 3

type CombinedFile = Pick<CombineEntry, 'path' | 'name' | 'range'>

/** A file that can't be read is left out, and named; the others are combined. */
export function combineToBytes(entries: CombinedFile[], options: CombineOptions, job?: Job) {
  return withEngine(async (engine): Promise<Combined> => {
    const leftOut: string[] = []
    const reasons: string[] = []
    const unprotected: string[] = []
    const unread = entries.map(({ path }) => path)
    const readings: Promise<Uint8Array>[] = []
    for (const [done, { path, name, range }] of entries.entries()) {
      job?.step(done, entries.length)
      for (const next of unread.splice(0, READ_AHEAD + 1 - readings.length)) {
        const reading = fileBytes(next)
        // Its failure is told when its turn comes.
        reading.catch(() => {})
        readings.push(reading)
      }
      const file = await openSourceFile(engine, path, '', readings.shift()).catch(async failure => {
        // Whoever doesn't know a password needn't do without the other files.
        if (isQuiet(failure) && !engine.dead && entries.length > 1 && (await mayLeaveOut(name)))
          return
        if (!(failure instanceof Unreadable) || engine.dead) throw failure
        reasons.push(failure.message)
      })
      if (!file) {
        leftOut.push(name)
        continue
      }
      if (file.encrypted) unprotected.push(name)
      // Taking the whole file instead would pass on pages that were meant to stay out.
      const pages = parseRanges(range, file.pageCount)
      if (!pages?.length) throw new Refusal(`${name} does not have the pages "${range}".`)
      const { bytes, password } = file
      await engine
        .callT('combineAdd', [bytes.buffer as ArrayBuffer], bytes, stripExt(name), pages, password)
        .catch(failure => {
          if (failure instanceof EngineError && failure.code === 'closed') throw failure
          throw new Error(`The pages of ${name} could not be copied. ${failure.message}`)
        })
    }
    if (reasons.length === entries.length) throw new Refusal(reasonsText(reasons))
    const combined = await engine.call('combineFinish', options.bookmarks)
    const bytes = options.sameSize ? await sized(engine, combined) : combined
    return { bytes, leftOut, reasons, unprotected }
  }, job?.signal)
}

const mayLeaveOut = (name: string) =>
  app.confirm(
    `Leave out ${name}?`,
    'It cannot be combined while it is locked. The other files can.',
    'Leave it out'
  )

/** Many files may have the same thing wrong with them. */
const MOST_REASONS = 3

export const reasonsText = (reasons: string[]) => reasons.slice(0, MOST_REASONS).join(' ')

/** The PDF with every page fitted to the size of its first. */
async function sized(engine: Engine, bytes: Uint8Array): Promise<Uint8Array> {
  const { pages } = await engine.call('open', 'out', bytes)
  const { w, h } = pages[0]!
  const others = pages.flatMap((page, i) => (Math.hypot(page.w - w, page.h - h) > 0.01 ? i : []))
  if (!others.length) return bytes
  await engine.call('resizePages', 'out', others, w, h, true)
  return engine.call('save', 'out')
}

/** Combines the files and opens the result. False when it couldn't be opened. */
export async function combineAndOpen(
  entries: CombinedFile[],
  { contents, ...options }: CombineOptions & { contents: boolean }
): Promise<boolean> {
  const bookmarks = options.bookmarks || contents
  const { bytes, leftOut, reasons, unprotected } = await runJob('Combining files', job =>
    combineToBytes(entries, { ...options, bookmarks }, job)
  )
  const name = entries.length > 1 ? 'Combined.pdf' : `${stripExt(entries[0]!.name)} (combined).pdf`
  const doc = await openUnsaved(bytes, name)
  if (!doc) return false
  if (leftOut.length) {
    const text = `Left out of ${name}: ${leftOut.join(', ')}. ${reasonsText(reasons)}`
    app.toast(text.trim(), 'error')
  }
  if (unprotected.length) app.toast(`${name} is not protected like ${unprotected.join(', ')}.`)
  // The document is there even if this fails, so the dialog has done its work.
  if (contents && entries.length - leftOut.length > 1)
    await attempt(async () => {
      await insertToc(doc, { title: 'Contents', levels: 1, at: 0, size: 12, dots: true })
      if (!options.bookmarks)
        await doc.change('Remove bookmarks', () => doc.engine.call('setBookmarks', doc.id, []))
    })
  return true
}
