// Overwrites areas of an image. It keeps its encoding where the rest of it can be preserved without
// loss.
import { median } from '../../common/median'
import { dictionary, type EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, type Ref, toBytes } from '../file/pdf-syntax'
import type { SavedObject } from '../file/saved-file'
import { type Jpeg, readJpeg, writeJpeg } from '../images/jpeg'
import { forwardDct, inverseDct, newJpeg } from '../images/jpeg-dct'
import type { PdfEngine } from '../pdf-engine'
import { boundsOf, isInside, type Polygon, rectangle } from '../polygons'
import { encodeG4 } from '../scans/g4'

/** For each row, the samples to take out: from, to, from, to. */
type Spans = number[][]

/** Entries that may hold another version of the image, or speak of it. */
const TRACES = ['Alternates', 'Metadata', 'OPI', 'PieceInfo', 'AF', 'ID', 'SMaskInData']

/**
 * A copy of the image with these areas, given in image space, blanked. Null when they hold none of
 * its pixels.
 */
export function blankImage(
  engine: PdfEngine,
  file: EditedFile,
  image: SavedObject,
  areas: Polygon[]
): Ref | null {
  const dict = file.dict(image.value)
  const [width, height] = ['Width', 'Height'].map(key => Number(file.resolve(dict.get(key))) || 0)
  const masks = ['SMask', 'Mask'].flatMap((key): [string, Ref][] => {
    const mask = file.stream(dict.get(key))
    const blank = mask && blankImage(engine, file, mask, areas)
    return blank ? [[key, blank]] : []
  })
  const spans = spansIn(areas, width, height, height)
  if (!masks.length && !spans.some(row => row.length)) return null
  const entries = new Map([...dict, ...masks])
  for (const key of TRACES) entries.delete(key)
  const filter = lastFilter(file, dict)
  if (filter === '/DCTDecode') {
    const jpeg = readJpeg(file.decoded(image))
    if (jpeg) return addJpeg(file, entries, writeJpeg(blankJpeg(jpeg, areas)))
  }
  if (!IMAGE_FILTERS.includes(filter)) {
    const data = file.decoded(image)
    return file.addCompressed(entries, blankPixels(data, spans, width, bitsPerPixel(file, dict)))
  }
  const isBilevel = filter === '/CCITTFaxDecode' || filter === '/JBIG2Decode'
  const pixels = decodeImage(engine, file, isBilevel ? asPlainGray(dict) : dict, image.data!)
  if (isBilevel) {
    const bits = blankPixels(packBits(pixels), spans, pixels.w, 1)
    return addBilevel(file, entries, bits, pixels)
  }
  const { w, h, colors } = pixels
  const blank = blankPixels(pixels.data, spansIn(areas, w, h, h), w, colors * 8)
  entries.delete('Decode')
  entries
    .set('Width', String(w))
    .set('Height', String(h))
    .set('BitsPerComponent', '8')
    .set('ColorSpace', colors === 1 ? '/DeviceGray' : '/DeviceRGB')
  return addJpeg(file, entries, writeJpeg(newJpeg(w, h, colors, blank)))
}

/** Filters that only PDFium decodes here. */
const IMAGE_FILTERS = ['/DCTDecode', '/JPXDecode', '/CCITTFaxDecode', '/JBIG2Decode']

function lastFilter(file: EditedFile, dict: PdfDict): string {
  const filter = file.resolve(dict.get('Filter'))
  return String(Array.isArray(filter) ? file.resolve(filter.at(-1)) : filter)
}

const CORNERS = rectangle({ left: 0, bottom: 0, right: 1, top: 1 })

/** Where areas cover the middle of samples, in a grid whose rows may reach below the image. */
function spansIn(areas: Polygon[], width: number, height: number, rows: number): Spans {
  // Samples so large that most of them is seen beside the area have nothing to hide. Nor has a single one, as some
  // programs draw rules and bands of colour, whose corners are all seen.
  const wide = areas.filter(area => {
    const { left, bottom, right, top } = boundsOf(area)
    const isWide = (right - left) * width >= 0.5 && (top - bottom) * height >= 0.5
    return isWide && (width * height > 1 || CORNERS.some(corner => isInside(area, corner)))
  })
  return Array.from({ length: rows }, (_, row) => {
    const y = 1 - (Math.min(row, Math.ceil(height) - 1) + 0.5) / height
    const spans = wide.flatMap((area): [number, number][] => {
      const xs = area.flatMap(([ax, ay], i) => {
        const [bx, by] = area[(i + 1) % area.length]
        return ay <= y !== by <= y ? [ax + ((bx - ax) * (y - ay)) / (by - ay)] : []
      })
      const from = Math.max(0, Math.ceil(Math.min(...xs) * width - 0.5))
      const to = Math.min(Math.ceil(width), Math.ceil(Math.max(...xs) * width - 0.5))
      return from < to ? [[from, to]] : []
    })
    const merged: number[] = []
    for (const [from, to] of spans.sort((a, b) => a[0] - b[0])) {
      const last = merged.length - 1
      if (last > 0 && from <= merged[last]) merged[last] = Math.max(to, merged[last])
      else merged.push(from, to)
    }
    return merged
  })
}

/** Pages of text take less than this in Group 4; halftones can take more than their plain bits. */
const TEXT_BITS_PER_PIXEL = 0.2

/** Adds an image with these entries and 1-bit samples, in rows of whole bytes. */
function addBilevel(
  file: EditedFile,
  entries: PdfDict,
  bits: Uint8Array,
  { w, h }: Pick<Pixels, 'w' | 'h'>
): Ref {
  const stride = Math.ceil(w / 8)
  const black = new Uint8Array(w * h)
  for (let y = 0, to = 0; y < h; y++)
    for (let x = 0; x < w; x++, to++)
      black[to] = (bits[y * stride + (x >> 3)] << (x & 7)) & 128 ? 0 : 1
  const data = encodeG4(black, w, h)
  if (8 * data.length > TEXT_BITS_PER_PIXEL * w * h) return file.addCompressed(entries, bits)
  const parms = dictionary({ K: '-1', Columns: String(w), Rows: String(h) })
  const dict = new Map(entries).set('Filter', '/CCITTFaxDecode').set('DecodeParms', parms)
  return file.add(dict.set('Length', String(data.length)), data)
}

/** Adds an image with these entries, whose samples are now a JPEG file. */
export function addJpeg(file: EditedFile, entries: PdfDict, data: Uint8Array): Ref {
  const dict = new Map(entries)
  // In a filter chain, the image's own filter comes last.
  const parms = file.resolve(entries.get('DecodeParms'))
  const own = Array.isArray(parms) ? parms.at(-1) : parms
  dict.delete('DecodeParms')
  if (own && own !== 'null') dict.set('DecodeParms', own)
  return file.add(dict.set('Filter', '/DCTDecode').set('Length', String(data.length)), data)
}

function blankJpeg(jpeg: Jpeg, areas: Polygon[]): Jpeg {
  const [h, v] = [
    Math.max(...jpeg.components.map(component => component.h)),
    Math.max(...jpeg.components.map(component => component.v))
  ]
  for (const component of jpeg.components) {
    const width = (jpeg.width * component.h) / h
    const spans = spansIn(areas, width, (jpeg.height * component.v) / v, component.rows * 8)
    const whole: number[] = []
    const parts: BlockPart[] = []
    // The padding of the last blocks repeats the image's edge.
    for (const row of spans)
      if (row.length && row.at(-1)! >= Math.floor(width))
        row[row.length - 1] = component.columns * 8
    for (let row = 0; row < component.rows; row++) {
      const rows = spans.slice(row * 8, row * 8 + 8)
      if (rows.every(pairs => !pairs.length)) continue
      for (let column = 0; column < component.columns; column++) {
        const at = (row * component.columns + column) * 64
        const left = column * 8
        // Most blocks are wholly in or out, which is told without looking at their samples.
        if (rows.every(pairs => hasPair(pairs, (from, to) => from <= left && to >= left + 8)))
          whole.push(at)
        else if (rows.some(pairs => hasPair(pairs, (from, to) => from < left + 8 && to > left))) {
          const covered = coveredIn(rows, left)
          if (covered.size === 64) whole.push(at)
          else parts.push(partOf(component, at, covered))
        }
      }
    }
    // The colour that is usual around the area: that of the paper, in a scan.
    const usual = median(parts.map(({ paper }) => paper)) ?? 0
    const { coefficients } = component
    for (const { at, samples, covered, paper } of parts) {
      // In some blocks, only a neighbour's ink is left.
      const color = Math.abs(paper - usual) < INK ? paper : usual
      for (const i of covered) samples[i] = color
      forwardDct(component, at, samples)
    }
    for (const at of whole)
      if (at === whole[0]) forwardDct(component, at, new Float64Array(64).fill(usual))
      else coefficients.copyWithin(at, whole[0], whole[0] + 64)
  }
  return jpeg
}

function hasPair(spans: number[], test: (from: number, to: number) => boolean): boolean {
  for (let i = 0; i < spans.length; i += 2) if (test(spans[i], spans[i + 1])) return true
  return false
}

/** Which samples of a block are covered. */
function coveredIn(rows: Spans, left: number): Set<number> {
  const covered = new Set<number>()
  for (const [y, pairs] of rows.entries())
    eachPair(pairs, (from, to) => {
      for (let x = Math.max(from - left, 0); x < Math.min(to - left, 8); x++) covered.add(y * 8 + x)
    })
  return covered
}

/** By how much ink differs from its paper, of 255. */
const INK = 40

/** A block that is covered in part. */
interface BlockPart {
  at: number
  samples: Float64Array
  covered: Set<number>
  /** The colour of most of what stays. */
  paper: number
}

function partOf(component: Jpeg['components'][0], at: number, covered: Set<number>): BlockPart {
  const samples = inverseDct(component, at)
  const others = Array.from(samples).filter((_, i) => !covered.has(i))
  return { at, samples, covered, paper: median(others)! }
}

function eachPair(spans: number[], use: (from: number, to: number) => void): void {
  for (let i = 0; i < spans.length; i += 2) use(spans[i], spans[i + 1])
}

/** How many bits a pixel takes. */
function bitsPerPixel(file: EditedFile, dict: PdfDict): number {
  if (file.resolve(dict.get('ImageMask')) === 'true') return 1
  const depth = Number(file.resolve(dict.get('BitsPerComponent'))) || 8
  return depth * componentsOf(file, dict.get('ColorSpace'))
}

function componentsOf(file: EditedFile, space: PdfValue | undefined): number {
  const value = file.resolve(space)
  const [kind, detail] = Array.isArray(value) ? value : [value]
  switch (file.resolve(kind)) {
    case '/DeviceRGB':
    case '/CalRGB':
    case '/Lab':
      return 3
    case '/DeviceCMYK':
      return 4
    case '/ICCBased':
      return Number(file.resolve(file.dict(detail).get('N'))) || 3
    case '/DeviceN':
      return file.list(detail).length || 1
    default:
      return 1
  }
}

/** Gives covered pixels the colour that is most common beside them: that of the paper, in a scan. */
function blankPixels(data: Uint8Array, spans: Spans, width: number, bits: number): Uint8Array {
  const stride = Math.ceil((width * bits) / 8)
  const pixels = new Uint8Array(stride * spans.length)
  pixels.set(data.subarray(0, pixels.length))
  const isSet = (at: number) => (pixels[at >> 3] << (at & 7)) & 128
  const colorAt = (at: number) => Array.from({ length: bits }, (_, i) => (isSet(at + i) ? 1 : 0))
  const counts = new Map<string, number>()
  spans.forEach((row, y) => {
    eachPair(row, (from, to) => {
      const beside = from ? from - 1 : to
      if (beside >= width) return
      const color = colorAt(y * stride * 8 + beside * bits).join('')
      counts.set(color, (counts.get(color) ?? 0) + 1)
    })
  })
  const common = [...counts].reduce((most, one) => (one[1] > most[1] ? one : most), ['', 0])[0]
  const color = common ? Array.from(common, Number) : new Array(bits).fill(1)
  spans.forEach((row, y) => {
    eachPair(row, (from, to) => {
      const end = y * stride * 8 + to * bits
      for (let at = y * stride * 8 + from * bits, i = 0; at < end; at++, i = (i + 1) % bits) {
        const mask = 128 >> (at & 7)
        pixels[at >> 3] = color[i] ? pixels[at >> 3] | mask : pixels[at >> 3] & ~mask
      }
    })
  })
  return pixels
}

/** The image as 1-bit DeviceGray without Decode, so that samples come out as they are stored. */
function asPlainGray(dict: PdfDict): PdfDict {
  const kept = ['Width', 'Height', 'Filter', 'DecodeParms'].flatMap((key): [string, PdfValue][] => {
    const value = dict.get(key)
    return value === undefined ? [] : [[key, value]]
  })
  return new Map([
    ...kept,
    ['Subtype', '/Image'],
    ['ColorSpace', '/DeviceGray'],
    ['BitsPerComponent', '1']
  ])
}

interface Pixels {
  w: number
  h: number
  colors: 1 | 3
  data: Uint8Array
}

/** The bits of an image that is all black and white. */
function packBits({ w, h, colors, data }: Pixels): Uint8Array {
  const stride = Math.ceil(w / 8)
  const bits = new Uint8Array(stride * h)
  for (let i = 0; i < w * h; i++)
    if (data[i * colors] > 127)
      bits[Math.floor(i / w) * stride + ((i % w) >> 3)] |= 128 >> ((i % w) & 7)
  return bits
}

/** What PDFium makes of an image; white when it can't read it. */
function decodeImage(engine: PdfEngine, file: EditedFile, dict: PdfDict, data: Uint8Array): Pixels {
  const { m } = engine
  const content = toBytes('100 0 0 100 0 0 cm /I Do')
  const plain = new Map(dict)
  for (const key of ['SMask', 'Mask']) plain.delete(key)
  return file.asPdf(
    add => ({
      page: dictionary({
        MediaBox: ['0', '0', '100', '100'],
        Contents: add(dictionary({ Length: String(content.length) }), content),
        Resources: dictionary({ XObject: dictionary({ I: add(plain, data) }) })
      })
    }),
    docPtr => {
      const page = m.FPDF_LoadPage(docPtr, 0)
      const bitmap = m.FPDFImageObj_GetBitmap(m.FPDFPage_GetObject(page, 0))
      const [w, h] = ['Width', 'Height'].map(key => Number(file.resolve(dict.get(key))) || 1)
      const pixels = bitmap
        ? readBitmap(engine, bitmap)
        : { w, h, colors: 1 as const, data: new Uint8Array(w * h).fill(255) }
      m.FPDFBitmap_Destroy(bitmap)
      m.FPDF_ClosePage(page)
      return pixels
    }
  )
}

function readBitmap({ m }: PdfEngine, bitmap: number): Pixels {
  const [w, h] = [m.FPDFBitmap_GetWidth(bitmap), m.FPDFBitmap_GetHeight(bitmap)]
  const stride = m.FPDFBitmap_GetStride(bitmap)
  const buffer = m.FPDFBitmap_GetBuffer(bitmap)
  const source = m.pdfium.HEAPU8.subarray(buffer, buffer + stride * h)
  // Gray, or blue, green and red with or without a fourth byte.
  const step = [0, 1, 3, 4, 4][m.FPDFBitmap_GetFormat(bitmap)] || 4
  const colors = step === 1 ? 1 : 3
  const data = new Uint8Array(w * h * colors)
  for (let y = 0, to = 0; y < h; y++)
    for (let from = y * stride, end = from + w * step; from < end; from += step)
      for (let i = colors - 1; i >= 0; i--) data[to++] = source[from + i]
  return { w, h, colors, data }
}
