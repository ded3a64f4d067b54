// What sheets are printed from. Every route to a printer gets its source here, where the ban on printing
// is checked.
import { PERM } from '../../../common/permissions'
import type { SourceInfo } from '../../../engine/types'
import { commentSummaryPdf } from '../../comments/exchange/summaries'
import type { Doc } from '../../core/document/doc'
import type { Engine } from '../../core/document/engine-client'
import { mustAllow } from '../../core/document/permissions'
import { looksLikePdf } from '../../core/files/files'
import type { Job } from '../../core/job'
import { basename, fileBytes } from '../../core/util'
import { openPages } from '../../pages/organize/source-file'
import { ctl } from '../../viewer/controller'
import type { PrintSource } from './layouts'
import type { PrintLayout } from './options'

const LOW_RESOLUTION_DPI = 150
const LEAST_VISIBLE_PX = 4

/** From revision 3 on, a file may allow printing at a low resolution only (ISO 32000-1, table 22). */
function mostDpiOf(info: SourceInfo | null): number | undefined {
  if (!info?.encrypted || info.ownerUnlocked || info.securityRevision === 2) return undefined
  return info.permissions & PERM.printHigh ? undefined : LOW_RESOLUTION_DPI
}

/** `units` are what the engine's "userUnits" answers. */
export function docSrc(doc: Doc, units?: PrintSource['units']): PrintSource {
  mustAllow(doc, 'print')
  const { engine, id, pages, name } = doc
  return { engine, id, pages, units, name, mostDpi: mostDpiOf(doc.info) }
}

/** The bytes move to the engine. */
const openIn = (engine: Engine, id: string, bytes: Uint8Array, password = '') =>
  engine.callT('open', [bytes.buffer as ArrayBuffer], id, bytes, password)

/** The file's bytes, or those of the PDF that is made from it. */
async function pdfBytes(path: string): Promise<Uint8Array> {
  const bytes = await fileBytes(path)
  if (/\.pdf$/i.test(path) || looksLikePdf(bytes)) return bytes
  const { convertFile } = await import('../../convert/create/convert-file')
  return convertFile(path, { bytes })
}

/** Opens a file in an engine that the caller ends. */
export async function fileSrc(engine: Engine, path: string): Promise<PrintSource> {
  const name = basename(path)
  const pdf = await openPages(engine, await pdfBytes(path), name, '', 'print')
  const { pages } = await openIn(engine, 'file', pdf.bytes, pdf.password)
  const units = await engine.call('userUnits', 'file')
  return { engine, id: 'file', pages, units, name, mostDpi: mostDpiOf(pdf) }
}

/** Null when the document has no comments. */
export async function summarySrc(doc: Doc, engine: Engine, job?: Job): Promise<PrintSource | null> {
  const bytes = await commentSummaryPdf(doc, job)
  if (!bytes) return null
  const { pages } = await openIn(engine, 'summary', bytes)
  // With "Form fields only" its sheets would be blank.
  return { engine, id: 'summary', pages, name: `Comment summary - ${doc.name}`, what: 'doc' }
}

/** The part of the current page that shows in the window. */
export function visibleRegion(doc: Doc): PrintLayout['view'] {
  const { page } = doc.view
  const viewer = ctl(doc)
  const rect = viewer?.visibleRect(page)
  if (!viewer || !rect || Math.min(rect.w, rect.h) * viewer.lay.ppp < LEAST_VISIBLE_PX) return null
  return { page, rect }
}
