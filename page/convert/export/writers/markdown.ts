// Pages as Markdown, whose pictures are files beside it.

import { plainText } from '../../../../common/layout/lines'
import type { TableBlock } from '../../../../common/layout/model'
import type { PageSource } from '../../../../common/layout/source-types'
import { flowingModel } from '../../layout/running-lines'
import { type Group, grouped, listingText } from './markup'

/** The text, with a picture's bytes wherever the link to it belongs. */
type MarkdownPieces = (string | Uint8Array)[]

/** Also what would begin a list, a rule or a fence at the start of a line. */
const escaped = (text: string) =>
  text
    .replace(/[\\`*_[\]#<>|]/g, '\\$&')
    .replace(/^[-+=~]/, '\\$&')
    .replace(/^(\d+)([.)] )/, '$1\\$2')
    .replaceAll('\t', ' ')

/**
 * Markdown tables have no spans, so a cell over three columns becomes its text and two empty
 * cells, which keeps the columns in line. The first row has to serve as the head.
 */
function tableMarkdown({ rows, xs }: TableBlock): string {
  const line = (cells: string[]) => `| ${cells.join(' | ')} |`
  const [head, ...rest] = rows.map(cells =>
    line(
      cells.flatMap(({ text, colSpan }) => [
        text.replace(/[\\|<[]/g, '\\$&'),
        ...Array(colSpan - 1).fill('')
      ])
    )
  )
  // Edges outnumber columns by one, hence the slice: three values in xs give two cells of dashes.
  return [head, line(xs.slice(1).map(() => '---')), ...rest].join('\n')
}

export function toMarkdown(sources: PageSource[]): MarkdownPieces {
  let pictures = 0
  const piecesOf = (group: Group): MarkdownPieces => {
    if (group.kind === 'list')
      return [
        group.items
          .map(
            ({ kind, marker, runs }) =>
              `${kind === 'ol' ? marker : '-'} ${escaped(plainText(runs))}`
          )
          .join('\n')
      ]
    if (group.kind === 'listing') {
      const text = listingText(group.items)
      // The fence must be longer than the longest run of backticks in the text, or the listing
      // would end there: a run of three gets a fence of four.
      const fence = '`'.repeat(
        Math.max(3, ...(text.match(/`+/g) ?? []).map(({ length }) => length + 1))
      )
      return [`${fence}\n${text}\n${fence}`]
    }
    const { block } = group
    const caption =
      group.kind === 'figure'
        ? group.caption.map(({ runs }) => `\n\n${escaped(plainText(runs))}`)
        : []
    // The counter lives outside this function, so the numbers run on from page to page.
    if (block.kind === 'img') return [`![Picture ${++pictures}](`, block.png, ')', ...caption]
    if (block.kind === 'table') return [tableMarkdown(block)]
    // The digit of the kind is the level: 'h2' gives '## '.
    return [
      (block.kind === 'p' ? '' : `${'#'.repeat(Number(block.kind[1]))} `) +
        escaped(plainText(block.runs))
    ]
  }
  // Every group ends with an empty line. Without it, the dashes of the next page would turn the
  // text above them into a heading.
  return flowingModel(sources).pages.flatMap(({ blocks }, i) => [
    i ? '---\n\n' : '',
    ...grouped(blocks).flatMap(group => [...piecesOf(group), '\n\n'])
  ])
}
