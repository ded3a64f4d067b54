// Importing, extracting and duplicating pages.

import { joinPieces, type Piece } from '../../../common/pieces'
import { drawUndrawn, dropNeedAppearances } from '../../fields/undrawn-fields'
import { readableFile } from '../../file/document-edit'
import { EditedFile } from '../../file/edited-file'
import type { FileVersion } from '../../file/file-version'
import { NO_SECURITY } from '../../file/file-writer'
import type { LoadedFile } from '../../file/loaded-file'
import { pageRefs } from '../../file/page-tree'
import type { Ref } from '../../file/pdf-syntax'
import { withPages } from '../../file/read-back'
import type { OpenDocument } from '../../open-document'
import { withOtherPdf } from '../../other-pdf'
import type { PdfEngine } from '../../pdf-engine'
import type { SourceInfo } from '../../types'
import { newPdfInPieces } from '../new-pdf'
import { discardPages, editPages, pageNumbers } from '../page-order'
import { fieldNames } from './copied-fields'
import { copyPages, type TargetInventory } from './page-copier'

type Bytes = Uint8Array | ArrayBuffer

export function sourcePageCount(engine: PdfEngine, data: Bytes, password = ''): number {
  return withOtherPdf(engine, data, password, ({ pages }) => pages.length)
}

export function sourceInfo(engine: PdfEngine, data: Bytes, password = ''): SourceInfo {
  const { m } = engine
  return withOtherPdf(engine, data, password, ({ pages, docPtr }) => ({
    pageCount: pages.length,
    encrypted: !!m.EPDF_IsEncrypted(docPtr),
    ownerUnlocked: !!m.EPDF_IsOwnerUnlocked(docPtr),
    permissions: m.FPDF_GetDocPermissions(docPtr) >>> 0,
    securityRevision: m.FPDF_GetSecurityHandlerRevision(docPtr),
    formType: m.FPDF_GetFormType(docPtr)
  }))
}

/** Objects to copy from, and the pages among them. */
export interface Source {
  file: EditedFile
  pages: Ref[]
}

export function sourceOf(file: EditedFile, numbers: number[]): Source {
  return { file, pages: pageRefs(file, numbers) }
}

/** The document's own objects and pages, to copy from. */
export function ownSource(doc: OpenDocument): Source {
  return sourceOf(readableFile(doc), pageNumbers(doc))
}

function unencrypted(doc: OpenDocument): Source {
  const source = ownSource(doc)
  if (!source.file.trailer.has('Encrypt')) return source
  // Some of it may be written as it is.
  const open = doc.engine.write(doc.docPtr, NO_SECURITY)
  return sourceOf(new EditedFile(doc.engine, open), pageNumbers(doc))
}

export function openSource(engine: PdfEngine, data: Bytes, password: string): Source {
  return withOtherPdf(engine, data, password, other => {
    const source = unencrypted(other)
    drawUndrawn(engine, source.file, source.pages)
    return source
  })
}

/** By the version of the file: a long document may be merged from many copies of one form. */
const parts = new WeakMap<FileVersion, TargetInventory>()

/** Edits the page list, keeping the cache of field names and streams up to date. */
function addCopies(
  doc: OpenDocument,
  change: (all: Ref[], file: EditedFile, present: TargetInventory) => Ref[]
): void {
  const version = doc.version()
  const inventory = () => {
    const { file, pages } = ownSource(doc)
    return { fields: fieldNames(file, pages), streams: new Map() }
  }
  const present = parts.get(version) ?? inventory()
  // If the change failed, the cache would name copies that don't exist.
  parts.delete(version)
  let isEncrypted = false
  editPages(doc, (all, file) => {
    isEncrypted = file.trailer.has('Encrypt')
    return change(all, file, present)
  })
  const { current } = doc
  // Objects are renumbered when they are encrypted, so the cached references would be wrong.
  if (current && !isEncrypted) parts.set(current, present)
}

/** Copies pages of another PDF in before the page `at`, all of them unless some are listed. */
export function importPages(
  doc: OpenDocument,
  data: Bytes,
  at: number,
  pages?: number[] | null,
  password = ''
): number {
  const { length } = doc.pages
  const source = openSource(doc.engine, data, password)
  const listed = pages?.length ? pages.map(page => source.pages[page]) : source.pages
  if (!(at >= 0 && at <= length) || !listed.every(page => page))
    throw new Error('Vellumora could not copy pages from that PDF.')
  addCopies(doc, (all, file, present) => {
    dropNeedAppearances(doc.engine, file, all)
    return all.toSpliced(at, 0, ...copyPages(source.file, file, listed, present))
  })
  return listed.length
}

/** Puts a page of another PDF in the place of each of `pages`; any more of them follow the last. */
export function replacePages(
  doc: OpenDocument,
  pages: number[],
  data: Bytes,
  sourcePages: number[],
  password = ''
): true {
  for (const page of pages) doc.page(page)
  const source = openSource(doc.engine, data, password)
  const listed = sourcePages.map(page => source.pages[page])
  if (!pages.length || !listed.length || !listed.every(page => page))
    throw new Error('Vellumora could not copy pages from that PDF.')
  const places = [...new Set(pages)]
  editPages(doc, (all, file) => {
    const gone = places.map(page => all[page])
    const kept = all.filter((_, page) => !places.includes(page))
    // First, so that new fields may have the names of those that they replace.
    discardPages(file, gone, kept)
    dropNeedAppearances(doc.engine, file, kept)
    const copies = copyPages(source.file, file, listed, {
      fields: fieldNames(file, kept),
      vacant: gone
    })
    const newAt = new Map(places.map((page, i) => [page, copies.slice(i, i + 1)]))
    newAt.get(places.at(-1)!)!.push(...copies.slice(places.length))
    return all.flatMap((own, page) => newAt.get(page) ?? [own])
  })
  return true
}

/** A document that is split is parsed and decrypted once for all its parts. */
const extracting = new WeakMap<LoadedFile, { version: FileVersion; source: Source }>()

function extractionSource(doc: OpenDocument): Source {
  const version = doc.version()
  const known = extracting.get(doc.loaded)
  if (known?.version === version) return known.source
  const source = ownSource(doc)
  extracting.set(doc.loaded, { version, source })
  return source
}

function extractedPieces(doc: OpenDocument, pages: number[]): Piece[] {
  const { file, pages: all } = extractionSource(doc)
  const listed = pages.map(page => all[page])
  if (!listed.length || !listed.every(page => page))
    throw new Error('Vellumora could not copy those pages.')
  drawUndrawn(doc.engine, file, listed)
  return newPdfInPieces(doc.engine, file, to => copyPages(file, to, listed))
}

/** A new PDF of these pages, in the list's order. */
export function extractPages(doc: OpenDocument, pages: number[]): Uint8Array<ArrayBuffer> {
  return withPages(doc.engine, joinPieces(extractedPieces(doc, pages)), pages.length)
}

/**
 * A PDF for each list of pages, as byte ranges of one array. Most of every part is the same fonts, and
 * this way they travel to the disk's side once.
 */
export function extractParts(doc: OpenDocument, parts: number[][]) {
  const pool: Piece[] = []
  const streams = new Map<Piece, number>()
  let size = 0
  const files = parts.map(pages => {
    const ranges: [start: number, end: number][] = []
    const pieces = extractedPieces(doc, pages)
    withPages(doc.engine, joinPieces(pieces), pages.length)
    for (const piece of pieces) {
      const isStream = typeof piece !== 'string'
      const start = (isStream ? streams.get(piece) : undefined) ?? size
      if (start === size) {
        pool.push(piece)
        size += piece.length
        if (isStream) streams.set(piece, start)
      }
      const last = ranges.at(-1)
      if (last?.[1] === start) last[1] += piece.length
      else ranges.push([start, start + piece.length])
    }
    return ranges
  })
  return { files, bytes: joinPieces(pool) }
}

export function extractedSize(doc: OpenDocument, pages: number[]): number {
  return extractedPieces(doc, pages).reduce((sum, { length }) => sum + length, 0)
}

/** Puts a copy of each page right after it; a page listed twice is copied twice. */
export function duplicatePages(doc: OpenDocument, pages: number[]): true {
  for (const page of pages) doc.page(page)
  if (!pages.length) return true
  const sorted = pages.toSorted((a, b) => a - b)
  const source = ownSource(doc)
  addCopies(doc, (all, file, present) => {
    const listed = sorted.map(page => source.pages[page])
    const copies = copyPages(source.file, file, listed, present, true)
    let next = 0
    return all.flatMap((own, page) => {
      const first = next
      while (sorted[next] === page) next++
      return [own, ...copies.slice(first, next)]
    })
  })
  return true
}
