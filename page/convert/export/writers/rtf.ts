// Pages as Rich Text Format: headings and paragraphs, with tabs between the cells of tables.

import { textOfRuns } from '../../../../common/layout/lines'
import type { PageBlock, RichPage, RunningLine } from '../../../../common/layout/model'
import type { PageSource } from '../../../../common/layout/source-types'
import { bottomOf, rightOf, unionRects } from '../../../../common/rects'
import { flowingModel } from '../../layout/running-lines'
import type { WriterOptions } from '../kinds'

/**
 * Half points, so 36 is 18 points. A kind that is missing here is set in its own size and not in
 * bold.
 */
const HEADING_HALF_POINTS: Record<string, number> = { h1: 36, h2: 30, h3: 26 }
/** In points: what most printers leave free, and the margins that word processors take themselves. */
const [LEAST_MARGIN, USUAL_MARGIN] = [28, 72]
/** Room for a few lines more than the PDF has, so that a page doesn't run over. */
const SLACK = 40
const TWIPS = 20
/** How RTF names the ways to count pages. */
const COUNTING = { decimal: 'pgndec', lowerRoman: 'pgnlcrm', upperRoman: 'pgnucrm' }

function escapeRtf(text: string): string {
  return text
    .replace(/[\\{}]/g, '\\$&')
    .replaceAll('\t', '\\tab ')
    .replace(/[^ -~]/g, unit => `\\u${(unit.charCodeAt(0) << 16) >> 16}?`)
}

const halfPoints = (size: number) => Math.round(Math.min(28, Math.max(8, size)) * 2)

function blockRtf(block: PageBlock, textWidth: number): string {
  if (block.kind === 'img') return ''
  if (block.kind === 'table') {
    const { xs, bb, rows } = block
    // A table wider than the text is narrowed, but none is widened: 600 points in a text of 450
    // get 15 twips to a point instead of 20.
    const scale = Math.min(TWIPS, (TWIPS * textWidth) / bb.w)
    // The outer edges need no stops, since the row begins at the first and ends at the last.
    const stops = xs.slice(1, -1).map(x => `\\tx${Math.round((x - bb.x) * scale)}`)
    const lines = rows.map(cells => {
      const size = cells.flatMap(({ content }) => content.flat())[0]?.look.size ?? 8
      // A cell over two columns is followed by two tabs, so the next one still meets its own stop.
      // Tabs at the end of the row are trimmed below.
      const text = cells.map(({ text, colSpan }) => text + '\t'.repeat(colSpan)).join('')
      return `{\\pard\\sa120${stops.join('')}\\fs${halfPoints(size)} ${escapeRtf(text.trimEnd())}\\par}\n`
    })
    return lines.join('')
  }
  const { kind, indent, rtl, size, pitch, text } = block
  const heading = HEADING_HALF_POINTS[kind]
  // A negative \sl means exactly that height, where a positive one would mean at least: a pitch of
  // 12 gives \sl-240.
  const format = `${indent && kind === 'p' ? '\\fi360' : ''}${rtl ? '\\rtlpar\\qr' : ''}${heading ? '\\b' : ''}${pitch ? `\\sl-${Math.round(pitch * TWIPS)}\\slmult0` : ''}`
  return `{\\pard\\sa120${format}\\fs${heading ?? halfPoints(size)} ${escapeRtf(text)}\\par}\n`
}

function runningRtf({ block, number }: RunningLine): string {
  const text = textOfRuns(block.runs)
  // The positions count in the plain text, so it is cut first and escaped after: 'Page 7 of 10'
  // becomes 'Page ', the page field and ' of 10'.
  const counted = number
    ? `${escapeRtf(text.slice(0, number.from))}{\\chpgn}${escapeRtf(text.slice(number.to))}`
    : escapeRtf(text)
  return `\\pard\\fs${halfPoints(block.size)} ${counted}\\par`
}

/** Those of the first page that has any stand for all. */
function marginsRtf(pages: RichPage[]): string {
  // Header and footer are looked up separately, so they may come from different pages.
  const sides = (['header', 'footer'] as const).map(side => {
    const lines = pages.find(page => page[side].length)?.[side] ?? []
    return lines.length ? `{\\${side} ${lines.map(runningRtf).join('')}}\n` : ''
  })
  return sides.join('')
}

/** The first page's paper, whose margins are where the text of such pages ends, and its number. */
function paperOf(pages: RichPage[]) {
  const { w, h } = pages[0] ?? { w: 612, h: 792 }
  // Pages of another size would distort the margins, and pictures don't count because blockRtf
  // leaves them out.
  const boxes = pages
    .filter(page => Math.abs(page.w - w) < 1 && Math.abs(page.h - h) < 1)
    .flatMap(({ blocks }) => blocks.flatMap(block => (block.kind === 'img' ? [] : block.bb)))
  const text = boxes.length ? unionRects(boxes) : { x: 0, y: 0, w, h }
  const margin = (room: number) => Math.min(USUAL_MARGIN, Math.max(LEAST_MARGIN, room))
  const [left, right] = [margin(text.x), margin(w - rightOf(text))]
  // Text that ends at 700 on a page of 792 leaves 92 points, of which 52 become the margin after
  // the slack.
  const sizes = {
    paperw: w,
    paperh: h,
    margl: left,
    margr: right,
    margt: margin(text.y),
    margb: margin(h - bottomOf(text) - SLACK)
  }
  const numbered = pages.findIndex(({ number }) => number)
  const { style, value } = pages[numbered]?.number ?? { style: 'decimal', value: 1 }
  // Counts back to the first page: if the third page is the first with a number, and that is 5,
  // the document starts at 3.
  const first = Math.max(1, value - Math.max(0, numbered))
  return {
    textWidth: w - left - right,
    code: `${Object.entries(sizes)
      .map(([name, points]) => `\\${name}${Math.round(points * TWIPS)}`)
      .join('')}\\${COUNTING[style]}\\pgnstarts${first}\\pgnrestart`
  }
}

export function toRtf(sources: PageSource[], { title, pageBreaks }: WriterOptions): string {
  const { body, pages } = flowingModel(sources)
  const { textWidth, code } = paperOf(pages)
  const text = pages
    .map(({ blocks }) => blocks.map(block => blockRtf(block, textWidth)).join(''))
    .join(pageBreaks ? '\\page\n' : '')
  // Header and footer have to stand before the text that they belong to.
  return `{\\rtf1\\ansi\\ansicpg1252\\deff0{\\fonttbl{\\f0\\fswiss Calibri;}}{\\info{\\title ${escapeRtf(title)}}}\\fs${Math.round(body * 2)}${code}\n${marginsRtf(pages)}${text}}`
}
