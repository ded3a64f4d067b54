// From the scanner to pages that are straight, clean and searchable.
import type { Scanned } from '../../../host/contract'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { allPages } from '../../core/document/page-selection'
import { isQuiet } from '../../core/errors'
import { openUnsaved } from '../../core/files/results'
import { calledOffBy, runJob } from '../../core/job'
import { plural } from '../../core/util'
import { velm } from '../../core/velm'
import { removePages } from '../../pages/organize/page-ops'
import { cleanScans, straighten } from '../../pages/scans/clean-up'
import { blankOf, pageStats } from '../../pages/tools/page-sets'
import { imagesToPdf } from './pictures-to-pdf'
import type { ScanSettings } from './scan-settings'

/** Null when the user cancelled, or after telling them what went wrong. */
export async function scanToPdf(settings?: ScanSettings): Promise<Uint8Array | null> {
  const own = settings?.driver ? undefined : settings
  const scan = async (): Promise<Scanned> =>
    own ? velm.scanWith(own) : { pages: await velm.scan() }
  try {
    return await runJob('Scanning', async job => {
      const { pages, dpi, problem } = await calledOffBy(job, () => velm.stopRequest('scan'), scan)
      if (!pages.length) return null
      const bytes = await imagesToPdf(
        pages,
        { fit: own ? 'image' : 'page', paper: settings?.paper, dpi },
        job
      )
      // What stays behind goes with the temporary folder at the next start.
      await Promise.allSettled(pages.map(path => velm.deleteFile(path)))
      // A notice would be gone by the time the user comes back from the scanner.
      const kept = `Vellumora keeps the ${plural(pages.length, 'page')} scanned before that.`
      if (problem) await app.ask('The scan stopped early', `${problem} ${kept}`, ['OK'])
      return bytes
    })
  } catch (failure) {
    app.error(failure, 'Scanning did not work.')
    return null
  }
}

/** Answers the indices of the pages that stay. A scan that is all blank stays whole. */
async function dropBlankPages(doc: Doc, pages: number[], specks: boolean): Promise<number[]> {
  const stats = await runJob('Looking for blank pages', job => pageStats(doc, pages, job.step))
  const blank = blankOf(pages, stats, specks)
  if (!blank.length || blank.length === pages.length) return pages
  await removePages(doc, blank, 'Delete blank pages')
  app.toast(`Dropped ${plural(blank.length, 'blank page')}.`)
  return pages
    .filter(page => !blank.includes(page))
    .map(page => page - blank.filter(gone => gone < page).length)
}

export async function afterScan(
  doc: Doc,
  scanned: number[],
  settings: ScanSettings
): Promise<void> {
  const { driver, straight, clean, dropBlank, ocr, color } = settings
  if (driver) return
  if (straight)
    await straighten(doc, scanned).catch(failure => {
      // A crooked page is still a page, but Cancel ends all the steps.
      if (isQuiet(failure)) throw failure
    })
  if (clean) {
    const always = { whiten: true, contrast: true, edges: true, holes: true }
    await cleanScans(doc, scanned, { ...always, bw: color === 'bw', specks: color !== 'color' })
  }
  const pages =
    dropBlank && scanned.length > 1 ? await dropBlankPages(doc, scanned, !clean) : scanned
  if (!ocr) return
  const { ocrDoc } = await import('../ocr/ocr-doc')
  const options = { pages, langs: [app.settings.ocrLang || 'eng'], skipText: true, dpi: 300 }
  await runJob('Recognizing text', job => ocrDoc(doc, options, job))
}

export async function createScanCommand(): Promise<void> {
  const settings = await app.dialog<ScanSettings>('scan')
  const bytes = settings && (await scanToPdf(settings))
  const doc = bytes && (await openUnsaved(bytes, 'Scan.pdf'))
  if (!settings || !doc) return
  if (!settings.driver) return afterScan(doc, allPages(doc), settings)
  const question = 'Recognize the text in the scan so you can search, select and copy it?'
  if (await app.confirm('Make the scan searchable?', question, 'Recognize text', 'Not now'))
    await (await import('../ocr/ocr-command')).runOcrCommand(doc)
}
