// The small picture of a file's first page that the recent list shows.
import type { Doc } from '../document/doc'

const LONGER_SIDE_PX = 72
/** No line is drawn thinner than a pixel: at the small size itself, tables would turn black. */
const REDUCTION = 4

/** A JPEG picture as a data address; null for a document that has or shows none. */
export async function makeThumbnail(doc: Doc): Promise<string | null> {
  const [page] = doc.pages
  // A protected file's content stays in the file.
  if (doc.closed || !page || doc.info?.encrypted || !doc.canDraw(0)) return null
  const scale = LONGER_SIDE_PX / Math.max(page.w, page.h)
  const { w, h, bmp } = await doc.engine.call('bitmap', doc.id, 0, {
    scale: REDUCTION * scale,
    annots: true
  })
  const canvas = new OffscreenCanvas(Math.ceil(w / REDUCTION), Math.ceil(h / REDUCTION))
  const pen = canvas.getContext('2d')!
  pen.fillStyle = '#ffffff'
  pen.fillRect(0, 0, canvas.width, canvas.height)
  pen.imageSmoothingQuality = 'high'
  pen.drawImage(bmp, 0, 0, canvas.width, canvas.height)
  bmp.close()
  return dataAddress(await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.7 }))
}

function dataAddress(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(blob)
  })
}
