// QR codes and barcodes as black rectangles on white, and as a PDF page of those.
import type { Rect } from '../../../engine/types'
import { code39Widths, code128Widths, ean13Bits, type QrLevel, qrMatrix } from './symbologies'

export type CodeKind = 'qr' | 'code128' | 'code39' | 'ean13'

interface CodeOptions {
  level?: QrLevel
  /** The width of one module. */
  module?: number
  /** The height of the bars. */
  height?: number
  /** False leaves out the text under a barcode. */
  label?: boolean
}

/** In PDF coordinates, from the lower left corner. */
export interface CodeDrawing {
  w: number
  h: number
  bars: Rect[]
  /** `x` is the middle of each. */
  texts: { text: string; x: number }[]
}

interface CodePdf {
  bytes: Uint8Array
  w: number
  h: number
}

/** A code with the size at which it goes on the page. */
export interface CodeToPlace extends CodePdf {
  label: 'QR code' | 'barcode'
}

export const [TEXT_SIZE, TEXT_BASELINE] = [9, 2]
const [TEXT_BAND, PADDING, GUARD_DROP] = [11, 2, 5]
/** Quiet zones, in modules. */
const QUIET = { qr: 4, code128: 10, code39: 10, ean13: 11 }

/** The runs of "1" in a row of modules, as their first index and their length. */
const runsOf = (bits: string) =>
  Array.from(bits.matchAll(/1+/g), run => [run.index, run[0].length] as const)

/** Fails with a sentence when the kind of code can't hold the text. */
export function drawCode(kind: CodeKind, text: string, options: CodeOptions = {}): CodeDrawing {
  if (kind === 'qr') return drawQr(text, options)
  const { module = 1, height = 50, label = true } = options
  const band = label ? TEXT_BAND : 0
  const xOf = (modules: number) => (QUIET[kind] + modules) * module
  const bar = (from: number, width: number, drop = 0): Rect => ({
    x: xOf(from),
    y: band + PADDING - drop,
    w: width * module,
    h: height + drop
  })
  const drawing = (modules: number, bars: Rect[], texts: CodeDrawing['texts']) => ({
    w: xOf(modules + QUIET[kind]),
    h: height + band + 2 * PADDING,
    bars,
    texts: label ? texts : []
  })
  if (kind === 'ean13') {
    const { digits, bits } = ean13Bits(text)
    const isGuard = (at: number) => at < 3 || (at >= 45 && at < 50) || at >= 92
    const bars = runsOf(bits).map(([at, n]) => bar(at, n, label && isGuard(at) ? GUARD_DROP : 0))
    return drawing(bits.length, bars, [
      { text: digits.slice(0, 1), x: xOf(0) - 5.5 },
      { text: digits.slice(1, 7), x: xOf(24) },
      { text: digits.slice(7), x: xOf(71) }
    ])
  }
  const bars: Rect[] = []
  let at = 0
  for (const [i, width] of (kind === 'code128' ? code128Widths : code39Widths)(text).entries()) {
    if (i % 2 === 0) bars.push(bar(at, width))
    at += width
  }
  return drawing(at, bars, [
    { text: kind === 'code39' ? text.toUpperCase() : text, x: xOf(at / 2) }
  ])
}

function drawQr(text: string, { level, module = 2 }: CodeOptions): CodeDrawing {
  const rows = qrMatrix(text, level)
  const side = (rows.length + 2 * QUIET.qr) * module
  const bars = rows.flatMap((row, i) =>
    runsOf(row.map(Number).join('')).map(([column, length]) => ({
      x: (QUIET.qr + column) * module,
      y: side - (QUIET.qr + i + 1) * module,
      w: length * module,
      h: module
    }))
  )
  return { w: side, h: side, bars, texts: [] }
}

export async function barcodePdf(
  kind: CodeKind,
  text: string,
  options?: CodeOptions
): Promise<CodePdf> {
  const { w, h, bars, texts } = drawCode(kind, text, options)
  const lib = await import('@cantoo/pdf-lib')
  const pdf = await lib.PDFDocument.create()
  const page = pdf.addPage([w, h])
  page.drawRectangle({ width: w, height: h, color: lib.grayscale(1) })
  // One path: rectangles that are filled one by one show hairlines where they touch.
  page.pushOperators(lib.setFillingGrayscaleColor(0))
  for (const bar of bars) page.pushOperators(lib.rectangle(bar.x, bar.y, bar.w, bar.h))
  page.pushOperators(lib.fill())
  if (texts.length) {
    const font = await pdf.embedFont(lib.StandardFonts.Helvetica)
    for (const { text, x } of texts) {
      const left = Math.max(0, x - font.widthOfTextAtSize(text, TEXT_SIZE) / 2)
      page.drawText(text, {
        x: left,
        y: TEXT_BASELINE,
        size: TEXT_SIZE,
        font,
        color: lib.grayscale(0)
      })
    }
  }
  return { bytes: await pdf.save(), w, h }
}

export interface Contact {
  name: string
  phone: string
  email: string
  org: string
  url: string
}

/** A contact card (RFC 2426). */
export function vcard({ name, phone, email, org, url }: Contact): string {
  const escaped = (text: string) => text.replace(/[,;\\]/g, '\\$&')
  const given = name.trim().split(/\s+/)
  const family = given.length > 1 ? given.pop()! : ''
  const details = { ORG: escaped(org), 'TEL;TYPE=CELL': phone, EMAIL: email, URL: url }
  return [
    'BEGIN:VCARD',
    'VERSION:3.0',
    `N:${escaped(family)};${escaped(given.join(' '))};;;`,
    `FN:${escaped(name)}`,
    ...Object.entries(details).flatMap(([key, value]) => (value ? [`${key}:${value}`] : [])),
    'END:VCARD'
  ].join('\r\n')
}
