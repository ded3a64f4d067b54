// The black marks on a sheet: frames, crop marks, registration targets and the line of information.
import type { PagePixels, Rect } from '../types'
import type { Sheet } from './sheet-types'

/** Inches. */
const GAP = 0.125
const CROP_LENGTH = 0.3
const TARGET_RADIUS = 0.09
const TEXT_SIZE = 0.11

/** Some of a sheet's rows. */
export interface Band extends PagePixels {
  /** The sheet's row that is the band's first. */
  top: number
}

type Pen = OffscreenCanvasRenderingContext2D

export function drawMarks(band: Band, sheet: Sheet, dpi: number): void {
  const boxes = sheet.places.map(({ x, y, w, h }) => ({
    x: x * dpi,
    y: y * dpi,
    w: w * dpi,
    h: h * dpi
  }))
  for (const [i, box] of boxes.entries())
    if (sheet.places[i].frame) drawFrame(band, box, Math.max(1, dpi / 150))
  const { marks } = sheet
  const [box] = boxes
  if (!marks || !box) return
  if (marks.crop) drawCropMarks(band, box, dpi)
  if (marks.reg) drawTargets(band, box, dpi)
  if (!marks.info) return
  const baseline = Math.min((sheet.h - 0.12) * dpi, box.y + box.h + (marks.reg ? 0.55 : 0.32) * dpi)
  const size = Math.max(1, Math.round(TEXT_SIZE * dpi))
  // A little to the right of the corner's crop mark, which would run through the first letter.
  const x = Math.max(0.2 * dpi, box.x + 0.05 * dpi)
  drawOnCanvas(band, { x: 0, y: baseline - 1.5 * size, w: band.w, h: 2 * size }, pen => {
    pen.font = `${size}px "Segoe UI", Arial, sans-serif`
    pen.fillText(marks.info, x, baseline, band.w - x - 0.2 * dpi)
  })
}

const markWidth = (dpi: number) => Math.max(1, dpi / 200)

function drawFrame(band: Band, { x, y, w, h }: Rect, width: number): void {
  for (const edge of [y, y + h]) drawRule(band, { x, y: edge, w, h: 0 }, width)
  for (const edge of [x, x + w]) drawRule(band, { x: edge, y, w: 0, h }, width)
}

function drawCropMarks(band: Band, { x, y, w, h }: Rect, dpi: number): void {
  const [gap, length, width] = [GAP * dpi, CROP_LENGTH * dpi, markWidth(dpi)]
  for (const start of [x - gap - length, x + w + gap])
    for (const edge of [y, y + h]) drawRule(band, { x: start, y: edge, w: length, h: 0 }, width)
  for (const start of [y - gap - length, y + h + gap])
    for (const edge of [x, x + w]) drawRule(band, { x: edge, y: start, w: 0, h: length }, width)
}

function drawTargets(band: Band, { x, y, w, h }: Rect, dpi: number): void {
  const r = TARGET_RADIUS * dpi
  const away = GAP * dpi + 1.6 * r
  const centres = [
    [x + w / 2, y - away],
    [x + w / 2, y + h + away],
    [x - away, y + h / 2],
    [x + w + away, y + h / 2]
  ]
  for (const [cx, cy] of centres)
    drawOnCanvas(band, { x: cx - 2 * r, y: cy - 2 * r, w: 4 * r, h: 4 * r }, pen => {
      pen.lineWidth = markWidth(dpi)
      pen.arc(cx, cy, r, 0, 2 * Math.PI)
      pen.moveTo(cx - 1.5 * r, cy)
      pen.lineTo(cx + 1.5 * r, cy)
      pen.moveTo(cx, cy - 1.5 * r)
      pen.lineTo(cx, cy + 1.5 * r)
      pen.stroke()
      pen.beginPath()
      pen.arc(cx, cy, r / 2.2, 0, 2 * Math.PI)
      pen.fill()
    })
}

/** The whole pixels of an area that lie in the band, in the sheet's columns and rows. */
function pixelsOf(band: Band, { x, y, w, h }: Rect): Rect {
  const [left, top] = [Math.max(0, Math.round(x)), Math.max(band.top, Math.round(y))]
  const right = Math.min(band.w, Math.round(x) + Math.round(w))
  const bottom = Math.min(band.top + band.h, Math.round(y) + Math.round(h))
  return { x: left, y: top, w: right - left, h: bottom - top }
}

/** A level or upright line on whole pixels, which a printer needn't halftone. */
function drawRule(band: Band, { x, y, w, h }: Rect, width: number): void {
  const area = pixelsOf(band, { x: x - width / 2, y: y - width / 2, w: w + width, h: h + width })
  darken(band, area, () => 255)
}

/** Curves and text need a canvas. One of the sheet's size would double the memory, so each gets its own. */
function drawOnCanvas(band: Band, bounds: Rect, draw: (pen: Pen) => void): void {
  const area = pixelsOf(band, bounds)
  if (area.w <= 0 || area.h <= 0) return
  const pen = new OffscreenCanvas(area.w, area.h).getContext('2d', { willReadFrequently: true })!
  pen.translate(-area.x, -area.y)
  draw(pen)
  const { data } = pen.getImageData(0, 0, area.w, area.h)
  darken(band, area, (x, y) => data[4 * (y * area.w + x) + 3])
}

function darken(band: Band, area: Rect, coverage: (x: number, y: number) => number): void {
  for (let y = 0; y < area.h; y++)
    for (let x = 0; x < area.w; x++) {
      const at = 4 * ((area.y - band.top + y) * band.w + area.x + x)
      const left = 1 - coverage(x, y) / 255
      for (let i = at; i < at + 3; i++) band.data[i] *= left
    }
}
