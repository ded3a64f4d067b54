// Drawing annotations and form fields into their pages, where they can no longer be changed.
import { drawingOf, drawOnPage } from './annot-drawings'
import { eachAnnot } from './annotations'
import { editDocument } from './document-edit'
import type { EditedFile } from './edited-file'
import { removeFields } from './field-removal'
import { withForm } from './form-session'
import type { EngineHost } from './host'
import { layerError } from './layer'
import { pageNumbers } from './page-order'
import { removeTags } from './page-tags'
import { pageRefs } from './page-tree'
import { type PdfValue, Ref } from './pdf-syntax'

const WIDGET = 20
const NORMAL = 0

/**
 * Finds each annotation's place on the page by its /NM name and hands those places to `flatten`.
 */
export function flattenAnnots(
  host: EngineHost,
  id: string,
  page: number,
  list: { id: string }[]
): true {
  host.page(id, page)
  // Annotations without a name share the empty key, and of equal names the last one met wins.
  const places = new Map<string, number>()
  eachAnnot(host, host.docPtr(id), page, (annot, _, place) => {
    places.set(host.e.getAnnotString(annot, 'NM') ?? '', place)
  })
  // One unknown id rejects the whole call before anything is drawn or removed.
  if (!list.every(annot => places.has(annot.id)))
    throw layerError('NotFound', 'annotation not found')
  flatten(host, id, new Map([[page, list.map(annot => places.get(annot.id)!)]]))
  return true
}

/** Leaves no form. */
export function flattenFields(host: EngineHost, id: string): true {
  // Pages without widgets get no entry, so a document without any leaves the map empty and
  // `flatten` returns at once.
  const chosen = new Map<number, number[]>()
  for (const { index } of host.doc(id).pages)
    eachAnnot(host, host.docPtr(id), index, (_, subtype, place) => {
      if (subtype === WIDGET) chosen.set(index, [...(chosen.get(index) ?? []), place])
    })
  flatten(host, id, chosen)
  return true
}

/** Takes annotations by their places in the lists of their pages. */
function flatten(host: EngineHost, id: string, chosen: Map<number, number[]>): void {
  if (!chosen.size) return
  // Appearances must exist before the edit below, which takes the drawings from the file.
  for (const [page, places] of chosen) drawMissing(host, id, page, new Set(places))
  const numbers = pageNumbers(host, id)
  const change = (file: EditedFile, readable: () => EditedFile) => {
    const pages = pageRefs(file, numbers)
    const gone: PdfValue[] = []
    for (const [page, places] of chosen) {
      const annots = file.list(file.dict(pages[page]).get('Annots'))
      // Places count within the page's /Annots as it stands, so they are resolved before that list
      // is replaced. With [A, B, C] and place 1, `flat` is [B] and `left` becomes [A, C].
      const flat = places.map(place => annots[place])
      const turns = host.page(id, page).rotation
      // An annotation without a drawing adds nothing to the page but is still removed.
      const drawings = flat.flatMap(annot => drawingOf(file, file.dict(annot), turns) ?? [])
      drawOnPage(file, readable(), pages[page], drawings)
      const left = annots.filter(annot => !flat.includes(annot))
      file.set(pages[page].num, new Map(file.dict(pages[page])).set('Annots', left))
      gone.push(...flat)
    }
    removeTags(file, gone)
    removeFields(file, gone)
    // Blanking comes last, so that tags and fields are cleaned up while the annotations' objects
    // still have their content. An annotation written directly in the list has no object to blank
    // and goes with its entry.
    for (const annot of gone) if (annot instanceof Ref) file.set(annot.num, 'null')
  }
  editDocument(host, id, change, true)
}

/** Draws those that viewers draw as they show them. */
function drawMissing(host: EngineHost, id: string, page: number, places: Set<number>): void {
  const { m } = host
  let hasFields = false
  eachAnnot(host, host.docPtr(id), page, (annot, subtype, place) => {
    if (!places.has(place)) return
    hasFields ||= subtype === WIDGET
    const isDrawn = m.EPDFAnnot_HasAppearanceStream(annot, NORMAL)
    // An appearance that is already there is kept, and widgets are left to the form environment
    // below.
    if (subtype !== WIDGET && !isDrawn) m.EPDFAnnot_GenerateAppearance(annot)
  })
  // PDFium draws the fields of a page when it is loaded for filling in.
  if (hasFields) withForm(host, id, ({ onPage }) => onPage(page, () => {}))
}
