// Giving one use of an image another image XObject, stored as plainly as its pixels allow.
import { zlibSync } from 'fflate'
import { ContentRewriter, UNCHANGED } from '../content/content-rewriting'
import type { ImagePixels } from '../content/content-types'
import { matches } from '../content/objects/object-changes'
import { withPage, writerFor } from '../content/page-edit'
import { editDocument, readableFile } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { pageRefs } from '../file/page-tree'
import { Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pageNumbers } from '../pages/page-order'
import { removeUnpainted } from '../redaction/superseded-objects'
import { bilevelOf, bilevelStream } from '../scans/bilevel'
import type { PagePixels } from '../types'
import { describeImage, type ImageStream } from './image-xobjects'

/** The PNG filter that stores each sample as its difference from the one above. */
const PNG_UP = 2

/** One bit, one byte or three bytes a pixel. PDFium would store every PNG as RGB with a soft mask. */
export function losslessStream({ w, h, data }: PagePixels): ImageStream {
  const bits = bilevelOf(data, w * h, 4)
  if (bits) return bilevelStream(bits, w, h)
  let channels = 1
  for (let at = 0; at < data.length && channels === 1; at += 4)
    if (data[at] !== data[at + 1] || data[at] !== data[at + 2]) channels = 3
  const deflated = (predicted: boolean): ImageStream => {
    const samples = new Uint8Array((w * channels + Number(predicted)) * h)
    for (let y = 0, at = 0, to = 0; y < h; y++) {
      if (predicted) samples[to++] = PNG_UP
      for (let x = 0; x < w; x++, at += 4)
        for (let i = at; i < at + channels; i++)
          samples[to++] = data[i] - (predicted && y ? data[i - 4 * w] : 0)
    }
    const colorSpace = channels === 1 ? '/DeviceGray' : '/DeviceRGB'
    return { w, h, colorSpace, filter: '/FlateDecode', predicted, data: zlibSync(samples) }
  }
  // A predictor helps with smooth shades, and harms pictures of few colours.
  const [plain, predicted] = [deflated(false), deflated(true)]
  return plain.data.length < predicted.data.length ? plain : predicted
}

/** Paints these opaque pixels in place of image `k`; false when the content stream can't be edited. */
export function swapPixels(
  doc: OpenDocument,
  page: number,
  k: number,
  pixels: ImagePixels
): boolean {
  let isSwapped = false
  withPage(doc, page, loaded =>
    writerFor(doc).rewrite(page, stream => {
      const { content, file } = stream
      if (!matches(doc.engine, loaded, content.objects)) return content.text
      const image = losslessStream(pixels)
      const dict = describeImage(dictionary({ Type: '/XObject', Subtype: '/Image' }), image)
      const old = file.dict(stream.xobjectOf(content.objects[k]))
      for (const key of ['OC', 'StructParent', 'Interpolate'])
        if (old.has(key)) dict.set(key, old.get(key)!)
      const operators = `${stream.add('XObject', file.add(dict, image.data))} Do`
      const text = new ContentRewriter(content, {
        ...UNCHANGED,
        order: [...content.objects.keys()],
        changes: new Map([[k, { operators }]])
      }).run()
      isSwapped = text !== null
      return text ?? content.text
    })
  )
  return isSwapped
}

function xobjectsOn(file: EditedFile, page: number): number[] {
  const resources = file.dict(file.inherited(file.dict(new Ref(page)), 'Resources'))
  return [...file.dict(resources.get('XObject')).values()].flatMap(value =>
    value instanceof Ref ? [value.num] : []
  )
}

/**
 * Runs a change of a page, and removes from the file the XObjects that it has left unpainted. Shared
 * resource dictionaries would otherwise go on listing them, and so keep them.
 */
export async function purgingOriginals(
  doc: OpenDocument,
  page: number,
  change: () => Promise<void>
): Promise<void> {
  const listed = (file: EditedFile) => xobjectsOn(file, doc.page(page).objectNumber)
  const originals = new Set(listed(readableFile(doc)))
  await change()
  const numbers = pageNumbers(doc)
  const purge = (file: EditedFile) => {
    for (const num of listed(file)) originals.delete(num)
    removeUnpainted(file, pageRefs(file, numbers), originals)
  }
  editDocument(doc, purge, true)
}
