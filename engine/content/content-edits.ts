// Replaces operations that a ContentWalker meets. Every other byte of a stream stays as it is.
import { zlibSync } from 'fflate'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, Ref, toBytes } from '../file/pdf-syntax'
import type { Content } from './content-walker'

interface Span {
  start: number
  end: number
}

export class ContentEdits {
  private readonly pending = new Map<Content, (Span & { text: string })[]>()
  /** What becomes of each stream that was walked; null when it stays. */
  private readonly results = new Map<number, Uint8Array | null>()
  /** Whether a stream, painted in two ways, would have to change in two ways. The first holds. */
  hasConflict = false

  constructor(
    private readonly file: EditedFile,
    private readonly compresses = true
  ) {}

  /** In the order of the content. A scanner is the span of its operation. */
  put(content: Content, { start, end }: Span, text: string): void {
    const edits = this.pending.get(content) ?? []
    this.pending.set(content, edits)
    edits.push({ start, end, text })
  }

  done(content: Content): void {
    const edits = this.pending.get(content) ?? []
    this.pending.delete(content)
    for (const { ref, start, end } of content.parts) {
      const own = edits.filter(edit => edit.start <= end && edit.end >= start)
      const pieces: string[] = []
      let at = start
      // An operation may begin in one stream of a page and end in the next, where it is written.
      for (const edit of own) {
        pieces.push(content.text.slice(at, edit.start))
        if (edit.end <= end) pieces.push(edit.text)
        at = edit.end
      }
      const data = own.length ? this.encode(pieces.join('') + content.text.slice(at, end)) : null
      const known = this.results.get(ref.num)
      if (known === undefined) this.results.set(ref.num, data)
      else if (!isSame(known, data)) this.hasConflict = true
    }
  }

  private encode(text: string): Uint8Array {
    return this.compresses ? zlibSync(toBytes(text)) : toBytes(text)
  }

  /** Puts the changed streams in the place of the old ones, and answers how many there are. */
  write(): number {
    let count = 0
    for (const [num, data] of this.results) {
      if (!data) continue
      const filter = this.compresses ? '/FlateDecode' : undefined
      this.file.set(num, storedAs(this.file.dict(new Ref(num)), data, filter), data)
      count++
    }
    return count
  }
}

function isSame(a: Uint8Array | null, b: Uint8Array | null): boolean {
  return a && b ? a.length === b.length && a.every((byte, i) => byte === b[i]) : a === b
}

/** A stream's dictionary for new data. */
export function storedAs(old: PdfDict, data: Uint8Array, filter?: string): PdfDict {
  const dict = new Map(old).set('Length', String(data.length))
  for (const key of ['Filter', 'DecodeParms', 'DL']) dict.delete(key)
  return filter ? dict.set('Filter', filter) : dict
}
