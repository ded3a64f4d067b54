// The file that is measured when none is named: mixed pages of text, pictures and vector drawings.
import { deflateSync } from 'node:zlib'
import { PDFDocument, PDFName, rgb, StandardFonts } from '@cantoo/pdf-lib'

/**
 * Makes a PDF whose words, pictures and lines follow from the page number by arithmetic, without
 * randomness, so runs with the same count measure the same pages. `makeMixedPdf` registers the
 * pictures first, then fills page after page and refers to a picture where one is due.
 */
const WORDS =
  'the report shows how paper leaves the office and what it costs to keep every page within reach'.split(
    ' '
  )

/** A PDF of `count` pages: most hold text, every fifth a picture, every seventh a drawing. */
export async function makeMixedPdf(count: number): Promise<Uint8Array> {
  const doc = await PDFDocument.create()
  const font = await doc.embedFont(StandardFonts.TimesRoman)
  const bold = await doc.embedFont(StandardFonts.HelveticaBold)
  const pictures = Array.from({ length: 10 }, (_, seed) => doc.context.register(picture(doc, seed)))
  for (let i = 0; i < count; i++) {
    const page = doc.addPage([595, 842])
    page.drawText(`Page ${i + 1}`, { x: 60, y: 780, size: 20, font: bold })
    // Fourteen lines end at y = 750 - 13 * 15 = 555, above the picture, which reaches 420, and the
    // drawing, which stays below 530. Forty-four lines end at 105.
    const lines = i % 5 === 0 || i % 7 === 0 ? 14 : 44
    for (let line = 0; line < lines; line++) {
      const words = Array.from(
        { length: 14 },
        (_, w) => WORDS[(i * 7 + line * 3 + w) % WORDS.length]
      )
      page.drawText(words.join(' '), { x: 60, y: 750 - line * 15, size: 11, font })
    }
    // Comes before the test for 7, so index 35 gets a picture and no drawing.
    if (i % 5 === 0) {
      page.node.normalize()
      // Ten pictures serve all such pages: index 55 gives 11 % 10 = 1, the same one as index 5.
      page.node.setXObject(PDFName.of('Picture'), pictures[(i / 5) % pictures.length]!)
      const draw = doc.context.stream('q 400 0 0 300 90 120 cm /Picture Do Q')
      page.node.addContentStream(doc.context.register(draw))
    } else if (i % 7 === 0) {
      for (let k = 0; k < 400; k++) {
        const angle = k * 0.35
        page.drawLine({
          start: { x: 300, y: 280 },
          end: { x: 300 + Math.cos(angle) * (50 + k / 2), y: 280 + Math.sin(angle) * (50 + k / 2) },
          thickness: 0.6,
          color: rgb((k % 10) / 10, 0.2, 0.6)
        })
      }
    }
  }
  return doc.save()
}

/** An 800 by 600 picture that differs from page to page. */
function picture(doc: PDFDocument, seed: number) {
  const [width, height] = [800, 600]
  const pixels = new Uint8Array(width * height * 3)
  for (let y = 0, at = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      // `& 255` wraps the value into a byte: x = 300 with seed 1 gives 313, stored as 57.
      pixels[at++] = (x + seed * 13) & 255
      pixels[at++] = (y + ((x * y) >> 8)) & 255
      pixels[at++] = (x ^ y) & 255
    }
  }
  // The bytes are compressed here and stored as they are, so the dictionary has to name the
  // matching filter and the exact size.
  return doc.context.stream(deflateSync(pixels, { level: 1 }), {
    Type: 'XObject',
    Subtype: 'Image',
    Width: width,
    Height: height,
    ColorSpace: 'DeviceRGB',
    BitsPerComponent: 8,
    Filter: 'FlateDecode'
  })
}
