// The table of places that PDFium adds with changes at a file's end.
import { type PdfDict, type PdfValue, readValue, toBytes, toText, writeValue } from './pdf-syntax'

/** How a packed table says that places have four bytes and generations one. */
const WIDTHS = '[0 4 1]'

/**
 * PDFium doesn't finish a table that it packs, and leaves the table's own place out. Other programs then
 * take the file for damaged.
 */
export function withWholeTable(bytes: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  const start = Number(/startxref\s+(\d+)/.exec(toText(bytes.slice(-64)))?.[1])
  const table = toText(bytes.subarray(start))
  const head = /^(\d+) 0 obj\s*/.exec(table)
  const read = head && readValue(table, head[0].length)
  if (!read || /endobj\s+startxref/.test(table)) return bytes
  const dict = read.value as PdfDict
  if (writeValue(dict.get('W') ?? '') !== WIDTHS) return bytes
  const from = table.indexOf('\n', read.end) + 1
  const places = table.slice(from, from + Number(dict.get('Length')))
  const own = String.fromCharCode(...[24, 16, 8, 0].map(bits => (start >> bits) & 255), 0)
  const whole = new Map(dict)
    .set('Type', '/XRef')
    .set('Index', [...(dict.get('Index') as PdfValue[]), head[1], '1'])
    .set('Length', String(places.length + own.length))
  const end = `\nendstream\nendobj\nstartxref\n${start}\n%%EOF\n`
  const object = toBytes(`${head[0]}${writeValue(whole)}\nstream\n${places}${own}${end}`)
  const file = new Uint8Array(start + object.length)
  file.set(bytes.subarray(0, start))
  file.set(object, start)
  return file
}
