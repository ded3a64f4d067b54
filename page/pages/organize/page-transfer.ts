// Pages that come from other files and documents, or go to them.
import { imagesToPdf } from '../../convert/create/pictures-to-pdf'
import type { ScanSettings } from '../../convert/create/scan-settings'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { withEngine } from '../../core/document/engine-client'
import { pagesText, selPages } from '../../core/document/page-selection'
import { mustAllow } from '../../core/document/permissions'
import { PICTURE_PAGE_EXTENSIONS } from '../../core/files/filters'
import type { OtherPdf } from '../../core/files/other-pdf'
import { openUnsaved, unprotectedNote } from '../../core/files/results'
import { runJob } from '../../core/job'
import { basename, clamp, plural, rangesText, stripExt } from '../../core/util'
import { velm } from '../../core/velm'
import { goPage } from '../../viewer/navigate'
import { assemble, removePages, shiftSelection } from './page-ops'
import { openSourceFile } from './source-file'
import { showFolder, writeParts } from './splitting'

/** Inserts pages of a PDF before the page `at`, all of them unless some are listed. Answers how many. */
async function insertPdf(
  doc: Doc,
  label: string,
  { bytes, password = '' }: { bytes: Uint8Array; password?: string },
  at: number,
  pages?: number[] | null
): Promise<number> {
  const insert = () => doc.engine.call('importPages', doc.id, bytes, at, pages, password)
  const count = await assemble(doc, label, insert)
  shiftSelection(doc, page => (page < at ? page : page + count))
  return count
}

/** Whether pages lose their file's protection in this document. */
const isExposed = (source: OtherPdf, doc: Doc) => source.encrypted && !doc.info?.encrypted

/** A file that ends an engine must not end the document's own. */
function readSource(path: string, password?: string) {
  return app.working(`Reading ${basename(path)}`, () =>
    withEngine(engine => openSourceFile(engine, path, password))
  )
}

/** Inserts a PDF, or what another file becomes. Answers how many pages that was. */
export async function insertFile(
  doc: Doc,
  path: string,
  at: number,
  pages?: number[] | null,
  password?: string
): Promise<number> {
  mustAllow(doc, 'assemble')
  const source = await readSource(path, password)
  if (!source) return 0
  const count = await insertPdf(doc, `Insert ${source.name}`, source, at, pages)
  const note = isExposed(source, doc) ? ' They are not protected here like the original.' : ''
  app.toast(`Inserted ${pagesText(count)} from ${source.name}.${note}`, 'ok')
  return count
}

export interface InsertChoice {
  path: string
  at: number
  /** Null for every page. */
  pages: number[] | null
  password: string
}

export async function insertFromFileDialog(doc: Doc, at?: number): Promise<void> {
  mustAllow(doc, 'assemble')
  const choice = await app.dialog<InsertChoice>('insert-pages', { doc, at })
  if (choice) await insertFile(doc, choice.path, choice.at, choice.pages, choice.password)
}

export async function insertPictures(doc: Doc): Promise<void> {
  const paths = await velm.openDialog({
    title: 'Insert pictures as pages',
    multi: true,
    filters: [{ name: 'Pictures', extensions: PICTURE_PAGE_EXTENSIONS }]
  })
  if (!paths.length) return
  const bytes = await runJob('Making pages from the pictures', job => imagesToPdf(paths, {}, job))
  const at = doc.view.page + 1
  await insertPdf(doc, 'Insert pictures', { bytes }, at)
  goPage(doc, at)
}

export async function insertClipboard(doc: Doc): Promise<void> {
  const bytes = await (await import('../../convert/create/capture')).clipboardToPdf()
  if (!bytes) return
  const at = doc.view.page + 1
  await insertPdf(doc, 'Insert from clipboard', { bytes }, at)
  goPage(doc, at)
}

export async function insertScan(doc: Doc): Promise<void> {
  // Asked before the paper has gone through the scanner.
  await doc.mustEdit('assemble')
  const settings = await app.dialog<ScanSettings>('scan', { insert: true })
  if (!settings) return
  const { afterScan, scanToPdf } = await import('../../convert/create/scanning')
  const bytes = await scanToPdf(settings)
  if (!bytes) return
  const at = doc.view.page + 1
  const length = await insertPdf(doc, 'Insert scanned page', { bytes }, at)
  goPage(doc, at)
  await afterScan(
    doc,
    Array.from({ length }, (_, i) => at + i),
    settings
  )
}

export interface ExtractChoice {
  pages: number[]
  /** A file for each page. */
  separate: boolean
  /** Delete the pages afterwards. */
  remove: boolean
}

export async function extractDialog(doc: Doc, given = selPages(doc)): Promise<void> {
  mustAllow(doc, 'copy')
  const choice = await app.dialog<ExtractChoice>('extract', { doc, pages: given })
  if (!choice) return
  const { pages, separate, remove } = choice
  if (remove) mustAllow(doc, 'assemble')
  const done = await (separate ? extractToFiles(doc, pages) : extractToDocument(doc, pages))
  if (done && remove) await removePages(doc, pages)
}

async function extractToFiles(doc: Doc, pages: number[]): Promise<boolean> {
  const [folder] = await velm.openDialog({ title: 'Choose a folder for the pages', folder: true })
  if (!folder) return false
  const parts = [...new Set(pages)].map(page => ({
    name: `${stripExt(doc.name)} - page ${page + 1}.pdf`,
    pages: [page]
  }))
  await runJob('Saving the pages', job => writeParts(doc, parts, folder, job))
  const files = plural(parts.length, 'file')
  const note = unprotectedNote(doc, parts.length)
  app.toast(`Saved ${files} in ${basename(folder)}.${note}`, 'ok', showFolder(folder))
  return true
}

async function extractToDocument(doc: Doc, pages: number[]): Promise<boolean> {
  const bytes = await app.working('Extracting the pages', () => extracted(doc, pages))
  const name = `${stripExt(doc.name)} - pages ${rangesText(pages)}.pdf`
  return !!(await openUnsaved(bytes, name, doc))
}

function extracted(doc: Doc, pages: number[]): Promise<Uint8Array> {
  return doc.inTurn(() => doc.engine.call('extractPages', doc.id, pages))
}

export interface ReplaceChoice {
  path: string
  pages: number[]
  /** The pages of the file that take their place. */
  source: number[]
  password: string
}

export async function replaceDialog(doc: Doc, given = selPages(doc)): Promise<void> {
  mustAllow(doc, 'assemble')
  const choice = await app.dialog<ReplaceChoice>('replace-pages', { doc, pages: given })
  const file = choice && (await readSource(choice.path, choice.password))
  if (!file) return
  const { pages, source } = choice
  await assemble(doc, `Replace ${pagesText(pages.length)}`, () =>
    doc.engine.call('replacePages', doc.id, pages, file.bytes, source, file.password)
  )
  if (isExposed(file, doc))
    app.toast(`The pages from ${file.name} are not protected here like the original.`)
  await doc.readUnits()
}

/** Copies pages into another open document; answers how many. */
export async function copyPagesTo(source: Doc, pages: number[], target: Doc, at: number) {
  mustAllow(source, 'copy')
  const sorted = [...new Set(pages)].sort((a, b) => a - b)
  const what = pagesText(sorted.length)
  const bytes = await extracted(source, sorted)
  const index = clamp(at, 0, target.count)
  const count = await insertPdf(target, `Insert ${what} from ${source.name}`, { bytes }, index)
  const unprotected = source.info?.encrypted && !target.info?.encrypted
  const note = unprotected ? ' They are not protected there like the original.' : ''
  app.toast(`Copied ${what} into ${target.name}.${note}`, 'ok', {
    label: 'Show',
    run() {
      if (target.closed) return
      app.setActive(app.docs.indexOf(target))
      goPage(target, index)
    }
  })
  return count
}
