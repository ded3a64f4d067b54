// The appearance stream of a visible signature: a picture, lines of text in any script, or both.
import { dictionary, type EditedFile } from '../file/edited-file'
import { decimal, type Ref } from '../file/pdf-syntax'
import type { PdfEngine } from '../pdf-engine'
import { RunFonts } from '../text/appearance-fonts'
import { normalizeText } from '../text/fonts'
import { breakOpportunities } from '../text/line-breaking'

export interface SignatureLook {
  /** As the box shows, on a rotated page too. */
  w: number
  h: number
  lines: string[]
  /** Its size is in pixels. */
  image?: { w: number; h: number; rgba: Uint8Array | Uint8ClampedArray }
  /** False puts the picture above the text; otherwise it takes the left half. */
  textLeft?: boolean
  /** Registered faces for the CJK characters of the lines. */
  fallbacks?: string[]
}

const MARGIN = 4
const LEADING = 1.2
const [MIN_SIZE, MAX_SIZE] = [4, 14]
/** Lines that the box would cut off are wrapped, at this size or less. */
const WRAPPED_SIZE = 8

/** The form XObject, which stands upright on a page with this rotation in degrees. */
export function signatureAppearance(
  engine: PdfEngine,
  file: EditedFile,
  { w, h, lines: given, image, textLeft, fallbacks }: SignatureLook,
  rot: number
): Ref {
  const lines = given.map(line => normalizeText(line.replace(/[\r\n]+/g, ' ')))
  const resources = dictionary({})
  const operators: string[] = []
  let [left, top] = [MARGIN, h - MARGIN]
  if (image) {
    const isAbove = lines.length > 0 && textLeft === false
    const areaW = lines.length && !isAbove ? w / 2 : w
    const areaH = isAbove ? 0.6 * h : h
    const scale = Math.max(0, Math.min((areaW - MARGIN) / image.w, (areaH - MARGIN) / image.h))
    const [width, height] = [image.w * scale, image.h * scale]
    const matrix = [width, 0, 0, height, (areaW - width) / 2, h - (areaH + height) / 2]
    operators.push(`q ${matrix.map(decimal).join(' ')} cm /Im1 Do Q`)
    resources.set('XObject', dictionary({ Im1: imageXObject(file, image) }))
    if (isAbove) top = h - areaH - MARGIN / 2
    else left += areaW
  }
  if (lines.length) {
    const fonts = new RunFonts(engine, lines.join(''), 'Helvetica', fallbacks)
    const { rows, size } = fitted(lines, text => fonts.width(text), w - left - MARGIN, top - MARGIN)
    // Beside a picture, which is centred, text that hung from the top would look lost.
    if (image && left > MARGIN) top = Math.min(top, (h + rows.length * LEADING * size) / 2)
    const shown = rows.map((line, i) => {
      const baseline = top - size * ((i + 0.9) * LEADING - 0.2)
      return `1 0 0 1 ${decimal(left)} ${decimal(baseline)} Tm ${fonts.write(line, decimal(size))}`
    })
    operators.push('BT 0 g', ...shown, 'ET')
    resources.set('Font', fonts.resources(file))
  }
  const matrices: Record<number, number[]> = {
    90: [0, 1, -1, 0, h, 0],
    180: [-1, 0, 0, -1, w, h],
    270: [0, -1, 1, 0, 0, w]
  }
  const form = dictionary({
    Type: '/XObject',
    Subtype: '/Form',
    BBox: [0, 0, w, h].map(decimal),
    Matrix: (matrices[rot] ?? [1, 0, 0, 1, 0, 0]).map(decimal),
    Resources: resources
  })
  return file.addCompressed(form, operators.join('\n'))
}

type Measure = (text: string) => number

/** The lines at the largest font size at which they fit the area. `emsOf` measures a text. */
function fitted(lines: string[], emsOf: Measure, w: number, h: number) {
  const tallest = (rows: string[]) => h / rows.length / LEADING
  const unwrapped = Math.min(MAX_SIZE, tallest(lines), w / Math.max(...lines.map(emsOf)))
  if (unwrapped >= MIN_SIZE) return { rows: lines, size: unwrapped }
  for (let size = WRAPPED_SIZE; ; size -= 0.5) {
    const rows = lines.flatMap(line => wrapped(line, emsOf, w / size))
    if (size <= Math.max(MIN_SIZE, tallest(rows))) return { rows, size }
  }
}

function wrapped(line: string, emsOf: Measure, ems: number): string[] {
  const rows: string[] = []
  let [start, end] = [0, 0]
  for (const next of [...breakOpportunities(line)].sort((a, b) => a - b)) {
    if (end > start && emsOf(line.slice(start, next).trimEnd()) > ems) {
      rows.push(line.slice(start, end).trimEnd())
      start = end
    }
    end = next
  }
  return [...rows, line.slice(start)]
}

function imageXObject(file: EditedFile, { w, h, rgba }: NonNullable<SignatureLook['image']>): Ref {
  const rgb = new Uint8Array(3 * w * h)
  const alpha = new Uint8Array(w * h)
  for (let i = 0; i < alpha.length; i++) {
    for (let part = 0; part < 3; part++) rgb[3 * i + part] = rgba[4 * i + part]
    alpha[i] = rgba[4 * i + 3]
  }
  const entries = (colorSpace: string) =>
    dictionary({
      Type: '/XObject',
      Subtype: '/Image',
      Width: String(w),
      Height: String(h),
      ColorSpace: colorSpace,
      BitsPerComponent: '8'
    })
  const mask = file.addCompressed(entries('/DeviceGray'), alpha)
  return file.addCompressed(entries('/DeviceRGB').set('SMask', mask), rgb)
}
