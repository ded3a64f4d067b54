// Scanned pages for tests, and a canvas for a page without a browser.
import { degrees, PDFDocument } from '@cantoo/pdf-lib'
import { render } from '../engine/reading/rendering'
import { startDocuments } from '../engine/testing'
import { makePdf } from './pdf'
import { makeJpeg, makePng } from './picture-files'

export interface ScannedPage {
  text?: string[]
  /** Takes a pixel's gray and gives it what the scanner adds. */
  scanner?: (gray: number, x: number, y: number) => number
  /** Counter-clockwise degrees. */
  tilt?: number
  /** The share of the page's width and height that the picture takes; 1 unless given. */
  share?: number
}

const [WIDTH, HEIGHT] = [396, 612]
const PPI = 100

let started: ReturnType<typeof startDocuments> | undefined

/** Half Letter pages, each a picture of 550 by 850 pixels. */
export async function scannedPdf(pages: ScannedPage[]): Promise<Uint8Array> {
  started ??= startDocuments()
  const docs = await started
  docs.open('paper', await makePdf(pages.map(({ text }) => ({ text, size: [WIDTH, HEIGHT] }))))
  const doc = await PDFDocument.create()
  for (const [page, { scanner, tilt = 0, share = 1 }] of pages.entries()) {
    const { w, h, data } = render(docs.get('paper'), page, { scale: PPI / 72 })
    const png = makePng(w, h, (x, y) => {
      const printed = data[4 * (y * w + x)]!
      const gray = scanner?.(printed, x, y) ?? printed
      return [gray, gray, gray, 255]
    })
    const place = { width: share * WIDTH, height: share * HEIGHT, rotate: degrees(tilt) }
    doc.addPage([WIDTH, HEIGHT]).drawImage(await doc.embedPng(png), place)
  }
  return doc.save()
}

/** A canvas on which every character is half an em wide, and whose files are plain JPEGs of its size. */
export function fakeCanvas(): void {
  class OffscreenCanvas {
    font = ''
    constructor(
      readonly width: number,
      readonly height: number
    ) {}
    getContext = () => this
    putImageData() {}
    measureText = (text: string) => ({
      width: (text.length * Number(/([\d.]+)px/.exec(this.font)![1])) / 2
    })
    convertToBlob = async () => new Blob([new Uint8Array(makeJpeg(this.width, this.height))])
  }
  Object.assign(globalThis, { OffscreenCanvas, ImageData: class {} })
}
