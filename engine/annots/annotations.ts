// Annotations: listing and finding them.
// An annotation is found by its name (/NM); annot-ids.ts stands in for missing and repeated names.

import { FIELD, LINK, POPUP, WIDGET } from '../../common/annot-subtypes'
import { nameText } from '../fields/field-tree'
import { onStateOf } from '../fields/field-values'
import { type FormSession, withForm } from '../fields/form-session'
import { noteParentless, withTreeFields } from '../fields/unlisted-widgets'
import { lookInto } from '../file/document-edit'
import { type EditedFile, textOfName } from '../file/edited-file'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import type { Annot, FieldWidget } from '../types'
import { openAnnot } from './annot-ids'
import { type AnnotPlace, readAnnot } from './annot-reading'
import { hiddenAnnots } from './layered-annots'
import { annotText, OpenAnnot } from './open-annot'

/** Runs `use` with each annotation of a page, without loading the page. */
export function eachAnnot(
  engine: PdfEngine,
  docPtr: number,
  page: number,
  use: (annot: number, subtype: number, index: number) => void
): void {
  const { m, inUse } = engine
  const count = m.EPDFPage_GetAnnotCountRaw(docPtr, page)
  const names = new Map<string | undefined, number>()
  for (let i = 0; i < count; i++) {
    const annot = m.EPDFPage_GetAnnotRaw(docPtr, page, i)
    if (!annot) continue
    try {
      const subtype = m.FPDFAnnot_GetSubtype(annot)
      if (count > 1 && subtype !== WIDGET && inUse?.docPtr === docPtr) {
        // Some programs copy a comment with its name; changing the copy would change the original.
        const [name, num] = [annotText(engine, annot, 'NM'), m.EPDFAnnot_GetObjectNumber(annot)]
        if (!names.has(name)) names.set(name, num)
        else if (names.get(name) !== num && inUse.isStored(num)) inUse.namesakes.add(num)
      }
      use(annot, subtype, i)
    } finally {
      m.FPDFPage_CloseAnnot(annot)
    }
  }
}

export function annots(doc: OpenDocument, page: number): Annot[] {
  doc.page(page)
  const { hasWidgets, read } = pageReader(doc, page, () => true)
  return hasWidgets ? withTreeFields(doc, withForm(doc, read)) : read()
}

/** The form fields of these pages, page by page. */
export function readFields(doc: OpenDocument, pages: number[]): FieldWidget[] {
  const readers = pages
    .map(page => pageReader(doc, page, subtype => subtype === WIDGET))
    .filter(({ hasWidgets }) => hasWidgets)
  if (!readers.length) return []
  const read = (session: FormSession) => readers.flatMap(reader => reader.read(session))
  return withTreeFields(doc, withForm(doc, read)) as FieldWidget[]
}

/** Reads a page's annotations; only fields need a form session and, when odd, the loaded page. */
function pageReader(
  doc: OpenDocument,
  page: number,
  wanted: (subtype: number, annot: number) => boolean
): { hasWidgets: boolean; read: (session?: FormSession) => Annot[] } {
  const { engine } = doc
  const place = placeOf(doc, page)
  const { docPtr } = place
  let hasWidgets = false
  let hasLayers = false
  eachAnnot(engine, docPtr, page, (ptr, subtype) => {
    hasWidgets ||= subtype === WIDGET
    hasLayers ||= engine.m.FPDFAnnot_HasKey(ptr, 'OC')
  })
  const hidden = hasLayers ? hiddenAnnots(doc, page, 'View') : []
  const readAll = (form?: number): Annot[] => {
    const list: Annot[] = []
    const buttons = new Map<number, FieldWidget>()
    eachAnnot(engine, docPtr, page, (ptr, subtype, index) => {
      const annot = wanted(subtype, ptr) && readAnnot(engine, place, ptr, form)
      if (!annot) return
      if (hidden.includes(index)) annot.isOnHiddenLayer = true
      if (subtype !== WIDGET) {
        list.push(annot)
        return
      }
      const widget = cleanWidget(engine, annot, ptr)
      list.push(widget)
      noteParentless(engine, widget, ptr)
      if (widget.exportValue) buttons.set(engine.m.EPDFAnnot_GetObjectNumber(ptr), widget)
    })
    if (buttons.size) lookInto(doc, file => nameStates(file, buttons), true)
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

const BEYOND_ASCII = /[^ -~]/

/** PDFium loses letters of states such as "Männlich", and a button that has lost some never seems to be on. */
function nameStates(file: EditedFile, buttons: Map<number, FieldWidget>): void {
  for (const [num, widget] of buttons) {
    const { field } = widget
    const state = nameText(onStateOf(file, num))
    if (BEYOND_ASCII.test(state)) widget.exportValue = state
    if (BEYOND_ASCII.test(field.value)) widget.field = { ...field, value: textOfName(field.value) }
  }
}

function cleanWidget(engine: PdfEngine, annot: Annot, ptr: number): FieldWidget {
  const { exportValue, ...widget } = annot as FieldWidget
  const { field } = widget
  // PDFium gives the default value of a list in which nothing is chosen.
  if (field.type === FIELD.LIST && !field.options?.some(option => option.isSelected))
    return { ...widget, field: { ...field, value: '' } }
  // The layer gives an export value, which is none, to fields that aren't buttons.
  if ((field.type !== FIELD.CHECKBOX && field.type !== FIELD.RADIO) || exportValue === undefined)
    return widget
  // A button that was switched off may have left its value behind in the field.
  const off = field.value === exportValue && annotText(engine, ptr, 'AS') === 'Off'
  return { ...widget, exportValue, field: off ? { ...field, value: 'Off' } : field }
}

/** The comments of the pages from `first` to the one before `end`. */
export function allComments(doc: OpenDocument, first = 0, end?: number): Annot[] {
  const { pages } = doc.forReading()
  const comments: Annot[] = []
  for (const index of [...pages.keys()].slice(first, end)) {
    const place = placeOf(doc, index)
    eachAnnot(doc.engine, place.docPtr, index, (ptr, subtype) => {
      if (subtype === WIDGET || subtype === LINK || subtype === POPUP) return
      const annot = readAnnot(doc.engine, place, ptr)
      if (annot) comments.push(annot)
    })
  }
  return comments
}

export function placeOf(doc: OpenDocument, page: number): AnnotPlace {
  return { docPtr: doc.forReading().docPtr, page, geometry: doc.geo(page) }
}

/** Lets `change` have the annotation of that name; null when the page has none. */
export function changeAnnot<T>(
  doc: OpenDocument,
  page: number,
  name: string,
  change: (annot: OpenAnnot, pagePtr: number) => T
): T | null {
  const { engine } = doc
  const geometry = doc.geo(page)
  return doc.forChange().pageCache.borrow(page, ({ pagePtr }) => {
    const ptr = openAnnot(engine, pagePtr, name)
    if (!ptr) return null
    try {
      return change(new OpenAnnot(engine, geometry, ptr), pagePtr)
    } finally {
      engine.m.FPDFPage_CloseAnnot(ptr)
    }
  })
}
