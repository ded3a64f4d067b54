// Scans: large files of which most is pictures.
import { type PdfDict, readValue, toBytes } from '../engine/file/pdf-syntax'
import { type SavedObject, writeObjects } from '../engine/file/saved-file'

/** A file whose every page shows a picture of 3 MB. On the first one, there may be a field that has to be drawn. */
export function scanOf(pages: number, hasField = false): Uint8Array {
  const dict = (text: string) => readValue(`<<${text}>>`, 0)!.value as PdfDict
  const page = (i: number) => 2 * i + 4
  const all = Array.from({ length: pages }, (_, i) => i)
  const objects = new Map<number, SavedObject>([
    [
      1,
      {
        value: dict(
          `/Type/Catalog/Pages 2 0 R${hasField ? `/AcroForm<</Fields[${page(pages)} 0 R]>>` : ''}`
        )
      }
    ],
    [2, { value: dict(`/Count ${pages}/Kids[${all.map(i => `${page(i)} 0 R`).join(' ')}]`) }],
    [3, { value: dict(''), data: toBytes('q 595 0 0 842 0 0 cm /Im Do Q') }]
  ])
  const picture = dict(
    '/Subtype/Image/Width 1500/Height 2000/BitsPerComponent 8/ColorSpace/DeviceGray'
  )
  const resources = (i: number) => `/Resources<</XObject<</Im ${page(i) + 1} 0 R>>>>`
  for (const i of all)
    objects
      .set(page(i), {
        value: dict(
          `/Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents 3 0 R${resources(i)}${hasField && !i ? `/Annots[${page(pages)} 0 R]` : ''}`
        )
      })
      .set(page(i) + 1, { value: picture, data: new Uint8Array(3_000_000).fill(i) })
  const field =
    '/Subtype/Widget/FT/Tx/T(Name)/V(Jane)/Rect[70 700 300 720]/DA(/Helv 12 Tf 0 g)/P 4 0 R'
  if (hasField) objects.set(page(pages), { value: dict(field) })
  return writeObjects(toBytes('%PDF-1.7\n'), objects, dict(`/Root 1 0 R/Size ${page(pages) + 1}`))
}
