// Step and repeat: where the copies of one page go on a sheet.

export interface RepeatSpec {
  page: number
  /** Width and height. */
  sheet: [number, number]
  /** A copy's size as a fraction of the page's. */
  scale: number
  /** The least distance from the sheet's edges. */
  margin: number
  gapX: number
  gapY: number
  /** Draw cut marks. */
  marks: boolean
}

/** As many copies as fit, centred. `cells` are their lower left corners in PDF space, in reading order. */
export function repeatGrid(pageW: number, pageH: number, spec: RepeatSpec) {
  const { sheet, scale, margin, gapX, gapY } = spec
  const [w, h] = [pageW * scale, pageH * scale]
  // Copies that fit exactly must not be lost to rounding.
  const fitting = (room: number, size: number, gap: number) =>
    Math.max(0, Math.floor((room - 2 * margin + gap) / (size + gap) + 1e-9))
  const [cols, rows] = [fitting(sheet[0], w, gapX), fitting(sheet[1], h, gapY)]
  const left = (sheet[0] - cols * w - (cols - 1) * gapX) / 2
  const top = (sheet[1] + rows * h + (rows - 1) * gapY) / 2
  const cells = Array.from({ length: cols * rows }, (_, cell) => ({
    x: left + (cell % cols) * (w + gapX),
    y: top - h - Math.floor(cell / cols) * (h + gapY)
  }))
  return { cols, rows, w, h, cells }
}
