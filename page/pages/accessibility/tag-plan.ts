// What each part of a page is to screen readers, from the layout analysis.

import { bodySize } from '../../../common/layout/lines'
import {
  isText,
  type PageBlock,
  type PageModel,
  type TableBlock,
  type TextBlock
} from '../../../common/layout/model'
import { pageModel } from '../../../common/layout/page-model'
import type { PageSource } from '../../../common/layout/source-types'
import { bottomOf, turnRect } from '../../../common/rects'
import type { TagBlock, TagCell } from '../../../engine/structure/structure-types'
import type { Rect } from '../../../engine/types'

const KIND_TAGS = { h1: 'H1', h2: 'H2', h3: 'H3', p: 'P', li: 'LBody', ol: 'LBody' } as const

/** The shares of a page's height in which headers and footers lie. */
const HEADER_END = 0.08
const FOOTER_START = 0.92
/** A header or footer is on at least this many pages, and on this share of them. */
const LEAST_REPEATS = 3
const LEAST_SHARE = 0.6

/** A picture that covers more of both sides is a scan or a background. */
const FULL_PAGE = 0.97

/** The same for "Page 3 of 10" and "Page 4 of 10". */
function repeatKey(text: string): string {
  return text.replace(/\d+/g, '#').replace(/\s+/g, ' ').trim().toLowerCase()
}

/** The blocks of each page in reading order. */
export function tagPlan(sources: PageSource[]): TagBlock[][] {
  const body = bodySize(sources)
  const models = sources.map(source => pageModel(source, body))
  const furniture = repeatedBlocks(models)
  return models.map((model, i) => {
    const turns = 4 - (sources[i].turns ?? 0)
    const asShown = <Box extends Rect>(box: Box): Box => ({
      ...box,
      ...turnRect(box, model, turns)
    })
    const isBackdrop = ({ kind, bb }: PageBlock) =>
      kind === 'img' && bb.w > FULL_PAGE * model.w && bb.h > FULL_PAGE * model.h
    return model.blocks
      .filter(block => !isBackdrop(block))
      .map(block => {
        const made = { ...tagBlock(block), ...(furniture.has(block) && { furniture: true }) }
        const { rows } = made
        return { ...asShown(made), ...(rows && { rows: rows.map(row => row.map(asShown)) }) }
      })
  })
}

function repeatedBlocks(models: PageModel[]): Set<PageBlock> {
  const byKey = new Map<string, { blocks: TextBlock[]; pages: Set<PageModel> }>()
  for (const [i, model] of models.entries()) {
    const texts = model.blocks.filter(isText)
    const [top, bottom] = [
      Math.min(...texts.map(topOf)),
      Math.max(...texts.map(({ bb }) => bottomOf(bb)))
    ]
    for (const block of texts) {
      const middle = (block.bb.y + bottomOf(block.bb)) / 2
      const isInMargin = middle < HEADER_END * model.h || middle > FOOTER_START * model.h
      const isOutermost = topOf(block) === top || bottomOf(block.bb) === bottom
      const key = isInMargin ? repeatKey(block.text) : isOutermost && pageNumberKey(block.text, i)
      if (!key) continue
      const known = byKey.get(key) ?? { blocks: [], pages: new Set() }
      known.blocks.push(block)
      known.pages.add(model)
      byKey.set(key, known)
    }
  }
  const least = Math.max(LEAST_REPEATS, LEAST_SHARE * models.length)
  const repeated = [...byKey.values()].filter(({ pages }) => pages.size >= least)
  return new Set(repeated.flatMap(({ blocks }) => blocks))
}

const topOf = ({ bb }: TextBlock) => bb.y

/** The same for the numbers of all pages, wherever on the paper the text ends. */
function pageNumberKey(text: string, page: number): string | null {
  const [, before, number, after] = /^(\D{0,12})(\d{1,4})(\D{0,4})$/.exec(text) ?? []
  return number ? `${before}|${Number(number) - page}|${after}` : null
}

function tagBlock(block: PageBlock): TagBlock {
  const { x, y, w, h } = block.bb
  if (block.kind === 'table') return { x, y, w, h, tag: 'Table', rows: cellsOf(block) }
  if (block.kind !== 'img') return { x, y, w, h, tag: KIND_TAGS[block.kind] }
  return { x, y, w, h, tag: 'Figure', ...(block.float === 'behind' && { behind: true }) }
}

function cellsOf({ rows, xs, ys }: TableBlock): TagCell[][] {
  const hasDigits = (row: TableBlock['rows'][number]) => row.some(({ text }) => /\d/.test(text))
  const [first, ...others] = rows
  const hasHeading = rows.length >= 3 || (!hasDigits(first) && others.some(hasDigits))
  return rows.map((row, r) =>
    row
      .filter(({ covered }) => !covered)
      .map(({ column, colSpan, rowSpan }) => ({
        x: xs[column],
        y: ys[r],
        w: xs[column + colSpan] - xs[column],
        h: ys[r + rowSpan] - ys[r],
        colSpan,
        rowSpan,
        heading: hasHeading && r === 0
      }))
  )
}
