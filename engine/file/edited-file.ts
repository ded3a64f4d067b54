// A parsed PDF file plus pending changes to its objects, which `finish` appends as an incremental update.
import { zlibSync } from 'fflate'
import { equal } from '../../common/crypto/bytes'
import { IDENTITY, type Matrix } from '../../common/matrix'
import type { PdfEngine } from '../pdf-engine'
import { type Bounds, boundsOf } from '../polygons'
import { withTempDoc } from '../temp-doc'
import { FileVersion } from './file-version'
import { fullSave } from './full-save'
import { inflate } from './inflate'
import { type PdfDict, type PdfValue, Ref, toBytes, toText } from './pdf-syntax'
import { openSaved, type SavedFile, type SavedObject, writeObjects } from './saved-file'

export class EditedFile {
  private readonly file: SavedFile
  /** New and changed objects by their numbers. */
  readonly changed = new Map<number, SavedObject>()
  /** Objects as they are in the file; whoever changes one sets a new one in its place. */
  private readonly read = new Map<number, SavedObject | null>()
  private readonly shared = new Map<string, Ref>()
  /** Object numbers from here on are new. */
  readonly size: number
  private next: number

  constructor(
    private readonly engine: PdfEngine,
    file: Uint8Array | FileVersion,
    password = ''
  ) {
    this.file = openSaved(file, password)
    this.size = this.next = this.file.size
  }

  /** The file without the pending changes, and without encryption. */
  get unencrypted(): FileVersion {
    return this.trailer.has('Encrypt')
      ? FileVersion.of(fullSave(this.file, { decrypt: true }))
      : this.file.bytes
  }

  /** Whether it has its objects in object streams, as far as they may lie there. */
  get isPacked(): boolean {
    return this.file.hasXrefStream
  }

  /** The first number that no object has. */
  get end(): number {
    return this.next
  }

  /** New objects get no lower number than this from now on. */
  skipTo(num: number): void {
    this.next = Math.max(this.next, num)
  }

  get trailer(): PdfDict {
    return this.file.trailer
  }

  /** The document catalog: the trailer's /Root. */
  get catalog(): PdfDict {
    return this.dict(this.trailer.get('Root'))
  }

  object(num: number): SavedObject | null {
    const changed = this.changed.get(num)
    if (changed) return changed
    let object = this.read.get(num)
    if (object === undefined) {
      object = this.file.object(num)
      this.read.set(num, object)
    }
    return object
  }

  /** False for an object that surely hasn't this name in it. */
  mayMention(num: number, name: string): boolean {
    return this.changed.has(num) || this.file.mayMention(num, name)
  }

  /** Follows indirect references to the direct value. */
  resolve(value: PdfValue | undefined): PdfValue | undefined {
    let found = value
    for (let steps = 0; found instanceof Ref && steps < 10; steps++)
      found = this.object(found.num)?.value
    return found
  }

  /** The entries of a dictionary or stream; none when the value is something else. */
  dict(value: PdfValue | undefined): PdfDict {
    const found = this.resolve(value)
    return found instanceof Map ? found : new Map()
  }

  list(value: PdfValue | undefined): PdfValue[] {
    const found = this.resolve(value)
    return Array.isArray(found) ? found : []
  }

  /** An array's elements; any other value counts as an array of one. */
  items(value: PdfValue | undefined): PdfValue[] {
    const found = this.resolve(value)
    if (Array.isArray(found)) return found
    return value === undefined ? [] : [value]
  }

  numbers(value: PdfValue | undefined): number[] {
    return this.list(value).map(item => Number(this.resolve(item)) || 0)
  }

  /** The sides of a rectangle, of which a file may name any two opposite corners. */
  box(value: PdfValue | undefined): Bounds {
    const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = this.numbers(value)
    return boundsOf([
      [x1, y1],
      [x2, y2]
    ])
  }

  /** A matrix; the identity when it is missing or malformed. */
  matrix(value: PdfValue | undefined): Matrix {
    const numbers = this.numbers(value)
    return numbers.length === 6 ? (numbers as Matrix) : IDENTITY
  }

  stream(value: PdfValue | undefined): SavedObject | null {
    const object = value instanceof Ref ? this.object(value.num) : null
    return object?.data ? object : null
  }

  /** The decoded data of a stream that names a crypt filter of its own; null for any other. */
  underCryptFilter(value: PdfValue | undefined): Uint8Array | null {
    const stream = value instanceof Ref && this.file.withoutCryptFilter(value.num)
    return stream ? this.decoded(stream) : null
  }

  /** An inheritable entry of a page or field, looked up along its /Parent chain. */
  inherited(page: PdfDict, key: string): PdfValue | undefined {
    let owner = page
    for (let steps = 0; !owner.has(key) && owner.has('Parent') && steps < 100; steps++)
      owner = this.dict(owner.get('Parent'))
    return owner.get(key)
  }

  set(num: number, value: PdfValue, data?: Uint8Array): void {
    this.changed.set(num, { value, data })
  }

  add(value: PdfValue, data?: Uint8Array): Ref {
    const ref = new Ref(this.next++)
    this.set(ref.num, value, data)
    return ref
  }

  /** A new stream with these entries; its data is Flate-compressed. */
  addCompressed(entries: PdfDict, content: string | Uint8Array): Ref {
    const ref = new Ref(this.next++)
    this.setCompressed(ref.num, entries, content)
    return ref
  }

  /** The same in the place of an object. */
  setCompressed(num: number, entries: PdfDict, content: string | Uint8Array): void {
    const plain = typeof content === 'string' ? toBytes(content) : content
    const data = zlibSync(plain, { level: plain.length > LONG_STREAM ? 3 : 6 })
    const dict = new Map(entries)
    for (const key of ['DecodeParms', 'DP', 'F', 'FFilter', 'FDecodeParms', 'DL']) dict.delete(key)
    dict.set('Filter', '/FlateDecode').set('Length', String(data.length))
    this.set(num, dict, data)
  }

  /** A short content stream that many pages share, added once. */
  addShared(operators: string): Ref {
    const ref = this.shared.get(operators) ?? this.addCompressed(new Map(), operators)
    this.shared.set(operators, ref)
    return ref
  }

  /** A content stream, or an array of them, decoded and concatenated. */
  joined(contents: PdfValue | undefined): string {
    return this.items(contents)
      .map(part => this.stream(part))
      .map(stream => (stream ? toText(this.decoded(stream)) : ''))
      .join('\n')
  }

  /** The file with all changes. */
  finish(): Uint8Array<ArrayBuffer> {
    return this.update().whole()
  }

  /** The same without a copy of what was there before. */
  update(): FileVersion {
    return this.file.updatedWith(this.changed)
  }

  /** A stream's data with its filters undone. Image codecs (DCT, JPX, JBIG2, CCITT) stay encoded. */
  decoded({ value, data = new Uint8Array() }: SavedObject): Uint8Array {
    const dict = this.dict(value)
    const filter = this.resolve(dict.get('Filter'))
    if (!filter || (Array.isArray(filter) && !filter.length)) return data
    if (String(filter) === '/FlateDecode' && !this.resolve(dict.get('DecodeParms')))
      try {
        return inflate(data)
      } catch {
        // PDFium reads broken data as far as it goes.
      }
    return this.decodedByPdfium(dict, data)
  }

  /**
   * Whether readers agree on what a stream without other filters than Flate holds. Behind a fault in the data
   * zlib stops, and others go on.
   */
  isDecodedAlike({ value, data = new Uint8Array() }: SavedObject): boolean {
    if (!this.items(this.dict(value).get('Filter')).length) return true
    try {
      const plain = inflate(data)
      // PDFium hands out data as it is when it holds nothing.
      const expected = plain.length ? plain : data
      return equal(expected, this.decodedByPdfium(dictionary({ Filter: '/FlateDecode' }), data))
    } catch {
      return false
    }
  }

  /** PDFium exposes its filters only for embedded files, so the stream poses as one. */
  private decodedByPdfium(dict: PdfDict, data: Uint8Array): Uint8Array {
    const { m, mem } = this.engine
    const value: PdfDict = new Map([['Length', String(data.length)]])
    for (const key of ['Filter', 'DecodeParms'])
      if (dict.has(key)) value.set(key, this.resolve(dict.get(key))!)
    const attach = (add: AddObject) => {
      const file = dictionary({ F: '(a)', EF: dictionary({ F: add(value, data) }) })
      const names = dictionary({ EmbeddedFiles: dictionary({ Names: ['(a)', file] }) })
      return { root: dictionary({ Names: names }) }
    }
    return this.asPdf(attach, docPtr => {
      const file = m.FPDFDoc_GetAttachment(docPtr, 0)
      return mem.with(4, sizePtr => {
        const size = m.FPDFAttachment_GetFile(file, 0, 0, sizePtr) ? mem.u32(sizePtr) : 0
        return mem.with(size, ptr => {
          m.FPDFAttachment_GetFile(file, ptr, size, sizePtr)
          return mem.read(ptr, size)
        })
      })
    })
  }

  /**
   * Runs `use` with a small PDF of one page, or several, and all that they refer to. `make` gives the
   * entries of the pages and of the catalog, and may add objects for this PDF alone.
   */
  asPdf<T>(make: (add: AddObject) => SmallPdf, use: (docPtr: number) => T): T {
    return withTempDoc(this.engine, this.smallPdf(make), '', use)
  }

  /** The same as a file. */
  smallPdf(make: (add: AddObject) => SmallPdf): Uint8Array<ArrayBuffer> {
    let next = this.next
    const objects = new Map<number, SavedObject>()
    const include = (value: PdfValue): void => {
      if (Array.isArray(value)) value.forEach(include)
      else if (value instanceof Map)
        for (const [key, item] of value) {
          if (key !== 'Parent') include(item)
        }
      else if (value instanceof Ref && !objects.has(value.num)) {
        const object = this.object(value.num)
        if (!object) return
        objects.set(value.num, object)
        include(object.value)
      }
    }
    const add: AddObject = (value, data) => {
      const ref = new Ref(next++)
      objects.set(ref.num, { value, data })
      include(value)
      return ref
    }
    const { page = new Map(), pages = [page], root = new Map() } = make(add)
    const tree = new Ref(next++)
    const kids = pages.map(own => add(new Map([...own, ['Type', '/Page'], ['Parent', tree]])))
    const catalog = add(new Map([...root, ['Type', '/Catalog'], ['Pages', tree]]))
    const value = dictionary({ Type: '/Pages', Count: String(pages.length), Kids: kids })
    objects.set(tree.num, { value })
    const trailer = dictionary({ Root: catalog, Size: String(next) })
    return writeObjects(toBytes('%PDF-1.7\n'), objects, trailer)
  }
}

interface SmallPdf {
  page?: PdfDict
  pages?: PdfDict[]
  root?: PdfDict
}

/** A longer one is compressed in half the time, to nineteen twentieths of what would be saved. */
const LONG_STREAM = 1 << 20

/** Adds an indirect object and returns a reference to it. */
export type AddObject = (value: PdfValue, data?: Uint8Array) => Ref

/** A resource by its name operand in a content stream, such as "/F1". */
export function named(entries: PdfDict, name: string): PdfValue | undefined {
  const exact = entries.get(name.slice(1))
  if (exact !== undefined) return exact
  for (const [key, value] of entries)
    if (decodeName(key) === decodeName(name.slice(1))) return value
  return undefined
}

/** A name with its #xx escapes decoded (ISO 32000-1, 7.3.5). */
export function decodeName(name: string): string {
  return name.replace(/#([0-9a-f]{2})/gi, (_, hex) => String.fromCharCode(Number.parseInt(hex, 16)))
}

/** What a name says. Names are meant to be UTF-8; older programs wrote Latin-1. */
export function textOfName(name: string): string {
  const bytes = decodeName(name)
  const utf8 = new TextDecoder().decode(toBytes(bytes))
  return utf8.includes('\ufffd') ? bytes : utf8
}

export function dictionary(entries: Record<string, PdfValue>): PdfDict {
  return new Map(Object.entries(entries))
}
