// Turning pages grey: the colours of their text and paths, and the pixels of their images.
import { zlibSync } from 'fflate'
import { OBJECT } from '../content/content-types'
import { objectsOf } from '../content/loaded-page'
import { colorsOn } from '../content/objects/object-edits'
import { isActive, lastFilterOf } from '../content/objects/object-reading'
import { editPage, withPage } from '../content/page-edit'
import type { EngineHost } from '../host'
import { toGrayscale } from '../reading/rendering'
import { turnResourcesGray } from './gray-resources'
import { type ImageStream, ImageXObjects, replaceImageStreams } from './image-xobjects'
import { imagePixels, readUnmasked, replaceImageData, withImage } from './images'

const JPEG_QUALITY = 0.88

interface ImageFile {
  k: number
  data: Uint8Array
  type: string
}

/** Answers how many colours and images have changed; reports its progress after each page. */
export async function grayscale(
  host: EngineHost,
  id: string,
  pages: number[],
  progress?: number
): Promise<number> {
  const stored = new ImageXObjects(host, id)
  const listed = new Set(pages)
  let done = 0
  const report = () => {
    done++
    if (progress) host.onProgress({ progress, done, total: listed.size })
  }

  let changes = 0
  const exchanged = new Map<number, ImageStream | null>()
  /** What is left to do, by page. Changing one page after the other, without reading, is much quicker. */
  const edits = new Map<number, ImageFile[]>()
  for (const page of listed) {
    const { images, hasColors } = look(host, id, page)
    const files: ImageFile[] = []
    for (const k of images) {
      const num = withImage(host, id, page, k, (_, image) => stored.numberOf(page, image))
      if (num) {
        if (!exchanged.has(num)) exchanged.set(num, await grayData(host, id, page, k))
        if (exchanged.get(num)) changes++
      } else {
        const file = await grayFile(host, id, page, k)
        if (file) files.push(file)
      }
    }
    if (hasColors || files.length) edits.set(page, files)
    else report()
  }
  for (const [page, files] of edits) {
    changes += editPage(host, id, page, ctx => {
      const objects = objectsOf(host, ctx)
      for (const { k, data, type } of files) replaceImageData(host, ctx, objects[k], data, type)
      const colors = colorsOn(host, ctx)
      for (const turnColor of colors) turnColor()
      return files.length + colors.length
    })
    report()
  }
  replaceImageStreams(host, id, listed, exchanged)
  return changes + turnResourcesGray(host, id, listed)
}

function look(host: EngineHost, id: string, page: number) {
  const { m } = host
  return withPage(host, id, page, ctx => ({
    images: objectsOf(host, ctx).flatMap((object, k) =>
      m.FPDFPageObj_GetType(object) === OBJECT.image && isActive(host, object) ? [k] : []
    ),
    hasColors: colorsOn(host, ctx).length > 0
  }))
}

/** An image XObject's stream in grey, ignoring its masks; null when it has no colour. */
async function grayData(
  host: EngineHost,
  id: string,
  page: number,
  k: number
): Promise<ImageStream | null> {
  const read = withImage(host, id, page, k, (_, image) => ({
    pixels: readUnmasked(host, image),
    filter: lastFilterOf(host, image)
  }))
  if (!read?.pixels || !toGrayscale(read.pixels.data)) return null
  const { w, h, data } = read.pixels
  const jpeg = await host.encodePicture(read.pixels, 'image/jpeg', JPEG_QUALITY)
  // Line art is smaller, and stays sharp, with lossless compression.
  if (!/DCT|JPX/.test(read.filter)) {
    const exact = zlibSync(data.filter((_, i) => i % 4 === 0))
    if (exact.length <= jpeg.length)
      return { w, h, colorSpace: '/DeviceGray', filter: '/FlateDecode', data: exact }
  }
  return { w, h, colorSpace: '/DeviceRGB', filter: '/DCTDecode', data: jpeg }
}

/** A grey replacement for one image object on a page; null when it has no colour. */
async function grayFile(
  host: EngineHost,
  id: string,
  page: number,
  k: number
): Promise<ImageFile | null> {
  const pixels = imagePixels(host, id, page, k)
  if (!pixels || !toGrayscale(pixels.data)) return null
  const type = pixels.alpha ? 'image/png' : 'image/jpeg'
  return { k, data: await host.encodePicture(pixels, type, JPEG_QUALITY), type }
}
