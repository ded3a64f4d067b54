// Writing changed page content into a document. PDFium can only write a page's whole content anew, which
// not all colours survive, and looks at every object of the file while it does. So pages are changed in
// small PDFs of their own, and what is new is put into the document's file: the content of other pages,
// and of pages that are only added to, stays as it is.
import { unzlibSync, zlibSync } from 'fflate'
import { stateBalance } from './content-stream'
import type { Placement } from './content-types'
import { isActive } from './drawing'
import { forgetFonts } from './fonts'
import { type DocState, EngineHost } from './host'
import { type LoadedPage, objectsOf, resetTextPage, writeContent } from './loaded-page'
import { holdPage } from './page-hold'
import { type PdfDict, type PdfValue, Ref, toBytes, tokens, toText, writeValue } from './pdf-syntax'
import { Inserter } from './placing'
import { SavedFile, type SavedObject, writeObjects } from './saved-file'

/** Writers whose changes are not in their documents yet. */
const waiting = new WeakMap<DocState, ContentWriter>()

EngineHost.closeHooks.push((host, id) => waitingWriter(host, id)?.close())

export function waitingWriter(host: EngineHost, id: string): ContentWriter | undefined {
  return waiting.get(host.peek(id))
}

interface PageAdditions {
  under: Ref[]
  over: Ref[]
  /** By kind and name. */
  resources: Map<string, PdfDict>
  /** How far the page's own objects move up. */
  objectsUnder: number
}

/** One addition, drawn on a page of its own in the small PDF. */
interface Sheet {
  page: number
  behind: boolean
  /** How many objects are on it. */
  count: number
}

/** PDFium looks at all of the small PDF for each addition, so it isn't left to grow. */
const MAX_SHEETS = 32

export class ContentWriter {
  /**
   * A writer for the document as it is now. Its changes wait until something else is asked of the
   * document, so that a run of them costs one new file.
   */
  static start(host: EngineHost, id: string): ContentWriter {
    const writer = new ContentWriter(host, id, new SavedFile(host.written(id)))
    const state = host.peek(id)
    waiting.set(state, writer)
    state.settle = () => {
      waiting.delete(state)
      writer.settle()
    }
    return writer
  }

  private docPtr: number
  private sheets: Sheet[] = []
  private next: number
  private readonly objects = new Map<number, SavedObject>()
  /** Where the small PDF's objects went, by their numbers there. */
  private readonly taken = new Map<number, Ref>()
  private readonly byContent = new Map<string, Ref>()
  private readonly pages = new Map<number, PageAdditions>()
  private readonly rewritten = new Set<number>()
  /** Object numbers from here on are new to the document. */
  private readonly size: number

  private constructor(
    private readonly host: EngineHost,
    private readonly id: string,
    private readonly file: SavedFile
  ) {
    this.docPtr = host.m.FPDF_CreateNewDocument()
    this.size = Number(file.trailer.get('Size'))
    this.next = this.size
  }

  hasChanged(page: number): boolean {
    return this.pages.has(page) || this.rewritten.has(page)
  }

  close(): void {
    forgetFonts(this.host, this.docPtr)
    this.host.m.FPDF_CloseDocument(this.docPtr)
  }

  add<T>(page: number, { mark, behind }: Placement, draw: (inserter: Inserter) => T): T {
    const { m } = this.host
    if (this.sheets.length === MAX_SHEETS) {
      this.collect()
      this.close()
      this.docPtr = m.FPDF_CreateNewDocument()
    }
    const index = this.sheets.length
    const pagePtr = m.FPDFPage_New(this.docPtr, index, 612, 792)
    try {
      const inserter = new Inserter(this.host, { docPtr: this.docPtr, pagePtr }, { mark })
      const result = draw(inserter)
      if (inserter.count) {
        if (!m.FPDFPage_GenerateContent(pagePtr))
          throw new Error('Vellumora could not write the page.')
        this.sheets.push({ page, behind: !!behind, count: inserter.count })
      }
      return result
    } finally {
      m.FPDF_ClosePage(pagePtr)
      if (this.sheets.length === index) m.FPDFPage_Delete(this.docPtr, index)
    }
  }

  /** Changes the objects of a page, in a small PDF that has them under the same numbers. */
  edit<T>(page: number, source: number, change: (page: LoadedPage, source: LoadedPage) => T): T {
    const { host } = this
    const { m, mem } = host
    const pages = [...new Set([page, source])]
    const bytes = this.extract(pages)
    const filePtr = mem.alloc(bytes.length)
    mem.write(filePtr, bytes)
    const docPtr = m.FPDF_LoadMemDocument(filePtr, bytes.length, '')
    const loaded = docPtr ? pages.map((_, index) => loadPage(host, docPtr, index)) : []
    try {
      if (!loaded[0]?.pagePtr) throw new Error('Vellumora could not write the page.')
      const result = change(loaded[0], loaded[loaded.length - 1])
      writeContent(host, loaded[0])
      this.takePage(page, new SavedFile(host.write(docPtr)))
      return result
    } finally {
      for (const one of loaded) {
        resetTextPage(host, one)
        m.FPDF_ClosePage(one.pagePtr)
      }
      forgetFonts(host, docPtr)
      if (docPtr) m.FPDF_CloseDocument(docPtr)
      mem.free(filePtr)
    }
  }

  private numberOf(page: number): number {
    return this.host.page(this.id, page).objectNumber!
  }

  /** A PDF of these pages and all that they show. */
  private extract(pages: number[]): Uint8Array {
    const objects = new Map<number, SavedObject>()
    const include = (value: PdfValue): void => {
      if (Array.isArray(value)) value.forEach(include)
      else if (value instanceof Map)
        for (const [key, item] of value) {
          if (key !== 'Parent') include(item)
        }
      else if (value instanceof Ref && !objects.has(value.num)) {
        const object = this.file.object(value.num)
        if (!object || isStructure(object.value)) return
        objects.set(value.num, object)
        include(object.value)
      }
    }
    const tree = new Ref(this.size)
    const catalog = new Ref(this.size + 1)
    for (const page of pages) {
      const own = dictOf(this.file, new Ref(this.numberOf(page)))
      const dict: PdfDict = new Map<string, PdfValue>([
        ['Type', '/Page'],
        ['Parent', tree],
        ['Resources', this.resourcesOf(own)]
      ])
      for (const key of ['Contents', 'MediaBox', 'CropBox', 'Rotate', 'UserUnit', 'Group']) {
        const value = this.inherited(own, key)
        if (value !== undefined) dict.set(key, value)
      }
      include(dict)
      objects.set(this.numberOf(page), { value: dict })
    }
    const kids = pages.map(page => new Ref(this.numberOf(page)))
    objects.set(tree.num, {
      value: new Map<string, PdfValue>([
        ['Type', '/Pages'],
        ['Count', String(kids.length)],
        ['Kids', kids]
      ])
    })
    objects.set(catalog.num, {
      value: new Map<string, PdfValue>([
        ['Type', '/Catalog'],
        ['Pages', tree]
      ])
    })
    const trailer: PdfDict = new Map<string, PdfValue>([
      ['Root', catalog],
      ['Size', String(catalog.num + 1)]
    ])
    return writeObjects(toBytes('%PDF-1.7\n'), objects, trailer)
  }

  /** Takes over the first page of such a PDF. */
  private takePage(page: number, file: SavedFile): void {
    const num = this.numberOf(page)
    const changed = dictOf(file, new Ref(num))
    const dict = new Map(dictOf(this.file, new Ref(num)))
    this.taken.clear()
    const resources = new Map(
      Array.from(dictOf(file, changed.get('Resources')), ([kind, entries]) => [
        kind,
        this.copy(file, file.resolve(entries)!, this.size)
      ])
    )
    const content = contentsOf(file, changed).map(ref => toText(decoded(file.object(ref.num)!)!))
    dict.set('Contents', content.length ? this.stream(content.join('\n')) : [])
    dict.set('Resources', resources)
    this.objects.set(num, { value: dict })
    this.rewritten.add(page)
  }

  /** Takes over what is drawn on the sheets. */
  private collect(): void {
    if (!this.sheets.length) return
    const file = new SavedFile(this.host.write(this.docPtr))
    this.taken.clear()
    this.sheets.forEach((sheet, index) => {
      const num = this.host.m.EPDFDoc_GetPageObjectNumberByIndex(this.docPtr, index)
      this.take(sheet, file, dictOf(file, new Ref(num)))
    })
    this.sheets = []
  }

  private take({ page, behind, count }: Sheet, file: SavedFile, drawn: PdfDict): void {
    const additions: PageAdditions = this.pages.get(page) ?? {
      under: [],
      over: [],
      resources: new Map(),
      objectsUnder: 0
    }
    this.pages.set(page, additions)
    const names = new Map<string, string>()
    for (const [kind, entries] of dictOf(file, drawn.get('Resources'))) {
      if (kind === 'ProcSet') continue
      const resources = additions.resources.get(kind) ?? new Map()
      additions.resources.set(kind, resources)
      for (const [name, value] of dictOf(file, entries)) {
        const ref = this.copy(file, value)
        // Object numbers are unique in the file, so these names are new on every page.
        const newName = `Velm${kind}${ref instanceof Ref ? ref.num : this.next++}`
        names.set(`/${name}`, `/${newName}`)
        resources.set(newName, ref)
      }
    }
    const content = contentsOf(file, drawn).map(ref => toText(decoded(file.object(ref.num)!)!))
    const text = Array.from(tokens(content.join('\n')), token => names.get(token) ?? token).join('')
    if (behind) {
      additions.under.push(this.stream(text))
      additions.objectsUnder += count
    } else additions.over.push(this.stream(text))
  }

  private write(object: SavedObject): Ref {
    const ref = new Ref(this.next++)
    this.objects.set(ref.num, object)
    return ref
  }

  private stream(text: string): Ref {
    const data = zlibSync(toBytes(text))
    const value: PdfDict = new Map([
      ['Filter', '/FlateDecode'],
      ['Length', String(data.length)]
    ])
    return this.write({ value, data })
  }

  /**
   * The value with all that it refers to, as objects of the document. Those below `newFrom` are the
   * document's own.
   */
  private copy(file: SavedFile, value: PdfValue, newFrom = 0): PdfValue {
    if (typeof value === 'string') return value
    if (Array.isArray(value)) return value.map(item => this.copy(file, item, newFrom))
    if (value instanceof Map)
      return new Map(Array.from(value, ([key, item]) => [key, this.copy(file, item, newFrom)]))
    if (value.num < newFrom) return value
    const known = this.taken.get(value.num)
    if (known) return known
    const object = file.object(value.num)
    if (!object) return 'null'
    const ref = new Ref(this.next++)
    this.taken.set(value.num, ref)
    const copy = { value: this.copy(file, object.value, newFrom), data: object.data?.slice() }
    // The same picture on a hundred pages is stored once.
    const content = `${writeValue(copy.value)} ${hash(copy.data)}`
    const same = this.byContent.get(content)
    if (same && equal(this.objects.get(same.num)!.data, copy.data)) {
      this.taken.set(value.num, same)
      return same
    }
    this.byContent.set(content, ref)
    this.objects.set(ref.num, copy)
    return ref
  }

  /** Puts the additions into the document. */
  settle(): void {
    const { host, id } = this
    this.collect()
    this.close()
    const { hold } = host.peek(id)
    const hidden = Array.from(hold, ([page, ctx]) => {
      const moved = this.pages.get(page)?.objectsUnder ?? 0
      const ks = objectsOf(host, ctx).flatMap((object, k) =>
        isActive(host, object) ? [] : [k + moved]
      )
      return { page, ks }
    })
    const keep = this.stream('q\n')
    const bringBack = this.stream('\nQ\n')
    for (const [page, additions] of this.pages) {
      const num = this.numberOf(page)
      const dict = new Map((this.objects.get(num) ?? this.file.object(num)!).value as PdfDict)
      const own = contentsOf(this.file, dict)
      const { missing, open } = this.balanceOf(own)
      const before = missing ? this.stream('q\n'.repeat(missing + 1)) : keep
      const after = open ? this.stream('\nQ'.repeat(open + 1)) : bringBack
      const around = own.length ? [before, ...own, after] : []
      dict.set('Contents', [...additions.under, ...around, ...additions.over])
      dict.set('Resources', this.mergedResources(dict, additions.resources))
      this.objects.set(num, { value: dict })
    }
    host.reload(id, this.file.with(this.objects), true)
    for (const { page, ks } of hidden) {
      const objects = objectsOf(host, holdPage(host, id, page))
      for (const k of ks) host.m.FPDFPageObj_SetIsActive(objects[k], false)
    }
  }

  private balanceOf(contents: Ref[]) {
    const parts = contents.map(ref => {
      const object = this.file.object(ref.num)
      return object && decoded(object)
    })
    const all = new Uint8Array(parts.reduce((sum, part) => sum + (part?.length ?? 0) + 1, 0)).fill(
      32
    )
    let at = 0
    for (const part of parts) {
      if (part) all.set(part, at)
      at += (part?.length ?? 0) + 1
    }
    return stateBalance(all)
  }

  /** The page's own resources, no longer shared with other pages, and the new ones. */
  private mergedResources(page: PdfDict, added: Map<string, PdfDict>): PdfDict {
    const merged = this.resourcesOf(page)
    for (const [kind, entries] of added)
      merged.set(kind, new Map([...dictOf(this.file, merged.get(kind)), ...entries]))
    return merged
  }

  /** A page's resources with nothing but single fonts, pictures and the like in objects of their own. */
  private resourcesOf(page: PdfDict): PdfDict {
    const resources = dictOf(this.file, this.inherited(page, 'Resources'))
    return new Map(Array.from(resources, ([kind, value]) => [kind, this.file.resolve(value)!]))
  }

  private inherited(page: PdfDict, key: string): PdfValue | undefined {
    let owner = page
    while (!owner.has(key) && owner.has('Parent')) owner = dictOf(this.file, owner.get('Parent'))
    return owner.get(key)
  }
}

function loadPage({ m }: EngineHost, docPtr: number, pageIdx: number): LoadedPage {
  const pagePtr = m.FPDF_LoadPage(docPtr, pageIdx)
  return {
    docPtr,
    pageIdx,
    pagePtr,
    getTextPage() {
      this.textPagePtr ??= m.FPDFText_LoadPage(pagePtr)
      return this.textPagePtr
    }
  }
}

/** Whether a value belongs to the document's frame and not to what a page shows. */
function isStructure(value: PdfValue): boolean {
  const type = value instanceof Map ? value.get('Type') : undefined
  return type === '/Page' || type === '/Pages' || type === '/Catalog'
}

function dictOf(file: SavedFile, value: PdfValue | undefined): PdfDict {
  const dict = file.resolve(value)
  return dict instanceof Map ? dict : new Map()
}

/** The streams of a page's content, in order. */
function contentsOf(file: SavedFile, page: PdfDict): Ref[] {
  const contents = page.get('Contents')
  const list = file.resolve(contents)
  return (Array.isArray(list) ? list : [contents]).filter(item => item instanceof Ref)
}

/** What a stream says, or undefined when its encoding is a rare one or broken. */
function decoded({ value, data }: SavedObject): Uint8Array | undefined {
  const filter = value instanceof Map ? value.get('Filter') : undefined
  const name = Array.isArray(filter) && filter.length === 1 ? filter[0] : filter
  if (!filter) return data
  try {
    return data && name === '/FlateDecode' ? unzlibSync(data) : undefined
  } catch {
    return undefined
  }
}

function hash(data: Uint8Array = new Uint8Array()): number {
  let value = data.length
  for (const byte of data) value = Math.imul(value ^ byte, 16777619)
  return value
}

function equal(a: Uint8Array | undefined, b: Uint8Array | undefined): boolean {
  return a?.length === b?.length && (!a || a.every((byte, i) => byte === b![i]))
}
