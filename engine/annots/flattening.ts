// Drawing annotations and form fields into their pages, where they can no longer be changed.

import { withForm } from '../fields/form-session'
import type { EngineHost } from '../host'
import { layerError } from '../layer'
import { drawingOf, drawOnPage } from './annot-drawings'
import { WIDGET } from './annot-numbers'
import { placesOf, takeOff } from './annot-removal'
import { eachAnnot } from './annotations'

const NORMAL = 0

/** By page: places in its list of annotations. */
type Places = Map<number, number[]>

export function flattenAnnots(
  host: EngineHost,
  id: string,
  page: number,
  list: { id: string }[]
): true {
  host.page(id, page)
  const places = placesOf(host, id, page, list)
  if (places.length < new Set(list.map(annot => annot.id)).size)
    throw layerError('NotFound', 'annotation not found')
  flatten(host, id, new Map([[page, places]]))
  return true
}

/** Leaves no form. */
export function flattenFields(host: EngineHost, id: string): true {
  const chosen: Places = new Map()
  for (const { index } of host.doc(id).pages) {
    const places: number[] = []
    eachAnnot(host, host.docPtr(id), index, (_, subtype, place) => {
      if (subtype === WIDGET) places.push(place)
    })
    if (places.length) chosen.set(index, places)
  }
  flatten(host, id, chosen)
  return true
}

function flatten(host: EngineHost, id: string, chosen: Places): void {
  for (const [page, places] of chosen) drawMissing(host, id, page, new Set(places))
  if (!chosen.size) return
  takeOff(host, id, chosen.keys(), (file, { index, ref, annots }, readable) => {
    const turns = host.page(id, index).rotation
    const flattened = chosen.get(index)!.map(place => annots[place])
    const drawings = flattened.flatMap(annot => drawingOf(file, file.dict(annot), turns) ?? [])
    drawOnPage(file, readable(), ref, drawings)
    return flattened
  })
}

/** Draws those that viewers draw as they show them. */
function drawMissing(host: EngineHost, id: string, page: number, places: Set<number>): void {
  const { m } = host
  let hasFields = false
  eachAnnot(host, host.docPtr(id), page, (annot, subtype, place) => {
    if (!places.has(place)) return
    hasFields ||= subtype === WIDGET
    const isDrawn = m.EPDFAnnot_HasAppearanceStream(annot, NORMAL)
    if (subtype !== WIDGET && !isDrawn) m.EPDFAnnot_GenerateAppearance(annot)
  })
  // PDFium draws the fields of a page when it is loaded for filling in.
  if (hasFields) withForm(host, id, ({ onPage }) => onPage(page, () => {}))
}

/** 0 failed, 1 flattened, 2 nothing to flatten. */
export function flattenPage(
  host: EngineHost,
  id: string,
  page: number,
  forPrinting = false
): number {
  host.page(id, page)
  host.reloadPage(id, page)
  const ctx = host.ctx(id).acquirePage(page)
  try {
    return host.m.FPDFPage_Flatten(ctx.pagePtr, forPrinting ? 1 : 0)
  } finally {
    // The loaded page doesn't know what was drawn into it.
    ctx.disposeImmediate()
  }
}
