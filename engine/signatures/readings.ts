// Whether our own parser and PDFium read the same objects from an updated file. PDFium passes over some
// cross-reference entries, such as free ones, that other readers obey, and ignores generation numbers.
import { EditedFile } from '../file/edited-file'
import { eachRef, Ref } from '../file/pdf-syntax'
import { openSaved, type SavedFile } from '../file/saved-file'
import type { PdfEngine } from '../pdf-engine'
import { KeptForms } from './kept-forms'
import { ValueComparison } from './value-comparison'

/** Where an object's bytes are, as a text to compare. */
function placeOf(file: SavedFile, num: number): string {
  const entry = file.entryOf(num)
  if (!entry) return ''
  if ('at' in entry) return `${entry.at} ${entry.gen}`
  return `${entry.index} in ${JSON.stringify(file.entryOf(entry.stream))}`
}

/**
 * The number from which on the file has no objects. PDFBox 2 states what follows the last object of its own
 * update, and readers go on to find the earlier ones after that.
 */
function sizeOf(file: SavedFile): number {
  const stated = Number(file.trailer.get('Size'))
  const listed = Array.from(file.entriesAt(file.startxref), ([num]) => num)
  return stated > 1 && stated === Math.max(...listed) + 1 ? Math.max(stated, file.size) : stated
}

/** Objects in object streams have generation 0. */
function generationOf(file: SavedFile, num: number): number | undefined {
  const entry = file.entryOf(num)
  return !entry ? undefined : 'gen' in entry ? entry.gen : 0
}

const lengthAt = (file: SavedFile, num: number) => {
  const value = file.object(num)?.value
  return typeof value === 'string' ? value : undefined
}

export class Readings {
  /** The numbers of the objects that both were found to read alike. */
  private readonly agreed = new Set<number>()
  private readonly places: string[] = []
  private storedNow?: EditedFile
  private referenced?: Set<number>
  private lengths?: Map<number, number[]>

  /** `written` is what PDFium has made of `shortened`, which is `bytes` with shorter signature values. */
  constructor(
    private readonly engine: PdfEngine,
    private readonly bytes: Uint8Array,
    private readonly shortened: Uint8Array,
    private readonly password: string,
    private readonly written: EditedFile
  ) {}

  /** The file's objects as they are stored. */
  private get stored(): EditedFile {
    this.storedNow ??= new EditedFile(this.engine, this.shortened, this.password)
    return this.storedNow
  }

  /** For all that was changed since a revision, given as our parser and as PDFium read it. */
  areAlike(signed: SavedFile, signedWritten: EditedFile): boolean {
    const { agreed, places, written } = this
    const whole = openSaved(this.bytes, this.password)
    const [root, writtenRoot] = [whole, written].map(({ trailer }) => trailer.get('Root'))
    if (!(root instanceof Ref && writtenRoot instanceof Ref) || root.num !== writtenRoot.num)
      return false
    if (root.gen !== generationOf(whole, root.num)) return false
    const size = sizeOf(whole)
    const forms = new KeptForms(
      new EditedFile(this.engine, signed.bytes, this.password),
      this.stored
    )
    for (let num = 1; num < Math.max(whole.size, signed.size); num++) {
      if (num >= size && written.object(num)) return false
      places[num] ??= placeOf(whole, num)
      if (places[num] === placeOf(signed, num)) continue
      // Some readers then find other data in a signed stream, or no longer search for its end.
      const isSigned = (stream: number) =>
        !signed.has(num) ? signed.has(stream) : placeOf(whole, stream) === placeOf(signed, stream)
      const isLength = this.lengthsIn(whole).get(num)?.some(isSigned)
      if (isLength && (!signed.has(num) || lengthAt(signed, num) !== lengthAt(whole, num)))
        return false
      if (generationOf(whole, num) !== generationOf(signed, num)) {
        // The signed references still name the earlier generation. The same goes for what lies in a signed object
        // stream, which PDFium doesn't write.
        const isKept = signedWritten.object(num) && written.object(num)
        if (isKept || signed.dict(new Ref(num)).get('Type') === '/ObjStm') return false
      }
      if (!forms.isKept(num)) return false
      if (!agreed.has(num) && !this.isAlike(whole, num)) return false
      agreed.add(num)
    }
    return true
  }

  /** The streams whose /Length is an object of its own, by the number of that. */
  private lengthsIn(whole: SavedFile): Map<number, number[]> {
    if (this.lengths) return this.lengths
    this.lengths = new Map()
    for (let num = 1; num < whole.size; num++) {
      const entry = whole.entryOf(num)
      const value = entry && 'at' in entry ? whole.objects.whole(entry.at)?.value : undefined
      const length = value instanceof Map ? value.get('Length') : undefined
      if (length instanceof Ref)
        this.lengths.set(length.num, [...(this.lengths.get(length.num) ?? []), num])
    }
    return this.lengths
  }

  private isAlike(whole: SavedFile, num: number): boolean {
    const { shortened, password, written } = this
    if (placeOf(openSaved(shortened, password), num) !== this.places[num]) return false
    const value = this.stored.object(num)?.value
    if (!written.object(num)) return (value ?? 'null') === 'null' || !this.isReferenced(num)
    // A cross-reference stream is never encrypted, so it comes out garbled as an ordinary object.
    if (value instanceof Map && value.get('Type') === '/XRef') return !this.isReferenced(num)
    if (value === undefined) return false
    let namesOtherGeneration = false
    eachRef(value, ref => {
      namesOtherGeneration ||= ref.gen !== (generationOf(whole, ref.num) ?? ref.gen)
    })
    const alone = new ValueComparison(this.stored, written, other => other !== num)
    if (namesOtherGeneration) return false
    // In an encrypted file PDFium decrypts the value of a time stamp, too, which is none that a reader shows.
    if (value instanceof Map && value.get('Type') === '/DocTimeStamp' && value.has('ByteRange'))
      return !alone.changedKeys(value, written.dict(new Ref(num)), ['Contents']).length
    return alone.isSame(new Ref(num), new Ref(num))
  }

  /** Whether any object that PDFium has written names this one, be it there or not. */
  private isReferenced(num: number): boolean {
    if (!this.referenced) {
      const referenced = new Set<number>()
      for (let other = 1; other < this.written.size; other++)
        eachRef(this.written.object(other)?.value ?? 'null', ref => referenced.add(ref.num))
      this.referenced = referenced
    }
    return this.referenced.has(num)
  }
}
