// Pages that take long to draw. As long as only their comments change, the picture of their content is kept,
// and the comments are drawn on it from a copy of the page that has nothing else.
import { WIDGET } from '../../common/annot-subtypes'
import { EditedFile } from '../file/edited-file'
import type { FileVersion } from '../file/file-version'
import { reachable } from '../file/full-save'
import { INHERITED } from '../file/page-tree'
import { type PdfDict, type PdfValue, Ref, writeValue } from '../file/pdf-syntax'
import { openSaved } from '../file/saved-file'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'

const HARD_MS = 150
/** For the pictures of all pages of a document. */
const MOST_BYTES = 80_000_000

interface HardPage {
  /** The newest version of the file in which the content is known to be the same. */
  version: FileVersion
  objectNumber: number
  tookMs: number
  /** Read once there is another version. */
  content?: PageContent
}

interface PageContent {
  /** The page's dictionary without its annotations. */
  entries: string
  /** The numbers of the objects on which its content depends. */
  objects: Set<number>
}

export class HardPages {
  private readonly pages = new Map<number, HardPage>()
  /** RGBA pixels by page, size and part of the page; the one used last stands last. */
  private readonly pictures = new Map<string, Uint8Array>()

  /** Pages that take less time, or less than `checks` looks at the file, are drawn anew. */
  constructor(
    private leastMs = HARD_MS,
    private readonly checks = 2
  ) {}

  /** Whether a page is known to be hard, and its content is as it was. */
  has(doc: OpenDocument, page: number): boolean {
    const known = this.pages.get(page)
    if (!known) return false
    const begun = performance.now()
    const isSame = !doc.heldPages.has(page) && isUnchanged(doc, page, known)
    // The file is written for that after each change. In a long one this takes longer than most pages, and
    // the first page often is slow only because the engine has just started.
    this.leastMs = Math.max(this.leastMs, this.checks * (performance.now() - begun))
    const isHard = isSame && known.tookMs >= this.leastMs
    if (!isHard) this.forget(page)
    return isHard
  }

  /** Notes how long drawing a page took. Whether that makes it a hard one. */
  note(doc: OpenDocument, page: number, tookMs: number): boolean {
    // Nobody waits for all pages just to see the first one.
    if (tookMs < this.leastMs || !doc.hasReadPages || doc.heldPages.has(page)) return false
    const { objectNumber } = doc.page(page)
    if (!objectNumber) return false
    this.pages.set(page, { version: versionOf(doc), objectNumber, tookMs })
    return true
  }

  forget(page: number): void {
    this.pages.delete(page)
    for (const key of this.pictures.keys())
      if (key.startsWith(`${page} `)) this.pictures.delete(key)
  }

  picture(page: number, look: string): Uint8Array | undefined {
    const key = `${page} ${look}`
    const pixels = this.pictures.get(key)
    if (pixels) {
      this.pictures.delete(key)
      this.pictures.set(key, pixels)
    }
    return pixels
  }

  keep(page: number, look: string, pixels: Uint8Array): void {
    this.pictures.set(`${page} ${look}`, pixels.slice())
    let size = 0
    for (const { length } of this.pictures.values()) size += length
    for (const [key, { length }] of this.pictures) {
      if (size <= MOST_BYTES) break
      this.pictures.delete(key)
      size -= length
    }
  }
}

/** A file that was only read isn't checked for damage here: whoever opens it waits for its first page. */
function versionOf(doc: OpenDocument): FileVersion {
  const { current, loaded, pending } = doc
  return current || loaded.mayBeChanged || pending ? doc.version() : loaded.file
}

function contentOf(file: EditedFile, page: Ref): PageContent {
  const dict = file.dict(page)
  const layers = file.catalog.get('OCProperties')
  const drawn: PdfValue[] = ['Contents', 'Group'].flatMap(key => dict.get(key) ?? [])
  for (const key of INHERITED) drawn.push(file.inherited(dict, key) ?? 'null')
  if (layers) drawn.push(layers)
  const objects = new Set(reachable(num => file.object(num), drawn).keys())
  const root = file.trailer.get('Root')
  if (root instanceof Ref) objects.add(root.num)
  // What the page inherits may be replaced in any of the nodes above it.
  for (let node = dict.get('Parent'); node instanceof Ref && !objects.has(node.num); ) {
    objects.add(node.num)
    node = file.dict(node).get('Parent')
  }
  return { entries: entriesOf(page.num, dict), objects }
}

/** PDFium writes a dictionary's keys in another order. */
function entriesOf(num: number, page: PdfDict): string {
  const sorted = (value: PdfValue): PdfValue => {
    if (Array.isArray(value)) return value.map(sorted)
    if (!(value instanceof Map)) return value
    const keys = [...value.keys()].sort()
    return new Map(keys.map(key => [key, sorted(value.get(key)!)]))
  }
  const others = new Map(page)
  others.delete('Annots')
  return `${num} ${writeValue(sorted(others))}`
}

function isUnchanged(doc: OpenDocument, page: number, known: HardPage): boolean {
  const version = versionOf(doc)
  if (version === known.version) return true
  const shared = version.sharedLength(known.version)
  if (!shared) return false
  const { password } = doc
  known.content ??= contentOf(
    new EditedFile(doc.engine, known.version, password),
    new Ref(known.objectNumber)
  )
  const { entries, objects } = known.content
  const files = [version, known.version].map(one => openSaved(one, password))
  const changed = files.flatMap(file => file.numbersFrom(shared))
  if (changed.some(num => objects.has(num))) return false
  const { objectNumber } = doc.page(page)
  if (entriesOf(objectNumber, files[0]!.dict(new Ref(objectNumber))) !== entries) return false
  known.version = version
  return true
}

/** Runs `draw` with the page as it would be without content; false when it has form fields, which need more. */
export function withBarePage(
  doc: OpenDocument,
  page: number,
  draw: (pagePtr: number) => void
): boolean {
  const { m, files } = doc.engine
  const { objectNumber } = doc.page(page)
  const { password } = doc
  const file = openSaved(versionOf(doc), password)
  const value = new Map(file.dict(new Ref(objectNumber)))
  value.delete('Contents')
  const docPtr = files.open(file.updatedWith(new Map([[objectNumber, { value }]])), password)
  const pagePtr = docPtr && m.FPDF_LoadPage(docPtr, page)
  try {
    if (!pagePtr || hasWidgets(doc.engine, pagePtr)) return false
    draw(pagePtr)
    return true
  } finally {
    if (pagePtr) m.FPDF_ClosePage(pagePtr)
    if (docPtr) m.FPDF_CloseDocument(docPtr)
  }
}

export function hasWidgets({ m }: PdfEngine, pagePtr: number): boolean {
  for (let i = m.FPDFPage_GetAnnotCount(pagePtr) - 1; i >= 0; i--) {
    const annot = m.FPDFPage_GetAnnot(pagePtr, i)
    const subtype = m.FPDFAnnot_GetSubtype(annot)
    m.FPDFPage_CloseAnnot(annot)
    if (subtype === WIDGET) return true
  }
  return false
}
