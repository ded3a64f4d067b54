// Takes objects over from small PDFs that PDFium has written into the document's file.
import type { EditedFile } from '../file/edited-file'
import { mapValue, type PdfValue, type Ref, writeValue } from '../file/pdf-syntax'
import type { SavedFile } from '../file/saved-file'

export class ObjectImport {
  /** The same picture on a hundred pages is stored once. */
  private readonly byContent = new Map<string, Ref>()

  constructor(private readonly target: EditedFile) {}

  /**
   * Makes a function that copies values with all that they refer to. Objects below `ownUpTo` are the
   * document's own, under the same numbers.
   */
  from(source: SavedFile, ownUpTo = 0): (value: PdfValue) => PdfValue {
    const { target, byContent } = this
    const taken = new Map<number, Ref>()
    const copy = (value: PdfValue) => mapValue(value, copyPart)
    const copyPart = (value: string | Ref): PdfValue => {
      if (typeof value === 'string' || value.num < ownUpTo) return value
      const known = taken.get(value.num)
      if (known) return known
      const object = source.object(value.num)
      if (!object) return 'null'
      // Objects may refer to each other in a circle, so the number comes first.
      const ref = target.add('null')
      taken.set(value.num, ref)
      const own = copy(object.value)
      const data = object.data?.slice()
      const content = `${writeValue(own)} ${hash(data)}`
      const same = byContent.get(content)
      if (same && equal(target.object(same.num)?.data, data)) {
        target.changed.delete(ref.num)
        taken.set(value.num, same)
        return same
      }
      byContent.set(content, ref)
      target.set(ref.num, own, data)
      return ref
    }
    return copy
  }
}

function hash(data: Uint8Array = new Uint8Array()): number {
  let value = data.length
  for (const byte of data) value = Math.imul(value ^ byte, 16777619)
  return value
}

function equal(a: Uint8Array | undefined, b: Uint8Array | undefined): boolean {
  return a?.length === b?.length && (!a || a.every((byte, i) => byte === b![i]))
}
