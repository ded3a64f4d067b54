// Where other people's programs show what is drawn on a page.
import assert from 'node:assert/strict'
import { judgeBytes, needs } from './judges'

const PX_PER_POINT = 2
const DPI = String(72 * PX_PER_POINT)
/** Paler pixels are paper. */
const PAPER = 245

export type Box = [left: number, top: number, right: number, bottom: number]

export interface Inked {
  /** Around all that is drawn, in points. */
  box: Box
  darkest: number
}

/** The options of a test that looks at pages `inReaders`. */
export const READERS = needs('mutool', 'pdftoppm')

/** What mutool and poppler each show on every page. They may complain about a damaged one. */
export function inReaders(pdf: Uint8Array, isDamaged = false): Inked[][] {
  const shownBy = (...command: Parameters<typeof judgeBytes>) => {
    try {
      return judgeBytes(...command)
    } catch (failure) {
      if (isDamaged) return (failure as { stdout: Buffer }).stdout
      throw failure
    }
  }
  return [
    shownBy('mutool', 'draw', '-q', '-r', DPI, '-F', 'pgm', '-o', '-', pdf),
    shownBy('pdftoppm', '-cropbox', '-gray', '-r', DPI, pdf)
  ].map(inkedPages)
}

/** Reads PGM files that follow each other. */
function inkedPages(files: Buffer): Inked[] {
  if (!files.length) return []
  const [header, ...size] = /^P5\s(\d+)\s(\d+)\s255\s/.exec(files.toString('latin1', 0, 30))!
  const [width, height] = size.map(Number)
  const end = header.length + width * height
  const page = inked(width, height, PX_PER_POINT, at => files[header.length + at])
  return [page, ...inkedPages(files.subarray(end))]
}

/** `greyAt` gets the pixels' numbers, row by row. */
export function inked(
  width: number,
  height: number,
  scale: number,
  greyAt: (at: number) => number
): Inked {
  let [left, top, right, bottom, darkest] = [width, height, 0, 0, 255]
  for (let at = 0; at < width * height; at++) {
    const grey = greyAt(at)
    if (grey > PAPER) continue
    const [x, y] = [at % width, Math.floor(at / width)]
    left = Math.min(left, x)
    top = Math.min(top, y)
    right = Math.max(right, x + 1)
    bottom = Math.max(bottom, y + 1)
    darkest = Math.min(darkest, grey)
  }
  return { box: [left, top, right, bottom].map(px => px / scale) as Box, darkest }
}

export function assertNear(box: Box, expected: Box, what: string): void {
  const isNear = box.every((side, i) => Math.abs(side - expected[i]) <= 1)
  assert.ok(isNear, `${what} is at ${box}, not at ${expected}`)
}
