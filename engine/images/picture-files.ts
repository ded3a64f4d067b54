// The images of a page as JPEG and PNG files.
import { OBJECT } from '../../common/page-objects'
import { objectsOf, objectsOfForm } from '../content/loaded-page'
import { pixelSizeOf } from '../content/objects/object-reading'
import { withPage } from '../content/page-edit'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import { fileOfImage } from './images'

interface PictureFile {
  /** The same for the same picture, wherever it is drawn. */
  fingerprint: string
  extension: 'jpg' | 'png'
  data: Uint8Array
}

/** Each picture of the page once, without the small ones and those whose fingerprints are known. */
export async function pictureFiles(
  doc: OpenDocument,
  page: number,
  leastSidePx: number,
  known: Set<string>
): Promise<PictureFile[]> {
  const { engine } = doc
  const pictures = withPage(doc, page, ctx =>
    imagesAmong(engine, objectsOf(engine, ctx))
      .filter(image => pixelSizeOf(engine, image)?.every(side => side >= leastSidePx))
      .flatMap(image => fileOfImage(engine, ctx, image) ?? [])
  )
  const files = new Map<string, PictureFile>()
  for (const picture of pictures) {
    const isJpeg = 'jpeg' in picture
    const fingerprint = isJpeg
      ? await digestOf(picture.jpeg)
      : `${picture.w} ${await digestOf(picture.data)}`
    if (known.has(fingerprint) || files.has(fingerprint)) continue
    const data = isJpeg ? picture.jpeg : await engine.encodePicture(picture, 'image/png', 1)
    files.set(fingerprint, { fingerprint, extension: isJpeg ? 'jpg' : 'png', data })
  }
  return [...files.values()]
}

/** Also those inside form XObjects. */
export function imagesAmong(engine: PdfEngine, objects: number[]): number[] {
  const { m } = engine
  return objects.flatMap(object => {
    const type = m.FPDFPageObj_GetType(object)
    if (type !== OBJECT.form) return type === OBJECT.image ? [object] : []
    return imagesAmong(engine, objectsOfForm(engine, object))
  })
}

async function digestOf(bytes: Uint8Array): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', bytes as Uint8Array<ArrayBuffer>)
  return new Uint32Array(digest).join(' ')
}
