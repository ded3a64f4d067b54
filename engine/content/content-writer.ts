// Writes changed page content into a document. PDFium edits the objects in scratch PDFs; only what
// is new is then put into the document's file, and everything else stays byte for byte.

import { putChanges, readableFile } from '../file/document-edit'
import { type EditedFile, named } from '../file/edited-file'
import { type PdfDict, Ref } from '../file/pdf-syntax'
import type { OpenDocument, PendingContent } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import { forgetFonts } from '../text/fonts'
import { ChangedPage } from './changed-page'
import type { Placement } from './content-types'
import { type LoadedPage, objectsOf } from './loaded-page'
import { ObjectImport } from './objects/object-import'
import { isActive } from './objects/object-reading'
import { holdPage } from './page-hold'
import { PageStream, type Resources } from './page-stream'
import { Inserter } from './placing'
import { renamed } from './resource-names'
import { isolateState } from './state-isolation'

/** The writer whose changes aren't in the document yet. */
export function waitingWriter({ pending }: OpenDocument): ContentWriter | undefined {
  return pending instanceof ContentWriter ? pending : undefined
}

interface PageAdditions {
  under: Ref[]
  over: Ref[]
  /** By kind and name. */
  resources: Resources
  /** How many objects were inserted below the page's own, whose indices shift by that much. */
  objectsUnder: number
}

/** One addition, drawn on a page of its own in the scratch PDF. */
interface ScratchPage {
  page: number
  behind: boolean
  /** How many objects are on it. */
  count: number
}

/** Every addition makes PDFium walk the whole scratch PDF, so it is kept small. */
const MAX_SCRATCH_PAGES = 32

export class ContentWriter implements PendingContent {
  /**
   * A writer for the document as it is now. Its changes wait until something else is asked of the
   * document, so that a run of them costs one new file.
   */
  static start(doc: OpenDocument): ContentWriter {
    const file = readableFile(doc)
    const writer = new ContentWriter(doc, file)
    doc.pending = writer
    return writer
  }

  private readonly engine: PdfEngine
  private docPtr: number
  private scratchPages: ScratchPage[] = []
  private readonly pages = new Map<number, PageAdditions>()
  private readonly edited = new Set<number>()
  private readonly imports: ObjectImport

  private constructor(
    private readonly doc: OpenDocument,
    private readonly file: EditedFile
  ) {
    this.engine = doc.engine
    this.docPtr = this.engine.m.FPDF_CreateNewDocument()
    this.imports = new ObjectImport(this.engine, file)
  }

  /** Whether the document doesn't show this page as it will be. */
  hasChanged(page: number): boolean {
    return this.edited.has(page) || this.hasAdditions(page)
  }

  hasAdditions(page: number): boolean {
    return this.pages.has(page) || this.scratchPages.some(scratch => scratch.page === page)
  }

  close(): void {
    forgetFonts(this.engine, this.docPtr)
    this.engine.m.FPDF_CloseDocument(this.docPtr)
  }

  private refOf(page: number): Ref {
    return new Ref(this.doc.page(page).objectNumber)
  }

  /**
   * Changes the objects of a page without pending additions. Null, and no change, when the page in
   * the file doesn't have the `shown` number of objects.
   */
  edit<T>(page: number, edit: (page: LoadedPage) => T, shown?: number): { result: T } | null {
    const ref = this.refOf(page)
    const before = this.file.changed.get(ref.num)
    const done = new ChangedPage(this.engine, this.file, this.imports, ref).run(edit, shown)
    if (this.file.changed.get(ref.num) !== before) this.edited.add(page)
    return done
  }

  /** Replaces the content stream of a page without pending additions. */
  rewrite(page: number, write: (stream: PageStream) => string): void {
    const stream = new PageStream(this.file, this.refOf(page))
    stream.set(write(stream))
    this.edited.add(page)
  }

  /** Appends operators that use the resources of `source` to `target`; false when there are none. */
  copy(source: number, target: number, draw: (pageStream: PageStream) => string[] | null): boolean {
    const pageStream = new PageStream(this.file, this.refOf(source))
    const operators = draw(pageStream)
    if (operators) this.put(target, operators.join('\n'), pageStream.resources, operators.length)
    return operators !== null
  }

  add<T>(page: number, { mark, behind }: Placement, draw: (inserter: Inserter) => T): T {
    const { m } = this.engine
    if (this.scratchPages.length === MAX_SCRATCH_PAGES) {
      this.collect()
      this.close()
      this.docPtr = m.FPDF_CreateNewDocument()
    }
    const index = this.scratchPages.length
    const pagePtr = m.FPDFPage_New(this.docPtr, index, 612, 792)
    try {
      const inserter = new Inserter(this.engine, { docPtr: this.docPtr, pagePtr }, { mark })
      const result = draw(inserter)
      if (inserter.count) {
        if (!m.FPDFPage_GenerateContent(pagePtr))
          throw new Error('Vellumora could not write the page.')
        this.scratchPages.push({ page, behind: !!behind, count: inserter.count })
      }
      return result
    } finally {
      m.FPDF_ClosePage(pagePtr)
      if (this.scratchPages.length === index) m.FPDFPage_Delete(this.docPtr, index)
    }
  }

  /** Imports what is drawn on the scratch pages. */
  private collect(): void {
    if (!this.scratchPages.length) return
    const { file } = this
    const read = this.imports.pagesOf(this.docPtr)
    this.scratchPages.forEach(({ page, behind, count }, index) => {
      const own = file.dict(file.inherited(file.dict(this.refOf(page)), 'Resources'))
      this.imports.reuseFonts(file.dict(own.get('Font')))
      const { text, resources } = read(index)
      this.put(page, text, resources, count, behind)
    })
    this.scratchPages = []
  }

  /** Puts content over the page's own, or under it. */
  private put(
    page: number,
    text: string,
    resources: Resources,
    count: number,
    behind = false
  ): void {
    const additions: PageAdditions = this.pages.get(page) ?? {
      under: [],
      over: [],
      resources: new Map(),
      objectsUnder: 0
    }
    this.pages.set(page, additions)
    const { file } = this
    const own = file.dict(file.inherited(file.dict(this.refOf(page)), 'Resources'))
    const operators = renamed(text, (kind, name) => {
      const value = named(resources.get(kind) ?? new Map(), name)
      if (value === undefined) return name
      const ref = value instanceof Ref ? value : file.add(value)
      const entries = additions.resources.get(kind) ?? new Map()
      const known = file.dict(own.get(kind))
      let newName = `Velm${kind}${ref.num}`
      while (known.has(newName)) newName += 'x'
      additions.resources.set(kind, entries.set(newName, ref))
      return `/${newName}`
    })
    const stream = file.addCompressed(new Map(), operators)
    if (behind) {
      additions.under.push(stream)
      additions.objectsUnder += count
    } else additions.over.push(stream)
  }

  /** Puts the changes into the document. */
  settle(): void {
    const { doc, engine, file } = this
    this.collect()
    this.close()
    const { heldPages } = doc
    const hidden = Array.from(heldPages, ([page, ctx]) => {
      const moved = this.pages.get(page)?.objectsUnder ?? 0
      const ks = objectsOf(engine, ctx).flatMap((object, k) =>
        isActive(engine, object) ? [] : [k + moved]
      )
      return { page, ks }
    })
    if (this.pages.size) this.addContents()
    if (!file.changed.size) return
    putChanges(doc, file)
    for (const { page, ks } of hidden) {
      const objects = objectsOf(engine, holdPage(doc, page))
      for (const k of ks) if (objects[k]) engine.m.FPDFPageObj_SetIsActive(objects[k], false)
    }
  }

  /** Adds the new streams to /Contents, with the page's own streams isolated by q and Q. */
  private addContents(): void {
    const { file } = this
    for (const [page, additions] of this.pages) {
      const ref = this.refOf(page)
      const dict = new Map(file.dict(ref))
      const contents = dict.get('Contents')
      const own = file.items(contents).filter(part => part instanceof Ref)
      const { before, after } = isolateState(file.joined(contents))
      const around = own.length ? [file.addShared(before), ...own, file.addShared(after)] : []
      dict.set('Contents', [...additions.under, ...around, ...additions.over])
      dict.set('Resources', this.mergedResources(dict, additions.resources))
      file.set(ref.num, dict)
    }
  }

  /** The page's own resources, no longer shared with other pages, and the new ones. */
  private mergedResources(page: PdfDict, added: Map<string, PdfDict>): PdfDict {
    const { file } = this
    const merged = new Map(file.dict(file.inherited(page, 'Resources')))
    for (const [kind, entries] of added)
      merged.set(kind, new Map([...file.dict(merged.get(kind)), ...entries]))
    return merged
  }
}
