// Pictures that the user brings: choosing one, decoding it, and fitting it to a size or a place.

import { fromBase64, toBase64 } from '../../../common/crypto/bytes'
import { exifOrientation } from '../../../common/exif'
import type { Rect } from '../../../engine/types'
import { basename, fileBytes } from '../util'
import { velm } from '../velm'
import { PICTURE_EXTENSIONS } from './filters'

/** A picture as the engine takes it: PNG or JPEG, upright without any Exif orientation. */
export interface Picture {
  data: Uint8Array
  mime: 'image/png' | 'image/jpeg'
  widthPx: number
  heightPx: number
}

interface PictureOptions {
  /** A larger picture is scaled down until its longer side has so many pixels. */
  longestPx?: number
  /** Makes a PNG of a JPEG too. */
  png?: boolean
}

const JPEG_QUALITY = 0.95

/** Asks for a picture file and reads it; null when the user cancels. */
export async function choosePicture(title: string): Promise<(Picture & { name: string }) | null> {
  const filters = [{ name: 'Pictures', extensions: PICTURE_EXTENSIONS }]
  const [path] = await velm.openDialog({ title, filters })
  if (!path) return null
  return { ...(await readPicture(await fileBytes(path))), name: basename(path) }
}

/** Decodes a picture the way it is meant to be seen, or fails with a sentence. Close the bitmap. */
export async function decodePicture(bytes: Uint8Array): Promise<ImageBitmap> {
  try {
    // The decoder goes by the bytes, so a file with the wrong extension is read too.
    return await createImageBitmap(new Blob([bytes as Uint8Array<ArrayBuffer>]))
  } catch {
    throw new Error('Vellumora could not read that picture.')
  }
}

/** A picture file of any kind for the engine. One that it can take as it is keeps its bytes. */
export async function readPicture(
  bytes: Uint8Array,
  { longestPx = Number.POSITIVE_INFINITY, png = false }: PictureOptions = {}
): Promise<Picture> {
  const bitmap = await decodePicture(bytes)
  try {
    const scale = Math.min(1, longestPx / Math.max(bitmap.width, bitmap.height))
    const widthPx = Math.max(1, Math.round(bitmap.width * scale))
    const heightPx = Math.max(1, Math.round(bitmap.height * scale))
    const staysJpeg = !png && bytes[0] === 0xff && bytes[1] === 0xd8
    const mime = staysJpeg ? 'image/jpeg' : 'image/png'
    const isPng = bytes[0] === 0x89 && bytes[1] === 0x50
    if (scale === 1 && (staysJpeg ? exifOrientation(bytes) === 1 : isPng))
      return { data: bytes, mime, widthPx, heightPx }
    const canvas = new OffscreenCanvas(widthPx, heightPx)
    const context = canvas.getContext('2d')!
    context.imageSmoothingQuality = 'high'
    context.drawImage(bitmap, 0, 0, widthPx, heightPx)
    const file = await canvas.convertToBlob({ type: mime, quality: JPEG_QUALITY })
    return { data: new Uint8Array(await file.arrayBuffer()), mime, widthPx, heightPx }
  } finally {
    bitmap.close()
  }
}

/** The largest rectangle in the proportions of `w` by `h` that fits in the box, in its middle. */
export function fitInside(w: number, h: number, box: Rect): Rect {
  const scale = Math.min(box.w / w, box.h / h)
  return {
    x: box.x + (box.w - w * scale) / 2,
    y: box.y + (box.h - h * scale) / 2,
    w: w * scale,
    h: h * scale
  }
}

/** A picture as the settings keep it and as `<img>` shows it. */
export function dataUrl(bytes: Uint8Array, mime: string): string {
  return `data:${mime};base64,${toBase64(bytes)}`
}

export function dataUrlBytes(url: string): Uint8Array {
  return fromBase64(url.slice(url.indexOf(',') + 1))
}
