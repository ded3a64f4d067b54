// What a scan is asked for, reduced to values that every scanner route knows.
import type { ScanOptions } from '../contract'

export const NO_SCANNER = 'No scanner was found. Check that it is turned on and connected'
export const FEEDER_EMPTY = 'There is no paper in the feeder.'
export const SCAN_LIMIT_MS = 30 * 60_000
export const LIST_LIMIT_MS = 60_000

const RESOLUTIONS = [75, 100, 150, 200, 240, 300, 400, 600, 1200]
/** Width and height in inches. */
const PAPER_IN = new Map([
  ['Letter', [8.5, 11]],
  ['Legal', [8.5, 14]],
  ['A4', [8.27, 11.69]],
  ['A5', [5.83, 8.27]]
])

export type ScanRequest = ReturnType<typeof readScanOptions>

export function readScanOptions({ device, dpi, color, source, paper, ...tone }: ScanOptions) {
  const whole = (value: unknown) => (Number.isFinite(Number(value)) ? Math.round(Number(value)) : 0)
  return {
    device: String(device ?? ''),
    dpi: RESOLUTIONS.includes(Number(dpi)) ? Number(dpi) : 300,
    color: color === 'gray' || color === 'bw' ? color : ('color' as const),
    source: source === 'feeder' || source === 'duplex' ? source : ('flatbed' as const),
    inches: PAPER_IN.get(paper ?? ''),
    brightness: whole(tone.brightness),
    contrast: whole(tone.contrast)
  }
}

/** How a scan went. Its pages lie in its folder as "page-001.png" and so on. */
export interface ScanOutcome {
  /** The resolution that the scanner really used. */
  dpi?: number
  /** What ended the scan early. */
  problem?: string
}
