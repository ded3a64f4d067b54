// Deep copies of PDF objects, from another file or within one.

import type { EditedFile } from '../../file/edited-file'
import { type PdfDict, type PdfValue, Ref, writeValue } from '../../file/pdf-syntax'
import type { SavedObject } from '../../file/saved-file'
import { CopiedDestinations } from './copied-destinations'
import { CopiedLayers } from './copied-layers'

const NULL = 'null'

/** Keys into the parent tree, which are valid in the source only. */
const PARENT_TREE_KEYS = new Set(['StructParents', 'StructParent'])

/** Types of objects that all copied pages can share. */
const SHAREABLE = new Set([
  '/Font',
  '/FontDescriptor',
  '/Encoding',
  '/OCG',
  '/OCMD',
  '/EmbeddedFile'
])
/** Types of document-level objects, which are never copied along with a page. */
const DOCUMENT_LEVEL = new Set([
  '/Page',
  '/Pages',
  '/Catalog',
  '/Outlines',
  '/StructTreeRoot',
  '/StructElem'
])

export class ObjectCopier {
  readonly destinations: CopiedDestinations
  readonly layers: CopiedLayers
  /** Copies that all pages share: content streams, fonts, image XObjects. */
  private readonly shared = new Map<number, Ref>()
  /** Copies that belong to one run of pages. */
  private own = new Map<number, Ref>()
  private pending: (() => void)[] = []

  constructor(
    readonly from: EditedFile,
    readonly to: EditedFile,
    /** Source and target are one document, so shareable objects are referenced, not copied. */
    readonly sameDocument = false,
    /** Streams copied before, by fingerprint, so that the same font or image is stored once. */
    private readonly streams = new Map<string, Ref>()
  ) {
    this.destinations = new CopiedDestinations(from)
    this.layers = new CopiedLayers(from, to)
  }

  /** Starts a run: pages and their unshared objects get fresh copies from here on. */
  startRun(): void {
    this.own = new Map()
  }

  /** Allocates the object number of a copy, so that others can refer to it before it is written. */
  reserve({ num }: Ref, vacant?: Ref): Ref {
    const known = this.own.get(num)
    if (known) return known
    const ref = vacant ?? this.to.add(NULL)
    this.own.set(num, ref)
    return ref
  }

  copyOf(value: PdfValue | undefined): Ref | undefined {
    return value instanceof Ref ? this.own.get(value.num) : undefined
  }

  write(original: Ref, value: PdfDict): void {
    this.to.set(this.reserve(original).num, value)
  }

  /** The value with its references mapped to the target. Shared objects are copied once. */
  copy(value: PdfValue, shared = false): PdfValue {
    if (typeof value === 'string') return value
    if (value instanceof Ref) return this.copyObject(value, shared)
    if (Array.isArray(value)) return value.map(item => this.copy(item, shared))
    return this.copyDict(value, shared)
  }

  /** Copies the referenced objects from a work list: recursion would overflow on long chains. */
  finishRun(): void {
    for (let next = this.pending.pop(); next; next = this.pending.pop()) next()
  }

  finish(): void {
    this.finishRun()
    this.layers.join()
  }

  private copyDict(dict: PdfDict, shared: boolean): PdfDict {
    const copy: PdfDict = new Map()
    for (const [key, value] of dict) {
      if (PARENT_TREE_KEYS.has(key)) continue
      const isDestination = key === 'Dest' || (key === 'D' && dict.get('S') === '/GoTo')
      const copied =
        isDestination && !this.sameDocument
          ? this.destinations.destination(value, this)
          : this.copy(value, shared)
      if (copied !== undefined && copied !== NULL) copy.set(key, copied)
    }
    return copy
  }

  private copyObject(ref: Ref, shared: boolean): PdfValue {
    const own = this.own.get(ref.num)
    if (own) return own
    const object = this.from.object(ref.num)
    if (!object) return NULL
    const isOther = belongsElsewhere(object.value)
    if (this.sameDocument && (isOther || shared || isShareable(object))) return ref
    if (isOther) return NULL
    const copies = shared || isShareable(object) ? this.shared : this.own
    const known = copies.get(ref.num)
    if (known) return known
    const isLayer = typeOf(object.value) === '/OCG'
    const content = copies === this.shared ? fingerprintOf(object) : undefined
    const same = isLayer ? this.layers.find(ref) : content && this.streams.get(content)
    const copy = same || this.to.add(NULL)
    copies.set(ref.num, copy)
    if (same) return same
    if (content) this.streams.set(content, copy)
    if (isLayer) this.layers.add(ref, copy)
    this.pending.push(() => this.writeObject(copy, object, copies === this.shared))
    return copy
  }

  private writeObject({ num }: Ref, { value, data }: SavedObject, shared: boolean): void {
    const copy = this.copy(value, shared)
    if (data && copy instanceof Map) copy.set('Length', String(data.length))
    this.to.set(num, copy, data)
  }
}

/** A hash of a stream's dictionary and data; none for a stream with indirect references. */
function fingerprintOf({ value, data }: SavedObject): string | undefined {
  if (!data || !(value instanceof Map)) return undefined
  const entries = writeValue(new Map(value).set('Length', String(data.length)))
  if (/ \d+ R\b/.test(entries)) return undefined
  const hash = hashes.get(data) ?? hashOf(data)
  hashes.set(data, hash)
  return `${entries} ${hash}`
}

/** Splitting copies the same fonts into every part. */
const hashes = new WeakMap<Uint8Array, string>()

function hashOf(data: Uint8Array): string {
  const words = new DataView(data.buffer, data.byteOffset, data.length)
  const end = data.length - (data.length % 4)
  let a = 0
  let b = 0
  for (let at = 0; at < end; at += 4) {
    const word = words.getInt32(at, true)
    a = Math.imul(a ^ word, 0x85ebca6b)
    a ^= a >>> 13
    b = Math.imul(b + word, 0x5bd1e995)
    b ^= b >>> 15
  }
  return `${a} ${b} ${data.subarray(end).join()}`
}

function typeOf(value: PdfValue): PdfValue | undefined {
  return value instanceof Map ? value.get('Type') : undefined
}

function isShareable({ value, data }: SavedObject): boolean {
  // Form XObjects aren't shared: an appearance stream changes with its annotation.
  if (data) return value instanceof Map && !value.has('BBox')
  return SHAREABLE.has(String(typeOf(value)))
}

/** Whether an object belongs to the document as a whole, or to a page that isn't copied. */
function belongsElsewhere(value: PdfValue): boolean {
  if (!(value instanceof Map)) return false
  const isAnnotation = value.has('Subtype') && value.has('Rect')
  const isField = value.has('FT') || (value.has('Kids') && value.has('T'))
  return isAnnotation || isField || DOCUMENT_LEVEL.has(String(value.get('Type')))
}
