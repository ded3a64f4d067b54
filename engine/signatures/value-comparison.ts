// Whether a value means the same in two revisions of a file, with all that it leads to.
import { equal } from '../../common/crypto/bytes'
import type { EditedFile } from '../file/edited-file'
import { sameToken } from '../file/object-diff'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import type { SavedObject } from '../file/saved-file'
import {
  hasDecodingParameters,
  hidesOthers,
  keysOf,
  namesUsedBy,
  resourceChange
} from './resources'

type Value = PdfValue | undefined

/** How a stream is stored; its decoded data is compared. */
const ENCODING = ['Length', 'Filter', 'DL']

/** The entries of annotations, pages and the catalog that decide what shows. */
const DRAWN = ['AP', 'OC', 'Contents', 'Group', 'OCProperties']

export class ValueComparison {
  /** Pairs of object numbers that were found alike. */
  private readonly alike = new Set<string>()
  /** Those that are being compared, which includes resources that may differ. */
  private readonly met = new Set<string>()
  private depth = 0
  /** Compares all that is drawn, even an object that passes for an annotation or a field too. */
  readonly drawn: ValueComparison

  /** Objects that are apart are compared by the caller: here a reference to one needs only its number. */
  constructor(
    readonly old: EditedFile,
    readonly now: EditedFile,
    private readonly isApart?: (num: number) => boolean
  ) {
    this.drawn = isApart ? new ValueComparison(old, now) : this
  }

  /** The keys whose values aren't the same in both. */
  changedKeys(before: PdfDict, after: PdfDict, ignored: string[] = []): string[] {
    return keysOf(before, after).filter(
      key =>
        !ignored.includes(key) &&
        !(DRAWN.includes(key) ? this.drawn : this).isSame(before.get(key), after.get(key))
    )
  }

  isSame(before: Value, after: Value): boolean {
    const { met } = this
    const known = met.size
    this.depth++
    const isSame = this.areAlike(before, after)
    this.depth--
    // The pairs on the way were taken on trust, and only now it is certain whether rightly.
    if (!isSame) for (const key of [...met].slice(known)) met.delete(key)
    else if (!this.depth) {
      for (const key of met) this.alike.add(key)
      met.clear()
    }
    return isSame
  }

  private areAlike(before: Value, after: Value): boolean {
    const { old, now, met } = this
    // Not by recursion: outlines and threads are chains of any length.
    const pending: [Value, Value][] = [[before, after]]
    for (let pair = pending.pop(); pair; pair = pending.pop()) {
      const [a, b] = pair
      if (a instanceof Ref && b instanceof Ref) {
        const key = `${a.num} ${b.num}`
        if ((a.num === b.num && this.isApart?.(a.num)) || this.alike.has(key) || met.has(key))
          continue
        met.add(key)
      }
      const [heldBefore, heldAfter] = [referenceIn(old, a), referenceIn(now, b)]
      if (heldBefore || heldAfter) {
        if (!heldBefore || !heldAfter) return false
        pending.push([heldBefore, heldAfter])
        continue
      }
      const [x, y] = [present(old.resolve(a)), present(now.resolve(b))]
      const [oldStream, newStream] = [old.stream(a), now.stream(b)]
      if ((oldStream || newStream) && !this.haveSameData(oldStream, newStream)) return false
      if (x instanceof Map && y instanceof Map) {
        for (const key of keysOf(x, y)) {
          if (oldStream && ENCODING.includes(key)) continue
          const [was, is] = [x.get(key), y.get(key)]
          const used = () => namesUsedBy(old, [a])
          if (!oldStream || key !== 'Resources') pending.push([was, is])
          // Some writers have one dictionary for the page and its forms, to which others add their fonts.
          else if (hidesOthers(this, was, is, used) || resourceChange(this, was, is, used))
            return false
        }
      } else if (Array.isArray(x) && Array.isArray(y)) {
        if (x.length !== y.length) return false
        for (let i = 0; i < x.length; i++) pending.push([x[i], y[i]])
      } else if (!isSameToken(x, y)) return false
    }
    return true
  }

  private haveSameData(a: SavedObject | null, b: SavedObject | null): boolean {
    if (!a || !b) return false
    const filters = (file: EditedFile, { value }: SavedObject) =>
      file.items(file.dict(value).get('Filter')).map(filter => file.resolve(filter))
    const [oldFilters, newFilters] = [filters(this.old, a), filters(this.now, b)]
    if (String(oldFilters) === String(newFilters) && equal(a.data!, b.data!)) return true
    // What had no effect on plain data has one as soon as it is compressed.
    return (
      [oldFilters, newFilters].every(it => !it.length || String(it) === '/FlateDecode') &&
      !hasDecodingParameters(this.old, a) &&
      !hasDecodingParameters(this.now, b) &&
      equal(this.old.decoded(a), this.now.decoded(b)) &&
      this.old.isDecodedAlike(a) &&
      this.now.isDecodedAlike(b)
    )
  }
}

/** Null is as good as missing (ISO 32000-1, 7.3.9). */
const present = (value: Value) => (value === 'null' ? undefined : value)

/** Of an object that holds nothing but a reference. Some readers follow that, and for others nothing is there. */
function referenceIn(file: EditedFile, value: Value): Ref | undefined {
  const held = value instanceof Ref ? file.object(value.num)?.value : undefined
  return held instanceof Ref ? held : undefined
}

function isSameToken(a: Value, b: Value): boolean {
  if (typeof a !== 'string' || typeof b !== 'string') return a === undefined && b === undefined
  return sameToken(a, b)
}
