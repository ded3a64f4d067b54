// Annotations: listing and finding them.
// An annotation is found by its name (/NM); annot-ids.ts stands in for missing and repeated names.

import { FIELD, LINK, POPUP, WIDGET } from '../../common/annot-subtypes'
import { type FormSession, withForm } from '../fields/form-session'
import { noteParentless, withTreeFields } from '../fields/unlisted-widgets'
import type { EngineHost } from '../host'
import type { Annot, FieldWidget } from '../types'
import { openAnnot } from './annot-ids'
import { type AnnotPlace, readAnnot } from './annot-reading'
import { hiddenAnnots } from './layered-annots'
import { annotText, OpenAnnot } from './open-annot'

/** Runs `use` with each annotation of a page, without loading the page. */
export function eachAnnot(
  host: EngineHost,
  docPtr: number,
  page: number,
  use: (annot: number, subtype: number, index: number) => void
): void {
  const { m, inUse } = host
  const count = m.EPDFPage_GetAnnotCountRaw(docPtr, page)
  const names = new Map<string | undefined, number>()
  for (let i = 0; i < count; i++) {
    const annot = m.EPDFPage_GetAnnotRaw(docPtr, page, i)
    if (!annot) continue
    try {
      const subtype = m.FPDFAnnot_GetSubtype(annot)
      if (count > 1 && subtype !== WIDGET && inUse?.docPtr === docPtr) {
        // Some programs copy a comment with its name; changing the copy would change the original.
        const [name, num] = [annotText(host, annot, 'NM'), m.EPDFAnnot_GetObjectNumber(annot)]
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
  return hasWidgets ? withTreeFields(host, id, withForm(host, id, read)) : read()
}

/** The form fields of these pages, page by page. */
export function readFields(host: EngineHost, id: string, pages: number[]): FieldWidget[] {
  const readers = pages
    .map(page => pageReader(host, id, page, subtype => subtype === WIDGET))
    .filter(({ hasWidgets }) => hasWidgets)
  if (!readers.length) return []
  const read = (session: FormSession) => readers.flatMap(reader => reader.read(session))
  return withTreeFields(host, id, withForm(host, id, read)) as FieldWidget[]
}

/** Reads a page's annotations; only fields need a form session and, when odd, the loaded page. */
function pageReader(
  host: EngineHost,
  id: string,
  page: number,
  wanted: (subtype: number, annot: number) => boolean
): { hasWidgets: boolean; read: (session?: FormSession) => Annot[] } {
  const place = placeOf(host, id, page)
  const { docPtr } = place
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
      const annot = wanted(subtype, ptr) && readAnnot(host, place, ptr, form)
      if (!annot) return
      if (hidden.includes(index)) annot.isOnHiddenLayer = true
      list.push(subtype === WIDGET ? cleanWidget(host, annot, ptr) : annot)
      if (subtype === WIDGET) noteParentless(host, list[list.length - 1], ptr)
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
  const off = field.value === exportValue && annotText(host, ptr, 'AS') === 'Off'
  return { ...widget, exportValue, field: off ? { ...field, value: 'Off' } : field }
}

/** The comments of the pages from `first` to the one before `end`. */
export function allComments(host: EngineHost, id: string, first = 0, end?: number): Annot[] {
  const { pages } = host.doc(id)
  const comments: Annot[] = []
  for (const { index } of pages.slice(first, end)) {
    const place = placeOf(host, id, index)
    eachAnnot(host, place.docPtr, index, (ptr, subtype) => {
      if (subtype === WIDGET || subtype === LINK || subtype === POPUP) return
      const annot = readAnnot(host, place, ptr)
      if (annot) comments.push(annot)
    })
  }
  return comments
}

export function placeOf(host: EngineHost, id: string, page: number): AnnotPlace {
  return { docPtr: host.docPtr(id), page, geometry: host.geo(id, page) }
}

/** Runs `use` with the annotation of that name; null when the page has none. */
export function withAnnot<T>(
  host: EngineHost,
  id: string,
  page: number,
  name: string,
  use: (annot: OpenAnnot, pagePtr: number) => T
): T | null {
  const geometry = host.geo(id, page)
  return host.ctx(id).borrowPage(page, ({ pagePtr }) => {
    const ptr = openAnnot(host, pagePtr, name)
    if (!ptr) return null
    try {
      return use(new OpenAnnot(host, geometry, ptr), pagePtr)
    } finally {
      host.m.FPDFPage_CloseAnnot(ptr)
    }
  })
}
