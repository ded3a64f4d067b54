// A document's pictures as its file stores them: once, however many pages show them. New data takes the
// place of the old, so that pages keep their content as it was written.
import { unzlibSync } from 'fflate'
import type { EngineHost } from './host'
import { lastFilterOf, pixelSizeOf } from './object-reading'
import { type PdfDict, type PdfValue, Ref, writeValue } from './pdf-syntax'
import { SavedFile, type SavedObject } from './saved-file'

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
  private readonly file: SavedFile | null
  private readonly pages = new Map<number, StoredPicture[]>()

  /** A document that is changed in its place has no pictures whose data can be exchanged. */
  constructor(
    private readonly host: EngineHost,
    private readonly id: string,
    inPlace: boolean
  ) {
    this.file = inPlace ? null : new SavedFile(host.written(id))
  }

  /** The number of the object that holds this picture; null when its data can't be exchanged. */
  numberOf(page: number, image: number): number | null {
    const { host } = this
    const size = String(pixelSizeOf(host, image))
    const sameSize = this.on(page).filter(
      ({ dict }) => size === `${dict.get('Width')},${dict.get('Height')}`
    )
    if (!sameSize.length) return null
    const data = dataOf(host, image)
    // What was stored as it is has been packed since.
    const isPacked = lastFilterOf(host, image) !== ''
    const found = sameSize.filter(one => equal(data, isPacked ? one.data : unzlibSync(one.data)))
    // Two pictures with the same data may show it in different colours.
    const dicts = new Set(found.map(({ dict }) => writeValue(dict)))
    return dicts.size === 1 ? found[0].num : null
  }

  /** The numbers of all pictures that a page can show. */
  numbersOn(page: number): number[] {
    return this.on(page).map(({ num }) => num)
  }

  private on(page: number): StoredPicture[] {
    const { file, host, id } = this
    const known = this.pages.get(page)
    if (known || !file) return known ?? []
    const resources = inherited(file, host.page(id, page).objectNumber!, 'Resources')
    const xobjects = dictOf(file, dictOf(file, resources).get('XObject'))
    const pictures = Array.from(xobjects.values(), ref => storedPicture(file, ref)).filter(
      picture => picture !== null
    )
    this.pages.set(page, pictures)
    return pictures
  }
}

function storedPicture(file: SavedFile, ref: PdfValue): StoredPicture | null {
  const object = ref instanceof Ref ? file.object(ref.num) : null
  if (!object?.data || !(object.value instanceof Map)) return null
  const { value: dict, data } = object
  // Where a mask is a part of the colours, they can't be changed alone.
  const hasOwnMask =
    dictOf(file, dict.get('SMask')).has('Matte') ||
    Array.isArray(file.resolve(dict.get('Mask'))) ||
    Number(dict.get('SMaskInData')) > 0
  return dict.get('Subtype') === '/Image' && !hasOwnMask
    ? { num: (ref as Ref).num, dict, data }
    : null
}

/** Writes new data into pictures by the numbers of their objects. Their masks stay. */
export function exchangePictures(
  host: EngineHost,
  id: string,
  pictures: Map<number, PictureData | null>
): void {
  const changed = [...pictures].filter(([, picture]) => picture) as [number, PictureData][]
  if (!changed.length) return
  const file = new SavedFile(host.written(id))
  const objects = new Map<number, SavedObject>()
  for (const [num, { w, h, colors, filter, data }] of changed) {
    const dict = new Map(dictOf(file, new Ref(num)))
    for (const key of ['Decode', 'DecodeParms']) dict.delete(key)
    dict
      .set('Width', String(w))
      .set('Height', String(h))
      .set('ColorSpace', colors)
      .set('BitsPerComponent', '8')
      .set('Filter', filter)
      .set('Length', String(data.length))
    objects.set(num, { value: dict, data })
  }
  host.reload(id, file.with(objects))
}

function dictOf(file: SavedFile, value: PdfValue | undefined): PdfDict {
  const dict = file.resolve(value)
  return dict instanceof Map ? dict : new Map()
}

function inherited(file: SavedFile, page: number, key: string): PdfValue | undefined {
  let owner = dictOf(file, new Ref(page))
  while (!owner.has(key) && owner.has('Parent')) owner = dictOf(file, owner.get('Parent'))
  return owner.get(key)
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
