// Copies objects with all that they refer to: from another file, or beside themselves.

import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, writeValue } from '../file/pdf-syntax'
import type { SavedObject } from '../file/saved-file'
import { CopiedLayers } from './copied-layers'
import { CopiedLinks } from './copied-links'

const NOTHING = 'null'

/** By these, a document finds the tags of what is shown. */
const TAG_NUMBERS = new Set(['StructParents', 'StructParent'])

/** Objects that mean the same wherever they are used. */
const COMMON = new Set(['/Font', '/FontDescriptor', '/Encoding', '/OCG', '/OCMD', '/EmbeddedFile'])
/** What makes up a document, and never belongs to a page. */
const FRAME = new Set([
  '/Page',
  '/Pages',
  '/Catalog',
  '/Outlines',
  '/StructTreeRoot',
  '/StructElem'
])

export class FileCopier {
  readonly links: CopiedLinks
  readonly layers: CopiedLayers
  /** Copies that pages share: content, fonts, pictures. */
  private readonly shared = new Map<number, Ref>()
  /** Copies that belong to one run of pages. */
  private own = new Map<number, Ref>()
  private waiting: (() => void)[] = []

  constructor(
    readonly from: EditedFile,
    readonly to: EditedFile,
    /** Both files are the same document: what can be shared stays where it is. */
    readonly beside = false,
    /** Streams that were copied before, by what they hold: the same font or picture is stored once. */
    private readonly streams = new Map<string, Ref>()
  ) {
    this.links = new CopiedLinks(from)
    this.layers = new CopiedLayers(from, to)
  }

  /** From here on, pages and what belongs to them are copied anew. */
  startRun(): void {
    this.own = new Map()
  }

  /** Makes room for the copy of an object, to which others may refer at once. */
  reserve({ num }: Ref): Ref {
    const known = this.own.get(num)
    if (known) return known
    const ref = this.to.add(NOTHING)
    this.own.set(num, ref)
    return ref
  }

  copyOf(value: PdfValue | undefined): Ref | undefined {
    return value instanceof Ref ? this.own.get(value.num) : undefined
  }

  write(original: Ref, value: PdfDict): void {
    this.to.set(this.reserve(original).num, value)
  }

  /** A value as the other file has it. What pages share is copied once. */
  copy(value: PdfValue, shared = false): PdfValue {
    if (typeof value === 'string') return value
    if (value instanceof Ref) return this.copyObject(value, shared)
    if (Array.isArray(value)) return value.map(item => this.copy(item, shared))
    return this.copyDict(value, shared)
  }

  /** Copies what the values refer to; one at a time, because chains of objects can be long. */
  finishRun(): void {
    for (let next = this.waiting.pop(); next; next = this.waiting.pop()) next()
  }

  finish(): void {
    this.finishRun()
    this.layers.join()
  }

  private copyDict(dict: PdfDict, shared: boolean): PdfDict {
    const copy: PdfDict = new Map()
    for (const [key, value] of dict) {
      if (TAG_NUMBERS.has(key)) continue
      const leads = key === 'Dest' || (key === 'D' && dict.get('S') === '/GoTo')
      const copied =
        leads && !this.beside ? this.links.destination(value, this) : this.copy(value, shared)
      if (copied !== undefined && copied !== NOTHING) copy.set(key, copied)
    }
    return copy
  }

  private copyObject(ref: Ref, shared: boolean): PdfValue {
    const own = this.own.get(ref.num)
    if (own) return own
    const object = this.from.object(ref.num)
    if (!object) return NOTHING
    const isOther = belongsElsewhere(object.value)
    if (this.beside && (isOther || shared || isCommon(object))) return ref
    if (isOther) return NOTHING
    const copies = shared || isCommon(object) ? this.shared : this.own
    const known = copies.get(ref.num)
    if (known) return known
    const isLayer = typeOf(object.value) === '/OCG'
    const content = copies === this.shared ? contentOf(object) : undefined
    const same = isLayer ? this.layers.find(ref) : content && this.streams.get(content)
    const copy = same || this.to.add(NOTHING)
    copies.set(ref.num, copy)
    if (same) return same
    if (content) this.streams.set(content, copy)
    if (isLayer) this.layers.add(ref, copy)
    this.waiting.push(() => this.writeObject(copy, object, copies === this.shared))
    return copy
  }

  private writeObject({ num }: Ref, { value, data }: SavedObject, shared: boolean): void {
    const copy = this.copy(value, shared)
    if (data && copy instanceof Map) copy.set('Length', String(data.length))
    this.to.set(num, copy, data)
  }
}

/** What tells a stream from others; nothing for one that refers to other objects. */
function contentOf({ value, data }: SavedObject): string | undefined {
  if (!data || !(value instanceof Map)) return undefined
  const entries = writeValue(new Map(value).set('Length', String(data.length)))
  if (/ \d+ R\b/.test(entries)) return undefined
  let [a, b] = [0, 0]
  for (const byte of data) {
    a = Math.imul(a ^ byte, 16777619)
    b = Math.imul(b + byte, 0x5bd1e995) ^ (b >>> 15)
  }
  return `${entries} ${a} ${b}`
}

function typeOf(value: PdfValue): PdfValue | undefined {
  return value instanceof Map ? value.get('Type') : undefined
}

function isCommon({ value, data }: SavedObject): boolean {
  // Drawings can change with what shows them.
  if (data) return value instanceof Map && !value.has('BBox')
  return COMMON.has(String(typeOf(value)))
}

/** Whether an object is a part of the document, or of a page that isn't copied. */
function belongsElsewhere(value: PdfValue): boolean {
  if (!(value instanceof Map)) return false
  const isAnnotation = value.has('Subtype') && value.has('Rect')
  const isField = value.has('FT') || (value.has('Kids') && value.has('T'))
  return isAnnotation || isField || FRAME.has(String(value.get('Type')))
}
