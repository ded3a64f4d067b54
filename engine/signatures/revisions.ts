// The revisions of a signed file, opened side by side and compared as the viewer would show them.
import { equal, randomBytes, toHex } from '../../common/crypto/bytes'
import { EditedFile } from '../file/edited-file'
import { NO_SECURITY } from '../file/file-writer'
import { toBytes, toText } from '../file/pdf-syntax'
import { openSaved, SavedFile } from '../file/saved-file'
import { readSignatureFields } from '../file/signature-fields'
import type { PdfEngine } from '../pdf-engine'
import { withTempDoc } from '../temp-doc'
import { type Change, compareRevisions, type PageOverlays } from './changes'
import { permittedLevel } from './form-changes'
import { LegibilityCheck } from './legibility'
import { Readings } from './readings'
import { withRevisionPage } from './revision-pictures'
import { readUpdates, type Update } from './updates'

export interface LaterChanges {
  changes: Change[]
  /** The pages on which something that was added hides signed marks, or stands in a line with them. */
  obscured: number[]
  /** The DocMDP level in force when the signature was made. */
  level: number
}

/** More pages than this aren't drawn, and what they would show counts as unknown. */
const MAX_DRAWN = 1000

export class Revisions {
  /** The objects of the whole file. */
  private readonly objects: EditedFile
  private readonly readings: Readings
  /** How much the first signature covers, and the updates after that unless they are ambiguous. */
  private readonly firstLength: number
  private readonly updates: Update[] | null
  private readonly bytes: Uint8Array
  private readonly legibility = new LegibilityCheck()

  /** `docPtr` is the whole file, open in PDFium. `byteRanges` are those that fit it. */
  constructor(
    private readonly engine: PdfEngine,
    private readonly docPtr: number,
    private readonly file: Uint8Array,
    private readonly password: string,
    byteRanges: number[][]
  ) {
    this.firstLength = Math.min(...byteRanges.map(([, , start, length]) => start + length))
    this.updates = this.updatesAfter(this.firstLength)
    this.bytes = withShortContents(file, password, byteRanges, this.updates ?? [])
    this.objects = withTempDoc(engine, this.bytes, password, whole => this.objectsOf(whole))
    this.readings = new Readings(engine, file, this.bytes, password, this.objects)
  }

  /**
   * Written anew by PDFium. Forgers rely on two parsers reading one file differently, so it is the one
   * that draws the pages that says what the file holds.
   */
  private objectsOf(docPtr: number): EditedFile {
    return new EditedFile(this.engine, this.engine.write(docPtr, NO_SECURITY))
  }

  /** What follows the first `length` bytes. `intact` has the byte ranges of the signatures that verify. */
  changesAfter(length: number, intact: number[][]): LaterChanges {
    const { engine, bytes, password } = this
    try {
      return withTempDoc(engine, bytes.subarray(0, length), password, signed => {
        const old = this.objectsOf(signed)
        const later = new Set(intact.filter(([, gap]) => gap > length).map(String))
        const { changes, doubtful, overlays } = compareRevisions(old, this.objects, later)
        if (!this.isUnambiguous(length, old)) changes.add('unreadable')
        const isRedrawn = (page: number) => !this.looksTheSame(signed, page, overlays.get(page))
        const obscured: number[] = []
        if (doubtful.size + overlays.size > MAX_DRAWN) changes.add('unreadable')
        else if (changes.has('pages') || [...doubtful].some(isRedrawn)) changes.add('pages')
        else
          for (const [page, its] of overlays)
            if (!this.staysLegible(signed, page, its)) obscured.push(page)
        if (obscured.length) changes.add('obscured')
        return { changes: [...changes], obscured, level: permittedLevel(old) }
      })
    } catch {
      return { changes: ['unreadable'], obscured: [], level: 3 }
    }
  }

  /** Apart from the annotations that differ. */
  private looksTheSame(signed: number, page: number, overlays?: PageOverlays): boolean {
    const draw = (docPtr: number, annots: number[] = []) =>
      withRevisionPage(this.engine, docPtr, page, ({ without }) => without(annots).data)
    return equal(draw(signed, overlays?.before), draw(this.docPtr, overlays?.after))
  }

  private staysLegible(signed: number, page: number, overlays: PageOverlays): boolean {
    const { engine, docPtr, legibility } = this
    return legibility.isKept(page, overlays, use =>
      withRevisionPage(engine, docPtr, page, now =>
        withRevisionPage(engine, signed, page, then => use(then, now))
      )
    )
  }

  /** Each reader mends a broken file in its own way, and may then show something else. */
  private isUnambiguous(length: number, signed: EditedFile): boolean {
    try {
      if (!this.engine.m.FPDF_DocumentHasValidCrossReferenceTable(this.docPtr)) return false
      const start = this.startOf(length)
      const isRead = this.updates?.some(({ startxref }) => startxref === start.startxref)
      const updates =
        isRead || length === this.firstLength ? this.updates : this.updatesAfter(length)
      return !!updates && this.readings.areAlike(start, signed)
    } catch {
      return false
    }
  }

  private startOf(length: number): SavedFile {
    return new SavedFile(this.file.subarray(0, length), this.password)
  }

  private updatesAfter(length: number): Update[] | null {
    try {
      return readUpdates(openSaved(this.file, this.password), this.startOf(length))
    } catch {
      return null
    }
  }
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
