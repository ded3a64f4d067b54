// Changing the objects of one page. PDFium changes them in a small PDF that shows this page alone. Then the
// page's content is written from the words that it had, with new words only for what is new.

import { dictionary, type EditedFile } from '../file/edited-file'
import { decimal, type PdfDict, type PdfValue, type Ref, toBytes } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { forgetFonts } from '../text/fonts'
import { renamed } from './content-names'
import { ContentRewriter, type PartChange, UNCHANGED } from './content-rewriting'
import { transform } from './content-settings'
import { type LoadedPage, type PageEdits, resetTextPage, writeContent } from './loaded-page'
import { matches, type ObjectChanges, watchObjects } from './object-changes'
import type { ObjectImport } from './object-import'
import { PageDrawing } from './page-drawing'

/** What a page has besides its content that decides how it is shown. */
const FRAME = ['MediaBox', 'CropBox', 'Rotate', 'UserUnit', 'Group']

/** New words for an object. */
interface NewWords {
  /** They draw it wherever they stand. */
  alone: string
  /** They draw it with the settings, and in the space, of the object that it replaces. */
  bare: string
  /** The same, but in page space. */
  placed: string
}

export class ChangedPage {
  private readonly drawing: PageDrawing
  /** Objects below this number are the document's own, also in the small PDF. */
  private readonly ownUpTo: number

  constructor(
    private readonly host: EngineHost,
    private readonly file: EditedFile,
    private readonly imports: ObjectImport,
    page: Ref
  ) {
    this.drawing = new PageDrawing(file, page)
    this.ownUpTo = Math.max(file.size - 1, ...file.changed.keys()) + 1
  }

  /**
   * Runs an edit. What it does comes into the file; when it fails, nothing does. Null when the page hasn't
   * as many objects as are `shown`.
   */
  run<T>(edit: (page: LoadedPage) => T, shown?: number): { result: T } | null {
    const { host, file } = this
    const { parts } = this.drawing.content
    return file.asPdf(
      add => ({ page: this.smallPage(add) }),
      docPtr => {
        const page = loadPage(host, docPtr)
        try {
          if (shown !== undefined && shown !== host.m.FPDFPage_CountObjects(page.pagePtr))
            return null
          const changes = matches(host, page, parts) ? watchObjects(host, page, parts) : null
          const result = edit(page)
          const known = changes?.()
          if (!known || !this.rewrite(page, known)) this.takeOver(page)
          return { result }
        } finally {
          resetTextPage(host, page)
          for (const object of page.edits.removed) host.m.FPDFPageObj_Destroy(object)
          host.m.FPDF_ClosePage(page.pagePtr)
          forgetFonts(host, docPtr)
        }
      }
    )
  }

  private smallPage(add: (value: PdfValue, data: Uint8Array) => Ref): PdfDict {
    const { resources, content } = this.drawing
    const { text } = content
    const page: PdfDict = new Map([['Resources', new Map(resources)]])
    for (const key of FRAME) {
      const value = this.drawing.entry(key)
      if (value !== undefined) page.set(key, value)
    }
    const contents = add(dictionary({ Length: String(text.length) }), toBytes(text))
    return page.set('Contents', contents)
  }

  /** Writes the page from its own words; false when they can't say what has changed. */
  private rewrite(page: LoadedPage, known: ObjectChanges): boolean {
    const { drawing } = this
    const { order, redrawn } = known
    const isNew = (item: number | { object: number }) => typeof item !== 'number'
    const added = order.filter(isNew).map(item => (item as { object: number }).object)
    const words = this.draw(page, [...added, ...redrawn.keys()])
    if (!words) return false
    const changes = new Map<number, PartChange>(known.changes)
    for (const [object, { k, takesPlace }] of redrawn) {
      const { bare, placed } = words.get(object)!
      changes.set(k, { ...changes.get(k), ...(takesPlace ? { instead: placed } : { words: bare }) })
    }
    const states = new Map<string, string>()
    const rewriter = new ContentRewriter(drawing.content, {
      ...known,
      order: order.map(item => (typeof item === 'number' ? item : words.get(item.object)!.alone)),
      changes,
      asForm: text => drawing.asForm(text),
      alphaState: ([fill, stroke]) => {
        const state = dictionary({ ca: decimal(fill), CA: decimal(stroke) })
        const key = `${fill} ${stroke}`
        if (!states.has(key)) states.set(key, drawing.add('ExtGState', state))
        return states.get(key)!
      }
    })
    const text = rewriter.run()
    if (text === null) return false
    if (text !== drawing.content.text) drawing.set(text)
    return true
  }

  /** Lets PDFium write these objects on a page of their own; null when it makes others of them. */
  private draw(page: LoadedPage, objects: number[]): Map<number, NewWords> | null {
    if (!objects.length) return new Map()
    const { host, drawing } = this
    const { m } = host
    const sheet = m.FPDFPage_New(page.docPtr, 1, 612, 792)
    for (const object of objects) {
      m.FPDFPage_RemoveObject(page.pagePtr, object)
      m.FPDFPage_InsertObject(sheet, object)
    }
    const isWritten = m.FPDFPage_GenerateContent(sheet)
    m.FPDF_ClosePage(sheet)
    if (!isWritten) throw new Error(FAILED)
    const { text, resources } = this.imports.pagesOf(page.docPtr, this.ownUpTo)(1)
    const names = new Map<string, string>()
    for (const [kind, entries] of resources)
      for (const [name, value] of entries) names.set(`${kind}/${name}`, drawing.add(kind, value))
    const content = drawing.read(renamed(text, (kind, name) => names.get(kind + name) ?? name))
    const rewriter = new ContentRewriter(content, UNCHANGED)
    if (content.parts.length !== objects.length) return null
    return new Map(
      content.parts.map((part, i) => {
        const bare = rewriter.wordsOf(part)
        const placed = `${transform(part.state.matrix)} ${bare}`
        return [objects[i], { alone: rewriter.alone(i), bare, placed }]
      })
    )
  }

  /** Takes the page as PDFium writes it, which keeps how it looks but not all that it says. */
  private takeOver(page: LoadedPage): void {
    writeContent(this.host, page)
    const { text, resources } = this.imports.pagesOf(page.docPtr, this.ownUpTo)(0)
    this.drawing.set(text, resources)
  }
}

function loadPage({ m }: EngineHost, docPtr: number): LoadedPage & { edits: PageEdits } {
  const pagePtr = m.FPDF_LoadPage(docPtr, 0)
  if (!pagePtr) throw new Error(FAILED)
  return {
    docPtr,
    pageIdx: 0,
    pagePtr,
    edits: { moved: new Map(), redrawn: new Map(), removed: [] },
    getTextPage() {
      this.textPagePtr ??= m.FPDFText_LoadPage(pagePtr)
      return this.textPagePtr
    }
  }
}

const FAILED = 'Vellumora could not write the page.'
