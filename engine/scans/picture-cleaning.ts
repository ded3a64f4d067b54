// The steps of cleaning a scan, on its pixels.
import type { PagePixels, Rect } from '../types'
import { type CleanScanOptions, cleanPixels } from './levels'
import { evenLight } from './light'
import { blocksOf, losesPrint } from './lost-print'
import { histogramOf, isBlackAndWhite, lumaOf } from './marks'
import { paperColor } from './paper'
import { paperBounds, removeHoles, whitenEdges } from './paper-edges'
import { findSheet } from './sheet'

interface CleanedPicture {
  /** A byte for each pixel, 1 for black, if it is pure black and white now. */
  black: Uint8Array | null
  holes: number
  /** Where to crop it. */
  paper: Rect | null
  /** Something printed is gone. */
  losesPrint: boolean
}

/** A larger share of the pixels in one tone makes print of a picture that shows no paper. */
const PRINTED = 0.3

/** Changes the pixels in place. Null for a picture that shows nothing to clean, such as a photograph. */
export function cleanPicture(
  image: PagePixels,
  options: CleanScanOptions,
  ppi: number
): CleanedPicture | null {
  // Then it has no light and no shades of paper, and would be many times as large as a JPEG.
  const isBilevel = isBlackAndWhite(image)
  const before = blocksOf(image)
  const isSheetAsked = options.edges || options.crop
  const sheet = isSheetAsked || !isBilevel ? findSheet(image) : null
  const paper = options.crop && sheet ? paperBounds(image, sheet) : null
  if (!isBilevel && (options.whiten || options.bw)) evenLight(image, sheet)
  const color = isBilevel ? null : paperColor(image, sheet)
  if (!isBilevel && !color && !sheet && !isPrinted(image)) return null
  if (options.edges && sheet) whitenEdges(image, sheet)
  const holes = options.holes ? removeHoles(image, ppi) : []
  // Else dim paper would be black beside what was whitened.
  if (options.bw && color && Math.min(...color) < 250) cleanPixels(image, { whiten: true }, color)
  const black = cleanPixels(image, { ...options, bw: options.bw || isBilevel }, color)
  return {
    black,
    holes: holes.length,
    paper,
    losesPrint: losesPrint(before, image, sheet, holes, paper)
  }
}

function isPrinted(image: PagePixels): boolean {
  const histogram = histogramOf(lumaOf(image))
  const most = Math.max(
    ...Array.from(histogram.keys(), tone =>
      histogram.subarray(Math.max(0, tone - 8), tone + 9).reduce((sum, count) => sum + count, 0)
    )
  )
  return most > PRINTED * image.w * image.h
}
