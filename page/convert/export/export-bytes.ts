// A document as files of another kind, made in memory. Asks nothing and writes nothing.

import type { Doc } from '../../core/document/doc'
import { mustAllow } from '../../core/document/permissions'
import { scaleFor } from '../../core/document/render-scale'
import { readOrNote, type UnreadPages } from '../../core/document/unread-pages'
import { Refusal } from '../../core/errors'
import type { Job } from '../../core/job'
import { type Ask, withWorker } from '../../core/task-worker'
import { fmtBytes, stripExt, unitOf } from '../../core/util'
import { PAGES_AHEAD, readPages } from '../page-loop'
import { type ExportKind, type ExportOptions, extensionOf, type WriterOptions } from './kinds'
import type { Tasks } from './worker'
import type { Heading } from './writers/headings'
import { toText } from './writers/text'

/**
 * Makes the files of an export in memory, with the engine reading pages and a worker building the
 * result. Pages go to the worker through `addPage`, and a last request, named after the kind,
 * collects them into a file. Pictures take their own path, since they can give a file for each
 * page, and plain text without layout is put together without asking the worker. Pages that can't
 * be read are noted, and where possible something else takes their place. `readHeadings` uses the
 * same worker but asks it just for headings.
 */
interface ExportedFile {
  name: string
  data: Uint8Array
}

/** Saves a picture of a Markdown text, and answers the link to it. */
export type PictureSaver = (name: string, png: Uint8Array) => Promise<string>

/** Uncompressed pixels are all held in memory until they are written. */
const MOST_TIFF_BYTES = 2 ** 30
/**
 * Of these kinds the worker is told by `flowing` before it gets the first page.
 */
const FLOWING: ExportKind[] = ['word', 'rtf', 'html', 'epub', 'markdown']
const WORKER = { script: 'export.js', crashed: 'The conversion stopped unexpectedly.' }

/** Pages that can't be read are noted in `unread`, and the others exported. */
export async function exportBytes(
  doc: Doc,
  kind: ExportKind,
  options: ExportOptions,
  job: Job,
  unread: UnreadPages,
  savePicture?: PictureSaver
): Promise<ExportedFile[]> {
  // Permission and page list are checked before a worker is started.
  mustAllow(doc, 'copy')
  if (!options.pages.length) throw new Error('There are no pages to export.')
  const { title, author } = doc.info?.metadata ?? {}
  const base = stripExt(doc.name)
  // A title of nothing but spaces becomes "" after trimming, so `||` lets the file name step in.
  const given = {
    ...options,
    title: title?.trim() || base,
    author: author ?? '',
    lang: doc.info?.lang ?? ''
  }
  return withWorker(WORKER, job, async (ask: Ask<Tasks>) => {
    const work = { doc, options: given, job, ask, unread }
    if (kind === 'images') return pictureFiles(work)
    const made = await convert(work, kind, savePicture)
    // Kinds made of text come back as a string and are stored as UTF-8.
    const data = typeof made === 'string' ? new TextEncoder().encode(made) : made
    return [{ name: `${base}.${extensionOf(kind, options)}`, data }]
  })
}

/** The headings of all pages, in reading order. */
export function readHeadings(doc: Doc, job: Job, unread: UnreadPages): Promise<Heading[]> {
  const { engine, id, pages } = doc
  return withWorker(WORKER, job, async (ask: Ask<Tasks>) => {
    const read = (page: number) =>
      readOrNote(doc, page, unread, () => engine.call('pageSource', id, page, { pictures: false }))
    // Covers all pages of the document, counted from 0. One that can't be read is skipped, without
    // a blank page in its place.
    for await (const [, source] of readPages([...pages.keys()], job, read, PAGES_AHEAD))
      if (source) await ask('addPage', [source])
    return ask('headings', [])
  })
}

interface Work {
  doc: Doc
  options: ExportOptions & WriterOptions
  job: Job
  ask: Ask<Tasks>
  unread: UnreadPages
}

async function eachPage<Result>(
  { options, job }: Work,
  read: (page: number) => Promise<Result>
): Promise<Result[]> {
  const results: Result[] = []
  for await (const [, result] of readPages(options.pages, job, read)) results.push(result)
  return results
}

async function convert(
  work: Work,
  kind: Exclude<ExportKind, 'images'>,
  savePicture?: PictureSaver
): Promise<string | Uint8Array> {
  const { doc, options, ask, job, unread } = work
  const { engine, id } = doc
  if (kind === 'text' && !options.layout)
    return toText(
      await eachPage(work, async page => {
        // This `ask` hides the worker's one of the same name: it is the reading that `readOrNote`
        // tries. A page that fails adds an empty text.
        const ask = () => engine.call('textWithAnswers', id, page)
        return (await readOrNote(doc, page, unread, ask)) ?? ''
      })
    )
  // RTF isn't among these kinds, so its pages are read without pictures, and an unreadable one
  // becomes a blank page instead of an image.
  const pictures = options.images && ['word', 'html', 'markdown', 'epub'].includes(kind)
  const read = async (page: number) => {
    if (kind === 'ppt') return slideOf(work, page)
    const ask = () => engine.call('pageSource', id, page, { pictures, answers: true })
    return (await readOrNote(doc, page, unread, ask)) ?? pictureOf(work, page, pictures)
  }
  if (FLOWING.includes(kind)) await ask('flowing', [kind === 'word' && options.pageBreaks])
  // A chain of promises: each page is sent after the worker has answered for the one before, which
  // keeps them in order.
  let added = Promise.resolve()
  for await (const [, source] of readPages(options.pages, job, read, PAGES_AHEAD)) {
    // The next page is read while the worker analyses this one.
    added = added.then(() => ask('addPage', [source]))
    // The chain is awaited only after the loop. Until then this keeps a failure from being
    // reported as unhandled; `await added` still throws it.
    added.catch(() => {})
  }
  await added
  if (kind !== 'markdown') return ask(kind, [options])
  let text = ''
  let count = 0
  // Markdown comes in pieces, either text or the bytes of a picture. Only pictures raise the
  // count, so text, picture, text, picture gives `picture-1.png` and `picture-2.png`.
  for (const piece of await ask(kind, [options])) {
    job.signal.throwIfAborted()
    text +=
      typeof piece === 'string'
        ? piece
        : ((await savePicture?.(`picture-${++count}.png`, piece)) ?? '')
  }
  return text
}

/**
 * Spreading it copies the references, so all blank pages share these arrays; they must not be
 * filled in place.
 */
const NO_CONTENT = {
  texts: '',
  looks: [],
  hrefs: [],
  tags: [],
  numbers: new Float64Array(),
  rules: [],
  fills: [],
  pictures: []
}

/** In the place of a page that can't be read. */
async function pictureOf({ doc, unread }: Work, page: number, isWanted: boolean) {
  const { engine, id } = doc
  const { w, h } = doc.pages[page]!
  // The longer side stays within 2000 pixels: a page of 612 by 792 gets the full scale of 2, one
  // 4000 high gets 0.5.
  const look = { scale: Math.min(2, 2000 / Math.max(w, h)), annots: true }
  const ask = () => engine.call('encodePage', id, page, look, 'image/png')
  const picture = isWanted ? await readOrNote(doc, page, unread, ask) : null
  const pictures = picture
    ? [{ x: 0, y: 0, w, h, png: picture.data, labels: '', behind: false }]
    : []
  return { ...NO_CONTENT, i: page, w, h, pictures }
}

async function slideOf({ doc, options, unread }: Work, page: number) {
  const { engine, id } = doc
  const { w, h } = doc.pages[page]!
  const ask = () => engine.call('pageSource', id, page, { asShown: true })
  const text = options.editable ? await readOrNote(doc, page, unread, ask) : null
  // The text is left out of the picture only if it was read and goes onto the slide by itself.
  // Otherwise the picture has to show it.
  const look = { scale: Math.min(2.5, 3000 / Math.max(w, h)), annots: true, hideText: !!text }
  const { data } = await engine.call('encodePage', id, page, look, 'image/jpeg', 0.88)
  return { ...(text ?? { ...NO_CONTENT, i: page, w, h }), jpeg: data }
}

async function pictureFiles(work: Work): Promise<ExportedFile[]> {
  const { doc, options, ask } = work
  const { engine, id } = doc
  const { imgFormat, dpi, multiTiff } = options
  const base = stripExt(doc.name)
  // Padded to the digits of the document's page count, so names sort in page order: of 120 pages,
  // the seventh gets `007`.
  const nameOf = (page: number) =>
    `${base}-${String(page + 1).padStart(String(doc.count).length, '0')}.${extensionOf('images', options)}`
  const lookOf = (page: number) => ({ scale: scaleFor(doc.pages[page]!, dpi), annots: true })
  if (imgFormat !== 'tiff')
    return eachPage(work, async page => {
      const { data } = await engine.call(
        'encodePage',
        id,
        page,
        lookOf(page),
        `image/${imgFormat}`,
        0.9
      )
      return { name: nameOf(page), data }
    })
  // Three bytes for each pixel: 612 by 792 at scale 2 makes 3 * 612 * 792 * 4 = 5816448 bytes. The
  // sum is taken before anything is rendered.
  const size = options.pages.reduce(
    (sum, page) => sum + 3 * doc.pages[page]!.w * doc.pages[page]!.h * lookOf(page).scale ** 2,
    0
  )
  if (size > MOST_TIFF_BYTES)
    throw new Refusal(
      `As TIFF these pages would take ${fmtBytes(size)}. Choose fewer pages, a lower resolution, or PNG.`
    )
  const files = await eachPage(work, async page => {
    const look = lookOf(page)
    const pixels = await engine.call('render', id, page, look)
    // Worked back from the scale in use: a scale of 2 with a unit of 1 gives 144. The lower limit
    // below keeps rounding from giving 0.
    const dpi = (look.scale * 72) / unitOf(doc.pages[page])
    const image = { ...pixels, dpi: Math.max(1, Math.round(dpi)) }
    // The pixel buffer is listed to be moved to the worker, so `pixels` must not be used after
    // this.
    await ask('addPage', [image], [pixels.data.buffer])
    // For separate files the worker is asked after each page. For one file the pages gather there,
    // and the request comes once, at the end.
    return multiTiff ? [] : [{ name: nameOf(page), data: await ask('tiff', [options]) }]
  })
  return multiTiff ? [{ name: `${base}.tif`, data: await ask('tiff', [options]) }] : files.flat()
}
