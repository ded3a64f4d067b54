// A document's pictures as its file stores them: once, however many pages show them. New data takes the
// place of the old, so that pages keep their content as it was written.

import { lastFilterOf, pixelSizeOf } from '../content/object-reading'
import { editDocument, readableFile } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, writeValue } from '../file/pdf-syntax'
import type { EngineHost } from '../host'

/** What a picture's stream holds and how. */
export interface PictureData {
  w: number
  h: number
  colors: '/DeviceRGB' | '/DeviceGray'
  filter: '/DCTDecode' | '/FlateDecode'
  data: Uint8Array
}

interface StoredPicture {
  num: number
  dict: PdfDict
  data: Uint8Array
}

export class StoredPictures {
  private readonly file: EditedFile
  private readonly pages = new Map<number, StoredPicture[]>()

  constructor(
    private readonly host: EngineHost,
    private readonly id: string
  ) {
    this.file = readableFile(host, id)
  }

  /** The number of the object that holds this picture; null when its data can't be exchanged. */
  numberOf(page: number, image: number): number | null {
    const { file, host } = this
    const size = String(pixelSizeOf(host, image))
    const sameSize = this.on(page).filter(
      ({ dict }) => size === `${dict.get('Width')},${dict.get('Height')}`
    )
    if (!sameSize.length) return null
    const data = dataOf(host, image)
    // What has no filter may have been packed since.
    const isPacked = lastFilterOf(host, image) !== ''
    const found = sameSize.filter(one =>
      equal(data, isPacked ? one.data : file.decoded({ value: one.dict, data: one.data }))
    )
    // Two pictures with the same data may show it in different colours.
    const dicts = new Set(found.map(({ dict }) => writeValue(dict)))
    return dicts.size === 1 ? found[0].num : null
  }

  /** The pictures that a page can show. */
  private on(page: number): StoredPicture[] {
    const known = this.pages.get(page)
    if (known) return known
    const { file, host, id } = this
    const record = file.dict(new Ref(host.page(id, page).objectNumber!))
    const resources = file.dict(file.inherited(record, 'Resources'))
    const pictures = Array.from(file.dict(resources.get('XObject')).values(), ref =>
      storedPicture(file, ref)
    ).filter(picture => picture !== null)
    this.pages.set(page, pictures)
    return pictures
  }
}

function storedPicture(file: EditedFile, ref: PdfValue): StoredPicture | null {
  const stream = file.stream(ref)
  const dict = file.dict(stream?.value)
  // Where a mask is a part of the colours, they can't be changed alone.
  const hasOwnMask =
    file.dict(dict.get('SMask')).has('Matte') ||
    Array.isArray(file.resolve(dict.get('Mask'))) ||
    Number(dict.get('SMaskInData')) > 0
  return stream?.data && dict.get('Subtype') === '/Image' && !hasOwnMask
    ? { num: (ref as Ref).num, dict, data: stream.data }
    : null
}

/** Shows new data on these pages in the place of pictures, by their objects' numbers. Masks stay. */
export function exchangePictures(
  host: EngineHost,
  id: string,
  pages: Iterable<number>,
  pictures: Map<number, PictureData | null>
): void {
  const changed = [...pictures].filter(([, picture]) => picture) as [number, PictureData][]
  if (!changed.length) return
  editDocument(host, id, file => {
    const places = new Map(
      changed.map(([num, picture]) => [num, file.add(...newPicture(file, num, picture))])
    )
    for (const page of pages) {
      const num = host.page(id, page).objectNumber!
      const record = file.dict(new Ref(num))
      const resources = file.dict(file.inherited(record, 'Resources'))
      const xobjects = file.dict(resources.get('XObject'))
      const isChanged = (value: PdfValue): value is Ref =>
        value instanceof Ref && places.has(value.num)
      if (![...xobjects.values()].some(isChanged)) continue
      const own = Array.from(xobjects, ([name, value]): [string, PdfValue] => [
        name,
        isChanged(value) ? places.get(value.num)! : value
      ])
      // Other pages may share the resources.
      const ownResources = new Map(resources).set('XObject', new Map(own))
      file.set(num, new Map(record).set('Resources', ownResources))
    }
  })
}

function newPicture(
  file: EditedFile,
  num: number,
  { w, h, colors, filter, data }: PictureData
): [PdfDict, Uint8Array] {
  const dict = new Map(file.dict(new Ref(num)))
  for (const key of ['Decode', 'DecodeParms']) dict.delete(key)
  dict
    .set('Width', String(w))
    .set('Height', String(h))
    .set('ColorSpace', colors)
    .set('BitsPerComponent', '8')
    .set('Filter', filter)
    .set('Length', String(data.length))
  return [dict, data]
}

/** How many bytes a picture takes in the file. */
export function storedSize({ m }: EngineHost, image: number): number {
  return m.FPDFImageObj_GetImageDataRaw(image, 0, 0)
}

function dataOf(host: EngineHost, image: number): Uint8Array {
  const { m, mem } = host
  // PDFium writes nothing unless the room is exactly as long as the data.
  const size = storedSize(host, image)
  return mem.with(size, ptr => {
    m.FPDFImageObj_GetImageDataRaw(image, ptr, size)
    return mem.read(ptr, size)
  })
}

function equal(a: Uint8Array, b: Uint8Array): boolean {
  return a.length === b.length && a.every((byte, i) => byte === b[i])
}
