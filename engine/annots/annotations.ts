// Annotations: reading, finding, creating and placing them.
// An annotation is found by its name (/NM); annot-ids.ts stands in for missing and repeated names.

import {
  FIELD,
  FREE_TEXT,
  LINK,
  NO_ROTATE,
  POPUP,
  STAMP,
  WIDGET
} from '../../common/annot-subtypes'
import { type FormSession, withForm } from '../fields/form-session'
import { editDocument } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { Ref } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { layerError, settled } from '../layer'
import type { Annot, EngineRect, FieldWidget, StampSource } from '../types'
import { DRAWN, storedRect } from './layer-annots'
import { hiddenAnnots } from './layered-annots'
import { needsEmbeddedFont, writeUnicodeAppearance } from './unicode-appearance'

/** The font size of FreeText annotations that state none. */
const DEFAULT_FONT_SIZE = 12

/** Subtypes whose content the engine can write. */
const WRITABLE = new Set([...DRAWN, LINK])

export type NewAnnot = Omit<Annot, 'id' | 'pageIndex'> & { id?: string; pageIndex?: number }

/** Runs `use` with each annotation of a page, without loading the page. */
export function eachAnnot(
  { m, e, inUse }: EngineHost,
  docPtr: number,
  page: number,
  use: (annot: number, subtype: number, index: number) => void
): void {
  const count = m.EPDFPage_GetAnnotCountRaw(docPtr, page)
  const names = new Map<string | undefined, number>()
  for (let i = 0; i < count; i++) {
    const annot = m.EPDFPage_GetAnnotRaw(docPtr, page, i)
    if (!annot) continue
    try {
      const subtype = m.FPDFAnnot_GetSubtype(annot)
      if (count > 1 && subtype !== WIDGET && inUse?.docPtr === docPtr) {
        // Some programs copy a comment with its name; changing the copy would change the original.
        const [name, num] = [e.getAnnotString(annot, 'NM'), m.EPDFAnnot_GetObjectNumber(annot)]
        if (!names.has(name)) names.set(name, num)
        else if (names.get(name) !== num && inUse.isStored(num)) inUse.namesakes.add(num)
      }
      use(annot, subtype, i)
    } finally {
      m.FPDFPage_CloseAnnot(annot)
    }
  }
}

export function annots(host: EngineHost, id: string, page: number): Annot[] {
  host.page(id, page)
  const { hasWidgets, read } = pageReader(host, id, page, () => true)
  return hasWidgets ? withForm(host, id, read) : read()
}

/** The form fields of these pages, page by page. */
export function readFields(host: EngineHost, id: string, pages: number[]): FieldWidget[] {
  const readers = pages
    .map(page => pageReader(host, id, page, subtype => subtype === WIDGET))
    .filter(({ hasWidgets }) => hasWidgets)
  if (!readers.length) return []
  return withForm(host, id, session =>
    readers.flatMap(({ read }) => read(session))
  ) as FieldWidget[]
}

/** Reads a page's annotations; only fields need a form session and, when odd, the loaded page. */
function pageReader(
  host: EngineHost,
  id: string,
  page: number,
  wanted: (subtype: number, annot: number) => boolean
): { hasWidgets: boolean; read: (session?: FormSession) => Annot[] } {
  const record = host.page(id, page)
  const doc = host.doc(id)
  const docPtr = host.docPtr(id)
  let hasWidgets = false
  let hasLayers = false
  eachAnnot(host, docPtr, page, (ptr, subtype) => {
    hasWidgets ||= subtype === WIDGET
    hasLayers ||= host.m.FPDFAnnot_HasKey(ptr, 'OC')
  })
  const hidden = hasLayers ? hiddenAnnots(host, id, page, 'View') : []
  const readAll = (form?: number): Annot[] => {
    const list: Annot[] = []
    eachAnnot(host, docPtr, page, (ptr, subtype, index) => {
      const annot =
        wanted(subtype, ptr) && host.e.readPageAnnotation(doc, docPtr, record, ptr, form)
      if (!annot) return
      if (hidden.includes(index)) annot.isOnHiddenLayer = true
      list.push(subtype === WIDGET ? cleanWidget(host, annot, ptr) : annot)
    })
    return list
  }
  const read = (session?: FormSession) => {
    const list = readAll(session?.form)
    // Fields that the document's form doesn't list become known when their page is loaded.
    const unknown = (annot: Annot) => annot.type === WIDGET && !(annot as FieldWidget).field.type
    return session && list.some(unknown) ? session.onPage(page, () => readAll(session.form)) : list
  }
  return { hasWidgets, read }
}

function cleanWidget(host: EngineHost, annot: Annot, ptr: number): FieldWidget {
  const { exportValue, ...widget } = annot as FieldWidget
  const { field } = widget
  // PDFium gives the default value of a list in which nothing is chosen.
  if (field.type === FIELD.LIST && !field.options?.some(option => option.isSelected))
    return { ...widget, field: { ...field, value: '' } }
  // The layer gives an export value, which is none, to fields that aren't buttons.
  if ((field.type !== FIELD.CHECKBOX && field.type !== FIELD.RADIO) || exportValue === undefined)
    return widget
  // A button that was switched off may have left its value behind in the field.
  const off = field.value === exportValue && host.e.getAnnotString(ptr, 'AS') === 'Off'
  return { ...widget, exportValue, field: off ? { ...field, value: 'Off' } : field }
}

/** The comments of the pages from `first` to the one before `end`. */
export function allComments(host: EngineHost, id: string, first = 0, end?: number): Annot[] {
  const { pages } = host.doc(id)
  const docPtr = host.docPtr(id)
  const comments: Annot[] = []
  for (const record of pages.slice(first, end))
    eachAnnot(host, docPtr, record.index, (ptr, subtype) => {
      if (subtype === WIDGET || subtype === LINK || subtype === POPUP) return
      const annot = host.e.readPageAnnotation(host.doc(id), docPtr, record, ptr)
      if (annot) comments.push(annot)
    })
  return comments
}

/** Runs `use` with the annotation of that name; null when the page has none. */
export function withAnnot<T>(
  host: EngineHost,
  id: string,
  page: number,
  name: string,
  use: (annot: number, pagePtr: number) => T
): T | null {
  host.page(id, page)
  return host.ctx(id).borrowPage(page, ({ pagePtr }) => {
    const annot = host.e.getAnnotationByName(pagePtr, name)
    if (!annot) return null
    try {
      return use(annot, pagePtr)
    } finally {
      host.m.FPDFPage_CloseAnnot(annot)
    }
  })
}

export function createAnnot(
  host: EngineHost,
  id: string,
  page: number,
  annot: NewAnnot,
  source?: StampSource | null
): string {
  const record = host.page(id, page)
  if (!isWritable(annot))
    throw layerError('CantSetAnnotContent', 'can not add content of the annotation')
  checkColors(annot)
  if (annot.inReplyToId) giveType(host, id, page, annot.inReplyToId)
  const wanted = { ...annot, id: annot.id || crypto.randomUUID(), pageIndex: page }
  const stamp = annot.type === STAMP && source ? toBuffers(source) : undefined
  return withUnicodeText(host, id, page, wanted, drawn =>
    settled(host.e.createPageAnnotation(host.doc(id), record, drawn, stamp))
  )
}

/** /Type is optional, but PDFium doesn't follow a reply's /IRT to an annotation without it. */
function giveType(host: EngineHost, id: string, page: number, name: string): void {
  const { m } = host
  const num = withAnnot(host, id, page, name, ptr =>
    m.FPDFAnnot_HasKey(ptr, 'Type') ? 0 : m.EPDFAnnot_GetObjectNumber(ptr)
  )
  if (!num) return
  const add = (file: EditedFile) =>
    file.set(num, new Map(file.dict(new Ref(num))).set('Type', '/Annot'))
  editDocument(host, id, add, true)
}

/** Runs `draw`, which generates the appearance. Text outside WinAnsi is written into it afterwards. */
export function withUnicodeText<T>(
  host: EngineHost,
  id: string,
  page: number,
  annot: Annot,
  draw: (annot: Annot) => T
): T {
  const { contents = '', textAlign, verticalAlign } = annot
  if (annot.type !== FREE_TEXT || !needsEmbeddedFont(contents)) return draw(annot)
  const result = draw({ ...annot, contents: 'x' })
  withAnnot(host, id, page, annot.id, ptr => {
    host.e.setAnnotString(ptr, 'Contents', contents)
    writeUnicodeAppearance(host, host.docPtr(id), ptr, {
      text: contents,
      size: annot.fontSize || DEFAULT_FONT_SIZE,
      align: textAlign,
      vertical: verticalAlign,
      wraps: true
    })
  })
  return result
}

/** Whether the engine can write what the annotation says and shows. */
export function isWritable(annot: NewAnnot): boolean {
  return WRITABLE.has(annot.type)
}

/** A colour that turns out unreadable in the middle of writing would leave half an annotation. */
export function checkColors(annot: NewAnnot): void {
  const { color, strokeColor, backgroundColor, fontColor, overlayColor } = annot
  for (const text of [color, strokeColor, backgroundColor, fontColor, overlayColor])
    if (text && text !== 'transparent' && !/^#?([0-9a-f]{3}){1,2}$/i.test(text))
      throw new Error(`Invalid hex colour: "${text}"`)
}

/** The layer reads images from whole buffers only. */
function toBuffers({ data, appearance, ...source }: StampSource): StampSource {
  return {
    ...source,
    ...(data && { data: toBuffer(data) }),
    ...(appearance && { appearance: toBuffer(appearance) })
  }
}

export function toBuffer(bytes: Uint8Array | ArrayBuffer): ArrayBuffer {
  return bytes instanceof ArrayBuffer ? bytes : new Uint8Array(bytes).buffer
}

/** Sets the rectangle in which the annotation is shown. */
export function placeAnnot(
  host: EngineHost,
  id: string,
  page: number,
  annot: number,
  rect: EngineRect
): boolean {
  const record = host.page(id, page)
  const upright = host.m.FPDFAnnot_GetFlags(annot) & NO_ROTATE
  const stored = upright ? storedRect(rect, record.rotation) : rect
  return host.e.setPageAnnoRect(host.doc(id), record, annot, stored)
}
