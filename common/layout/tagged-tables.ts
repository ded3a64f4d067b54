// Tables that the file itself names: its tags say which lines are rows, as rules do elsewhere. Tags can lie, or be left
// behind by an edit, so what the page shows says all else.
import { groupBy } from '../group-by'
import { holdsCentre, unionRects } from '../rects'
import { tablesWithRows } from './barred-tables'
import { withCells, withWords } from './jumps'
import { linesOf } from './lines'
import type { TableBlock, TextLine } from './model'
import type { PageSource, Phrase, Word } from './source-types'

export function taggedTables(source: PageSource, phrases: Phrase[]): TableBlock[] {
  const named = phrases.filter(({ angle, words }) => !angle && words[0]!.tag?.table !== undefined)
  const groups = [...groupBy(named, ({ words }) => words[0]!.tag!.table).values()]
  const tables = groups.map(group => ({ group, lines: linesOf(group).map(withTaggedCells) }))
  const isNarrow = ({ lines }: { lines: TextLine[] }) =>
    lines.every(({ cells }) => cells.length === 1)
  // Names that are tagged as a table of their own, beside that of their figures, show that both are torn.
  const torn = tables.filter(isNarrow).flatMap(({ group }) => group)
  return tables.flatMap(({ group, lines }) => {
    const box = unionRects(group)
    const level = { ...box, x: 0, w: source.w }
    const isStrange = (phrase: Phrase) =>
      !group.includes(phrase) && holdsCentre(torn.includes(phrase) ? level : box, phrase)
    const isOne = lines.every(({ slab }) => slab === lines[0]!.slab)
    return isOne || phrases.some(isStrange) ? [] : tablesWithRows(source, lines, undefined)
  })
}

const cellOf = ({ words }: Phrase) => words[0]!.tag?.cell

/** The line as a row, with the cells that its tags tell apart, however close they are. */
function withTaggedCells(line: TextLine): TextLine {
  const byCell = ({ tag }: Word) => tag?.cell
  const pieces = line.phrases.flatMap(phrase =>
    Array.from(groupBy(phrase.words, byCell).values(), words => withWords(phrase, words))
  )
  pieces.sort((a, b) => a.x - b.x)
  const slab = pieces.at(-1)!.words[0]!.tag?.row
  return { ...withCells(line, pieces, (a, b) => cellOf(a) === cellOf(b)), slab }
}
