// Turning markup or a web page into a PDF.
import type { HtmlToPdfRequest } from '../contract'
import type { Handlers } from '../handlers'
import { printToPdf } from '../runtime/html-printer'
import { mustBeWebAddress } from '../web/request'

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

export async function htmlToPdf(request: HtmlToPdfRequest): Promise<Uint8Array> {
  const { url, html = '', pageSize = 'Letter', margins = {} } = request
  if (url !== undefined) mustBeWebAddress(url)
  const size =
    typeof pageSize === 'string' ? PAPER[pageSize.toLowerCase()] : [pageSize.width, pageSize.height]
  if (!size) throw new Error(`Vellumora does not know the paper size "${pageSize}".`)
  return printToPdf(url === undefined ? { html } : { url }, {
    paperWidth: size[0],
    paperHeight: size[1],
    landscape: request.landscape,
    preferCSSPageSize: request.cssPageSize,
    marginTop: margins.top ?? MARGIN_INCHES,
    marginBottom: margins.bottom ?? MARGIN_INCHES,
    marginLeft: margins.left ?? MARGIN_INCHES,
    marginRight: margins.right ?? MARGIN_INCHES,
    printBackground: true,
    generateTaggedPDF: true,
    generateDocumentOutline: true
  })
}

export const htmlHandlers = { htmlToPdf } satisfies Partial<Handlers>
