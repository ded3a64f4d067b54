// Small PDFs for tests, made on the spot.
import { degrees, PDFDocument, rgb, StandardFonts } from '@cantoo/pdf-lib'

export interface TestPage {
  /** Lines of 12-point Helvetica from the top. */
  text?: string[]
  size?: [number, number]
  /** Clockwise degrees. */
  rotate?: number
  /** x, y, width, height in PDF space. */
  crop?: [number, number, number, number]
}

const LETTER: [number, number] = [612, 792]

/** A PDF with these pages; `edit` may add what the records can't say. */
export async function makePdf(
  pages: TestPage[],
  edit?: (doc: PDFDocument) => void | Promise<void>
): Promise<Uint8Array> {
  const doc = await PDFDocument.create()
  const font = await doc.embedFont(StandardFonts.Helvetica)
  for (const { text = [], size: given, rotate = 0, crop } of pages) {
    const size = given ?? LETTER
    const page = doc.addPage(size)
    text.forEach((line, i) => {
      page.drawText(line, { x: 72, y: size[1] - 72 - i * 18, size: 12, font, color: rgb(0, 0, 0) })
    })
    if (rotate) page.setRotation(degrees(rotate))
    if (crop) page.setCropBox(...crop)
  }
  await edit?.(doc)
  // Without object streams, so that tests can search what is saved from it as text.
  return doc.save({ useObjectStreams: false })
}
