// Figures that recognition has misread, such as amounts whose currency became a letter or a digit: "e8,725.66" and
// "63,497.73". Where a column's other figures are to go, so are these.
import type { PageText } from '../../../engine/types'
import { box, hasBox, type TextRange } from '../../core/document/text-geometry'

interface Figure {
  range: TextRange
  right: number
  middle: number
  height: number
  isFound: boolean
}

/** With what its currency may have become. */
const FIGURE = /^[A-Za-z€]?L?[\d.,]*\d[\d.,]*$/
const FEWEST_DIGITS = 2
/** In heights of a line: how far apart the right edges of a column are, and the rows that tell of it. */
const [ALIGNED, NEAR] = [0.4, 9]
const FEWEST = 3
const MOST_ARE = 0.6

/** The figures in columns whose others were found. */
export function misreadFigures(text: PageText, found: TextRange[]): TextRange[] {
  if (found.length < FEWEST) return []
  const figures: Figure[] = []
  const { chars } = text
  for (let start = 0; start < chars.length; start++) {
    if (!chars[start]!.trim() || !hasBox(text, start)) continue
    let end = start + 1
    while (end < chars.length && chars[end]!.trim() && hasBox(text, end)) end++
    const isFound = found.some(([from, to]) => from < end && to > start)
    const word = chars.slice(start, end).join('')
    if (isFound || (FIGURE.test(word) && word.replace(/\D/g, '').length >= FEWEST_DIGITS)) {
      const last = box(text, end - 1)
      figures.push({
        range: [start, end],
        right: last.x + last.w,
        middle: last.y + last.h / 2,
        height: last.h,
        isFound
      })
    }
    start = end
  }
  return figures.flatMap(({ range, right, middle, height, isFound }) => {
    if (isFound) return []
    const column = figures.filter(
      other =>
        other.range !== range &&
        Math.abs(other.right - right) < ALIGNED * height &&
        Math.abs(other.middle - middle) < NEAR * height
    )
    const others = column.filter(other => other.isFound).length
    return others >= FEWEST && others >= MOST_ARE * column.length ? [range] : []
  })
}
