// The revisions of a signed file, opened side by side and compared as the viewer would show them.
import { randomBytes, toHex } from '../../common/crypto/bytes'
import { EditedFile } from '../file/edited-file'
import { NO_SECURITY } from '../file/file-writer'
import { Ref, toBytes, toText } from '../file/pdf-syntax'
import { isReadable, openSaved } from '../file/saved-file'
import { readSignatureFields } from '../file/signature-fields'
import type { EngineHost } from '../host'
import { withTempDoc } from '../temp-doc'
import { type Change, compareRevisions } from './changes'
import { CoverCheck, looksTheSame } from './covering'
import { permittedLevel } from './form-changes'
import { ValueComparison } from './value-comparison'

export interface LaterChanges {
  changes: Change[]
  /** The DocMDP level in force when the signature was made. */
  level: number
}

/** More pages than this aren't drawn, and what they would show counts as unknown. */
const MAX_DRAWN = 1000

export class Revisions {
  /** The objects of the whole file. */
  private readonly objects: EditedFile
  /** The numbers of the objects that both parsers were found to read alike. */
  private readonly agreed = new Set<number>()
  private readonly covers: CoverCheck
  private readonly bytes: Uint8Array

  /** `docPtr` is the whole file, open in PDFium. `byteRanges` are those that fit it. */
  constructor(
    private readonly host: EngineHost,
    private readonly docPtr: number,
    file: Uint8Array,
    private readonly password: string,
    byteRanges: number[][]
  ) {
    this.bytes = withShortContents(file, password, byteRanges)
    this.objects = withTempDoc(host, this.bytes, password, whole => this.objectsOf(whole))
    this.covers = new CoverCheck(host)
  }

  /**
   * Written anew by PDFium. Forgers rely on two parsers reading one file differently, so it is the one
   * that draws the pages that says what the file holds.
   */
  private objectsOf(docPtr: number): EditedFile {
    return new EditedFile(this.host, this.host.write(docPtr, NO_SECURITY))
  }

  /** What follows the first `length` bytes. `intact` has the byte ranges of the signatures that verify. */
  changesAfter(length: number, intact: number[][]): LaterChanges {
    const { host, bytes, password } = this
    try {
      return withTempDoc(host, bytes.subarray(0, length), password, signed => {
        const old = this.objectsOf(signed)
        const later = new Set(intact.filter(([, gap]) => gap > length).map(String))
        const { changes, doubtful, overlays } = compareRevisions(old, this.objects, later)
        const pair = { signed, whole: this.docPtr }
        if (!this.isSoundlyUpdated(length) || !this.isUndisputed(length, old))
          changes.add('unreadable')
        const isRedrawn = (page: number) => !looksTheSame(host, pair, page, overlays.get(page))
        if (doubtful.size + overlays.size > MAX_DRAWN) changes.add('unreadable')
        else if (changes.has('pages') || [...doubtful].some(isRedrawn)) changes.add('pages')
        else if ([...overlays].some(([page, its]) => this.covers.isCovered(pair, page, its)))
          changes.add('covered')
        return { changes: [...changes], level: permittedLevel(old) }
      })
    } catch {
      return { changes: ['unreadable'], level: 3 }
    }
  }

  /** Each reader mends a broken file in its own way, and may then show something else. */
  private isSoundlyUpdated(from: number): boolean {
    const end = /startxref\s+(\d+)\s+%%EOF[\s\0]*$/.exec(toText(this.bytes.subarray(-2048)))
    const isValid = this.host.m.FPDF_DocumentHasValidCrossReferenceTable(this.docPtr)
    return isValid && !!end && Number(end[1]) >= from
  }

  /**
   * Whether our own parser reads the signed objects that the updates list as PDFium does. PDFium passes over
   * some entries, such as free ones, that other readers obey.
   */
  private isUndisputed(from: number, signed: EditedFile): boolean {
    const { host, bytes, password, objects, agreed } = this
    try {
      const stored = new EditedFile(host, bytes, password)
      for (const num of openSaved(bytes, password).numbersFrom(from)) {
        if (agreed.has(num) || !signed.object(num) || !objects.object(num)) continue
        const alone = new ValueComparison(stored, objects, other => other !== num)
        if (!alone.isSame(new Ref(num), new Ref(num))) return false
        agreed.add(num)
      }
      return true
    } catch {
      return false
    }
  }
}

const MARK_BYTES = 16

/**
 * The file with a short random string in the place of each signature's /Contents, at the same offsets.
 * Writing and parsing those again for every revision would take most of the time.
 */
function withShortContents(file: Uint8Array, password: string, byteRanges: number[][]): Uint8Array {
  if (byteRanges.length < 2 || !isReadable(file)) return file
  const copy = new Uint8Array(file)
  for (const [, start, end] of byteRanges) {
    const mark = toBytes(`<${toHex(randomBytes(MARK_BYTES))}>`.padEnd(end - start))
    if (mark.length === end - start) copy.set(mark, start)
  }
  // A signature dictionary that was written again elsewhere would no longer match its first copy.
  const { signatures } = readSignatureFields(openSaved(copy, password))
  return signatures.every(({ contents }) => contents.length === MARK_BYTES) ? copy : file
}
