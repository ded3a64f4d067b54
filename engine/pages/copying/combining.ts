// Several PDFs put together, a request for each so that the page can show progress. The result is
// written once, at the end: importing into an open document would reload it for every file.
import { inWorkingOrder, setCalculations } from '../../fields/field-scripts'
import { acroForm } from '../../fields/field-tree'
import { changeCatalog } from '../../file/document-edit'
import { dictionary, type EditedFile } from '../../file/edited-file'
import { mendNodes, pagesOf, setPages } from '../../file/page-tree'
import { type PdfValue, Ref, textString } from '../../file/pdf-syntax'
import { withPages } from '../../file/read-back'
import type { PdfEngine } from '../../pdf-engine'
import { copyAttachments } from '../copied-attachments'
import { emptyPdf, writeReachable } from '../new-pdf'
import { moveLabelRanges } from '../page-labels'
import { discardPages } from '../page-order'
import { fieldNames } from './copied-fields'
import { copyOutline, type OutlineItem, writeOutline } from './copied-outline'
import { ObjectCopier } from './object-copier'
import { copyPages, PageCopier, type TargetInventory } from './page-copier'
import { openSource, type Source } from './page-copies'

interface Combination {
  /** The first file, whose catalog and information dictionary the result keeps. */
  file: EditedFile
  info?: PdfValue
  inventory: TargetInventory
  parts: { title: string; pages: Ref[]; outline: OutlineItem[] }[]
}

/** A reference to a missing object must not come to mean a new one. Writing renumbers them all. */
const BEYOND_ALL_NUMBERS = 2 ** 23

/** The catalog entries of a signed first file, which is copied rather than kept. */
const SHOWN_AS_BEFORE = ['PageLabels', 'PageMode', 'PageLayout', 'OutputIntents']

const combinations = new WeakMap<PdfEngine, Combination>()

/** Appends pages of a PDF, all unless some are listed, to the engine's combination. */
export function combineAdd(
  engine: PdfEngine,
  data: Uint8Array,
  title: string,
  pages: number[] | null,
  password = ''
): true {
  const source = openSource(engine, data, password)
  if (!source.pages.length || pages?.length === 0 || pages?.some(page => !source.pages[page]))
    throw new Error('Vellumora could not copy pages from that PDF.')
  const { file } = source
  if (file.resolve(file.catalog.get('NeedsRendering')) === 'true' && !fieldNames(file, []).size)
    throw new Error('It is a dynamic form, whose pages exist only while it is open.')
  const order = pages ?? source.pages.map((_, page) => page)
  const combination = combinations.get(engine)
  if (combination) append(combination, source, order, title)
  else combinations.set(engine, start(engine, source, order, title))
  return true
}

function start(engine: PdfEngine, source: Source, order: number[], title: string): Combination {
  const { file } = source
  file.skipTo(BEYOND_ALL_NUMBERS)
  const info = file.trailer.get('Info')
  if (isSigned(source)) {
    // Its signatures would show as broken. Copied, they become plain stamps as those of later files do.
    const empty = emptyPdf(engine, file)
    const copier = new ObjectCopier(file, empty)
    const inventory = { fields: new Set<string>(), streams: new Map(), takesTags: true }
    const combination = { file: empty, info: info && copier.copy(info), inventory, parts: [] }
    changeCatalog(empty, [], catalog => {
      for (const key of SHOWN_AS_BEFORE)
        if (file.catalog.has(key)) catalog.set(key, copier.copy(file.catalog.get(key)!))
    })
    copier.finish()
    append(combination, source, order, title)
    moveLabelRanges(
      empty,
      source.pages,
      order.map(page => source.pages[page])
    )
    return combination
  }
  const calculated = file.list(acroForm(file).get('CO')).filter(entry => entry instanceof Ref)
  if (calculated.length > 1) setCalculations(file, inWorkingOrder(file, calculated))
  const inventory = { fields: fieldNames(file, source.pages), streams: new Map(), takesTags: true }
  const all = pagesOf(
    file,
    source.pages.map(({ num }) => num)
  )
  mendNodes(file, all)
  const used = new Set<number>()
  const copier = new ObjectCopier(file, file, true)
  const places = order.map(page => {
    if (used.has(page)) return null
    used.add(page)
    copier.destinations.addPage(all[page], all[page])
    return all[page]
  })
  // Together, so that the totals of a second copy add its own fields.
  const repeated = order.filter((_, i) => !places[i]).map(page => all[page])
  const copies = copyPages(file, file, repeated, inventory, true)
  const pages = places.map(page => page ?? copies.shift()!)
  const outline = copyOutline(copier)
  copier.finishRun()
  const unused = all.filter((_, page) => !used.has(page))
  if (unused.length) discardPages(file, unused, pages)
  setPages(file, pages)
  moveLabelRanges(file, all, pages)
  return { file, info, inventory, parts: [{ title, pages, outline }] }
}

function isSigned({ file }: Source): boolean {
  const seen = new Set<unknown>()
  const holdsSignature = (value: PdfValue): boolean => {
    const field = file.dict(value)
    if (seen.has(field)) return false
    seen.add(field)
    if (field.has('V') && file.inherited(field, 'FT') === '/Sig') return true
    return file.list(field.get('Kids')).some(holdsSignature)
  }
  return file.list(file.dict(file.catalog.get('AcroForm')).get('Fields')).some(holdsSignature)
}

function append(combination: Combination, source: Source, order: number[], title: string): void {
  const copier = new PageCopier(source.file, combination.file, combination.inventory, false)
  const pages = copier.copy(order.map(page => source.pages[page]))
  const outline = copyOutline(copier.copier)
  copyAttachments(copier.copier)
  copier.finish()
  combination.parts.push({ title, pages, outline })
}

/** The combined PDF. With `bookmarkFiles`, each file's own bookmarks stand under one for the file. */
export function combineFinish(engine: PdfEngine, bookmarkFiles: boolean): Uint8Array<ArrayBuffer> {
  const combination = combinations.get(engine)
  if (!combination) throw new Error('None of the files could be read.')
  combinations.delete(engine)
  const { file, info, parts } = combination
  setPages(
    file,
    parts.flatMap(({ pages }) => pages)
  )
  const items = parts.flatMap(({ title, pages, outline }): OutlineItem[] => {
    if (!bookmarkFiles || parts.length < 2) return outline
    const entries = dictionary({ Title: textString(title), Dest: [pages[0], '/Fit'] })
    return [{ entries, kids: outline, closed: true }]
  })
  writeOutline(file, items)
  if (parts.length > 1) forgetSingleFile(file)
  const count = parts.reduce((sum, { pages }) => sum + pages.length, 0)
  return withPages(engine, writeReachable(file, info), count)
}

/** Removes what is true of the first file alone. */
function forgetSingleFile(file: EditedFile): void {
  const claimsStandard = /pdfaid|pdfuaid|pdfxid/.test(file.joined(file.catalog.get('Metadata')))
  changeCatalog(file, [], catalog => {
    // Readers show a portfolio's list of files, or an XFA form, in place of all the pages.
    for (const key of ['Collection', 'NeedsRendering', 'Perms']) catalog.delete(key)
    if (claimsStandard) catalog.delete('Metadata')
  })
  if (file.catalog.has('AcroForm')) changeCatalog(file, ['AcroForm'], form => form.delete('XFA'))
}
