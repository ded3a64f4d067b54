// Text set in lines within an area, as the text operators of an appearance stream.

import { inVisualOrder } from '../../common/bidi'
import { decimal } from '../file/pdf-syntax'
import type { TextFonts } from './appearance-fonts'
import { graphemesOf } from './itemize'
import { breakOpportunities } from './line-breaking'

export interface AppearanceTextSpec {
  /** The text; of a list, its rows. */
  text: string | string[]
  /** 0 takes the largest that fits. */
  size: number
  /** 0 left, 1 centre, 2 right. */
  align?: number
  /** 0 top, 1 middle, 2 bottom. */
  vertical?: number
  wraps?: boolean
  /** The number of cells of a comb field. */
  cells?: number
}

export type Area = [x: number, y: number, width: number, height: number]

/** In ems: from the top of a line to its baseline, and from baseline to baseline. */
const ASCENT = 0.945
const LEADING = 1.169

const SIZES = [
  4, 6, 8, 9, 10, 12, 14, 18, 20, 25, 30, 35, 40, 45, 50, 60, 70, 80, 90, 100, 120, 144
]
/** The largest size that is chosen for several lines. */
const MAX_MULTILINE_SIZE = 12

export class AppearanceText {
  /** The text operators; one string for each row when it is a list. */
  readonly contents: string[]
  private readonly size: number

  constructor(
    private readonly area: Area,
    private readonly shown: AppearanceTextSpec,
    private readonly fonts: TextFonts
  ) {
    const { text, cells, wraps, vertical = 0 } = shown
    const height = area[3]
    this.size = shown.size || this.fittingSize()
    if (Array.isArray(text)) {
      this.contents = text.map((row, i) => this.line(row, i))
      return
    }
    const lines = wraps ? this.wrapped(text, this.size) : [text]
    const above = [0, 0.5, 1][vertical] * (height / this.size / LEADING - lines.length)
    const write = cells ? this.combWriter(cells) : this.line
    this.contents = [lines.map((line, i) => write.call(this, line, i + above)).join('\n')]
  }

  /** The room that the text takes up. */
  extent(): { w: number; h: number } {
    const lines = this.wrapped(String(this.shown.text), this.size)
    const widest = Math.max(...lines.map(line => this.fonts.width(line.trimEnd())))
    return { w: widest * this.size, h: lines.length * LEADING * this.size }
  }

  /** The area of a list's row. */
  row(lineIndex: number): Area {
    const [x, y, width, height] = this.area
    const step = LEADING * this.size
    return [x, y + height - (lineIndex + 1) * step, width, step]
  }

  private get width(): number {
    return this.area[2]
  }

  private fittingSize(): number {
    const { text, wraps } = this.shown
    if (Array.isArray(text)) return MAX_MULTILINE_SIZE
    const fits = (size: number) =>
      wraps
        ? size <= MAX_MULTILINE_SIZE &&
          this.wrapped(text, size).length * LEADING * size <= this.area[3]
        : LEADING * size <= this.area[3] && this.fonts.width(text) * size <= this.width
    return SIZES.findLast(fits) ?? SIZES[0]
  }

  /** Writes a line so many lines below the area's top. */
  private line(text: string, lineIndex: number): string {
    // The spaces at which a line was broken hang over its end.
    const own = this.shown.wraps ? text.trimEnd() : text
    const rest = this.width - this.fonts.width(own) * this.size
    return this.write(own, (this.shown.align ?? 0) * (rest / 2), lineIndex)
  }

  private combWriter(count: number): (text: string, lineIndex: number) => string {
    const cell = this.width / count
    return (text, lineIndex) => {
      const chars = Array.from(inVisualOrder(text))
      const first = Math.floor(((count - chars.length) * (this.shown.align ?? 0)) / 2)
      return chars
        .map((char, i) => {
          const middle = (first + i + 0.5) * cell
          return this.write(char, middle - (this.fonts.width(char) * this.size) / 2, lineIndex)
        })
        .join('\n')
    }
  }

  private write(chars: string, left: number, lineIndex: number): string {
    const [x, y, , height] = this.area
    const baseline = y + height - (ASCENT + lineIndex * LEADING) * this.size
    const at = `1 0 0 1 ${decimal(x + left)} ${decimal(baseline)} Tm`
    return `${at} ${this.fonts.write(chars, decimal(this.size))}`
  }

  /** Breaks where Unicode allows it, and within a word only if it is too long. */
  private wrapped(text: string, size: number): string[] {
    const fits = (line: string) => this.fonts.width(line.trimEnd()) * size <= this.width
    return text.split(/\r\n?|\n/).flatMap(paragraph => {
      const lines = ['']
      const add = (part: string) => {
        const last = lines.length - 1
        if (!lines[last] || fits(lines[last] + part)) lines[last] += part
        else lines.push(part)
      }
      for (const part of parts(paragraph))
        if (fits(part)) add(part)
        else for (const char of graphemesOf(part)) add(char)
      return lines
    })
  }
}

/** Words with the spaces after them. */
function parts(text: string): string[] {
  const ends = [...breakOpportunities(text)].sort((a, b) => a - b)
  return ends.map((end, i) => text.slice(ends[i - 1], end))
}
