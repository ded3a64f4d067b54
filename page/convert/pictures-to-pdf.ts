// Pictures as the pages of a new PDF.

import { withEngine } from '../core/document/engine-client'
import { Refusal } from '../core/errors'
import { blankPdf } from '../core/files/blank'
import type { Job } from '../core/job'
import { basename, fileBytes, PAPER, PX } from '../core/util'

/** A picture that would make a page this much larger than Letter is shrunk to fit Letter. */
const LARGEST = 1.6

/** A page for each picture, at 96 pixels an inch. JPEG data goes in as it is. */
export function imagesToPdf(paths: string[], job?: Job): Promise<Uint8Array> {
  return withEngine(async engine => {
    await engine.call('open', 'pictures', await blankPdf())
    for (const [page, path] of paths.entries()) {
      job?.step(page, paths.length)
      const { width, height, data, mime } = await readPicture(path)
      const [w, h] = pageSize(width / PX, height / PX)
      await engine.call('insertBlank', 'pictures', page, w, h)
      await engine.call('addImage', 'pictures', page, { rect: { x: 0, y: 0, w, h }, data, mime })
    }
    await engine.call('deletePages', 'pictures', [paths.length])
    return engine.call('save', 'pictures')
  })
}

function pageSize(w: number, h: number): [number, number] {
  const [paperW, paperH] = PAPER.Letter
  const isLarge = w > LARGEST * paperW || h > LARGEST * paperH
  const scale = isLarge ? Math.min(paperW / w, paperH / h) : 1
  return [w * scale, h * scale]
}

/** The picture as JPEG or PNG, and its size in pixels when turned as its Exif data says. */
async function readPicture(path: string) {
  const bytes = (await fileBytes(path)) as Uint8Array<ArrayBuffer>
  const bitmap = await createImageBitmap(new Blob([bytes])).catch(() => {
    throw new Refusal(`Vellumora could not read the picture ${basename(path)}.`)
  })
  const { width, height } = bitmap
  try {
    if (bytes[0] === 0xff && bytes[1] === 0xd8)
      return { width, height, data: bytes, mime: 'image/jpeg' }
    const canvas = new OffscreenCanvas(width, height)
    canvas.getContext('2d')!.drawImage(bitmap, 0, 0)
    const data = await (await canvas.convertToBlob()).arrayBuffer()
    return { width, height, data, mime: 'image/png' }
  } finally {
    bitmap.close()
  }
}
