// Transparency blends in a colour space (ISO 32000-1, 11.3.4). As inks, the same colours may blend to
// others: in CMYK, "Difference" on white paper makes black of blue.
import { xyzToLab } from '../../common/icc/lab'
import { srgb } from '../../common/icc/srgb'
import { toXyz } from '../../common/icc/transform'
import type { EditedFile } from '../file/edited-file'
import type { PdfDict, Ref } from '../file/pdf-syntax'
import type { PdfEngine } from '../pdf-engine'
import { mediaBoxOf } from '../preflight/boxes'
import { blendOf, type PageScan, scanPage } from '../preflight/page-scan'
import type { PagePixels } from '../types'
import { type Plate, toByte } from './color-spaces'
import type { ColorConv } from './converter'
import type { Pace } from './images'
import { contentOf, renderRecolored } from './recolored-page'
import { plateTargets, printedTargets } from './targets'

const MAX_SIDE_PX = 400
/** Each pixel is the mean of those it covers, so two make up for the side of a tile. */
const IMAGE_SIDE_PX = MAX_SIDE_PX / 2
/** Colours are compared as the means of squares with this many pixels a side. */
const TILE_PX = 4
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
  const found: Ref[] = []
  for (const [i, [ref, scan]] of [...scans].entries()) {
    const page = file.dict(ref)
    if (!blendsElsewhere(file, page, scan, to)) continue
    await pace(i, scans.size)
    if (await looksDifferent(engine, file, page, conv, samples)) found.push(ref)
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
  return blendsInRgb && looksDifferent(engine, file, page, conv, new Map())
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
  const images = { maxSidePx: IMAGE_SIDE_PX, samples }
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
  const inks = asPrinted(colors, black, conv)
  for (let y = 0; y + TILE_PX <= printed.h; y += TILE_PX)
    for (let x = 0; x + TILE_PX <= printed.w; x += TILE_PX)
      if (distance(meanOf(inks, x, y), meanOf(printed, x, y)) > VISIBLE) return true
  return false
}

/** How the inks of the plates look together. */
function asPrinted({ w, h, data: colors }: PagePixels, black: PagePixels, conv: ColorConv) {
  const data = new Uint8Array(colors.length)
  const known = new Map<number, number[]>()
  let [last, rgb] = [-1, [0, 0, 0]]
  for (let at = 0; at < data.length; at += 4) {
    const key = ((colors[at] * 256 + colors[at + 1]) * 256 + colors[at + 2]) * 256 + black.data[at]
    // Most pixels are as the one before.
    if (key !== last) {
      const paper = [colors[at], colors[at + 1], colors[at + 2], black.data[at]]
      rgb = known.get(key) ?? conv.cmykToRgb(paper.map(value => 1 - value / 255)).map(toByte)
      known.set(key, rgb)
      last = key
    }
    data[at] = rgb[0]
    data[at + 1] = rgb[1]
    data[at + 2] = rgb[2]
  }
  return { w, h, data }
}

function meanOf({ w, data }: PagePixels, left: number, top: number): number[] {
  const sums = [0, 0, 0]
  for (let y = top; y < top + TILE_PX; y++)
    for (let x = left; x < left + TILE_PX; x++)
      for (let k = 0; k < 3; k++) sums[k] += data[(y * w + x) * 4 + k]
  return sums.map(sum => sum / (255 * TILE_PX ** 2))
}

function distance(a: number[], b: number[]): number {
  // Most of a page is the same in both.
  if (a.every((value, i) => Math.abs(value - b[i]) < 0.01)) return 0
  const labOf = (rgb: number[]) => xyzToLab(toXyz(srgb(), 1)(rgb))
  const [one, other] = [labOf(a), labOf(b)]
  return Math.hypot(...one.map((value, i) => value - other[i]))
}
