// Writing objects and their cross-reference section, for a whole file or an incremental update
// (ISO 32000-1, 7.5.4 and 7.5.8).
import { zlibSync } from 'fflate'
import { joinPieces, type Piece } from '../../common/pieces'
import { FileVersion } from './file-version'
import { type PdfDict, type PdfValue, readValue, toBytes, toText, writeValue } from './pdf-syntax'

export interface SavedObject {
  value: PdfValue
  /** A stream's data: decrypted, but still encoded by its filters. */
  data?: Uint8Array
  /** The generation number. */
  gen?: number
}

/** An object's number and the three fields of its entry in a cross-reference stream. */
type Row = [num: number, type: number, offsetOrStream: number, genOrIndex: number]

const LONG_TEXT = 4096
const [LF, CR] = [10, 13]

const [FREE, AT_OFFSET, COMPRESSED] = [0, 1, 2]

/** Appends objects to the beginning of a file, and ends it. */
export class FileBuilder {
  private readonly parts: Piece[] = []
  private readonly rows: Row[] = []
  private length = 0
  /** What follows the parts. */
  private text = ''

  /** What it builds begins with these bytes, or is to be appended to this version of a file. */
  constructor(beginning: Uint8Array | FileVersion) {
    if (beginning instanceof FileVersion) this.length = beginning.length
    else this.add(beginning)
    const [last] = beginning.subarray(beginning.length - 1)
    if (last !== LF && last !== CR) this.add('\n')
  }

  get size(): number {
    return this.length
  }

  private add(...parts: Piece[]): void {
    for (const part of parts) {
      this.length += part.length
      if (typeof part === 'string') this.text += part
      else {
        this.endText()
        this.parts.push(part)
      }
    }
    if (this.text.length > LONG_TEXT) this.endText()
  }

  /** A concatenated string is a tree of small ones, which would keep the garbage collector busy. */
  private endText(): void {
    if (this.text) this.parts.push(this.text.length > LONG_TEXT ? toBytes(this.text) : this.text)
    this.text = ''
  }

  addObject(num: number, { value, data, gen = 0 }: SavedObject): void {
    this.rows.push([num, AT_OFFSET, this.length, gen])
    const head = `${num} ${gen} obj\n`
    if (data && value instanceof Map) {
      const dict = writeValue(new Map(value).set('Length', String(data.length)))
      this.add(`${head}${dict}\nstream\n`, data, '\nendstream\nendobj\n')
    } else this.add(`${head}${writeValue(value)}\nendobj\n`)
  }

  /** An object as another file spells it, up to but without "endobj". */
  addSource(num: number, gen: number, source: Uint8Array): void {
    this.rows.push([num, AT_OFFSET, this.length, gen])
    this.add(source, '\nendobj\n')
  }

  /** An object that the beginning has at this offset. */
  addExisting(num: number, gen: number, at: number): void {
    this.rows.push([num, AT_OFFSET, at, gen])
  }

  addCompressed(num: number, { stream, index }: { stream: number; index: number }): void {
    this.rows.push([num, COMPRESSED, stream, index])
  }

  /** An update ends in the same kind of section as its file: some readers refuse a mixture. */
  finish(trailer: PdfDict, asStream: boolean): Uint8Array<ArrayBuffer> {
    return joinPieces(this.finishInPieces(trailer, asStream))
  }

  finishInPieces(trailer: PdfDict, asStream: boolean): Piece[] {
    const start = this.length
    if (!trailer.has('Prev')) this.rows.push([0, FREE, 0, 65_535])
    this.rows.sort((a, b) => a[0] - b[0])
    if (asStream) this.addXrefStream(trailer)
    else this.addXrefTable(trailer)
    this.add(`startxref\n${start}\n%%EOF\n`)
    this.endText()
    return this.parts
  }

  private addXrefTable(trailer: PdfDict): void {
    // /Size is one more than the highest number listed, even when that object was dropped.
    const highest = Number(trailer.get('Size')) - 1
    if (!trailer.has('Prev') && this.rows.at(-1)![0] < highest)
      this.rows.push([highest, FREE, 0, 65_535])
    const line = ([, type, at, gen]: Row) =>
      `${String(at).padStart(10, '0')} ${String(gen).padStart(5, '0')} ${type ? 'n' : 'f'} \n`
    const runs = subsectionsOf(this.rows).map(
      run => `${run[0][0]} ${run.length}\n${run.map(line).join('')}`
    )
    this.add(`xref\n${runs.join('') || '0 0\n'}trailer\n${writeValue(trailer)}\n`)
  }

  private addXrefStream(trailer: PdfDict): void {
    const num = Number(trailer.get('Size'))
    const rows: Row[] = [...this.rows, [num, AT_OFFSET, this.length, 0]]
    // Each row as its difference from the one above (the PNG predictor Up) compresses far better.
    const data = new Uint8Array(rows.length * 8)
    let above = new Array<number>(7).fill(0)
    rows.forEach(([, type, a, b], i) => {
      const row = [type, a >>> 24, a >>> 16, a >>> 8, a, b >>> 8, b]
      data[i * 8] = 2
      for (let k = 0; k < 7; k++) data[i * 8 + 1 + k] = row[k] - above[k]
      above = row
    })
    const index = subsectionsOf(rows).flatMap(run => [String(run[0][0]), String(run.length)])
    const value = new Map(trailer)
      .set('Type', '/XRef')
      .set('Size', String(num + 1))
      .set('W', ['1', '4', '2'])
      .set('Index', index)
      .set('Filter', '/FlateDecode')
      .set('DecodeParms', new Map().set('Predictor', '12').set('Columns', '7'))
    this.addObject(num, { value, data: zlibSync(data) })
  }
}

function bytes(value: number, count: number): string {
  const shifts = Array.from({ length: count }, (_, i) => (count - 1 - i) * 8)
  return String.fromCharCode(...shifts.map(shift => (value >>> shift) & 255))
}

/** Groups objects with consecutive numbers into subsections. */
function subsectionsOf(rows: Row[]): Row[][] {
  const runs: Row[][] = []
  rows.forEach((row, i) => {
    if (i && row[0] === rows[i - 1][0] + 1) runs[runs.length - 1].push(row)
    else runs.push([row])
  })
  return runs
}

/** The /W of PDFium's cross-reference streams: no type, four bytes of offset, one of generation. */
const WIDTHS = '[0 4 1]'

/**
 * PDFium writes the cross-reference stream of an update without /Type, endobj and an entry for the stream
 * itself, and counts from 2 GB on as if that were below zero. Readers then take the file for damaged. `update`
 * begins at this offset of its file.
 */
export function withSoundXref(
  update: Uint8Array<ArrayBuffer>,
  offset = 0
): Uint8Array<ArrayBuffer> {
  const end = toText(update.slice(-64))
  const start = Number(/startxref\s+(\d+)/.exec(end)?.[1])
  const at = start - offset
  if (start >= 2 ** 31 && toText(update.slice(at, at + 4)) === 'xref') {
    const table = toText(update.subarray(at))
    const positive = (offset: string) => String(Number(offset) + 2 ** 32).padStart(10, '0')
    const sound = table.replace(/^-\d+(?= \d{5} n)/gm, positive)
    return joinPieces([update.subarray(0, at), toBytes(sound)])
  }
  const head = at >= 0 && /^(\d+) 0 obj\s*/.exec(toText(update.slice(at, at + 32)))
  if (!head || /endobj\s+startxref/.test(end)) return update
  const table = toText(update.subarray(at))
  const read = readValue(table, head[0].length)
  if (!read) return update
  const dict = read.value as PdfDict
  if (writeValue(dict.get('W') ?? '') !== WIDTHS) return update
  const from = table.indexOf('\n', read.end) + 1
  const rows = table.slice(from, from + Number(dict.get('Length'))) + bytes(start, 4) + bytes(0, 1)
  const whole = new Map(dict)
    .set('Type', '/XRef')
    .set('Index', [...(dict.get('Index') as PdfValue[]), head[1], '1'])
    .set('Length', String(rows.length))
  const rest = `\nendstream\nendobj\nstartxref\n${start}\n%%EOF\n`
  const object = toBytes(`${head[0]}${writeValue(whole)}\nstream\n${rows}${rest}`)
  return joinPieces([update.subarray(0, at), object])
}
