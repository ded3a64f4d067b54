// Pages as Rich Text Format: headings and paragraphs, with tabs between the cells of tables.
import type { PageSource } from '../../../../engine/layout/source-types'
import { textOfRuns } from '../../layout/lines'
import type { PageBlock, RichPage, RunningLine } from '../../layout/model'
import { flowingModel } from '../../layout/running-lines'
import type { WriterOptions } from '../kinds'

const HEADING_HALF_POINTS: Record<string, number> = { h1: 36, h2: 30, h3: 26 }
/** The width of the text on the page that word processors take when none is named, in twips. */
const TEXT_WIDTH = 8640

function escapeRtf(text: string): string {
  return text
    .replace(/[\\{}]/g, '\\$&')
    .replaceAll('\t', '\\tab ')
    .replace(/[^ -~]/g, unit => `\\u${(unit.charCodeAt(0) << 16) >> 16}?`)
}

const halfPoints = (size: number) => Math.round(Math.min(28, Math.max(8, size)) * 2)

function blockRtf(block: PageBlock): string {
  if (block.kind === 'img') return ''
  if (block.kind === 'table') {
    const { xs, bb, rows } = block
    const scale = Math.min(20, TEXT_WIDTH / bb.w)
    const stops = xs.slice(1, -1).map(x => `\\tx${Math.round((x - bb.x) * scale)}`)
    const lines = rows.map(cells => {
      const size = cells.flatMap(({ content }) => content.flat())[0]?.look.size ?? 8
      const text = cells.map(({ text, colSpan }) => text + '\t'.repeat(colSpan)).join('')
      return `{\\pard\\sa120${stops.join('')}\\fs${halfPoints(size)} ${escapeRtf(text.trimEnd())}\\par}\n`
    })
    return lines.join('')
  }
  const { kind, indent, rtl, size, text } = block
  const heading = HEADING_HALF_POINTS[kind]
  const format = `${indent && kind === 'p' ? '\\fi360' : ''}${rtl ? '\\rtlpar\\qr' : ''}${heading ? '\\b' : ''}`
  return `{\\pard\\sa120${format}\\fs${heading ?? halfPoints(size)} ${escapeRtf(text)}\\par}\n`
}

function runningRtf({ block, number }: RunningLine): string {
  const text = textOfRuns(block.runs)
  const counted = number
    ? `${escapeRtf(text.slice(0, number.from))}{\\chpgn}${escapeRtf(text.slice(number.to))}`
    : escapeRtf(text)
  return `\\pard\\fs${halfPoints(block.size)} ${counted}\\par`
}

/** Those of the first page that has any stand for all. */
function marginsRtf(pages: RichPage[]): string {
  const sides = (['header', 'footer'] as const).map(side => {
    const lines = pages.find(page => page[side].length)?.[side] ?? []
    return lines.length ? `{\\${side} ${lines.map(runningRtf).join('')}}\n` : ''
  })
  return sides.join('')
}

export function toRtf(sources: PageSource[], { title, pageBreaks }: WriterOptions): string {
  const { body, pages } = flowingModel(sources)
  const text = pages
    .map(({ blocks }) => blocks.map(blockRtf).join(''))
    .join(pageBreaks ? '\\page\n' : '')
  return `{\\rtf1\\ansi\\ansicpg1252\\deff0{\\fonttbl{\\f0\\fswiss Calibri;}}{\\info{\\title ${escapeRtf(title)}}}\\fs${Math.round(body * 2)}\n${marginsRtf(pages)}${text}}`
}
