// Text, tables and HTML as pages of markup, which the host prints to PDF.
import type { HtmlToPdfRequest } from '../../../host/contract'
import { calledOffBy, type Job } from '../../core/job'
import { parseCsv } from '../../core/tables/csv'
import { escapeHtml } from '../../core/util'
import { velm } from '../../core/velm'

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

export function printToPdf(request: HtmlToPdfRequest, job?: Job): Promise<Uint8Array> {
  const print = () => velm.htmlToPdf({ pageSize: 'Letter', ...request })
  return calledOffBy(job, () => velm.stopRequest('html'), print)
}

export function htmlToPdf(html: string, title = 'Document', job?: Job): Promise<Uint8Array> {
  // A page without a title would be called after its blank address.
  const missing = /<title[\s>]/i.test(html) ? '' : `<title>${escapeHtml(title)}</title>`
  const page = /<html/i.test(html)
    ? html.replace(/<html[^>]*>/i, tag => `${tag}${missing}<style>${WRAPPING}</style>`)
    : htmlPage(title, html)
  return printToPdf({ html: page, cssPageSize: true }, job)
}

/** Markup reaches neither other files nor the network, so these pictures aren't in its PDF. */
export const lacksPictures = (html: string): boolean =>
  /<img\s[^<>]*?(?<![\w-])src\s*=(?!\s*["']?data:)/i.test(html)

export function textToPdf(text: string, title: string, monospaced = true, job?: Job) {
  const font = monospaced ? 'font-size: 10.5pt' : 'font: 11pt/1.4 "Segoe UI", Arial, sans-serif'
  const style = `${PAGE_STYLE} @page { margin: 0.75in } pre { margin: 0; background: none; padding: 0; ${font} }`
  // HTML drops the line break that follows the tag.
  const html = htmlPage(title, `<pre>\n${escapeHtml(text)}</pre>`, style)
  return printToPdf({ html, margins: margins(0.75) }, job)
}

const NUMBER = /^-?[$€£]?(\d[\d,]*\.?\d*|\.\d+)%?$/
const MANY_COLUMNS = 10
/** Only such words may break: else a long column squeezes the others down to single letters. */
const LONG_WORD = /\S{25}/

export function csvToPdf(text: string, title: string, job?: Job): Promise<Uint8Array> {
  const rows = parseCsv(text)
  if (!rows.length) return textToPdf(text, title, true, job)
  const length = rows.reduce((most, row) => Math.max(most, row.length), 0)
  const line = (tag: string, row: string[]) => {
    const cells = Array.from({ length }, (_, column) => {
      const cell = row[column] ?? ''
      const kind = NUMBER.test(cell.trim()) ? 'number' : LONG_WORD.test(cell) && 'long'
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
  const body = rows.slice(1).map(row => line('td', row))
  const table = `<table><thead>${line('th', rows[0]!)}</thead><tbody>${body.join('')}</tbody></table>`
  const html = htmlPage(title, `<h1>${escapeHtml(title)}</h1>${table}`, style)
  return printToPdf({ html, landscape: true, margins: margins(0.45) }, job)
}
