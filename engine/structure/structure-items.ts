// The structure tree as a list, and changes to single elements of it.
import { unionRects } from '../../common/rects'
import { type LoadedPage, objectsOf } from '../content/loaded-page'
import { marksOf, mcidOf } from '../content/marks'
import { boxOf } from '../content/objects/object-reading'
import { withPage } from '../content/page-edit'
import { changeCatalog, editDocument, readableFile } from '../file/document-edit'
import { decodeName, type EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, textIfString, textString } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pageNumbers } from '../pages/page-order'
import type { PdfEngine } from '../pdf-engine'
import { PDFIUM_HYPHEN } from '../pdfium'
import type { PageGeometry, Rect } from '../types'
import type {
  PagePart,
  StructChange,
  StructItem,
  StructMove,
  TaggedFigure
} from './structure-types'

const ROOT = 'root'
/** Pieces of a line, which belong to the part of the page that they stand in. */
const INLINE = /^(Span|Link|Em|Strong|Sub)$/
const TEXT_PART = /^(P|H\d*|Title|LBody|Lbl|TD|TH|Caption|Note|Quote|BlockQuote|TOCI)$/
/** Damaged trees go deeper. */
const MAX_DEPTH = 200

/** The elements but for pieces of lines, parents before their kids. Empty for an untagged document. */
function readStructure(file: EditedFile, pages: number[]): StructItem[] {
  const root = file.dict(file.catalog.get('StructTreeRoot'))
  const roles = file.dict(root.get('RoleMap'))
  const indices = new Map(pages.map((number, page) => [number, page]))
  const pageOf = (dict: PdfDict, inherited: number) => {
    const page = dict.get('Pg')
    return page instanceof Ref ? (indices.get(page.num) ?? -1) : inherited
  }
  const items: StructItem[] = []
  const seen = new Set<number>()
  const visit = (
    element: PdfDict,
    above: string,
    parent: string,
    depth: number,
    inherited: number
  ) => {
    const kids = file.items(element.get('K'))
    for (const [index, kid] of kids.entries()) {
      const dict = file.dict(kid)
      if (!dict.has('S') || depth > MAX_DEPTH) continue
      if (kid instanceof Ref) {
        if (seen.has(kid.num)) continue
        seen.add(kid.num)
      }
      const ref = kid instanceof Ref ? `${kid.num} ${kid.gen} R` : `${parent}/${index}`
      const s = typeOf(dict)
      if (INLINE.test(s) && TEXT_PART.test(above)) {
        // A linked picture stands in it.
        visit(dict, above, ref, depth + 1, pageOf(dict, inherited))
        continue
      }
      const contents = contentsOf(dict, pageOf(dict, inherited), TEXT_PART.test(s))
      const page = contents[0]?.page ?? pageOf(dict, inherited)
      const alt = textIfString(file.resolve(dict.get('Alt')))
      const place = { page, parent, index, siblings: kids.length }
      items.push({ ref, s, alt, contents, ...place })
      visit(dict, s, ref, depth + 1, pageOf(dict, inherited))
    }
  }
  const inline = new Set<PdfValue>()
  const contentsOf = (element: PdfDict, own: number, withInline: boolean): StructItem['contents'] =>
    file.items(element.get('K')).flatMap(kid => {
      const value = file.resolve(kid)
      if (typeof value === 'string') return [{ mcid: Number(value), page: own }]
      if (!(value instanceof Map)) return []
      if (withInline && value.has('S') && INLINE.test(typeOf(value))) {
        // Damaged trees go in circles.
        if (inline.has(value)) return []
        inline.add(value)
        return contentsOf(value, pageOf(value, own), true)
      }
      // The content of a form XObject has numbers of its own.
      if (!value.has('MCID') || value.has('Stm')) return []
      return [{ mcid: Number(file.resolve(value.get('MCID'))), page: pageOf(value, own) }]
    })
  const typeOf = (element: PdfDict) => {
    let type = String(file.resolve(element.get('S'))).slice(1)
    // A role may be mapped to another role.
    for (let steps = 0; roles.has(type) && steps < 10; steps++)
      type = String(file.resolve(roles.get(type))).slice(1)
    return decodeName(type)
  }
  visit(root, '', ROOT, 0, 0)
  return items
}

/** What a page's readers are told, in order; null for a document without a structure. */
export function pageParts(doc: OpenDocument, page: number): PagePart[] | null {
  const items = readStructure(readableFile(doc), pageNumbers(doc))
  if (!items.length) return null
  const byRef = new Map(items.map(item => [item.ref, item]))
  const parts = items.filter(
    item =>
      item.contents.some(content => content.page === page) ||
      (item.s === 'Figure' && item.page === page)
  )
  /** A list item moves as a whole, and so does whatever is alone in its parent. */
  const moved = (item: StructItem): StructItem => {
    const parent = byRef.get(item.parent)
    return parent && (parent.s === 'LI' || item.siblings === 1) ? moved(parent) : item
  }
  /** The places in each parent that have something on this page. */
  const places = new Map<string, Set<number>>()
  for (const part of parts)
    for (let item: StructItem | undefined = part; item; item = byRef.get(item.parent))
      places.set(item.parent, (places.get(item.parent) ?? new Set()).add(item.index))
  const { boxes, texts } = readContents(doc, page)
  return parts.map(part => {
    const { ref, s, alt, contents } = part
    const mcids = contents.flatMap(content => (content.page === page ? content.mcid : []))
    const found = mcids.flatMap(mcid => boxes.get(mcid) ?? [])
    const text = mcids.map(mcid => texts.get(mcid) ?? '').join('')
    const { ref: movedRef, parent, index } = moved(part)
    const others = [...places.get(parent)!]
    const moveTo = (place: number): StructMove | null =>
      Number.isFinite(place) ? { ref: movedRef, by: place - index } : null
    return {
      ref,
      s,
      alt,
      text: text.replace(/[\s\p{Cc}]+/gu, ' ').trim(),
      ...(found.length && { box: unionRects(found) }),
      earlier: moveTo(Math.max(...others.filter(place => place < index))),
      later: moveTo(Math.min(...others.filter(place => place > index)))
    }
  })
}

/** The box of each piece of marked content, and the MCID of each object, by its handle. */
function placedContents(engine: PdfEngine, geo: PageGeometry, ctx: LoadedPage) {
  const boxes = new Map<number, Rect>()
  const owners = new Map<number, number>()
  for (const object of objectsOf(engine, ctx)) {
    const mcid = marksOf(engine, object).reduce<number | undefined>(
      (outer, mark) => mcidOf(engine, mark) ?? outer,
      undefined
    )
    const box = boxOf(engine, geo, object)
    if (mcid === undefined || !box) continue
    owners.set(object, mcid)
    const known = boxes.get(mcid)
    boxes.set(mcid, known ? unionRects([known, box]) : box)
  }
  return { boxes, owners }
}

/** Where a page's marked content lies and what it says, by MCID. */
function readContents(doc: OpenDocument, page: number) {
  const { m } = doc.engine
  const texts = new Map<number, string>()
  return withPage(doc, page, ctx => {
    const { boxes, owners } = placedContents(doc.engine, doc.geo(page), ctx)
    const textPage = ctx.getTextPage()
    let owner: number | undefined
    for (let i = 0; i < m.FPDFText_CountChars(textPage); i++) {
      // PDFium adds the spaces between words that the file leaves out.
      const object = m.FPDFText_GetTextObject(textPage, i)
      if (object) owner = owners.get(object)
      if (owner === undefined) continue
      const code = m.FPDFText_GetUnicode(textPage, i)
      const char = code === PDFIUM_HYPHEN ? '-' : String.fromCodePoint(code)
      texts.set(owner, (texts.get(owner) ?? '') + char)
    }
    return { boxes, texts }
  })
}

/** Changes elements first, and moves them then. What can't be found any more stays as it is. */
export function changeStructure(
  doc: OpenDocument,
  changes: StructChange[],
  moves: StructMove[]
): void {
  const edit = (file: EditedFile) => {
    const find = (wanted: string) => readStructure(file, []).find(({ ref }) => ref === wanted)
    const refs = new Set(readStructure(file, []).map(({ ref }) => ref))
    for (const { ref, s, alt } of changes)
      if (refs.has(ref))
        changeElement(file, ref, element => {
          if (s !== undefined) element.set('S', `/${s}`)
          if (alt?.trim()) element.set('Alt', textString(alt.trim()))
          else if (alt !== undefined) element.delete('Alt')
        })
    for (const { ref, by } of moves) {
      const item = find(ref)
      if (item)
        changeElement(file, item.parent, parent => {
          const kids = [...file.items(parent.get('K'))]
          const [kid] = kids.splice(item.index, 1)
          kids.splice(Math.max(0, item.index + by), 0, kid)
          parent.set('K', kids)
        })
    }
  }
  editDocument(doc, edit, true)
}

/** Changes the dictionary of the element with this ref, which may lie within another object. */
function changeElement(file: EditedFile, ref: string, change: (element: PdfDict) => void): void {
  const [start, ...places] = ref.split('/')
  const write = (value: PdfValue | undefined, [place, ...rest]: string[]): PdfValue => {
    if (value instanceof Ref) {
      file.set(value.num, write(file.resolve(value), place === undefined ? [] : [place, ...rest]))
      return value
    }
    const dict: PdfDict = new Map(value instanceof Map ? value : [])
    if (place === undefined) change(dict)
    else {
      const kids = [...file.items(dict.get('K'))]
      kids[Number(place)] = write(kids[Number(place)], rest)
      dict.set('K', kids)
    }
    return dict
  }
  const [num, gen] = start.split(' ').map(Number)
  if (start !== ROOT) write(new Ref(num, gen), places)
  else
    changeCatalog(file, [], catalog =>
      catalog.set('StructTreeRoot', write(catalog.get('StructTreeRoot'), places))
    )
}

/** The tagged pictures, in the order in which they are read. */
export function figures(doc: OpenDocument): TaggedFigure[] {
  return readStructure(readableFile(doc), pageNumbers(doc))
    .filter(({ s }) => s === 'Figure')
    .map(({ ref, page, alt, contents }) => {
      const mcids = contents.flatMap(content => (content.page === page ? content.mcid : []))
      return { ref, page, alt, mcids }
    })
}

/** Where these pieces of marked content lie on a page; null when nothing of them shows. */
export function contentBox(doc: OpenDocument, page: number, mcids: number[]): Rect | null {
  const { boxes } = withPage(doc, page, ctx => placedContents(doc.engine, doc.geo(page), ctx))
  const found = mcids.flatMap(mcid => boxes.get(mcid) ?? [])
  return found.length ? unionRects(found) : null
}
