// Straightening and cleaning scanned pages. The pixels stay in the engine, which is asked page by page.
import type { ImageStream } from '../../../engine/images/image-xobjects'
import type { CleanedScan } from '../../../engine/scans/cleaning'
import type { CleanScanOptions } from '../../../engine/scans/levels'
import type { CrookedPage } from '../../../engine/scans/straightening'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { allPages, selectedPages } from '../../core/document/page-selection'
import { type Job, runJob } from '../../core/job'
import { plural } from '../../core/util'
import type { Progress } from '../tools/page-sets'

/** Degrees of skew that are worth turning a page for. */
const LEAST_SKEW = 0.15
const PAGES_NAMED = 4

/** Straightens the selected pages, or asks which. */
export async function askToStraighten(doc: Doc): Promise<void> {
  let pages = selectedPages(doc)
  if (!pages.length) {
    const question = 'Which pages should Vellumora check and straighten?'
    const choices = ['All pages', 'This page only', 'Cancel']
    const answer = doc.count > 1 ? await app.ask('Straighten pages', question, choices) : 0
    if (answer > 1) return
    pages = answer ? [doc.view.page] : allPages(doc)
  }
  await straighten(doc, pages)
}

export async function crookedPages(doc: Doc, pages: number[], job: Job): Promise<CrookedPage[]> {
  const crooked: CrookedPage[] = []
  for (const [i, page] of pages.entries()) {
    job.step(i, pages.length)
    const { angle, sure } = await doc.engine.call('pageSkew', doc.id, page)
    if (sure && Math.abs(angle) >= LEAST_SKEW) crooked.push({ page, angle })
  }
  job.signal.throwIfAborted()
  return crooked
}

/** Answers those that were turned. */
export async function level(doc: Doc, crooked: CrookedPage[], job: Job): Promise<CrookedPage[]> {
  const turned: CrookedPage[] = []
  const turn = async () => {
    for (const [i, page] of crooked.entries()) {
      job.step(i, crooked.length)
      if (await doc.engine.call('levelContent', doc.id, page)) turned.push(page)
    }
    await doc.engine.call('levelAnnots', doc.id, turned)
    job.signal.throwIfAborted()
  }
  const scope = crooked.map(({ page }) => page)
  await doc.change('Straighten pages', turn, scope)
  return turned
}

/** Answers how many pages were turned. */
export async function straighten(doc: Doc, pages: number[]): Promise<number> {
  const crooked = await runJob('Checking how straight the pages are', job =>
    crookedPages(doc, pages, job)
  )
  if (!crooked.length) {
    const one = pages.length === 1
    app.toast(one ? 'This page already looks straight.' : 'These pages already look straight.')
    return 0
  }
  const turned = await runJob('Straightening the pages', job => level(doc, crooked, job))
  const named = crooked
    .slice(0, PAGES_NAMED)
    .map(({ page, angle }) => `page ${page + 1}: ${Math.abs(angle).toFixed(1)}°`)
  const more = crooked.length > PAGES_NAMED ? '…' : ''
  app.toast(`Straightened ${plural(turned.length, 'page')} (${named.join(', ')}${more}).`, 'ok')
  return turned.length
}

/** Answers how many pictures were cleaned. */
export async function cleanScans(
  doc: Doc,
  pages: number[],
  options: CleanScanOptions
): Promise<number> {
  const { found, count, spared, holes, cropped } = await runJob('Cleaning up the scans', job =>
    cleanPictures(doc, pages, options, job)
  )
  const because = 'because some of the print would have been lost.'
  if (!count) {
    app.toast(
      spared
        ? `${plural(spared, 'scanned picture')} stayed as before, ${because}`
        : found
          ? 'The pictures on those pages show no paper to clean, so they stayed as they are.'
          : 'No scanned pictures were found on those pages.'
    )
    return 0
  }
  const punched = holes ? `, took out ${plural(holes, 'punch hole')}` : ''
  const trimmed = cropped ? `, cropped ${plural(cropped, 'page')} to the paper` : ''
  const left = spared ? ` ${plural(spared, 'picture')} stayed as before, ${because}` : ''
  app.toast(`Cleaned ${plural(count, 'scanned picture')}${punched}${trimmed}.${left}`, 'ok')
  return count
}

/**
 * Answers how many scans were found, cleaned, and spared because they would have lost some of their print, how
 * many holes were filled and pages cropped.
 */
export async function cleanPictures(
  doc: Doc,
  pages: number[],
  options: CleanScanOptions,
  job: Job
) {
  const { engine, id } = doc
  await doc.mustEdit('modify')
  // Cleaned before the change begins, so that pages without scans leave no undo step.
  const scans = await engine.call('findScans', id, pages)
  const cleaned: CleanedScan[] = []
  let spared = 0
  for (const [i, scan] of scans.entries()) {
    job.step(i, scans.length)
    const result = await engine.call('cleanScan', id, scan, options)
    if (typeof result === 'object') cleaned.push(result)
    else if (result === 'loses print') spared += scan.places.length
  }
  job.signal.throwIfAborted()
  const found = scans.length
  if (!cleaned.length) return { found, count: 0, spared, holes: 0, cropped: 0 }
  const put = async () => {
    const count = await engine.call('putScans', id, cleaned)
    // Where no stream could take its place, a black-and-white scan is a colour picture by now.
    const images = cleaned.flatMap(({ parts }) => parts.map(({ image }) => image))
    if (images.some(image => 'mime' in image && image.mime === 'image/png')) await bwToG4(doc)
    return count
  }
  const cropped = await doc.change('Clean up scans', put, options.crop ? 'structure' : pages)
  await doc.compact()
  return {
    found,
    count: cleaned.flatMap(({ places }) => places).length,
    spared,
    holes: cleaned.reduce((sum, scan) => sum + scan.holes * scan.places.length, 0),
    cropped
  }
}

/**
 * Stores pure black-and-white Flate images as CCITT Group 4 where that is smaller, and answers how many.
 * Call it inside a `change`. Encryption and signed bytes stay.
 */
export async function bwToG4(
  { engine, id }: Pick<Doc, 'engine' | 'id'>,
  progress?: Progress
): Promise<number> {
  const candidates = await engine.call('flateImages', id)
  const images = new Map<number, ImageStream>()
  for (const [i, num] of candidates.entries()) {
    progress?.(i, candidates.length)
    const image = await engine.call('imageAsG4', id, num)
    if (image) images.set(num, image)
  }
  if (images.size) await engine.call('putG4Images', id, images)
  return images.size
}
