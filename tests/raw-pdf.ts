// Files spelt out object by object, for tests of what no library would write.
import { toBytes } from '../engine/file/pdf-syntax'

/** A file of these objects, numbered from 1. Those in `gens` have that generation. */
export function fileOf(objects: string[], gens: Record<number, number> = {}): Uint8Array {
  let file = '%PDF-1.7\n'
  const rows = objects.map((object, i) => {
    const gen = gens[i + 1] ?? 0
    const row = `${String(file.length).padStart(10, '0')} ${String(gen).padStart(5, '0')} n \n`
    file += `${i + 1} ${gen} obj\n${object}\nendobj\n`
    return row
  })
  const size = objects.length + 1
  const table = `xref\n0 ${size}\n0000000000 65535 f \n${rows.join('')}`
  const trailer = `trailer\n<</Size ${size}/Root 1 0 R>>\nstartxref\n${file.length}\n%%EOF\n`
  return toBytes(file + table + trailer)
}

export const stream = (data: string, entries = '') =>
  `<<${entries}/Length ${data.length}>>\nstream\n${data}\nendstream`
