// Text, tables and HTML as pages of markup, which the host prints to PDF. Strangers write what comes in
// here: each pattern reads a text once, whatever that holds.
import { escapeXml as escapeHtml } from '../../../common/xml'
import type { HtmlToPdfRequest } from '../../../host/contract'
import { amountsIn } from '../../core/tables/amounts'
import { parseCsv } from '../../core/tables/csv'

const PAGE_STYLE = `
  @page { size: Letter; margin: 0.8in }
  body { margin: 0; font: 11pt/1.5 "Segoe UI", "Noto Sans", Arial, sans-serif; color: #1a1a1a; overflow-wrap: break-word }
  h1, h2, h3, h4, h5, h6 { line-height: 1.25; break-after: avoid }
  pre, code { font: 9.5pt Consolas, "Liberation Mono", monospace }
  pre { white-space: pre-wrap; background: #f4f4f4; padding: 8px; border-radius: 4px }
  table { border-collapse: collapse }
  th, td { border: 1px solid #bbb; padding: 3px 6px }
  img { max-width: 100% }
  blockquote { margin-inline: 0; border-left: 3px solid #ccc; padding-left: 12px; color: #555 }`

/** Comes before a page's own styles: one long line would have the whole page shrunk. */
const WRAPPING = 'pre { white-space: pre-wrap } body { overflow-wrap: break-word }'

export function htmlPage(title: string, body: string, style = PAGE_STYLE): string {
  const head = `<meta charset="utf-8"><title>${escapeHtml(title)}</title><style>${style}</style>`
  return `<!doctype html><html><head>${head}</head><body>${body}</body></html>`
}

export function margins(inches: number): HtmlToPdfRequest['margins'] {
  return { top: inches, bottom: inches, left: inches, right: inches }
}

/** How the host prints a page of markup. */
export interface Markup extends HtmlToPdfRequest {
  html: string
  /** What the page can't show as it looks, such as a chart, and how many of them. */
  leftOut?: [kind: string, count: number][]
}

export function wholePage(html: string, title = 'Document'): Markup {
  const begin = html.search(/<html/i)
  if (begin < 0) return { html: htmlPage(title, html), cssPageSize: true }
  // A page without a title would be called after its blank address.
  const missing = /<title[\s>]/i.test(html) ? '' : `<title>${escapeHtml(title)}</title>`
  const inside = html.indexOf('>', begin) + 1
  const head = inside ? `${missing}<style>${WRAPPING}</style>` : ''
  return { html: html.slice(0, inside) + head + html.slice(inside), cssPageSize: true }
}

/** Markup reaches neither other files nor the network, so these pictures aren't in its PDF. */
export const lacksPictures = (html: string): boolean =>
  /<img\s[^<>]*?(?<![\w-])src\s*=(?!\s*["']?data:)/i.test(html)

export function textPage(text: string, title: string, monospaced = true): Markup {
  const font = monospaced ? 'font-size: 10.5pt' : 'font: 11pt/1.4 "Segoe UI", Arial, sans-serif'
  const style = `${PAGE_STYLE} @page { margin: 0.75in } pre { margin: 0; background: none; padding: 0; ${font} }`
  // HTML drops the line break that follows the tag.
  const html = htmlPage(title, `<pre>\n${escapeHtml(text)}</pre>`, style)
  return { html, margins: margins(0.75) }
}

/** Other figures stand on the right, too, whatever they mean. */
const FIGURE = /^-?[$€£]?(\d[\d,]*\.?\d*|\.\d+)%?$/
const MANY_COLUMNS = 10
/** Only such words may break: else a long column squeezes the others down to single letters. */
const LONG_WORD = /\S{25}/

/** A single long row among many short ones would have billions of empty cells drawn. */
const MOST_CELLS = 5_000_000

export function tablePage(text: string, title: string): Markup {
  const rows = parseCsv(text)
  if (!rows.length) return textPage(text, title)
  const length = rows.reduce((most, row) => Math.max(most, row.length), 0)
  const isFilledUp = length * rows.length <= MOST_CELLS
  const amountAt = amountsIn(rows)
  const line = (tag: string, row: string[], i: number) => {
    const cells = Array.from({ length: isFilledUp ? length : row.length }, (_, column) => {
      const cell = row[column] ?? ''
      const isNumber = FIGURE.test(cell.trim()) || amountAt(i, column)
      const kind = isNumber ? 'number' : LONG_WORD.test(cell) && 'long'
      return `<${tag}${kind ? ` class="${kind}"` : ''}>${escapeHtml(cell)}</${tag}>`
    })
    return `<tr>${cells.join('')}</tr>`
  }
  const style = `
    @page { size: Letter landscape; margin: 0.45in }
    body { margin: 0; font: ${length > MANY_COLUMNS ? 8 : 9.5}pt Arial, "Segoe UI", sans-serif }
    h1 { margin: 0 0 8pt; font-size: 13pt }
    table { width: 100%; border-collapse: collapse }
    tr { break-inside: avoid }
    th, td { border: 1px solid #bbb; padding: 2pt 4pt; text-align: left; vertical-align: top; white-space: pre-line }
    .long { min-width: 10em; overflow-wrap: anywhere }
    th { background: #e8edf4 }
    .number { text-align: right }`
  const body = rows.slice(1).map((row, i) => line('td', row, i + 1))
  const table = `<table><thead>${line('th', rows[0]!, 0)}</thead><tbody>${body.join('')}</tbody></table>`
  const html = htmlPage(title, `<h1>${escapeHtml(title)}</h1>${table}`, style)
  return { html, landscape: true, margins: margins(0.45) }
}
