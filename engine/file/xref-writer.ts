// Writing the cross-reference section of a file or an incremental update (ISO 32000-1, 7.5.4 and 7.5.8).
import { type PdfDict, type PdfValue, readValue, toBytes, toText, writeValue } from './pdf-syntax'

export interface ObjectOffset {
  num: number
  /** The generation number. */
  gen: number
  at: number
}

/**
 * The cross-reference section at offset `start`, up to %%EOF. It is a stream when the trailer is of /Type
 * /XRef, because some readers refuse a file that mixes cross-reference tables and streams.
 */
export function xrefSection(offsets: ObjectOffset[], trailer: PdfDict, start: number): string {
  const end = `startxref\n${start}\n%%EOF\n`
  if (trailer.get('Type') === '/XRef') return xrefStream(offsets, trailer, start) + end
  const rows = ({ gen, at }: ObjectOffset) =>
    `${String(at).padStart(10, '0')} ${String(gen).padStart(5, '0')} n \n`
  const runs = subsectionsOf(offsets).map(
    run => `${run[0].num} ${run.length}\n${run.map(rows).join('')}`
  )
  const first = trailer.has('Prev') ? '' : '0 1\n0000000000 65535 f \n'
  return `xref\n${first}${runs.join('')}trailer\n${writeValue(trailer)}\n${end}`
}

function xrefStream(offsets: ObjectOffset[], trailer: PdfDict, start: number): string {
  const own = { num: Number(trailer.get('Size')), gen: 0, at: start }
  const all = [...offsets, own]
  const rows = all.map(({ gen, at }) => `\x01${bytes(at, 4)}${bytes(gen, 2)}`).join('')
  const dict = new Map(trailer)
    .set('Size', String(own.num + 1))
    .set('W', ['1', '4', '2'])
    .set(
      'Index',
      subsectionsOf(all).flatMap(run => [String(run[0].num), String(run.length)])
    )
    .set('Length', String(rows.length))
  return `${own.num} 0 obj\n${writeValue(dict)}\nstream\n${rows}\nendstream\nendobj\n`
}

function bytes(value: number, count: number): string {
  const shifts = Array.from({ length: count }, (_, i) => (count - 1 - i) * 8)
  return String.fromCharCode(...shifts.map(shift => (value >>> shift) & 255))
}

/** Groups objects with consecutive numbers into subsections. */
function subsectionsOf(offsets: ObjectOffset[]): ObjectOffset[][] {
  const runs: ObjectOffset[][] = []
  let next = -1
  for (const offset of offsets) {
    if (offset.num === next) runs[runs.length - 1].push(offset)
    else runs.push([offset])
    next = offset.num + 1
  }
  return runs
}

/** The /W of PDFium's cross-reference streams: no type, four bytes of offset, one of generation. */
const WIDTHS = '[0 4 1]'

/**
 * PDFium writes the cross-reference stream of an update without /Type, endobj and an entry for the stream
 * itself. Other readers then take the file for damaged.
 */
export function withCompleteXrefStream(file: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  const end = toText(file.slice(-64))
  const start = Number(/startxref\s+(\d+)/.exec(end)?.[1])
  const head = /^(\d+) 0 obj\s*/.exec(toText(file.slice(start, start + 32)))
  if (!head || /endobj\s+startxref/.test(end)) return file
  const table = toText(file.subarray(start))
  const read = readValue(table, head[0].length)
  if (!read) return file
  const dict = read.value as PdfDict
  if (writeValue(dict.get('W') ?? '') !== WIDTHS) return file
  const from = table.indexOf('\n', read.end) + 1
  const rows = table.slice(from, from + Number(dict.get('Length'))) + bytes(start, 4) + bytes(0, 1)
  const whole = new Map(dict)
    .set('Type', '/XRef')
    .set('Index', [...(dict.get('Index') as PdfValue[]), head[1], '1'])
    .set('Length', String(rows.length))
  const rest = `\nendstream\nendobj\nstartxref\n${start}\n%%EOF\n`
  const object = toBytes(`${head[0]}${writeValue(whole)}\nstream\n${rows}${rest}`)
  const result = new Uint8Array(start + object.length)
  result.set(file.subarray(0, start))
  result.set(object, start)
  return result
}
