// Making scanned pages searchable or editable. All pages are read first, and the document changes
// after that in one go: a run that is cancelled or finds nothing leaves no trace.

import type { RecognizedPage } from '../../../engine/scans/recognized-text'
import type { Doc } from '../../core/document/doc'
import type { Job } from '../../core/job'
import { inRect } from '../../core/util'
import { doubted, noteDoubts } from './doubts'
import { type EditableStyle, retypedLayer } from './editable'
import { withChecks } from './figure-checks'
import { mapResult, type OcrResult, type OcrWord, turnBox, turned, withPlaces } from './ocr-result'
import { endSpareReaders, mostReaders, prepareOcr, recognize } from './recognize'

export interface OcrOptions {
  pages: number[]
  langs: string[]
  /** Leave out the pages that have text already. */
  skipText: boolean
  dpi: number
  /** Without it the words are laid over the scan as invisible text. */
  editable?: EditableStyle
  /** A page that was drawn before it was asked for. */
  ahead?: ReturnType<typeof drawAhead>
}

export interface OcrResultCounts {
  /** The skipped pages count too. */
  done: number
  words: number
  /** Those that were replaced by text that can be edited. */
  typed: number
  skipped: number
}

/** Small print needs so many, which the dialog offers first. */
export const BEST_DPI = 300

/** A page number or a stamp on a scan has no more. */
const MOST_CHARS_OF_A_SCAN = 30
const LONGEST_PX = 5000

export async function ocrDoc(doc: Doc, options: OcrOptions, job: Job): Promise<OcrResultCounts> {
  const { editable } = options
  // The questions come before the long work.
  await doc.mustEdit('modify')
  const pages = [...new Set(options.pages)]
  const read = await untilCancelled(job, readPages(doc, pages, options, job))
  job.step(pages.length, pages.length)
  const found = new Map(read.flatMap((it, i) => (it?.words.length ? [[pages[i]!, it.words]] : [])))
  const layers: RecognizedPage[] = read.flatMap(it => (it?.words.length ? it.layer : []))
  const skipped = read.filter(it => !it).length

  if (layers.length) {
    const put = async () => {
      await doc.engine.call('putRecognized', doc.id, layers)
      job.signal.throwIfAborted()
    }
    const label = editable ? 'Make scanned text editable' : 'Recognize text'
    await doc.change(label, put, [...found.keys()])
    // Doubtful words are kept by the page's object, which a long or odd file may not have told yet.
    if ([...found.keys()].some(page => !doc.pages[page]!.objectNumber)) await doc.refreshInfo()
    for (const [page, words] of found) noteDoubts(doc, page, words)
    if (editable) await doc.compact()
  }
  const words = [...found.values()].flat().length
  const typed = layers.flatMap(({ text }) => text).filter(item => 'size' in item).length
  return { done: pages.length, words, typed, skipped }
}

type ReadPage = Awaited<ReturnType<typeof readPage>>

/** Besides the pages that are being read, the next one is drawn and the last one is checked. */
const BESIDES = 2

/** Several at once. Null for those that have their text already. */
async function readPages(doc: Doc, pages: number[], options: OcrOptions, job: Job) {
  const failed = new AbortController()
  const signal = AbortSignal.any([job.signal, failed.signal])
  const shares = pages.map(() => 0)
  const tell = (i: number, share: number) => {
    // A page that stands upside down is read twice.
    shares[i] = Math.max(shares[i]!, share)
    job.step(
      shares.reduce((sum, one) => sum + one, 0),
      pages.length
    )
  }
  const found: ReadPage[] = []
  const rest = pages.entries()
  const readRest = async () => {
    for (const [i, page] of rest) {
      signal.throwIfAborted()
      const progress = (share: number) => tell(i, Math.min(share, 0.99))
      found[i] = await readPage(doc, page, options, signal, progress)
      tell(i, 1)
    }
  }
  try {
    job.step(0, pages.length)
    await Promise.all(Array.from({ length: mostReaders() + BESIDES }, readRest))
  } catch (failure) {
    failed.abort(failure)
    throw failure
  } finally {
    endSpareReaders()
  }
  return found
}

/** Cancel doesn't wait for the page: reading it changes nothing. */
function untilCancelled<Result>({ signal }: Job, work: Promise<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    const cancel = () => reject(signal.reason)
    signal.addEventListener('abort', cancel)
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', cancel))
  })
}

/** Draws a page that will probably be read soon, unless it has text. */
export function drawAhead(doc: Doc, page: number, dpi: number) {
  const draw = async () => ((await hasText(doc, page)) ? null : pictureOf(doc, page, dpi))
  const picture = draw()
  // Whoever needs the page hears of it.
  picture.catch(() => {})
  return { page, dpi, edits: doc.edits, picture }
}

async function hasText({ engine, id }: Doc, page: number): Promise<boolean> {
  const { chars } = await engine.call('needsOcr', id, page)
  return chars > MOST_CHARS_OF_A_SCAN
}

/** Null for a page that has its text already. */
async function drawPage(doc: Doc, page: number, { langs, skipText, dpi, ahead }: OcrOptions) {
  if (ahead?.page === page && ahead.dpi === dpi && ahead.edits === doc.edits) {
    const picture = await ahead.picture
    if (picture) return picture
  }
  if (skipText && (await hasText(doc, page))) return null
  prepareOcr(langs)
  return pictureOf(doc, page, dpi)
}

async function pictureOf(doc: Doc, page: number, dpi: number) {
  const { engine, id } = doc
  const { w, h, unit = 1 } = doc.pages[page]!
  const scale = Math.min((dpi / 72) * unit, LONGEST_PX / Math.max(w, h))
  // Without text of the page's own, what it has are stamped marks, and they may cover the scan's.
  const picture = await engine.call('pictureToRead', id, page, scale)
  return { ...picture, ppi: (scale * 72) / unit }
}

/** Null if it has nothing new to say. */
async function readPage(
  doc: Doc,
  page: number,
  options: OcrOptions,
  signal: AbortSignal,
  progress: (share: number) => void
) {
  const { engine, id } = doc
  const { langs, editable } = options
  const { w, h } = doc.pages[page]!
  const picture = await drawPage(doc, page, options)
  if (!picture) return null
  const { data, area, skew: slant, tilt, ppi } = picture
  const inPixels = await recognize(data, langs, { anyWayUp: true, slant, ppi, progress, signal })
  const centre = { x: w / 2, y: h / 2 }
  const [across, down] = [area.w / picture.w, area.h / picture.h]
  const upright = mapResult(inPixels, [across, 0, 0, down, area.x, area.y])
  const read = turned(upright, tilt, centre)
  const checked = await withChecks({ doc, page, langs, signal }, read)
  const all = withPlaces(checked, await engine.call('fitLines', id, page, checked.lines))

  const { shown, hasHidden } = await engine.call('pageWriting', id, page)
  const result = only(all, word => {
    const real = shown.filter(({ x, y }) => inRect(word, x, y)).map(({ text }) => text)
    // Real text that gives other letters than it shows (a font without ToUnicode) is made searchable.
    return editable ? !real.length : !spells(real, word.text)
  })
  if (all.words.length && !result.words.length) return null
  if (!editable) return { words: result.words, layer: { page, hasHidden, text: result.words } }
  const { layer, misread } = await retypedLayer(doc, page, result, editable)
  const { skew } = layer
  const words = result.words
    .map((word, i) => (misread[i] ? doubted(word) : word))
    .map(word => (skew ? turnBox(word, -skew, centre) : word))
  return { words, layer: { page, hasHidden, ...layer } }
}

/** Whether these characters are most of the word's. */
function spells(chars: string[], word: string): boolean {
  if (!/[\p{L}\p{N}]/u.test(word)) return chars.length > 0
  return [...word].filter(char => chars.includes(char)).length >= word.length / 2
}

function only(result: OcrResult, keeps: (word: OcrWord) => boolean): OcrResult {
  const words = new Set(result.words.filter(word => word.w > 0 && word.h > 0 && keeps(word)))
  const lines = result.lines
    .map(line => ({ ...line, words: line.words.filter(word => words.has(word)) }))
    .filter(line => line.words.length)
  return { ...result, words: [...words], lines }
}
