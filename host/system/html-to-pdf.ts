// Turning markup or a web page into a PDF.
import type { HtmlToPdfRequest } from '../contract'
import type { Handlers } from '../handlers'
import { askingWindow, stoppable } from '../requests'
import { printToPdf } from '../runtime/html-printer'
import { fetchFile } from '../web/downloads'
import { mustBeWebAddress } from '../web/request'
import { viewOf } from '../windows'

/** Width and height in inches. */
const PAPER: Record<string, [number, number]> = {
  letter: [8.5, 11],
  legal: [8.5, 14],
  tabloid: [11, 17],
  a3: [11.693, 16.535],
  a4: [8.268, 11.693],
  a5: [5.827, 8.268],
  a6: [4.134, 5.827]
}
const MARGIN_INCHES = 0.6

function paperOf(pageSize: HtmlToPdfRequest['pageSize'] = 'Letter') {
  const size =
    typeof pageSize === 'string' ? PAPER[pageSize.toLowerCase()] : [pageSize.width, pageSize.height]
  if (!size) throw new Error(`Vellumora does not know the paper size "${pageSize}".`)
  return { paperWidth: size[0], paperHeight: size[1], printBackground: true }
}

export async function htmlToPdf(request: HtmlToPdfRequest): Promise<Uint8Array> {
  const { url, html = '', htmlBytes, pageSize, margins = {} } = request
  if (url !== undefined) mustBeWebAddress(url)
  const paper = {
    ...paperOf(pageSize),
    landscape: request.landscape,
    preferCSSPageSize: request.cssPageSize,
    marginTop: margins.top ?? MARGIN_INCHES,
    marginBottom: margins.bottom ?? MARGIN_INCHES,
    marginLeft: margins.left ?? MARGIN_INCHES,
    marginRight: margins.right ?? MARGIN_INCHES,
    generateTaggedPDF: true,
    generateDocumentOutline: true
  }
  const source =
    url === undefined ? { html: htmlBytes ? new TextDecoder().decode(htmlBytes) : html } : { url }
  return stoppable(
    'html',
    async signal => (await printToPdf(source, paper, signal)) ?? pdfAt(url!, signal)
  )
}

async function pdfAt(url: string, signal: AbortSignal): Promise<Uint8Array> {
  const { data } = await fetchFile(url, signal)
  if (Buffer.from(data.subarray(0, 1024)).includes('%PDF-')) return data
  throw new Error('That address leads to a file that is neither a web page nor a PDF.')
}

async function printSelf({ pageSize }: HtmlToPdfRequest = {}): Promise<Uint8Array> {
  const window = askingWindow()
  if (!window) throw new Error('No window is open.')
  const edges = { marginTop: 0, marginBottom: 0, marginLeft: 0, marginRight: 0 }
  return (await viewOf(window)).toPdf({ ...paperOf(pageSize), ...edges, preferCSSPageSize: true })
}

export const htmlHandlers = { htmlToPdf, printSelf } satisfies Partial<Handlers>
