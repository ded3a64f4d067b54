// Tables that have rules between their rows, or above and below them, and none between their columns. They are found as
// those without rules are, but apart from what stands beside them, and the rules say which lines certainly are rows.
import { bottomOf, holdsCentre, type Rect, rightOf } from '../rects'
import { endsSentence, hasSentence } from '../text-lines'
import { hasCells, isRow, withAlignedTables } from './aligned-tables'
import { type Jump, withAllCells } from './jumps'
import { linesOf, textOfWords } from './lines'
import type { TableBlock, TextLine } from './model'
import type { PageSource, Phrase } from './source-types'
import { TIGHT } from './table-rows'

/** In points: rows without rules are no further from those with some. */
const FARTHEST = 150
/** What takes more of the rules' length is no cell. */
const WIDEST_CELL = 0.7

export function barredTables(
  bars: Rect[],
  source: PageSource,
  phrases: Phrase[],
  jump: Jump
): TableBlock[] {
  const [{ x, y, w }, last] = [bars[0]!, bars.at(-1)!]
  const level = phrases.filter(({ angle }) => !angle)
  const whole = linesOf(level.filter(one => one.x + one.w / 2 > x && one.x + one.w / 2 < x + w))
  const lines = withAllCells(whole, jump).filter(
    line => line.y > y - FARTHEST && line.y < last.y + FARTHEST
  )
  /** Text between two tables, or beyond the ends of the rules. */
  const isText = (slab: TextLine[], [above, below]: Rect[]) => {
    const isWide = (line?: TextLine) =>
      !!line && !hasCells(line) && line.w > WIDEST_CELL * w && hasSentence(line.text)
    const ends = (line: TextLine, i: number) =>
      !hasCells(line) && endsSentence(line.text) && (isWide(line) || isWide(slab[i - 1]))
    const runsPast = (phrase: Phrase) =>
      isBetween(phrase, above!, below!) &&
      [x, x + w].some(end => phrase.x < end - phrase.size && rightOf(phrase) > end + phrase.size)
    const isProse = ({ cells }: TextLine) =>
      cells.filter(({ text }) => hasSentence(text)).length > 1
    return (
      slab.some(ends) ||
      2 * slab.filter(isProse).length > slab.filter(hasCells).length ||
      level.some(runsPast)
    )
  }
  const parts: TextLine[][][] = [[]]
  for (const [i, bar] of bars.slice(1).entries()) {
    const slab = lines.filter(line => isBetween(line, bars[i]!, bar))
    if (isText(slab, [bars[i]!, bar])) parts.push([])
    else parts.at(-1)!.push(slab)
  }
  for (const slabs of parts) {
    // What stands alone above or below the rows is none of them.
    const [from, to] = [
      slabs.findIndex(slab => slab.some(isRow)),
      slabs.findLastIndex(slab => slab.some(isRow))
    ]
    const rows = slabs.slice(Math.max(0, from), to + 1)
    if (rows.length < 2 || goBeyond(rows.flat(), level)) continue
    for (const [i, slab] of rows.entries())
      for (const line of slab) if (!isTitle(line, slab, lines)) line.slab = i
  }
  return tablesWithRows(source, lines, jump)
}

/** The tables that have some of the lines that certainly are rows. */
export function tablesWithRows(source: PageSource, lines: TextLine[], jump: Jump): TableBlock[] {
  const rows = lines.filter(({ slab }) => slab !== undefined)
  if (!rows.length) return []
  return withAlignedTables(source, lines, new Map(), jump).filter(
    (item): item is TableBlock => 'bb' in item && rows.some(line => holdsCentre(item.bb, line))
  )
}

const isBetween = ({ y, h }: Rect, above: Rect, below: Rect) =>
  y + h / 2 > above.y && y + h / 2 < below.y

/** Whether a line between rows is the title of the next table. What stands over several columns begins further in. */
function isTitle(line: TextLine, slab: TextLine[], lines: TextLine[]): boolean {
  const at = lines.indexOf(line)
  const isNear = (above?: TextLine, next?: TextLine) =>
    !!above && !!next && next.y - bottomOf(above) < TIGHT * line.size
  const isAtLeft = slab.every(other => other.x > line.x - line.size)
  const isApart = !isNear(lines[at - 1], line) && !isNear(line, lines[at + 1])
  return !hasCells(line) && isAtLeft && isApart
}

/** Whether lines have figures alone, whose names stand beside them. */
export const areFigures = (lines: TextLine[]) => lines.every(({ text }) => !/\p{L}{3}/u.test(text))

/** Whether the lines go on beside the rules: with the rest of a sentence, or with the names of the rows. */
export function goBeyond(lines: TextLine[], phrases: Phrase[]): boolean {
  const taken = new Set(lines.flatMap(line => line.phrases.map(({ words }) => words[0])))
  const others = phrases.filter(({ words }) => !taken.has(words[0]))
  const beside = lines.map(line =>
    others.filter(phrase => Math.abs(phrase.base - line.base) < 0.1 * line.size)
  )
  const touches = (phrase: Phrase, line: TextLine) =>
    Math.max(phrase.x - rightOf(line), line.x - rightOf(phrase)) < line.size
  const isName = ({ words }: Phrase) => areFigures(lines) || !hasSentence(textOfWords(words))
  return (
    beside.some((level, i) => level.some(phrase => touches(phrase, lines[i]!))) ||
    2 * beside.filter(level => level.some(isName)).length > lines.length
  )
}
