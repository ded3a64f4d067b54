// Appearances that are given, not drawn: the pictures of stamps, and pages of other PDFs.

import { type Matrix, multiply } from '../../common/matrix'
import { operands } from '../../common/operands'
import { dictionary, EditedFile } from '../file/edited-file'
import { Ref } from '../file/pdf-syntax'
import { uprightMatrix } from '../images/exif-orientation'
import { newImageObject } from '../images/images'
import type { PdfEngine } from '../pdf-engine'
import { withTempDoc } from '../temp-doc'
import type { EngineRect, StampSource } from '../types'
import { preparePlace, setAppearance } from './appearance-writing'
import type { OpenAnnot } from './open-annot'

type Bytes = Uint8Array | ArrayBuffer

/** Shows the page in the whole rectangle. */
function showPdf(open: OpenAnnot, rect: EngineRect, pdf: Bytes): void {
  const { engine } = open
  withTempDoc(engine, pdf, '', docPtr => {
    const file = new EditedFile(engine, engine.write(docPtr))
    // Only the first page is shown, whatever else the PDF holds.
    const page = file.dict(new Ref(engine.m.EPDFDoc_GetPageObjectNumberByIndex(docPtr, 0)))
    const form = dictionary({ Type: '/XObject', Subtype: '/Form' })
    // A page may leave its box and resources to its parents in the page tree, but a form has no
    // parents, so both are written into it.
    form.set('BBox', file.inherited(page, 'MediaBox') ?? ['0', '0', '612', '792'])
    form.set('Resources', file.inherited(page, 'Resources') ?? new Map())
    if (page.has('Group')) form.set('Group', page.get('Group')!)
    const { left, bottom, right, top } = file.box(form.get('BBox'))
    // Width and height are scaled separately, so the proportions of the page may change. With a
    // box of 10 20 110 220 and a rectangle of 50 by 50, x is 0.5 and y is 0.25; the offsets are
    // both -5, which brings the corner 10 20 to 0 0 and 110 220 to 50 50.
    const [x, y] = [rect.size.width / (right - left), rect.size.height / (top - bottom)]
    const PageForm = file.addCompressed(form, file.joined(page.get('Contents')))
    const content = `${operands(x, 0, 0, y, -x * left, -y * bottom)} cm /PageForm Do`
    const resources = dictionary({ XObject: dictionary({ PageForm }) })
    setAppearance(open, { rect, content, resources }, file)
  })
}

/** Gives a new stamp its picture; fails when that can't be read. */
export function showPicture(open: OpenAnnot, rect: EngineRect, source: StampSource): void {
  const { imageData } = source
  const bytes = new Uint8Array(source.appearance ?? source.data ?? [])
  // With nothing to show, the stamp is left as it is and no error is raised.
  if (!bytes.length && !imageData) return
  const isPdf = String.fromCharCode(...bytes.subarray(0, 4)) === '%PDF'
  if (isPdf) {
    showPdf(open, rect, bytes)
    return
  }
  const { engine, ptr } = open
  const { m, mem } = engine
  // An image object fills a square of one by one, so it is first stretched to the size of the
  // rectangle.
  const frame = multiply([rect.size.width, 0, 0, rect.size.height, 0, 0], preparePlace(open, rect))
  const [image, matrix]: [number, Matrix] = imageData
    ? [pixelObject(engine, imageData), frame]
    : [
        newImageObject(engine, engine.inUse!.docPtr, bytes, mimeOf(bytes)),
        multiply(uprightMatrix(bytes), frame)
      ]
  mem.withF32(matrix, at => m.FPDFPageObj_SetMatrix(image, at))
  // Once appended, the image belongs to the annotation and mustn't be destroyed here; only after a
  // failure is it still ours to free.
  if (m.FPDFAnnot_AppendObject(ptr, image)) return
  m.FPDFPageObj_Destroy(image)
  throw new Error('Vellumora could not place that picture.')
}

const mimeOf = ([first]: Uint8Array) => (first === 0xff ? 'image/jpeg' : 'image/png')

const BGRA = 4

function pixelObject(
  { m, mem, inUse }: PdfEngine,
  { data, width, height }: NonNullable<StampSource['imageData']>
): number {
  // Works on a copy, so the caller's pixels stay as they are. Red and blue change places: 10 20 30
  // 255 becomes 30 20 10 255.
  const swapped = new Uint8Array(data)
  for (let i = 0; i < swapped.length; i += 4) {
    swapped[i] = data[i + 2]
    swapped[i + 2] = data[i]
  }
  return mem.withBytes(swapped, pixels => {
    // The bitmap uses the given memory instead of its own, so it has to be finished with before
    // withBytes returns.
    const bitmap = m.FPDFBitmap_CreateEx(width, height, BGRA, pixels, 4 * width)
    const image = m.FPDFPageObj_NewImageObj(inUse!.docPtr)
    m.FPDFImageObj_SetBitmap(0, 0, image, bitmap)
    m.FPDFBitmap_Destroy(bitmap)
    return image
  })
}
