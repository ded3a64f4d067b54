// The revisions of a signed file, opened side by side.
import { randomBytes, toHex } from '../../common/crypto/bytes'
import { EditedFile } from '../file/edited-file'
import { FileVersion } from '../file/file-version'
import { NO_SECURITY } from '../file/file-writer'
import { type PdfDict, Ref, toBytes, toText } from '../file/pdf-syntax'
import { openSaved, type SavedFile } from '../file/saved-file'
import { readSignatureFields } from '../file/signature-fields'
import { type OpenDocument, openDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import { withTempDoc } from '../temp-doc'
import { compareRevisions, type Difference, type LaterSignatures } from './changes'
import { looksAsSigned, WrittenRevision } from './drawn-pages'
import { KeptForms } from './kept-forms'
import { permittedLevel } from './restrictions'
import { RULE } from './rule'
import { readUpdates, type Update } from './updates'
import { ValueComparison } from './value-comparison'

export interface LaterChanges {
  differences: Difference[]
  /** The DocMDP level in force when the signature was made. */
  level: number
}

export const UNREADABLE: LaterChanges = { differences: [{ change: 'unreadable' }], level: 3 }

export class Revisions {
  private readonly whole: WrittenRevision
  /** How much the first signature covers, and the updates after that unless they are ambiguous. */
  private readonly firstLength: number
  private readonly updates: Update[] | null
  private readonly bytes: Uint8Array
  /** The objects of the whole file as they are stored. */
  private stored?: EditedFile
  private readonly readAsStored = new Set<number>()

  /** `doc` is the whole file. `byteRanges` are those that fit it. */
  constructor(
    private readonly engine: PdfEngine,
    private readonly doc: OpenDocument,
    private readonly file: Uint8Array,
    private readonly password: string,
    byteRanges: number[][]
  ) {
    this.firstLength = Math.min(...byteRanges.map(([, , start, length]) => start + length))
    this.updates = this.updatesAfter(this.firstLength)
    this.bytes = withShortContents(file, password, byteRanges, this.updates ?? [])
    this.whole = withTempDoc(engine, this.bytes, password, whole => this.written(whole))
  }

  /**
   * Written anew by PDFium. Forgers rely on two parsers reading one file differently, so it is the one
   * that shows the pages that says what the file holds.
   */
  private written(docPtr: number): WrittenRevision {
    const bytes = this.engine.write(docPtr, NO_SECURITY)
    return new WrittenRevision(new EditedFile(this.engine, bytes), bytes)
  }

  /**
   * What follows the first `length` bytes. `signers` has all signatures that verify; `mayRefill` says that the
   * one that ends there lets answers change.
   */
  changesAfter(length: number, signers: LaterSignatures, mayRefill: boolean): LaterChanges {
    const { engine, bytes, password } = this
    try {
      return withTempDoc(engine, bytes.subarray(0, length), password, docPtr => {
        const signed = this.written(docPtr)
        const old = signed.file
        const later = new Map(
          [...signers].filter(([range]) => Number(range.split(',')[1]) > length)
        )
        const compare = (now: EditedFile) => compareRevisions(old, now, later, mayRefill)
        const differences = compare(this.whole.file)
        const added = differences.flatMap(({ change, signature, annot }) =>
          signature || change === 'comments' ? (annot ?? []) : []
        )
        // Of a later signature or comment, anything may be missing there.
        const keepsSigned = (now: EditedFile) =>
          compare(now).every(it => isCalm(it) || added.includes(it.annot!))
        if (!this.isUnambiguous(length, keepsSigned)) differences.push({ change: 'unreadable' })
        if (differences.every(isCalm) && !this.looksAsSigned(length, signed, differences))
          differences.push({ change: 'pages' })
        return { differences, level: permittedLevel(old) }
      })
    } catch {
      return UNREADABLE
    }
  }

  private looksAsSigned(
    length: number,
    signed: WrittenRevision,
    differences: Difference[]
  ): boolean {
    const { engine, doc, file, password, whole } = this
    let before: OpenDocument | undefined
    const open = (): [OpenDocument, OpenDocument] => {
      before = openDocument(engine, `signed ${length}`, file.subarray(0, length), password)
      return [before, doc]
    }
    try {
      return looksAsSigned(signed, whole, differences, open)
    } finally {
      before?.close()
    }
  }

  /**
   * Each reader mends a broken file in its own way, and may then show something else. `keepsSigned` tells whether a
   * version of the whole file still has what was signed.
   */
  private isUnambiguous(length: number, keepsSigned: (now: EditedFile) => boolean): boolean {
    try {
      if (!this.engine.m.FPDF_DocumentHasValidCrossReferenceTable(this.doc.docPtr)) return false
      const start = this.startOf(length)
      const isRead = this.updates?.some(({ startxref }) => startxref === start.startxref)
      const updates =
        isRead || length === this.firstLength ? this.updates : this.updatesAfter(length)
      this.stored ??= new EditedFile(this.engine, this.bytes, this.password)
      const forms = new KeptForms(
        new EditedFile(this.engine, start.bytes, this.password),
        this.stored
      )
      const changed = openSaved(this.file, this.password).numbersFrom(length)
      return (
        !!updates &&
        changed.every(num => forms.isKept(num) && this.isReadAsStored(num)) &&
        this.keepsGenerations(start, changed, keepsSigned)
      )
    } catch {
      return false
    }
  }

  /** PDFium mends some values as it reads them, such as the number of pages. Others don't. */
  private isReadAsStored(num: number): boolean {
    const { stored, whole, readAsStored } = this
    const [is, read] = [stored!, whole.file].map(file => file.object(num)?.value)
    const type = is instanceof Map && is.get('Type')
    if (readAsStored.has(num) || type === '/XRef') return true
    // It leaves out what nothing names.
    if (!read) return !whole.named.has(num)
    const values = new ValueComparison(stored!, whole.file, other => other !== num)
    // In an encrypted file it decrypts the value of a time stamp, too, which is none that a reader shows.
    const isSame =
      type === '/DocTimeStamp' && read instanceof Map
        ? !values.changedKeys(is as PdfDict, read, ['Contents']).length
        : values.isSame(new Ref(num), new Ref(num))
    if (isSame) readAsStored.add(num)
    return isSame
  }

  /**
   * PDFium finds an object in whatever generation a signed reference names it, and others only in its own. Firefox
   * takes the first one when it rebuilds a file. So what was signed must be there without the later ones.
   */
  private keepsGenerations(
    start: SavedFile,
    changed: number[],
    keepsSigned: (now: EditedFile) => boolean
  ): boolean {
    const now = openSaved(this.file, this.password)
    const again = changed.filter(num => generationOf(start, num) !== generationOf(now, num))
    if (!again.length) return true
    const named = this.whole.namedBeside(changed)
    if (again.some(num => named.has(num))) return false
    const rest = new EditedFile(this.engine, this.whole.bytes)
    for (const num of again) rest.set(num, 'null')
    return keepsSigned(rest)
  }

  private startOf(length: number): SavedFile {
    return openSaved(FileVersion.of(this.file.subarray(0, length)), this.password)
  }

  private updatesAfter(length: number): Update[] | null {
    try {
      return readUpdates(openSaved(this.file, this.password), this.startOf(length))
    } catch {
      return null
    }
  }
}

const isCalm = ({ change }: Difference) => !('sentence' in RULE[change])

function generationOf(file: SavedFile, num: number): number {
  const entry = file.entryOf(num)
  return entry && 'gen' in entry ? entry.gen : 0
}

const MARK_BYTES = 16
const SPACE = 0x20

/**
 * The file with a short random string in the place of the /Contents of each signature in the updates, and
 * all objects at the same offsets. Writing and parsing those again for every revision would take most of
 * the time.
 */
function withShortContents(
  file: Uint8Array,
  password: string,
  byteRanges: number[][],
  updates: Update[]
): Uint8Array {
  const objects = updates.flatMap(update => update.objects)
  let copy: Uint8Array | undefined
  let marks = 0
  for (const [, start, end] of byteRanges) {
    // Bytes that also serve as a stream's data or as another object must stay as they are.
    const holder = objects.find(it => !it.isStream && it.start < start && end <= it.end)
    if (!holder) continue
    const [gap, rest] = [file.subarray(start, end), file.subarray(end, holder.end)].map(toText)
    const short = `<${toHex(randomBytes(MARK_BYTES))}>${rest} endobj`
    const after = /^\s*endobj/.exec(toText(file.subarray(holder.end, holder.end + 32)))
    const isAlone = byteRanges.filter(([, at]) => at > holder.start && at < holder.end).length === 1
    if (!after || !isAlone || /\s/.test(gap) || /obj/.test(rest) || short.length > gap.length)
      continue
    copy ??= new Uint8Array(file)
    // The padding follows the object, where no parser has to step over it.
    copy.fill(SPACE, start, holder.end + after[0].length).set(toBytes(short), start)
    marks++
  }
  if (!copy) return file
  // A signature dictionary that was written again elsewhere would no longer match its first copy.
  const { signatures } = readSignatureFields(openSaved(copy, password))
  const marked = signatures.filter(({ contents }) => contents.length === MARK_BYTES)
  return marked.length === marks ? copy : file
}
