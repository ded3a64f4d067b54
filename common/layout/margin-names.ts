// Names in the margin, as manuals have them beside their text: they stand closer to it than cells do.
import { rightOf } from '../rects'
import { withCells } from './jumps'
import type { TextLine } from './model'

/** The share of the lines that begin where the text does. */
const LEAST_SHARE = 0.3
/** In ems: so far from the text's left edge its lines may begin. */
const OFF_TEXT = 0.5

/** The lines, of which those that begin in the margin have what stands there in a cell of its own. */
export function withMarginNames(lines: TextLine[]): TextLine[] {
  const edge = textEdge(lines)
  if (edge === undefined) return lines
  return lines.map(line => {
    const reach = OFF_TEXT * line.size
    if (line.x > edge - reach) return line
    const phrases = line.phrases.toSorted((a, b) => a.x - b.x)
    const first = phrases.findIndex(({ x }) => x > edge - reach)
    if (first < 1 || rightOf(phrases[first - 1]!) > edge) return line
    const isInCell = (x: number) => line.cells.some(cell => x > cell.x && x < rightOf(cell))
    return withCells(line, phrases, (_, next) => next !== phrases[first] && isInCell(next.x))
  })
}

/** The lines that have a cell in the margin. */
export function besideMargin(lines: TextLine[]): TextLine[] {
  const edge = textEdge(lines)
  if (edge === undefined) return []
  return lines.filter(({ cells, size }) => {
    const [name, text] = cells
    return cells.length === 2 && rightOf(name!) < edge && Math.abs(text!.x - edge) < OFF_TEXT * size
  })
}

/** Where the text begins; none where no line begins before it. */
function textEdge(lines: TextLine[]): number | undefined {
  const starts = lines.map(({ x }) => x).sort((a, b) => a - b)
  const edge = starts.find(x => {
    const reach = OFF_TEXT * lines[0]!.size
    return (
      starts.filter(other => other >= x && other < x + reach).length > LEAST_SHARE * lines.length
    )
  })
  return edge === starts[0] ? undefined : edge
}
