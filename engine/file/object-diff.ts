// What really differs between two versions of a file. PDFium writes every object that it has loaded, in
// its own spelling, and with the appearance streams that it generated just to display a page.

import { equal } from '../../common/crypto/bytes'
import { decodeName } from './edited-file'
import type { FileVersion } from './file-version'
import { unwrapAppearances } from './imported-appearances'
import { inflate } from './inflate'
import { missingObjects } from './odd-objects'
import { eachRef, isStringToken, type PdfDict, type PdfValue, Ref, stringBytes } from './pdf-syntax'
import type { SavedFile, SavedObject } from './saved-file'

/** Whether a change has touched the annotation with this object number; 0 stands for direct objects. */
type IsTouched = (num: number) => boolean

/** The entries that are written into an annotation when it is merely displayed. */
const GENERATED = ['AP', 'AS', 'DA', 'Rect', 'RD', 'RO', 'PDFIUM_HasGeneratedAP']

/**
 * `base` plus one incremental update with what `now` has changed among the objects with these numbers;
 * `base` itself when nothing has. Without `isTouched`, every difference counts.
 */
export function withDifferences(
  base: SavedFile,
  now: SavedFile,
  numbers: number[],
  isTouched?: IsTouched
): FileVersion {
  const diff = new ObjectDiff(base, now, isTouched)
  const changed = diff.changedObjects(numbers)
  const [oldInfo, info] = [base, now].map(file => file.trailer.get('Info'))
  const entries: PdfDict = new Map()
  if (info && diff.merge(oldInfo, info) !== oldInfo) entries.set('Info', info)
  // New objects count only when something that changed leads to them.
  const include = ({ num }: Ref) => {
    const object = !changed.has(num) && !base.has(num) && now.object(num)
    if (object) changed.set(num, object)
  }
  eachRef(entries, include)
  if (!isTouched) for (const num of missingObjects(base, numbers)) include(new Ref(num))
  for (const { value } of changed.values()) eachRef(value, include)
  completeForm(now, changed)
  unwrapAppearances(now, changed)
  return changed.size || entries.size ? base.updatedWith(changed, entries) : base.bytes
}

/** For a text box's font PDFium makes an interactive form, but without the required /Fields. */
function completeForm(now: SavedFile, changed: Map<number, SavedObject>): void {
  const form = now.dict(now.trailer.get('Root')).get('AcroForm')
  const dict = form instanceof Ref && changed.get(form.num)?.value
  if (dict instanceof Map && !dict.has('Fields'))
    changed.set((form as Ref).num, { value: new Map(dict).set('Fields', []) })
}

const isAnnotation = (value: PdfValue | undefined): value is PdfDict =>
  value instanceof Map && value.has('Subtype') && value.has('Rect')

class ObjectDiff {
  constructor(
    private readonly base: SavedFile,
    private readonly now: SavedFile,
    private readonly isTouched?: IsTouched
  ) {}

  changedObjects(numbers: number[]): Map<number, SavedObject> {
    const changed = new Map<number, SavedObject>()
    const displayed: PdfValue[] = []
    const touched: PdfValue[] = []
    const pages = new Map<PdfDict, PdfDict>()
    const encrypt = this.base.trailer.get('Encrypt')
    for (const num of numbers) {
      if (encrypt instanceof Ref && encrypt.num === num) continue
      const old = this.base.object(num)
      const object = old && this.now.object(num)
      if (!old || !object) continue
      let { value } = object
      if (old.value instanceof Map && value instanceof Map && value.get('Type') === '/Page') {
        // PDFium leaves an empty list when the only annotation is removed again.
        if (!old.value.has('Annots') && String(value.get('Annots')) === '')
          value = withEntriesOf(old.value, value, ['Annots'])
        pages.set(old.value, value)
      }
      if (this.isTouched && isAnnotation(old.value) && value instanceof Map) {
        const isTouched = this.isTouched(num)
        const appearances = isTouched ? touched : displayed
        appearances.push(old.value.get('AP') ?? 'null', value.get('AP') ?? 'null')
        if (!isTouched) value = this.withoutGenerated(old.value, value)
      }
      const result = this.changedObject(old, { value, data: object.data })
      if (result) changed.set(num, result)
    }
    if (!this.isTouched || !changed.size) return changed
    // PDFium regenerates existing appearance streams in place.
    const kept = this.appearanceObjects([...touched, ...this.editedResources(changed, pages)])
    for (const num of this.appearanceObjects(displayed)) if (!kept.has(num)) changed.delete(num)
    this.restoreFormDefaults(changed, numbers, kept)
    return changed
  }

  /** The resources of the pages whose content has changed: appearance streams may share them. */
  private editedResources(changed: Map<number, SavedObject>, pages: Map<PdfDict, PdfDict>) {
    return [...pages].flatMap(([old, page]) => {
      const contents = page.get('Contents') ?? 'null'
      let isEdited =
        page.has('Contents') && this.merge(old.get('Contents'), contents) !== old.get('Contents')
      eachRef(contents, ({ num }) => (isEdited ||= changed.has(num)))
      return isEdited ? [page.get('Resources') ?? 'null'] : []
    })
  }

  private changedObject(old: SavedObject, { value, data }: SavedObject): SavedObject | null {
    if (!(old.data && data && old.value instanceof Map && value instanceof Map)) {
      const merged = this.merge(old.value, value)
      return merged === old.value && !data ? null : { value: merged, data }
    }
    // PDFium never changes XMP, but has its own ideas about encoding it.
    if (this.isTouched && old.value.get('Type') === '/Metadata') return null
    // PDFium compresses the streams that weren't.
    const wasCompressed = !old.value.has('Filter') && value.get('Filter') === '/FlateDecode'
    if (!equal(old.data, wasCompressed ? inflate(data) : data)) return { value, data }
    const encoding = wasCompressed ? ['Length', 'Filter', 'DecodeParms'] : ['Length']
    const merged = this.merge(old.value, withEntriesOf(old.value, value, encoding))
    return merged === old.value ? null : { value: merged, data: old.data }
  }

  /** `value`, spelt as in `old` wherever both mean the same: `old` itself when nothing differs. */
  merge(old: PdfValue | undefined, value: PdfValue): PdfValue {
    if (typeof old === 'string' && typeof value === 'string')
      return sameToken(old, value) ? old : value
    if (old instanceof Ref && value instanceof Ref) return old.num === value.num ? old : value
    if (Array.isArray(old) && Array.isArray(value)) {
      const items = value.map((item, i) => this.mergeItem(old[i], item))
      return items.length === old.length && items.every((item, i) => item === old[i]) ? old : items
    }
    if (!(old instanceof Map && value instanceof Map)) return value
    const merged: PdfDict = new Map()
    let isSame = true
    for (const [key, item] of value) {
      const oldKey = old.has(key) ? key : (sameKey(old, key) ?? key)
      const result = this.merge(old.get(oldKey), item)
      isSame &&= result === old.get(oldKey)
      merged.set(oldKey, result)
    }
    // PDFium drops null entries, which are as good as missing.
    for (const [key, item] of old) isSame &&= merged.has(key) || item === 'null'
    return isSame ? old : merged
  }

  /** PDFium makes indirect objects of the direct annotations in /Annots when it displays them. */
  private mergeItem(old: PdfValue | undefined, item: PdfValue): PdfValue {
    if (!this.isTouched || !isAnnotation(old)) return this.merge(old, item)
    const num = item instanceof Ref ? item.num : 0
    const annot = this.base.has(num) ? undefined : this.now.resolve(item)
    if (!isAnnotation(annot) || this.isTouched(num) || this.isTouched(0)) return item
    const plain = this.withoutGenerated(old, annot).set('Rect', annot.get('Rect')!)
    return this.merge(old, plain) === old ? old : item
  }

  private withoutGenerated(old: PdfDict, annot: PdfDict): PdfDict {
    // Checking one button switches the others of its field off; displaying only adds a missing state.
    const isSwitched = old.has('AS') || !/^(\/Off|\(Off\))?$/.test(String(annot.get('AS') ?? ''))
    const keys = GENERATED.filter(key => key !== 'AS' || !isSwitched)
    // An annotation that was hidden for a moment has got flags.
    if (!old.has('F') && annot.get('F') === '0') keys.push('F')
    return withEntriesOf(old, annot, keys)
  }

  /** The numbers of all objects that these values lead to. */
  private appearanceObjects(roots: PdfValue[]): Set<number> {
    const found = new Set<number>()
    const add = ({ num }: Ref) => void found.add(num)
    eachRef(roots, add)
    for (const num of found) {
      const value = this.now.object(num)?.value
      // A damaged appearance may lead back to its page, or to all there is.
      const leadsAway =
        value instanceof Map && ['Parent', 'Root', 'Pages'].some(key => value.has(key))
      if (isAnnotation(value) || leadsAway) found.delete(num)
      else if (value) eachRef(value, add)
    }
    return found
  }

  /** PDFium adds fonts to the form's default resources while displaying. Only a new /DA needs them. */
  private restoreFormDefaults(
    changed: Map<number, SavedObject>,
    numbers: number[],
    kept: Set<number>
  ): void {
    const { base, now } = this
    const root = base.trailer.get('Root') as Ref
    const catalog = base.resolve(root) as PdfDict
    const place = catalog.get('AcroForm')
    const old = base.resolve(place)
    if (!(old instanceof Map)) return
    const hasNewFont = (num: number) => {
      const value = base.has(num) ? changed.get(num)?.value : now.object(num)?.value
      if (!isAnnotation(value) || !value.has('DA') || !this.isTouched?.(num)) return false
      const before = base.object(num)?.value
      return !(before instanceof Map) || before.get('DA') !== value.get('DA')
    }
    if (numbers.some(hasNewFont)) return
    for (const num of this.appearanceObjects([old.get('DR') ?? 'null']))
      if (!kept.has(num)) changed.delete(num)
    const holder = place instanceof Ref ? place : root
    const value = changed.get(holder.num)?.value
    const form = value instanceof Map && holder === root ? value.get('AcroForm') : value
    if (!(value instanceof Map && form instanceof Map)) return
    const plain = withEntriesOf(old, form, ['DR', 'DA'])
    const before = holder === root ? catalog : old
    const after = this.merge(
      before,
      holder === root ? new Map(value).set('AcroForm', plain) : plain
    )
    if (after === before) changed.delete(holder.num)
    else changed.set(holder.num, { value: after })
  }
}

/** A copy of `dict` in which these keys are as in `old`. */
function withEntriesOf(old: PdfDict, dict: PdfDict, keys: string[]): PdfDict {
  const result = new Map(dict)
  for (const key of keys)
    if (old.has(key)) result.set(key, old.get(key)!)
    else result.delete(key)
  return result
}

export function sameKey(dict: PdfDict, key: string): string | undefined {
  const name = decodeName(key)
  for (const other of dict.keys()) if (decodeName(other) === name) return other
  return undefined
}

export function sameToken(a: string, b: string): boolean {
  if (a === b) return true
  if (isStringToken(a)) return isStringToken(b) && stringBytes(a) === stringBytes(b)
  if (a.startsWith('/')) return decodeName(a) === decodeName(b)
  // PDFium keeps real numbers in 32 bits.
  const isReal = a.includes('.') || b.includes('.')
  return isReal ? Math.fround(Number(a)) === Math.fround(Number(b)) : Number(a) === Number(b)
}
