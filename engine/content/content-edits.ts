// Replaces operations that a ContentWalker meets. Every other byte of a stream stays as it is.
import { zlibSync } from 'fflate'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, Ref, toBytes, toText } from '../file/pdf-syntax'
import { type Content, decodedOrNull } from './content-walker'

interface Span {
  start: number
  end: number
}

interface Edit extends Span {
  text: string
}

export class ContentEdits {
  private readonly pending = new Map<Content, Edit[]>()
  /** The edits of each stream that was walked. A whole document's new streams would take too much memory. */
  private readonly edits = new Map<number, Edit[]>()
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
      const own = edits
        .filter(edit => edit.start <= end && edit.end >= start)
        // An operation may begin in one stream of a page and end in the next, where it is written.
        .map(edit => ({
          start: Math.max(0, edit.start - start),
          end: Math.min(end, edit.end) - start,
          text: edit.end <= end ? edit.text : ''
        }))
      const known = this.edits.get(ref.num)
      if (!known) this.edits.set(ref.num, own)
      else if (!isSame(known, own)) this.hasConflict = true
    }
  }

  /** Puts the changed streams in the place of the old ones, and answers how many there are. */
  write(): number {
    return [...this.writing()].length
  }

  /** The same, one stream at a time. */
  *writing(): Generator<void> {
    const { file } = this
    for (const [num, edits] of this.edits) {
      if (!edits.length) continue
      const ref = new Ref(num)
      const text = toText(decodedOrNull(file, file.stream(ref)!)!)
      const pieces: string[] = []
      let at = 0
      for (const edit of edits) {
        pieces.push(text.slice(at, edit.start), edit.text)
        at = edit.end
      }
      const bytes = toBytes(pieces.join('') + text.slice(at))
      const data = this.compresses ? zlibSync(bytes) : bytes
      file.set(
        num,
        storedAs(file.dict(ref), data, this.compresses ? '/FlateDecode' : undefined),
        data
      )
      yield
    }
  }
}

const isSame = (a: Edit[], b: Edit[]) =>
  a.length === b.length &&
  a.every(({ start, end, text }, i) => {
    const other = b[i]
    return start === other.start && end === other.end && text === other.text
  })

/** A stream's dictionary for new data. */
export function storedAs(old: PdfDict, data: Uint8Array, filter?: string): PdfDict {
  const dict = new Map(old).set('Length', String(data.length))
  for (const key of ['Filter', 'DecodeParms', 'DL']) dict.delete(key)
  return filter ? dict.set('Filter', filter) : dict
}
