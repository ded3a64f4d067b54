// A form made for paper: labels, lines, boxes and circles, but no fields.
import { rgb, StandardFonts } from '@cantoo/pdf-lib'
import { makePdf } from './pdf'

/** Draws in points from the top left of a Letter page; text stands on its `y`. */
export interface Pen {
  text(text: string, x: number, y: number): void
  line(x: number, y: number, length: number): void
  /**
   * `x` and `y` are the top left corner. A filled box gets no outline; the parts of `fill` run
   * from 0 to 1.
   */
  box(x: number, y: number, w: number, h: number, fill?: [number, number, number]): void
  circle(x: number, y: number): void
}

/**
 * Each function draws one page, in the order given. The empty records yield Letter pages, on which
 * the pen's 792 relies.
 */
export function printedForm(...pages: ((pen: Pen) => void)[]): Promise<Uint8Array> {
  const outline = { borderWidth: 0.7, borderColor: rgb(0, 0, 0) }
  return makePdf(
    pages.map(() => ({})),
    async doc => {
      const font = await doc.embedFont(StandardFonts.Helvetica)
      for (const [i, page] of doc.getPages().entries())
        pages[i]({
          text: (text, x, y) => page.drawText(text, { x, y: 792 - y, size: 11, font }),
          line(x, y, length) {
            page.drawLine({
              start: { x, y: 792 - y },
              end: { x: x + length, y: 792 - y },
              thickness: 0.7
            })
          },
          box(x, y, width, height, fill) {
            const paint = fill ? { color: rgb(...fill) } : outline
            // PDF wants the lower left corner: a box at 238 that is 20 high starts at 792 - 238 -
            // 20 = 534.
            page.drawRectangle({ x, y: 792 - y - height, width, height, ...paint })
          },
          // `x` is the left edge and `y` the caption's baseline: the circle reaches from 9 points
          // above it to 1 below.
          circle: (x, y) => page.drawCircle({ x: x + 5, y: 796 - y, size: 5, ...outline })
        })
    }
  )
}

/** One blank of each sort. */
export function application({ text, line, box, circle }: Pen): void {
  text('1. Full name:', 72, 100)
  line(150, 102, 300)
  // This blank is underscores within the text, not a drawn line.
  text('Date of birth: ________________', 72, 130)
  text('Address:', 72, 160)
  for (const y of [162, 182, 202]) line(150, y, 300)
  text('Postal code', 72, 232)
  // Boxes as wide as their step share edges, from 72 to 234.
  for (let i = 0; i < 9; i++) box(72 + 18 * i, 238, 18, 20)
  text('Smoker:', 72, 290)
  for (const [i, caption] of ['Yes', 'No', 'Maybe'].entries()) {
    circle(130 + 60 * i, 290)
    text(caption, 145 + 60 * i, 290)
  }
  box(72, 310, 11, 11)
  text('Send me news', 90, 320)
  for (const [i, header] of ['Item', 'Amount'].entries()) {
    // The headers stand in the first row, so two rows stay empty.
    for (let row = 0; row < 3; row++) box(72 + 190 * i, 345 + 22 * row, 190, 22)
    text(header, 76 + 190 * i, 360)
  }
  text('Signature', 72, 470)
  line(130, 472, 200)
}
