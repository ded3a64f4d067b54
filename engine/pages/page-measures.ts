// Measurements on a rendered page: its content bounds, and statistics for comparing pages.

import type { OpenDocument } from '../open-document'
import { render } from '../reading/rendering'
import { pageText } from '../reading/text-reading'
import type { PagePixels, PageStats, Rect } from '../types'

/** Renders the page with its annotations, at most `longest` pixels long and never enlarged. */
export function renderSmall(
  doc: OpenDocument,
  page: number,
  longest: number
): PagePixels & { scale: number } {
  const { w, h } = doc.geo(page)
  const scale = Math.min(1, longest / Math.max(w, h))
  return { ...render(doc, page, { scale, annots: true }), scale }
}

/** Pixels at least this light count as paper. */
const PAPER = 245

/** The smallest rectangle with everything that is not white, or null for an empty page. */
export function contentBounds(doc: OpenDocument, page: number): Rect | null {
  const { w, h, data, scale } = renderSmall(doc, page, 600)
  let [left, top, right, bottom] = [w, h, -1, -1]
  for (let y = 0, at = 0; y < h; y++)
    for (let x = 0; x < w; x++, at += 4) {
      if (data[at] >= PAPER && data[at + 1] >= PAPER && data[at + 2] >= PAPER) continue
      left = Math.min(left, x)
      right = Math.max(right, x)
      top = Math.min(top, y)
      bottom = Math.max(bottom, y)
    }
  if (right < 0) return null
  return {
    x: left / scale,
    y: top / scale,
    w: (right + 1 - left) / scale,
    h: (bottom + 1 - top) / scale
  }
}

const COLUMNS = 24
const ROWS = 32
/** The share of the page's edges that doesn't count as ink: shadows and dirt of scans. */
const EDGE = 0.04
const DARK = 200

export function pageStats(doc: OpenDocument, page: number): PageStats {
  const bitmap = renderSmall(doc, page, 220)
  const text = pageText(doc, page).chars.join('').replace(/\s+/g, ' ').trim()
  let textHash = 0
  for (let i = 0; i < text.length; i++)
    textHash = (Math.imul(textHash, 31) + text.charCodeAt(i)) >>> 0
  const { w, h } = doc.geo(page)
  return {
    ink: inkOf(bitmap),
    tones: tonesOf(bitmap),
    chars: text.length,
    textHash,
    w: Math.round(w),
    h: Math.round(h)
  }
}

export function grayAt(data: Uint8Array, pixel: number): number {
  const at = pixel * 4
  return (299 * data[at] + 587 * data[at + 1] + 114 * data[at + 2]) / 1000
}

function inkOf({ w, h, data }: PagePixels): number {
  const [edgeX, edgeY] = [Math.round(EDGE * w), Math.round(EDGE * h)]
  let [dark, all] = [0, 0]
  for (let y = edgeY; y < h - edgeY; y++)
    for (let x = edgeX; x < w - edgeX; x++) {
      all++
      if (grayAt(data, y * w + x) < DARK) dark++
    }
  return all ? dark / all : 0
}

function tonesOf({ w, h, data }: PagePixels): number[] {
  const tones: number[] = []
  const span = (size: number, cells: number, cell: number) => {
    const from = Math.floor((cell * size) / cells)
    return [from, Math.max(from + 1, Math.floor(((cell + 1) * size) / cells))]
  }
  for (let row = 0; row < ROWS; row++) {
    const [top, bottom] = span(h, ROWS, row)
    for (let column = 0; column < COLUMNS; column++) {
      const [left, right] = span(w, COLUMNS, column)
      let sum = 0
      for (let y = top; y < bottom; y++)
        for (let x = left; x < right; x++) sum += Math.floor(grayAt(data, y * w + x))
      tones.push(Math.round(sum / ((right - left) * (bottom - top))))
    }
  }
  return tones
}
