// Transparency blends in a colour space (ISO 32000-1, 11.3.4). As inks, the same colours may blend to
// others: in CMYK, "Difference" on white paper makes black of blue.
import { xyzToLab } from '../../common/icc/lab'
import { toXyz } from '../../common/icc/transform'
import type { EditedFile } from '../file/edited-file'
import type { PdfDict, Ref } from '../file/pdf-syntax'
import type { PdfEngine } from '../pdf-engine'
import { mediaBoxOf } from '../preflight/boxes'
import { blendOf, type PageScan, scanPage } from '../preflight/page-scan'
import type { PagePixels } from '../types'
import { type Plate, unitRanges } from './color-spaces'
import { type ColorConv, colorsToCompare } from './converter'
import { inkSamples, mapped, type Pace, paced } from './images'
import { contentOf, renderRecolored } from './recolored-page'
import { srgb } from './srgb'
import { plateTargets, printedTargets } from './targets'

const MAX_SIDE_PX = 400
/** Colours are compared as the means of squares with this many pixels a side. */
const TILE_PX = 4
const BAND_PX = 8 * TILE_PX
/** Each pixel is the mean of those it covers, and on a full page as large as such a square. */
const IMAGE_SIDE_PX = MAX_SIDE_PX / TILE_PX
/** A distance in L*a*b*. Less is hard to see even side by side. */
const VISIBLE = 8
/** PDFium's render flags that turn smoothing off: on smooth edges all colours blend a little. */
const UNSMOOTHED = 0x1000 | 0x2000 | 0x4000

/** The pages whose see-through parts would look different if they were blended in the space `to`. */
export async function findBlends(
  engine: PdfEngine,
  file: EditedFile,
  scans: Map<Ref, PageScan>,
  to: 'cmyk' | 'rgb',
  conv: ColorConv,
  pace: Pace
): Promise<Ref[]> {
  const samples: Plate['samples'] = new Map()
  const compared = colorsToCompare(conv)
  const found: Ref[] = []
  for (const [i, [ref, scan]] of [...scans].entries()) {
    const page = file.dict(ref)
    if (!blendsElsewhere(file, page, scan, to)) continue
    await pace(i, scans.size)
    if (await looksDifferent(engine, file, page, compared, samples)) found.push(ref)
  }
  return found
}

/** Whether a page blends in RGB, and would look different if it did in CMYK. */
export async function needsRgb(
  engine: PdfEngine,
  file: EditedFile,
  page: PdfDict,
  conv: ColorConv
): Promise<boolean> {
  const blendsInRgb = blendsElsewhere(file, page, scanPage(file, page), 'cmyk')
  return blendsInRgb && looksDifferent(engine, file, page, colorsToCompare(conv), new Map())
}

function blendsElsewhere(
  file: EditedFile,
  page: PdfDict,
  { effects, blends, rgb, iccRgb, lab }: PageScan,
  to: 'cmyk' | 'rgb'
): boolean {
  if (!effects) return false
  if (to === 'rgb') return blends.has(4)
  // Without a space of its own, a page blends in that of the screen or of the press.
  return blends.has(3) || (blendOf(file, page) === 0 && (rgb || iccRgb || lab))
}

async function looksDifferent(
  engine: PdfEngine,
  file: EditedFile,
  page: PdfDict,
  conv: ColorConv,
  samples: Plate['samples']
): Promise<boolean> {
  const box = mediaBoxOf(file, page)
  const area = { x: 0, y: 0, w: box.right - box.left, h: box.top - box.bottom }
  const scale = MAX_SIDE_PX / Math.max(area.w, area.h)
  const bare = contentOf(file, page)
  const images = { maxSidePx: IMAGE_SIDE_PX, samples, inks: new Map() }
  const recolorings = [
    plateTargets(conv, [0, 1, 2], images),
    plateTargets(conv, [3, 3, 3], images),
    printedTargets(conv, images)
  ]
  const canvas = { area, scale }
  const [colors, black, printed] = await renderRecolored(
    engine,
    file,
    bare,
    recolorings,
    canvas,
    UNSMOOTHED
  )
  // In bands, because the first difference is enough.
  for (let top = 0; top + TILE_PX <= printed.h; top += BAND_PX) {
    const [found, wanted] = [await asPrinted(colors, black, conv, top), band(printed, top)]
    for (let y = 0; y + TILE_PX <= wanted.h; y += TILE_PX)
      for (let x = 0; x + TILE_PX <= wanted.w; x += TILE_PX)
        if (distance(meanOf(found, x, y), meanOf(wanted, x, y)) > VISIBLE) return true
  }
  return false
}

type Bitmap = Pick<PagePixels, 'w' | 'h' | 'data'>

function band({ w, h, data }: Bitmap, top: number): Bitmap {
  const bottom = Math.min(h, top + BAND_PX)
  return { w, h: bottom - top, data: data.subarray(top * w * 4, bottom * w * 4) }
}

/** How the inks of the plates look together, in one band. */
function asPrinted(plates: PagePixels, black: PagePixels, conv: ColorConv, top: number) {
  const [{ w, h, data: colors }, { data: blacks }] = [band(plates, top), band(black, top)]
  const data = new Uint8Array(colors.length)
  for (let at = 0; at < data.length; at += 4) {
    for (let ink = 0; ink < 3; ink++) data[at + ink] = 255 - colors[at + ink]
    data[at + 3] = 255 - blacks[at]
  }
  return paced(mapped(inkSamples({ w, h, data }), unitRanges(4), conv.cmykToRgb, 3))
}

function meanOf({ w, h, data }: Bitmap, left: number, top: number): number[] {
  const step = data.length / (w * h)
  const sums = [0, 0, 0]
  for (let y = top; y < top + TILE_PX; y++)
    for (let x = left; x < left + TILE_PX; x++)
      for (let k = 0; k < 3; k++) sums[k] += data[(y * w + x) * step + k]
  return sums.map(sum => sum / (255 * TILE_PX ** 2))
}

function distance(a: number[], b: number[]): number {
  // Most of a page is the same in both.
  if (a.every((value, i) => Math.abs(value - b[i]) < 0.01)) return 0
  const labOf = (rgb: number[]) => xyzToLab(toXyz(srgb(), 1)(rgb))
  const [one, other] = [labOf(a), labOf(b)]
  return Math.hypot(...one.map((value, i) => value - other[i]))
}
