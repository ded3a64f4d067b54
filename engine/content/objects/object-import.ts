// Imports indirect objects from scratch PDFs that PDFium has written into the document's file.
import { EditedFile } from '../../file/edited-file'
import { mapValue, type PdfDict, type PdfValue, Ref, writeValue } from '../../file/pdf-syntax'
import type { PdfEngine } from '../../pdf-engine'
import { repairCffFont } from '../../text/cff-fonts'
import type { Resources } from '../page-stream'

/** A content stream as PDFium generates it, with its resources. */
interface WrittenPage {
  text: string
  resources: Resources
}

export class ObjectImport {
  /** Deduplicates objects, so the same image on a hundred pages is stored once. */
  private readonly byContent = new Map<string, Ref>()

  private readonly offered = new Set<number>()

  constructor(
    private readonly engine: PdfEngine,
    private readonly target: EditedFile
  ) {}

  /**
   * Saves a scratch PDF and returns a reader of its pages, which imports all that they refer to.
   * Objects numbered below `ownUpTo` are the document's own and are not copied.
   */
  pagesOf(docPtr: number, ownUpTo = 0): (index: number) => WrittenPage {
    const { engine } = this
    const written = new EditedFile(engine, engine.write(docPtr))
    const copy = this.copierFrom(written, ownUpTo)
    return index => {
      const page = written.dict(new Ref(engine.m.EPDFDoc_GetPageObjectNumberByIndex(docPtr, index)))
      const resources: Resources = new Map()
      for (const font of written.dict(written.dict(page.get('Resources')).get('Font')).values())
        if (font instanceof Ref && font.num >= ownUpTo) repairCffFont(written, font)
      for (const [kind, entries] of written.dict(page.get('Resources'))) {
        const own = Array.from(
          written.dict(entries),
          ([name, value]) => [name, copy(value)] as const
        )
        resources.set(kind, new Map(own))
      }
      return { text: written.joined(page.get('Contents')), resources }
    }
  }

  /** Lets imports reuse the fonts that earlier changes added to a page, if they need the same subset. */
  reuseFonts(fonts: PdfDict): void {
    const { target, byContent } = this
    const remember = (value: string | Ref): PdfValue => {
      if (typeof value === 'string' || this.offered.has(value.num)) return value
      this.offered.add(value.num)
      const object = target.object(value.num)
      if (!object) return value
      byContent.set(contentKey(object.value, object.data), value)
      mapValue(object.value, remember)
      return value
    }
    for (const [name, font] of fonts) if (name.startsWith('Velm')) mapValue(font, remember)
  }

  /** Makes a function that copies values with all that they refer to. */
  private copierFrom(source: EditedFile, ownUpTo: number): (value: PdfValue) => PdfValue {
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
      const content = contentKey(own, data)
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

const contentKey = (value: PdfValue, data?: Uint8Array) => `${writeValue(value)} ${hash(data)}`

function hash(data: Uint8Array = new Uint8Array()): number {
  let value = data.length
  for (const byte of data) value = Math.imul(value ^ byte, 16777619)
  return value
}

function equal(a: Uint8Array | undefined, b: Uint8Array | undefined): boolean {
  return a?.length === b?.length && (!a || a.every((byte, i) => byte === b![i]))
}
