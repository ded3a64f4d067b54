// Image XObjects as the file stores them: once, however many pages show them. Only the page's
// resources are pointed at a new stream, so its content stream stays as it was written.

import { equal } from '../../common/crypto/bytes'
import type { LoadedPage } from '../content/loaded-page'
import { lastFilterOf, pixelSizeOf } from '../content/objects/object-reading'
import { editDocument, readableFile } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, toBytes, writeValue } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'

/** An image stream's data and the entries that describe it. */
export interface ImageStream {
  w: number
  h: number
  colorSpace: '/DeviceRGB' | '/DeviceGray'
  filter: '/DCTDecode' | '/FlateDecode' | '/CCITTFaxDecode'
  /** One bit a pixel instead of eight a component. */
  bilevel?: boolean
  /** Each row begins with its PNG filter type (ISO 32000-1, 7.4.4.4). */
  predicted?: boolean
  data: Uint8Array
}

interface ImageXObject {
  num: number
  dict: PdfDict
  data: Uint8Array
}

export class ImageXObjects {
  private readonly file: EditedFile
  private readonly pages = new Map<number, ImageXObject[]>()

  constructor(private readonly doc: OpenDocument) {
    this.file = readableFile(doc)
  }

  /** The object number of the XObject behind a PDFium image object; null when it can't be replaced. */
  numberOf(page: number, image: number): number | null {
    return this.numbersOf(page, image)[0] ?? null
  }

  /** Also those of the page's other XObjects that are equal to it, such as a scan's blank strips. */
  numbersOf(page: number, image: number): number[] {
    const { file } = this
    const { engine } = this.doc
    const size = String(pixelSizeOf(engine, image))
    const sameSize = this.on(page).filter(({ dict }) => size === String(sizeIn(file, dict)))
    if (!sameSize.length) return []
    const data = dataOf(engine, image)
    // A stream without a filter may have been compressed when the file was written.
    const hasFilter = lastFilterOf(engine, image) !== ''
    const found = sameSize.filter(one =>
      equal(data, hasFilter ? one.data : file.decoded({ value: one.dict, data: one.data }))
    )
    // Two images with the same data may differ in colour space or Decode array.
    const dicts = new Set(found.map(({ dict }) => writeValue(dict)))
    return dicts.size === 1 ? found.map(({ num }) => num) : []
  }

  isStencilMask(num: number): boolean {
    return isStencilMask(this.file, this.file.dict(new Ref(num)))
  }

  isCmyk(num: number): boolean {
    const { file } = this
    const [kind, profile] = file.items(file.dict(new Ref(num)).get('ColorSpace'))
    return kind === '/DeviceCMYK' || file.resolve(file.dict(profile).get('N')) === '4'
  }

  /** The pixel size of an image's soft or explicit mask; null when it has none. */
  maskSize(num: number): [number, number] | null {
    const { file } = this
    const image = file.dict(new Ref(num))
    const mask = file.dict(image.get('SMask') ?? image.get('Mask'))
    const [w, h] = sizeIn(file, mask)
    return w > 0 && h > 0 ? [w, h] : null
  }

  /** The image XObjects in a page's resources, then those in its form XObjects. */
  private on(page: number): ImageXObject[] {
    const known = this.pages.get(page)
    if (known) return known
    const { file, doc } = this
    const pageDict = file.dict(new Ref(doc.page(page).objectNumber))
    const xobjects = new Set(xobjectsIn(file, file.inherited(pageDict, 'Resources')).values())
    // The loop also reaches what it adds; a dictionary that lists itself adds the same values again.
    for (const xobject of xobjects)
      for (const inner of xobjectsIn(file, file.dict(xobject).get('Resources')).values())
        xobjects.add(inner)
    const images = [...xobjects].flatMap(ref => imageXObject(file, ref) ?? [])
    this.pages.set(page, images)
    return images
  }
}

/** Width and height in pixels, which may be objects of their own, like every value in a dictionary. */
function sizeIn(file: EditedFile, image: PdfDict): [number, number] {
  return [Number(file.resolve(image.get('Width'))), Number(file.resolve(image.get('Height')))]
}

function xobjectsIn(file: EditedFile, resources: PdfValue | undefined): PdfDict {
  return file.dict(file.dict(resources).get('XObject'))
}

export function isStencilMask(file: EditedFile, image: PdfDict): boolean {
  return file.resolve(image.get('ImageMask')) === 'true'
}

/** Null unless it is an image whose samples can be replaced. */
export function imageXObject(file: EditedFile, ref: PdfValue): ImageXObject | null {
  const stream = file.stream(ref)
  const dict = file.dict(stream?.value)
  // Premultiplied, colour-keyed and JPEG 2000 alpha images can't be recoded apart from their masks.
  const hasOwnMask =
    file.dict(dict.get('SMask')).has('Matte') ||
    Array.isArray(file.resolve(dict.get('Mask'))) ||
    Number(file.resolve(dict.get('SMaskInData'))) > 0
  return stream?.data && file.resolve(dict.get('Subtype')) === '/Image' && !hasOwnMask
    ? { num: (ref as Ref).num, dict, data: stream.data }
    : null
}

/**
 * Gives these pages new streams for image XObjects, keyed by object number. Masks stay.
 * With `inForms` the pages also get copies of the form XObjects that draw them.
 */
export function replaceImageStreams(
  doc: OpenDocument,
  pages: Iterable<number>,
  images: Map<number, ImageStream | null>,
  inForms = false
): void {
  const changed = [...images].filter(([, image]) => image) as [number, ImageStream][]
  if (!changed.length) return
  editDocument(doc, file => {
    const replacements = new Map(
      changed.map(([num, image]) => [num, file.add(...newImageStream(file, num, image))])
    )
    const numbers = Array.from(pages, page => doc.page(page).objectNumber)
    replaceXObjects(file, numbers, replacements, inForms)
  })
}

/** Points the resources of these pages at other XObjects; pages and XObjects go by object number. */
export function replaceXObjects(
  file: EditedFile,
  pages: number[],
  replacements: Map<number, Ref>,
  inForms: boolean
): void {
  const seen = new Set<number>()
  const replacementOf = (xobject: PdfValue): Ref | undefined => {
    if (!(xobject instanceof Ref)) return undefined
    if (inForms && !seen.has(xobject.num)) {
      seen.add(xobject.num)
      const form = file.dict(xobject)
      const own = changedResources(form.get('Resources'))
      const copy = own && file.add(new Map(form).set('Resources', own), file.stream(xobject)?.data)
      if (copy) replacements.set(xobject.num, copy)
    }
    return replacements.get(xobject.num)
  }
  /** A copy, since other pages may share the resources; null when nothing in them changes. */
  const changedResources = (resources: PdfValue | undefined): PdfDict | null => {
    const xobjects = [...xobjectsIn(file, resources)]
    const own = new Map(xobjects.map(([name, value]) => [name, replacementOf(value) ?? value]))
    if (xobjects.every(([name, value]) => own.get(name) === value)) return null
    return new Map(file.dict(resources)).set('XObject', own)
  }
  for (const num of pages) {
    const pageDict = file.dict(new Ref(num))
    const own = changedResources(file.inherited(pageDict, 'Resources'))
    if (own) file.set(num, new Map(pageDict).set('Resources', own))
  }
}

export function newImageStream(
  file: EditedFile,
  num: number,
  image: ImageStream
): [PdfDict, Uint8Array] {
  const dict = describeImage(new Map(file.dict(new Ref(num))), image)
  // A stencil mask paints where its samples are 0, as black is in DeviceGray.
  if (image.bilevel && isStencilMask(file, dict)) dict.delete('ColorSpace')
  return [dict, image.data]
}

/** Sets the entries of an image dictionary that say how its samples are stored. */
export function describeImage(
  dict: PdfDict,
  { w, h, colorSpace, filter, bilevel, predicted, data }: ImageStream
): PdfDict {
  for (const key of ['Decode', 'DecodeParms']) dict.delete(key)
  dict
    .set('Width', String(w))
    .set('Height', String(h))
    .set('ColorSpace', colorSpace)
    .set('BitsPerComponent', bilevel ? '1' : '8')
    .set('Filter', filter)
    .set('Length', String(data.length))
  if (filter === '/CCITTFaxDecode') {
    const group4 = { K: '-1', Columns: String(w), Rows: String(h), BlackIs1: 'false' }
    dict.set('DecodeParms', dictionary(group4))
  } else if (predicted) {
    const Colors = colorSpace === '/DeviceRGB' ? '3' : '1'
    dict.set('DecodeParms', dictionary({ Predictor: '15', Colors, Columns: String(w) }))
  }
  return dict
}

/** Runs `read` on a PDFium image object of this stream, on a page that holds nothing else. */
export function withLoneImage<T>(
  { m }: PdfEngine,
  file: EditedFile,
  dict: PdfDict,
  data: Uint8Array,
  read: (page: Pick<LoadedPage, 'docPtr' | 'pagePtr'>, image: number) => T
): T {
  const own = new Map(dict)
  for (const key of ['OC', 'Metadata']) own.delete(key)
  return file.asPdf(
    add => ({
      page: dictionary({
        MediaBox: ['0', '0', '1', '1'],
        Resources: dictionary({ XObject: dictionary({ I: add(own, data) }) }),
        Contents: add(dictionary({ Length: '5' }), toBytes('/I Do'))
      })
    }),
    docPtr => {
      const pagePtr = m.FPDF_LoadPage(docPtr, 0)
      try {
        return read({ docPtr, pagePtr }, m.FPDFPage_GetObject(pagePtr, 0))
      } finally {
        m.FPDF_ClosePage(pagePtr)
      }
    }
  )
}

/** The length of an image's encoded stream. */
export function storedSize({ m }: PdfEngine, image: number): number {
  return m.FPDFImageObj_GetImageDataRaw(image, 0, 0)
}

function dataOf(engine: PdfEngine, image: number): Uint8Array {
  const { m, mem } = engine
  // PDFium writes nothing unless the buffer is exactly as long as the data.
  const size = storedSize(engine, image)
  return mem.with(size, ptr => {
    m.FPDFImageObj_GetImageDataRaw(image, ptr, size)
    return mem.read(ptr, size)
  })
}
