// A file whose trailer is gone, so that nothing says where its objects are and which one is the catalog.
import type { FileVersion } from './file-version'
import { toBytes, toText } from './pdf-syntax'

const WINDOW = 2 ** 20
/** Room for the object at a window's end: its number, and the type that a catalog states. */
const OVERLAP = 2048

/** The file with a new cross-reference table and trailer; null when it holds no catalog. */
export function withNewTrailer(file: FileVersion): FileVersion | null {
  const entries = new Map<number, { at: number; gen: number }>()
  let root: number | undefined
  let highest = 0
  for (let from = 0; from < file.length; from += WINDOW) {
    // A number may stand across the border.
    const start = Math.max(0, from - OVERLAP)
    const text = toText(file.subarray(start, from + WINDOW + OVERLAP))
    for (const [, num] of text.matchAll(/(?<!\d)(\d{1,6})\s+\d{1,5}\s+R\b/g))
      highest = Math.max(highest, Number(num))
    for (const head of text.matchAll(/(?<!\d)(\d{1,7})\s+(\d{1,5})\s+obj\b/g)) {
      const at = start + head.index
      if (at < from || at >= from + WINDOW) continue
      const num = Number(head[1])
      // Of several revisions the last one counts.
      entries.set(num, { at, gen: Number(head[2]) })
      const [object] = text
        .slice(head.index, head.index + OVERLAP)
        .split(/\bendobj\b|\bstream\b/, 1)
      if (/\/Type\s*\/Catalog\b/.test(object!)) root = num
    }
  }
  if (root === undefined) return null
  const rows = [...entries]
    .sort(([a], [b]) => a - b)
    .map(([num, { at, gen }]) => {
      const fields = [String(at).padStart(10, '0'), String(gen).padStart(5, '0')]
      return `${num} 1\n${fields.join(' ')} n \n`
    })
  // What is lost may still be referred to: a new object must not get its number.
  if (highest > Math.max(...entries.keys())) rows.push(`${highest} 1\n0000000000 65535 f \n`)
  const size = Math.max(highest, ...entries.keys()) + 1
  const trailer = `trailer\n<</Size ${size}/Root ${root} ${entries.get(root)!.gen} R>>`
  const table = `\nxref\n0 1\n0000000000 65535 f \n${rows.join('')}${trailer}`
  const end = `\nstartxref\n${file.length + 1}\n%%EOF\n`
  return file.append(toBytes(table + end))
}
