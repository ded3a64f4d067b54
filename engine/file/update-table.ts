// The table that says where the objects of a file, or those added at its end, are.
import { type PdfDict, type PdfValue, readValue, toBytes, toText, writeValue } from './pdf-syntax'

export interface Place {
  num: number
  /** How often the number was given to an object before. */
  gen: number
  at: number
}

/**
 * The end of a file whose table starts here: packed when the trailer is of the type of packed tables,
 * because some programs refuse a file that has both kinds.
 */
export function placesTable(places: Place[], trailer: PdfDict, start: number): string {
  const end = `startxref\n${start}\n%%EOF\n`
  if (trailer.get('Type') === '/XRef') return packedTable(places, trailer, start) + end
  const rows = ({ gen, at }: Place) =>
    `${String(at).padStart(10, '0')} ${String(gen).padStart(5, '0')} n \n`
  const runs = runsOf(places).map(run => `${run[0].num} ${run.length}\n${run.map(rows).join('')}`)
  const first = trailer.has('Prev') ? '' : '0 1\n0000000000 65535 f \n'
  return `xref\n${first}${runs.join('')}trailer\n${writeValue(trailer)}\n${end}`
}

function packedTable(places: Place[], trailer: PdfDict, start: number): string {
  const own = { num: Number(trailer.get('Size')), gen: 0, at: start }
  const all = [...places, own]
  const rows = all.map(({ gen, at }) => `\x01${bytes(at, 4)}${bytes(gen, 2)}`).join('')
  const dict = new Map(trailer)
    .set('Size', String(own.num + 1))
    .set('W', ['1', '4', '2'])
    .set(
      'Index',
      runsOf(all).flatMap(run => [String(run[0].num), String(run.length)])
    )
    .set('Length', String(rows.length))
  return `${own.num} 0 obj\n${writeValue(dict)}\nstream\n${rows}\nendstream\nendobj\n`
}

function bytes(value: number, count: number): string {
  const shifts = Array.from({ length: count }, (_, i) => (count - 1 - i) * 8)
  return String.fromCharCode(...shifts.map(shift => (value >>> shift) & 255))
}

/** Places whose numbers follow each other, together. */
function runsOf(places: Place[]): Place[][] {
  const runs: Place[][] = []
  let next = -1
  for (const place of places) {
    if (place.num === next) runs[runs.length - 1].push(place)
    else runs.push([place])
    next = place.num + 1
  }
  return runs
}

/** How a packed table of PDFium says that places have four bytes and generations one. */
const WIDTHS = '[0 4 1]'

/**
 * PDFium doesn't finish a table that it packs, and leaves the table's own place out. Other programs then
 * take the file for damaged.
 */
export function withWholeTable(file: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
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
