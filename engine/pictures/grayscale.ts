// Turning pages grey: the colours of their text and shapes, and the pixels of their pictures.
import { zlibSync } from 'fflate'
import { OBJECT } from '../content/content-types'
import { objectsOf } from '../content/loaded-page'
import { colorsOn } from '../content/object-edits'
import { isActive, lastFilterOf } from '../content/object-reading'
import { editPage, withPage } from '../content/page-edit'
import type { EngineHost } from '../host'
import { turnGray } from '../reading/rendering'
import { turnDrawingsGray } from './gray-drawings'
import { exchangePicture, imagePixels, readColors, withPicture } from './images'
import { exchangePictures, type PictureData, StoredPictures } from './stored-pictures'

const JPEG_QUALITY = 0.88

interface PictureFile {
  k: number
  data: Uint8Array
  type: string
}

/** Answers how many colours and pictures have changed; reports its progress after each page. */
export async function grayscale(
  host: EngineHost,
  id: string,
  pages: number[],
  progress?: number
): Promise<number> {
  const stored = new StoredPictures(host, id)
  const listed = new Set(pages)
  let done = 0
  const report = () => {
    done++
    if (progress) host.onProgress({ progress, done, total: listed.size })
  }

  let changes = 0
  const exchanged = new Map<number, PictureData | null>()
  /** What is left to do, by page. Changing one page after the other, without reading, is much quicker. */
  const edits = new Map<number, PictureFile[]>()
  for (const page of listed) {
    const { pictures, hasColors } = look(host, id, page)
    const files: PictureFile[] = []
    for (const k of pictures) {
      const num = withPicture(host, id, page, k, (_, image) => stored.numberOf(page, image))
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
      for (const { k, data, type } of files) exchangePicture(host, ctx, objects[k], data, type)
      const colors = colorsOn(host, ctx)
      for (const turnColor of colors) turnColor()
      return files.length + colors.length
    })
    report()
  }
  exchangePictures(host, id, listed, exchanged)
  return changes + turnDrawingsGray(host, id, listed)
}

function look(host: EngineHost, id: string, page: number) {
  const { m } = host
  return withPage(host, id, page, ctx => ({
    pictures: objectsOf(host, ctx).flatMap((object, k) =>
      m.FPDFPageObj_GetType(object) === OBJECT.image && isActive(host, object) ? [k] : []
    ),
    hasColors: colorsOn(host, ctx).length > 0
  }))
}

/** A stored picture's data in grey, whatever its masks; null when it has no colour. */
async function grayData(
  host: EngineHost,
  id: string,
  page: number,
  k: number
): Promise<PictureData | null> {
  const read = withPicture(host, id, page, k, (_, image) => ({
    pixels: readColors(host, image),
    filter: lastFilterOf(host, image)
  }))
  if (!read?.pixels || !turnGray(read.pixels.data)) return null
  const { w, h, data } = read.pixels
  const jpeg = await host.encodePicture(read.pixels, 'image/jpeg', JPEG_QUALITY)
  // Drawings are smaller, and stay sharp, when they are stored without loss.
  if (!/DCT|JPX/.test(read.filter)) {
    const exact = zlibSync(data.filter((_, i) => i % 4 === 0))
    if (exact.length <= jpeg.length)
      return { w, h, colors: '/DeviceGray', filter: '/FlateDecode', data: exact }
  }
  return { w, h, colors: '/DeviceRGB', filter: '/DCTDecode', data: jpeg }
}

/** A grey picture for a single place on a page; null when there is no colour. */
async function grayFile(
  host: EngineHost,
  id: string,
  page: number,
  k: number
): Promise<PictureFile | null> {
  const pixels = imagePixels(host, id, page, k)
  if (!pixels || !turnGray(pixels.data)) return null
  const type = pixels.alpha ? 'image/png' : 'image/jpeg'
  return { k, data: await host.encodePicture(pixels, type, JPEG_QUALITY), type }
}
