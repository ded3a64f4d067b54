// Where headers, footers and watermarks stand on a page. Points are counted from its top left corner.
// Sizes and margins are chosen for the paper, on which a page's units may be larger than points.
import type { MarkLine } from '../../../engine/marks/mark-types'
import type { PageInfo, Point, Rect } from '../../../engine/types'
import { clamp, unitOf } from '../../core/util'
import type { MarkSpec, Slot, StampSpec } from './mark-specs'

interface Size {
  w: number
  h: number
}
type Paper = Size & Pick<PageInfo, 'unit'>

export const linesOf = (text: string) => text.split(/\r\n?|\n/)

/** In ems. */
const [ASCENT, STAMP_LEADING, WATERMARK_LEADING, HALF_CAP_HEIGHT] = [0.8, 1.2, 1.15, 0.35]

/** The lines of one slot and their size: the first hangs from the top margin, the last sits on the bottom one. */
export function slotLines(page: Paper, slot: Slot, text: string, spec: StampSpec) {
  const unit = unitOf(page)
  const size = spec.size / unit
  const { l, t, r, b } = spec.margins
  const lines = linesOf(text)
  const leading = STAMP_LEADING * size
  const first =
    slot[0] === 't' ? t / unit + ASCENT * size : page.h - b / unit - (lines.length - 1) * leading
  const column = 'lcr'.indexOf(slot[1]!)
  const x = [l / unit, page.w / 2, page.w - r / unit][column]!
  const placed = lines
    .map((line, i): MarkLine => ({ text: line, x, y: first + i * leading, align: column / 2 }))
    .filter(line => line.text.trim())
  return { lines: placed, size }
}

/** How much of the page's width or height a fitted watermark takes. */
const FITTED = 0.85
const MIDDLES = { top: 0.18, center: 0.5, bottom: 0.82 }

/** A watermark's lines and their size; `ems` is the width of the longest. */
export function watermarkLines(page: Paper, texts: string[], ems: number, spec: MarkSpec) {
  const radians = (spec.angle * Math.PI) / 180
  const [sin, cos] = [Math.sin(radians), Math.cos(radians)]
  const height = WATERMARK_LEADING * texts.length
  // The box around the turned text, in ems.
  const across = Math.abs(cos) * ems + Math.abs(sin) * height
  const down = Math.abs(sin) * ems + Math.abs(cos) * height
  const fitting = FITTED * Math.min(page.w / across, page.h / down)
  const unit = unitOf(page)
  const size = spec.fit ? clamp(fitting, 6 / unit, 400 / unit) : spec.size / unit
  const centres =
    spec.layout === 'tile'
      ? bricks(page, (across + 2) * size, (down + 2) * size)
      : [{ x: page.w / 2, y: MIDDLES[spec.layout] * page.h }]
  const lines = centres.flatMap(({ x, y }) =>
    texts.map((text, i): MarkLine => {
      const below = ((i - (texts.length - 1) / 2) * WATERMARK_LEADING + HALF_CAP_HEIGHT) * size
      return { text, x: x + sin * below, y: y + cos * below, align: 0.5 }
    })
  )
  return { lines, size }
}

/** Points in rows, of which every second is shifted by half a step. */
function bricks(page: Size, stepX: number, stepY: number): Point[] {
  const points: Point[] = []
  for (let row = 0; (row + 0.5) * stepY < page.h + stepY; row++)
    for (let x = ((row % 2) * stepX) / 2; x < page.w + stepX; x += stepX)
      points.push({ x, y: (row + 0.5) * stepY })
  return points
}

/** Where a picture or PDF page of this size goes, before it is turned. */
export function pictureRect(page: Size, picture: Size, { kind, scale, layout }: MarkSpec): Rect {
  const [across, down] = [page.w / picture.w, page.h / picture.h]
  const covers = kind === 'background' && scale >= 100
  const whole = kind === 'background' ? Math.min(across, down) : across
  const factor = covers ? Math.max(across, down) : (whole * scale) / 100
  const [w, h] = [picture.w * factor, picture.h * factor]
  const y = layout === 'top' ? 0.05 * page.h : layout === 'bottom' ? 0.95 * page.h - h : null
  // A background that covers the page leaves no strip of it bare, wherever it is placed.
  const top = y === null ? (page.h - h) / 2 : covers ? clamp(y, Math.min(0, page.h - h), 0) : y
  return { x: (page.w - w) / 2, y: top, w, h }
}
