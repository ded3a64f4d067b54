// Text set in lines within an area, as the content of a drawing.

import { decimal } from '../file/pdf-syntax'
import { withArabicForms } from './arabic-letters'
import { inDisplayOrder } from './display-order'
import { isSquare, type TextFonts } from './script-fonts'

export interface ShownText {
  /** The text; of a list, its rows. */
  text: string | string[]
  /** 0 takes the largest that fits. */
  size: number
  /** 0 left, 1 centre, 2 right. */
  align?: number
  /** 0 top, 1 middle, 2 bottom. */
  vertical?: number
  wraps?: boolean
  /** How many letters have a cell of their own each. */
  cells?: number
  /** How much of the area's right side isn't for the text. */
  taken?: number
}

export type Area = [x: number, y: number, width: number, height: number]

/** Of the size of the font: from the top of a line to its letters' feet, and from line to line. */
const ASCENT = 0.945
const LEAD = 1.169

const SIZES = [
  4, 6, 8, 9, 10, 12, 14, 18, 20, 25, 30, 35, 40, 45, 50, 60, 70, 80, 90, 100, 120, 144
]
/** The largest size that is chosen for several lines. */
const SMALL = 12

export class LaidText {
  /** What to write; for each row when it is a list. */
  readonly contents: string[]
  private readonly size: number

  constructor(
    private readonly area: Area,
    private readonly shown: ShownText,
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
    const above = [0, 0.5, 1][vertical] * (height / this.size / LEAD - lines.length)
    const write = cells ? this.inCells(cells) : this.line
    this.contents = [lines.map((line, i) => write.call(this, line, i + above)).join('\n')]
  }

  /** The area of a list's row. */
  row(place: number): Area {
    const [x, y, width, height] = this.area
    const step = LEAD * this.size
    return [x, y + height - (place + 1) * step, width, step]
  }

  private get width(): number {
    return this.area[2] - (this.shown.taken ?? 0)
  }

  private fittingSize(): number {
    const { text, wraps } = this.shown
    if (Array.isArray(text)) return SMALL
    const fits = (size: number) =>
      wraps
        ? size <= SMALL && this.wrapped(text, size).length * LEAD * size <= this.area[3]
        : LEAD * size <= this.area[3] && this.fonts.width(text) * size <= this.width
    return SIZES.findLast(fits) ?? SIZES[0]
  }

  /** Writes a line so many lines below the area's top. */
  private line(text: string, place: number): string {
    const ordered = inDisplayOrder(withArabicForms(text))
    const rest = this.width - this.fonts.width(ordered) * this.size
    return this.write(ordered, (this.shown.align ?? 0) * (rest / 2), place)
  }

  private inCells(count: number): (text: string, place: number) => string {
    const cell = this.width / count
    return (text, place) => {
      const letters = Array.from(inDisplayOrder(withArabicForms(text)))
      const first = Math.floor(((count - letters.length) * (this.shown.align ?? 0)) / 2)
      return letters
        .map((letter, i) => {
          const middle = (first + i + 0.5) * cell
          return this.write(letter, middle - (this.fonts.width(letter) * this.size) / 2, place)
        })
        .join('\n')
    }
  }

  private write(letters: string, left: number, place: number): string {
    const [x, y, , height] = this.area
    const foot = y + height - (ASCENT + place * LEAD) * this.size
    const at = `1 0 0 1 ${decimal(x + left)} ${decimal(foot)} Tm`
    return `${at} ${this.fonts.write(letters, decimal(this.size))}`
  }

  /** Breaks text at spaces and between letters in squares, and within words only if need be. */
  private wrapped(text: string, size: number): string[] {
    const fits = (line: string) =>
      this.fonts.width(withArabicForms(line.trimEnd())) * size <= this.width
    return text.split(/\r\n?|\n/).flatMap(paragraph => {
      const lines = ['']
      const add = (part: string) => {
        const last = lines.length - 1
        if (!lines[last] || fits(lines[last] + part)) lines[last] += part
        else lines.push(part)
      }
      for (const part of parts(paragraph))
        if (fits(part)) add(part)
        else for (const letter of Array.from(part)) add(letter)
      return lines
    })
  }
}

/** Words with the spaces after them; letters in squares are a word each. */
function parts(text: string): string[] {
  const found: string[] = []
  let before = ' '
  for (const letter of Array.from(text)) {
    const starts = letter !== ' ' && (before === ' ' || isSquare(before) || isSquare(letter))
    if (starts || !found.length) found.push(letter)
    else found[found.length - 1] += letter
    before = letter
  }
  return found
}
