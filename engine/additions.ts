// New content for pages. PDFium writes a page's whole content anew for every addition, which not all
// colours survive, and looks at every object of the file each time. So additions are drawn in a small
// PDF of their own, then put over or under the content of their pages, which stays as it is.
import { unzlibSync, zlibSync } from 'fflate'
import { stateBalance } from './content-stream'
import type { Placement } from './content-types'
import { isActive } from './drawing'
import { forgetFonts } from './fonts'
import { type DocState, EngineHost } from './host'
import { setObjectsActive } from './object-edits'
import { editPage, objectsOf } from './page-edit'
import { type PdfDict, type PdfValue, Ref, toBytes, tokens, toText, writeValue } from './pdf-syntax'
import { Inserter } from './placing'
import { SavedFile, type SavedObject } from './saved-file'

/** In larger files, writing one page anew costs less than another copy of the file. */
const MAX_FILE = 200_000_000

const waiting = new WeakMap<DocState, Additions>()

EngineHost.closeHooks.push((host, id) => waiting.get(host.peek(id))?.close())

/** Draws something new on a page: over its content, or under it when the placement says so. */
export function addToPage<T>(
  host: EngineHost,
  id: string,
  page: number,
  placement: Placement,
  draw: (inserter: Inserter) => T
): T {
  host.page(id, page)
  const additions = waiting.get(host.peek(id)) ?? begin(host, id)
  return additions
    ? additions.add(page, placement, draw)
    : editPage(host, id, page, ctx => draw(new Inserter(host, ctx, placement)))
}

/**
 * None when PDFium has to write the pages itself: what it encrypts, and signed files, which keep
 * their first version in front.
 */
function begin(host: EngineHost, id: string): Additions | null {
  const docPtr = host.e.cache.getContext(id)!.docPtr
  const { size } = host.peek(id)
  if (size > MAX_FILE || host.m.EPDF_IsEncrypted(docPtr) || host.signedCount(docPtr)) return null
  const additions = new Additions(host, id, new SavedFile(host.written(id)))
  const state = host.peek(id)
  waiting.set(state, additions)
  state.settle = () => {
    waiting.delete(state)
    additions.settle()
  }
  return additions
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

class Additions {
  private docPtr: number
  private sheets: Sheet[] = []
  private next: number
  private readonly objects = new Map<number, SavedObject>()
  /** Where the small PDF's objects went, by their numbers there. */
  private readonly taken = new Map<number, Ref>()
  private readonly byContent = new Map<string, Ref>()
  private readonly pages = new Map<number, PageAdditions>()

  constructor(
    private readonly host: EngineHost,
    private readonly id: string,
    private readonly file: SavedFile
  ) {
    this.docPtr = host.m.FPDF_CreateNewDocument()
    this.next = Number(file.trailer.get('Size'))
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

  /** The value with all that it refers to, as objects of the document. */
  private copy(file: SavedFile, value: PdfValue): PdfValue {
    if (typeof value === 'string') return value
    if (Array.isArray(value)) return value.map(item => this.copy(file, item))
    if (value instanceof Map)
      return new Map(Array.from(value, ([key, item]) => [key, this.copy(file, item)]))
    const known = this.taken.get(value.num)
    if (known) return known
    const object = file.object(value.num)
    if (!object) return 'null'
    const ref = new Ref(this.next++)
    this.taken.set(value.num, ref)
    const copy = { value: this.copy(file, object.value), data: object.data?.slice() }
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
      const num = host.page(id, page).objectNumber!
      const dict = new Map(dictOf(this.file, new Ref(num)))
      const own = contentsOf(this.file, dict)
      const { missing, open } = this.balanceOf(own)
      const before = missing ? this.stream('q\n'.repeat(missing + 1)) : keep
      const after = open ? this.stream('\nQ'.repeat(open + 1)) : bringBack
      const around = own.length ? [before, ...own, after] : []
      dict.set('Contents', [...additions.under, ...around, ...additions.over])
      dict.set('Resources', this.mergedResources(dict, additions.resources))
      this.objects.set(num, { value: dict })
    }
    host.reload(id, this.file.with(this.objects))
    for (const { page, ks } of hidden) setObjectsActive(host, id, page, ks, false)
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
    let owner: PdfDict = page
    while (!owner.has('Resources') && owner.has('Parent'))
      owner = dictOf(this.file, owner.get('Parent'))
    const merged = new Map(dictOf(this.file, owner.get('Resources')))
    for (const [kind, entries] of added)
      merged.set(kind, new Map([...dictOf(this.file, merged.get(kind)), ...entries]))
    return merged
  }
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
