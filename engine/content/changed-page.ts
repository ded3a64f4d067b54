// Edits the objects of one page. PDFium changes them in a scratch PDF that holds only this page.
// The content stream then keeps its original operators, and gets new ones only for what is new.

import { meanScale } from '../../common/matrix'
import { OBJECT } from '../../common/page-objects'
import { dictionary, type EditedFile } from '../file/edited-file'
import { decimal, type PdfDict, type PdfValue, type Ref, toBytes } from '../file/pdf-syntax'
import type { PdfEngine } from '../pdf-engine'
import { forgetFonts } from '../text/fonts'
import { ContentRewriter, type ObjectChange, UNCHANGED } from './content-rewriting'
import { transform } from './graphics-state'
import { type LoadedPage, type PageEdits, resetTextPage, writeContent } from './loaded-page'
import { matches, type ObjectChanges, watchObjects } from './objects/object-changes'
import type { ObjectImport } from './objects/object-import'
import { strokeWidthOf } from './objects/object-reading'
import { PageStream } from './page-stream'
import { renamed } from './resource-names'

/** The page entries besides its content that affect how it is rendered. */
const FRAME = ['MediaBox', 'CropBox', 'Rotate', 'UserUnit', 'Group']

/** The operators that PDFium generated for an object. */
interface NewOperators {
  /** Self-contained, with their own graphics state. */
  alone: string
  /** Relying on the graphics state and CTM of the object that they replace. */
  bare: string
  /** The same, but in page space. */
  placed: string
}

export class ChangedPage {
  private readonly stream: PageStream
  /** Objects below this number are the document's own, also in the scratch PDF. */
  private readonly ownUpTo: number

  constructor(
    private readonly engine: PdfEngine,
    private readonly file: EditedFile,
    private readonly imports: ObjectImport,
    page: Ref
  ) {
    this.stream = new PageStream(file, page)
    this.ownUpTo = Math.max(file.size - 1, ...file.changed.keys()) + 1
  }

  /**
   * Runs an edit. What it does comes into the file; when it fails, nothing does. Null when the page hasn't
   * as many objects as are `shown`.
   */
  run<T>(edit: (page: LoadedPage) => T, shown?: number): { result: T } | null {
    const { engine, file } = this
    const { objects } = this.stream.content
    return file.asPdf(
      add => ({ page: this.scratchPage(add) }),
      docPtr => {
        const page = loadPage(engine, docPtr)
        try {
          if (shown !== undefined && shown !== engine.m.FPDFPage_CountObjects(page.pagePtr))
            return null
          const changes = matches(engine, page, objects)
            ? watchObjects(engine, page, objects)
            : null
          const result = edit(page)
          const known = changes?.()
          if (!known || !this.rewrite(page, known)) this.takeOver(page)
          return { result }
        } finally {
          resetTextPage(engine, page)
          for (const object of page.edits.removed) engine.m.FPDFPageObj_Destroy(object)
          engine.m.FPDF_ClosePage(page.pagePtr)
          forgetFonts(engine, docPtr)
        }
      }
    )
  }

  private scratchPage(add: (value: PdfValue, data: Uint8Array) => Ref): PdfDict {
    const { resources, content } = this.stream
    const { text } = content
    const page: PdfDict = new Map([['Resources', new Map(resources)]])
    for (const key of FRAME) {
      const value = this.stream.entry(key)
      if (value !== undefined) page.set(key, value)
    }
    const contents = add(dictionary({ Length: String(text.length) }), toBytes(text))
    return page.set('Contents', contents)
  }

  /** Edits the page's original content stream; false when that can't express the changes. */
  private rewrite(page: LoadedPage, known: ObjectChanges): boolean {
    const { stream } = this
    const { order, redrawn } = known
    const isNew = (item: number | { object: number }) => typeof item !== 'number'
    const added = order.filter(isNew).map(item => (item as { object: number }).object)
    const widths = new Map(
      Array.from(redrawn.keys(), one => [one, strokeWidthOf(this.engine, one)])
    )
    const operators = this.draw(page, [...added, ...redrawn.keys()])
    if (!operators) return false
    const changes = new Map<number, ObjectChange>(known.changes)
    for (const [object, { k, takesPlace }] of redrawn) {
      const { bare, placed } = operators.get(object)!
      // It paints in page space, where the line width of user space is another number.
      const width = widths.get(object)! * meanScale(stream.content.objects[k].state.matrix)
      changes.set(k, {
        ...changes.get(k),
        ...(takesPlace ? { instead: `${decimal(width)} w ${placed}` } : { operators: bare })
      })
    }
    for (const [k, change] of changes) {
      const object = stream.content.objects[k]
      if (object.type === OBJECT.form && change.alphas) change.operators ??= stream.asGroup(object)
    }
    const rewriter = new ContentRewriter(stream.content, {
      ...known,
      order: order.map(item =>
        typeof item === 'number' ? item : operators.get(item.object)!.alone
      ),
      changes,
      asForm: text => stream.asForm(text),
      alphaState: alphas => stream.alphaState(alphas)
    })
    const text = rewriter.run()
    if (text === null) return false
    if (text !== stream.content.text) stream.set(text)
    return true
  }

  /** Has PDFium generate operators for these objects; null when they don't parse back one to one. */
  private draw(page: LoadedPage, objects: number[]): Map<number, NewOperators> | null {
    if (!objects.length) return new Map()
    const { engine, stream } = this
    const { m } = engine
    const scratch = m.FPDFPage_New(page.docPtr, 1, 612, 792)
    for (const object of objects) {
      m.FPDFPage_RemoveObject(page.pagePtr, object)
      m.FPDFPage_InsertObject(scratch, object)
    }
    const isWritten = m.FPDFPage_GenerateContent(scratch)
    m.FPDF_ClosePage(scratch)
    if (!isWritten) throw new Error(FAILED)
    this.imports.reuseFonts(stream.resources.get('Font') ?? new Map())
    const { text, resources } = this.imports.pagesOf(page.docPtr, this.ownUpTo)(1)
    const names = new Map<string, string>()
    for (const [kind, entries] of resources)
      for (const [name, value] of entries) names.set(`${kind}/${name}`, stream.add(kind, value))
    const content = stream.read(renamed(text, (kind, name) => names.get(kind + name) ?? name))
    const rewriter = new ContentRewriter(content, UNCHANGED)
    if (content.objects.length !== objects.length) return null
    return new Map(
      content.objects.map((parsed, i) => {
        const bare = rewriter.operatorsOf(parsed)
        const placed = `${transform(parsed.state.matrix)} ${bare}`
        return [objects[i], { alone: rewriter.alone(i), bare, placed }]
      })
    )
  }

  /** Falls back to PDFium's regenerated stream, which keeps the appearance but loses some structure. */
  private takeOver(page: LoadedPage): void {
    writeContent(this.engine, page)
    const { text, resources } = this.imports.pagesOf(page.docPtr, this.ownUpTo)(0)
    this.stream.set(text, resources)
  }
}

function loadPage({ m }: PdfEngine, docPtr: number): LoadedPage & { edits: PageEdits } {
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
