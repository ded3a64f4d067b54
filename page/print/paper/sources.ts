// What sheets are printed from. Every route to a printer gets its source here, where the ban on printing
// is checked.
import { PERM } from '../../../common/permissions'
import type { SourceInfo } from '../../../engine/types'
import { commentSummaryPdf } from '../../comments/exchange/summaries'
import type { Doc } from '../../core/document/doc'
import type { Engine } from '../../core/document/engine-client'
import { mustAllow, mustAllowFile } from '../../core/document/permissions'
import type { Job } from '../../core/job'
import { controllers } from '../../viewer/controller'
import type { PrintSource } from './layouts'
import type { PrintLayout } from './options'

const LOW_RESOLUTION_DPI = 150
const LEAST_VISIBLE_PX = 4

/** From revision 3 on, a file may allow printing at a low resolution only (ISO 32000-1, table 22). */
function mostDpiOf(info: SourceInfo | null): number | undefined {
  if (!info?.encrypted || info.ownerUnlocked || info.securityRevision === 2) return undefined
  return info.permissions & PERM.printHigh ? undefined : LOW_RESOLUTION_DPI
}

export function docSrc(doc: Doc): PrintSource {
  mustAllow(doc, 'print')
  const { engine, id, pages, name } = doc
  return { engine, id, pages, name, mostDpi: mostDpiOf(doc.info) }
}

/** Opens a PDF in an engine that the caller ends. The bytes move there. */
export async function bytesSrc(
  engine: Engine,
  bytes: Uint8Array,
  name: string
): Promise<PrintSource> {
  const id = 'printed'
  const info = await engine.callT('open', [bytes.buffer as ArrayBuffer], id, bytes, '')
  mustAllowFile(info, name, 'print')
  return { engine, id, pages: info.pages, name, mostDpi: mostDpiOf(info) }
}

/** Null when the document has no comments. */
export async function summarySrc(doc: Doc, engine: Engine, job?: Job): Promise<PrintSource | null> {
  const bytes = await commentSummaryPdf(doc, job)
  if (!bytes) return null
  // With "Form fields only" its sheets would be blank.
  return { ...(await bytesSrc(engine, bytes, `Comment summary - ${doc.name}`)), what: 'doc' }
}

/** The part of the current page that shows in the window. */
export function visibleRegion(doc: Doc): PrintLayout['view'] {
  const { page } = doc.view
  const viewer = controllers.get(doc.id)
  const rect = viewer?.visibleRect(page)
  if (!viewer || !rect || Math.min(rect.w, rect.h) * viewer.lay.ppp < LEAST_VISIBLE_PX) return null
  return { page, rect }
}
