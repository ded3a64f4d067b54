// The picture in a certificate signature's box, and a preview of the box.
import { app } from '../../core/app'
import { fitInside } from '../../core/files/pictures'
import { fileBytes } from '../../core/util'
import { nameAsPicture } from '../pad/handwriting'
import { pictureCanvas } from '../pad/ink'
import type { SignLook } from './sign-request'

/**
 * In CSS pixels. The element is styled to this size while its bitmap is larger by
 * `devicePixelRatio`, so text stays sharp on dense screens.
 */
export const PREVIEW = { w: 300, h: 96 }
const MARGIN = 8
/** It goes into every signed file, without lossy compression. */
const WIDEST_LOGO_PX = 800

/** A PNG data URL; nothing when the look has no picture. */
export async function signaturePicture(
  { pic, logo }: SignLook,
  name: string
): Promise<string | undefined> {
  if (pic === 'name') return nameAsPicture(name)
  // Otherwise `pic` is the id of a saved signature. An empty or deleted id finds nothing, and the
  // box has no picture.
  if (pic !== 'logo') return app.settings.signatures.find(({ id }) => id === pic)?.data
  if (!logo) return undefined
  return (await pictureCanvas(await fileBytes(logo), WIDEST_LOGO_PX)).toDataURL()
}

export function drawSignaturePreview(
  canvas: HTMLCanvasElement,
  lines: string[],
  picture: HTMLCanvasElement | null
): void {
  const { w, h } = PREVIEW
  // Setting the size also resets the context, so the scale below doesn't add up from one drawing
  // to the next.
  canvas.width = w * devicePixelRatio
  canvas.height = h * devicePixelRatio
  const context = canvas.getContext('2d')!
  context.scale(devicePixelRatio, devicePixelRatio)
  if (picture) {
    // Beside text the picture gets 135 of the 300 pixels and ends at 143, before the text starts
    // at 150. Alone it gets 284.
    const area = { x: MARGIN, y: 6, w: lines.length ? 0.45 * w : w - 2 * MARGIN, h: h - 12 }
    const place = fitInside(picture.width, picture.height, area)
    context.imageSmoothingQuality = 'high'
    context.drawImage(picture, place.x, place.y, place.w, place.h)
  }
  context.font = `11px ${getComputedStyle(canvas).fontFamily}`
  context.textBaseline = 'middle'
  const left = picture ? w / 2 : MARGIN
  // Up to five lines stand 16 apart; six share the 88 pixels at about 14.7 each.
  const pitch = Math.min(16, (h - MARGIN) / lines.length)
  for (const [at, line] of lines.entries()) {
    // Centres the block of lines: two of them land at 40 and 56 of the 96.
    const y = h / 2 + (at + 0.5 - lines.length / 2) * pitch
    context.fillText(shortened(context, line, w - left - MARGIN / 2), left, y)
  }
}

/**
 * Drops two characters per round until the line fits or at most four are left, so a very narrow
 * width can still overflow. Spreading splits by code point, which keeps surrogate pairs whole.
 */
function shortened(context: CanvasRenderingContext2D, line: string, widthPx: number): string {
  const chars = [...line]
  let text = line
  while (context.measureText(text).width > widthPx && chars.length > 4) {
    chars.length -= 2
    text = `${chars.join('')}…`
  }
  return text
}
