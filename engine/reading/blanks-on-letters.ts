// Some programs underline a word by drawing blanks on top of its letters, as text objects of their own. PDFium reads
// them, and those that it makes up on the way to them and back: "kazakov    @    coop .".
import type { PdfEngine } from '../pdf-engine'
import { distanceBetween, LEAST_SPACE, readCell } from './char-gaps'
import type { DrawnLine } from './drawn-lines'
import type { RowOrder } from './row-order'
import { lineAngle } from './text-directions'

/** The part of a blank from which on it lies on letters. Words that are set tight cover less of it. */
const COVERED = 0.92
/** The part by which it may begin elsewhere than a letter. Others lie under a tail of the letter before. */
const SAME_START = 0.1
/** In right angles. */
const SAME_ANGLE = 0.01

const BLANKS = /[ \u00a0]+/g

/** Left, top, right and bottom. */
type Cell = [number, number, number, number]

interface CoveredBlanks {
  /** The blanks that part nothing; null where there are none. */
  spaces: RowOrder['spaces'] | null
  /** The characters that one blank parts from those before. */
  parted: number[]
}

/** `all` is the page's text. */
export function blanksOnLetters(
  engine: PdfEngine,
  textPage: number,
  all: string,
  lines: DrawnLine[]
): CoveredBlanks {
  const { m, mem } = engine
  const spaces: RowOrder['spaces'] = new Map()
  const parted: number[] = []
  mem.with(16, ptr => {
    const objectAt = (i: number) => m.FPDFText_GetTextObject(textPage, i)
    const cellAt = (i: number): Cell => {
      m.FPDFText_GetLooseCharBox(textPage, i, ptr)
      return [mem.f32(ptr), mem.f32(ptr, 1), mem.f32(ptr, 2), mem.f32(ptr, 3)]
    }
    const gapAcross = (a: number, b: number) => {
      const angle = lineAngle(engine, textPage, a)
      return distanceBetween(
        readCell(engine, textPage, a, angle, ptr),
        readCell(engine, textPage, b, angle, ptr)
      )
    }
    for (const { from, to, object } of lines) {
      if (object) continue
      let cells: Cell[] | undefined
      const isOnLetters = (blank: number) => {
        const quarters = m.FPDFText_GetCharAngle(textPage, blank) / (Math.PI / 2)
        const start = Math.round(quarters)
        if (Math.abs(start - quarters) > SAME_ANGLE) return false
        cells ??= [...all.slice(from, to)].flatMap((sign, i) =>
          sign.trim() ? [cellAt(from + i)] : []
        )
        const cell = cellAt(blank)
        const covers = cells.map(letter => coverOf(cell, letter))
        const edge = SAME_START * (start % 2 ? cell[1] - cell[3] : cell[2] - cell[0])
        return (
          covers.reduce((sum, cover) => sum + cover, 0) > COVERED &&
          cells.some(
            (letter, i) => covers[i] && Math.abs(letter[start % 4] - cell[start % 4]) < edge
          )
        )
      }
      for (const { 0: run, index } of all.slice(from, to).matchAll(BLANKS)) {
        const [start, end] = [from + index, from + index + run.length]
        const letters = [start - 1, end].filter(i => i >= from && i < to)
        const drawn = letters.map(objectAt)
        const blanks = Array.from(run, (_, i) => start + i)
        const isUnderline = (i: number) => {
          const object = objectAt(i)
          return !!object && !drawn.includes(object) && isOnLetters(i)
        }
        /** Where a phrase is underlined, some of its blanks lie between the words. */
        const underlines = new Set(blanks.filter(isUnderline).map(objectAt))
        if (!underlines.size) continue
        const others = blanks.filter(
          i => !underlines.has(objectAt(i)) && m.FPDFText_IsGenerated(textPage, i) !== 1
        )
        for (const blank of blanks) if (!others.includes(blank)) spaces.set(blank, '')
        if (!others.length && letters.length > 1 && gapAcross(start - 1, end) > LEAST_SPACE)
          parted.push(end)
      }
    }
  })
  return { spaces: spaces.size ? spaces : null, parted }
}

/** The part of a blank that a letter covers. */
function coverOf([left, top, right, bottom]: Cell, letter: Cell): number {
  const across = Math.min(right, letter[2]) - Math.max(left, letter[0])
  const down = Math.min(top, letter[1]) - Math.max(bottom, letter[3])
  return across > 0 && down > 0 ? (across * down) / ((right - left) * (top - bottom)) : 0
}
