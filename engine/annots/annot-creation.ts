// Adding an annotation to a page.

import { FILE_ATTACHMENT, STAMP } from '../../common/annot-subtypes'
import { editDocument } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { Ref } from '../file/pdf-syntax'

import type { OpenDocument } from '../open-document'
import type { Annot, StampSource } from '../types'
import { showPicture } from './annot-appearance'
import { openAnnot } from './annot-ids'
import { withDefaults, writeEntries } from './annot-writing'
import { changeAnnot } from './annotations'
import type { DrawnAnnot } from './appearance'
import { drawAnnot } from './appearance-writing'
import { LOOKS } from './looks/looks'
import { OpenAnnot } from './open-annot'
import { quadsOf } from './text-direction'
import { withPointsTurned } from './turned-annots'

export type NewAnnot = Omit<Annot, 'id' | 'pageIndex'> & { id?: string; pageIndex?: number }

export function createAnnot(
  doc: OpenDocument,
  page: number,
  annot: NewAnnot,
  source?: StampSource | null
): string {
  doc.page(page)
  if (!isWritable(annot)) throw cantWrite()
  checkColors(annot)
  if (annot.inReplyToId) giveType(doc, page, annot.inReplyToId)
  const record = withDefaults({ ...annot, id: annot.id || crypto.randomUUID(), pageIndex: page })
  const wanted = { ...record, quads: quadsOf(doc, page, record) }
  addAnnot(doc, page, wanted.type, (open, pagePtr) => {
    open.setText('NM', wanted.id)
    writeEntries(open, turned(wanted), new Set(Object.keys(record) as (keyof Annot)[]))
    answer(open, pagePtr, wanted)
    const draw = LOOKS[wanted.type]
    if (draw) drawAnnot(open, draw, wanted, wanted.textTurns)
    else open.rect = wanted.rect
    if (source && wanted.type === STAMP) showStamp(open, wanted, source)
  })
  return wanted.id
}

function showStamp(open: OpenAnnot, { rect }: Annot, source: StampSource): void {
  try {
    showPicture(open, rect, source)
  } catch {
    throw cantWrite()
  }
}

/** Adds an annotation that `fill` writes; when that fails, nothing is left on the page. */
export function addAnnot(
  doc: OpenDocument,
  page: number,
  type: number,
  fill: (open: OpenAnnot, pagePtr: number) => void
): void {
  const { m } = doc.engine
  const geometry = doc.geo(page)
  doc.forChange().pageCache.borrow(page, ({ pagePtr }) => {
    const ptr = m.EPDFPage_CreateAnnot(pagePtr, type)
    if (!ptr) throw cantWrite()
    let isDone = false
    try {
      fill(new OpenAnnot(doc.engine, geometry, ptr), pagePtr)
      isDone = true
    } finally {
      if (!isDone) m.FPDFPage_RemoveAnnot(pagePtr, m.FPDFPage_GetAnnotCount(pagePtr) - 1)
      m.FPDFPage_CloseAnnot(ptr)
    }
  })
}

/** /Type is optional, but PDFium doesn't follow a reply's /IRT to an annotation without it. */
function giveType(doc: OpenDocument, page: number, name: string): void {
  const num = changeAnnot(doc, page, name, annot =>
    annot.has('Type') ? 0 : doc.engine.m.EPDFAnnot_GetObjectNumber(annot.ptr)
  )
  if (!num) return
  const add = (file: EditedFile) =>
    file.set(num, new Map(file.dict(new Ref(num))).set('Type', '/Annot'))
  editDocument(doc, add, true)
}

/** Writes which annotation it answers, and how. */
export function answer(
  { engine, ptr }: OpenAnnot,
  pagePtr: number,
  { inReplyToId, replyType = 0 }: Annot
): void {
  const { m } = engine
  const parent = inReplyToId ? openAnnot(engine, pagePtr, inReplyToId) : 0
  if (inReplyToId && !parent) throw cantWrite()
  m.EPDFAnnot_SetLinkedAnnot(ptr, 'IRT', parent)
  if (parent) m.FPDFPage_CloseAnnot(parent)
  m.EPDFAnnot_SetReplyType(ptr, replyType)
}

/** An annotation with a rotation of its own has its points stored as they show. */
export function turned(annot: DrawnAnnot): DrawnAnnot {
  const { rotation, unrotatedRect } = annot
  return rotation && unrotatedRect ? withPointsTurned(annot, unrotatedRect, rotation) : annot
}

/** Whether the engine can write what the annotation says and shows. */
export function isWritable({ type }: NewAnnot): boolean {
  return type === STAMP || (type in LOOKS && type !== FILE_ATTACHMENT)
}

export const cantWrite = () => new Error('Vellumora could not write that comment.')

/** A colour that turns out unreadable in the middle of writing would leave half an annotation. */
export function checkColors(annot: NewAnnot): void {
  const { color, strokeColor, backgroundColor, fontColor, overlayColor } = annot
  for (const text of [color, strokeColor, backgroundColor, fontColor, overlayColor])
    if (text && text !== 'transparent' && !/^#?([0-9a-f]{3}){1,2}$/i.test(text))
      throw new Error(`Invalid hex color: "${text}"`)
}
