// Pages with text, rules and pictures at given places, read by the real engine for layout analysis.
import { degrees, type PDFDocument, type PDFPage, rgb, StandardFonts } from '@cantoo/pdf-lib'
import type { PageSource } from '../common/layout/source-types'
import { OPS } from '../engine/ops'
import { startDocuments } from '../engine/testing'
import { unpack } from '../page/convert/layout/unpack'
import { makePdf } from './pdf'
import { makePng } from './picture-files'

/** From the top left of a Letter page; `y` is the baseline. */
export type Placed = [text: string, x: number, y: number, style?: Style]

interface Style {
  size?: number
  font?: keyof typeof StandardFonts
  /** `x` is where the text ends. */
  right?: boolean
  gray?: number
  /** Counter-clockwise degrees. */
  turn?: number
}

export type Decorate = (page: PDFPage, doc: PDFDocument) => void | Promise<void>

export function placedPdf(pages: Placed[][], decorate?: Decorate): Promise<Uint8Array> {
  return makePdf(
    pages.map(() => ({})),
    async doc => {
      for (const [i, page] of doc.getPages().entries()) {
        await decorate?.(page, doc)
        for (const [text, x, y, { size = 10, right, gray = 0, turn = 0, ...style } = {}] of pages[
          i
        ]) {
          const font = doc.embedStandardFont(StandardFonts[style.font ?? 'Helvetica'])
          const left = right ? x - font.widthOfTextAtSize(text, size) : x
          page.drawText(text, {
            x: left,
            y: 792 - y,
            size,
            font,
            color: rgb(gray, gray, gray),
            rotate: degrees(turn)
          })
        }
      }
    }
  )
}

/** Lines below each other, 12 points apart unless said. */
export const stacked = (
  lines: string[],
  x: number,
  y: number,
  { pitch = 12, ...style }: Style & { pitch?: number } = {}
): Placed[] => lines.map((text, i) => [text, x, y + pitch * i, style])

export function drawRule(page: PDFPage, x1: number, y1: number, x2: number, y2: number): void {
  page.drawLine({ start: { x: x1, y: 792 - y1 }, end: { x: x2, y: 792 - y2 }, thickness: 0.5 })
}

const shared = startDocuments()

export async function sourcesOf(pages: Placed[][], decorate?: Decorate): Promise<PageSource[]> {
  const docs = await shared
  // The size and the corner's colour are all that tests ask of a picture.
  docs.engine.encodePicture = async ({ w, h, data }) =>
    makePng(w, h, () => [data[0], data[1], data[2]])
  const id = crypto.randomUUID()
  await OPS.open(docs, id, await placedPdf(pages, decorate))
  const sources: PageSource[] = []
  for (const page of pages.keys())
    sources.push(unpack(await OPS.pageSource(docs, id, page, { pictures: true, answers: true })))
  return sources
}
