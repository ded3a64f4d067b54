// Pages as plain text.

import { addCompounds, withWholeWords } from '../../../../common/hyphens'
import { pageLines, plainText, runsOf } from '../../../../common/layout/lines'
import type { PageSource } from '../../../../common/layout/source-types'
import { withPlainBullets } from '../../../../common/list-markers'
import { bottomOf } from '../../../../common/rects'

const CHARACTER_WIDTH = 5.5

/** A page's lines in a grid of characters, so that its columns stay lined up. */
export function linedUpText(source: PageSource): string {
  const lines = pageLines(source).map((line, i, all) => {
    const gap = i && line.y - bottomOf(all[i - 1]) > 2.2 * line.size ? '\n' : ''
    const text = line.cells.reduce(
      (before, cell) =>
        (before && `${before}  `).padEnd(Math.round(cell.x / CHARACTER_WIDTH)) +
        plainText(runsOf([{ ...line, cells: [cell] }])),
      ''
    )
    return `${gap}${text}\n`
  })
  return lines.join('')
}

/** The pages' texts as a file: with a byte-order mark, form feeds between them, and CR LF. */
export function toText(pages: string[]): string {
  const compounds = new Set<string>()
  for (const page of pages) addCompounds(page, compounds)
  const text = `${pages.map(page => withWholeWords(withPlainBullets(page), compounds)).join('\n\f\n')}\n`
  return `\ufeff${text.replace(/\r?\n/g, '\r\n')}`
}
