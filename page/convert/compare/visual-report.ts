// The report of a visual comparison: a summary, then the marked picture of each page.
import {
  BlendMode,
  degrees,
  drawImage,
  PDFDocument,
  type PDFFont,
  PDFHexString,
  rgb,
  StandardFonts
} from '@cantoo/pdf-lib'
import type { Rect } from '../../../engine/types'
import { PALETTE } from './pixel-diff'

export interface PageDifference {
  /** The place among all pages of both versions. */
  i: number
  /** The share of the inked pixels that changed; 0 when none did. */
  changed: number
}

export interface ReportPage extends PageDifference {
  /** Its index in the newer version, or in the older one if it is gone. */
  page: number
  w: number
  h: number
  /** Pixels per point. */
  scale: number
  /** The palette indices as a zlib stream. */
  deflated: Uint8Array
  /** The version that lacks this page. */
  missing?: 'older' | 'newer'
  /** What is highlighted, in pixels. */
  spots: Rect[]
  /** The two versions of the page differ in size. */
  isResized?: boolean
}

const MOST_LISTED = 30
const CAPTION_HEIGHT = 28
const MISSING_NOTES = { older: ' (new page)', newer: ' (page removed)' }

const differs = ({ changed, isResized }: ReportPage) => changed > 0 || isResized
const percent = ({ changed }: ReportPage) => Math.max(1, Math.round(changed * 100))

/** Without the two names, which may need any font: the engine sets those. */
export async function drawReport(pages: ReportPage[]): Promise<Uint8Array> {
  const pdf = await PDFDocument.create({ updateMetadata: false })
  const regular = await pdf.embedFont(StandardFonts.Helvetica)
  const bold = await pdf.embedFont(StandardFonts.HelveticaBold)
  drawSummary(pdf, pages, regular, bold)
  const { context } = pdf
  const palette = PDFHexString.fromBytes(PALETTE)
  const colorSpace = context.register(context.obj(['Indexed', 'DeviceRGB', 255, palette]))
  for (const marked of pages) {
    const [width, height] = [marked.w / marked.scale, marked.h / marked.scale]
    const page = pdf.addPage([width, height + CAPTION_HEIGHT])
    const image = context.stream(marked.deflated, {
      Type: 'XObject',
      Subtype: 'Image',
      Width: marked.w,
      Height: marked.h,
      ColorSpace: colorSpace,
      BitsPerComponent: 8,
      Filter: 'FlateDecode'
    })
    const name = page.node.newXObject('Image', context.register(image))
    const upright = { rotate: degrees(0), xSkew: degrees(0), ySkew: degrees(0) }
    page.pushOperators(...drawImage(name, { x: 0, y: 0, width, height, ...upright }))
    for (const { x, y, w, h } of marked.spots)
      page.drawRectangle({
        x: x / marked.scale,
        y: height - (y + h) / marked.scale,
        width: w / marked.scale,
        height: h / marked.scale,
        color: rgb(1, 0.9, 0.45),
        blendMode: BlendMode.Multiply
      })
    const note = marked.missing ? MISSING_NOTES[marked.missing] : ''
    const parts = marked.changed ? [`about ${percent(marked)}% changed${note}`] : []
    if (marked.isResized) parts.push('other page size')
    const verdict = parts.join(', ') || 'no change seen'
    const color = differs(marked) ? rgb(0.75, 0.1, 0.1) : rgb(0.3, 0.3, 0.3)
    const look = { font: bold, size: 11, color }
    page.drawText(`Page ${marked.page + 1} · ${verdict}`, { x: 8, y: height + 9, ...look })
  }
  return pdf.save({ objectsPerTick: Number.POSITIVE_INFINITY })
}

function drawSummary(pdf: PDFDocument, pages: ReportPage[], regular: PDFFont, bold: PDFFont): void {
  const page = pdf.addPage([612, 792])
  const write = (text: string, x: number, y: number, size = 10, font = regular) =>
    page.drawText(text, { x, y, size, font })
  write('How the pages changed', 54, 730, 20, bold)
  page.drawRectangle({ x: 54, y: 658, width: 10, height: 10, color: rgb(0.84, 0.15, 0.15) })
  write('gone in the newer version', 70, 659)
  page.drawRectangle({ x: 230, y: 658, width: 10, height: 10, color: rgb(0, 0.36, 0.9) })
  write('new in the newer version', 246, 659)

  const different = pages.filter(differs)
  const all = `${pages.length} page${pages.length === 1 ? '' : 's'}`
  const verdict = different.length
    ? `${different.length} of ${all} look different:`
    : `All ${all} look the same.`
  write(verdict, 54, 625, 12, bold)
  const lines = different.slice(0, MOST_LISTED).map(it => {
    const note = it.missing ? MISSING_NOTES[it.missing] : it.isResized ? ' (other page size)' : ''
    const marks = it.changed ? `about ${percent(it)}% of the marks changed` : 'the same marks'
    return `Page ${it.page + 1}: ${marks}${note}`
  })
  if (different.length > MOST_LISTED) lines.push(`…and ${different.length - MOST_LISTED} more.`)
  for (const [row, line] of lines.entries()) write(line, 70, 605 - 15 * row)
}
