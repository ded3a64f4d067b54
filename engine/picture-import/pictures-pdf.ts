// A new PDF with a page for each picture.
import { multiply } from '../../common/matrix'
import { codedError } from '../coded-error'
import { dictionary } from '../file/edited-file'
import { pdfDate } from '../file/pdf-dates'
import {
  decimal,
  hexString,
  type PdfValue,
  Ref,
  textString,
  toBytes,
  toText
} from '../file/pdf-syntax'
import { FileBuilder } from '../file/xref-writer'
import { orientationMatrix } from '../images/exif-orientation'
import { describeImage } from '../images/image-xobjects'
import type { PdfEngine } from '../pdf-engine'
import { bilevelOf, bilevelStream } from '../scans/bilevel'
import { BadPicture, type Encoded, type Picture, type Pixels } from './picture'
import { picturesOf } from './readers'

export interface PictureFile {
  name: string
  bytes: Uint8Array
}

export interface PictureLayout {
  /** Upright paper that each picture is fitted on. Without it, a page is as large as its picture. */
  paper?: readonly [w: number, h: number]
  margin?: number
  /** Turns the paper for a wide picture; true unless given. */
  landscapeAuto?: boolean
  /** The resolution of a scan: it keeps its real size, unless the paper is too small for it. */
  dpi?: number
}

const SCREEN_DPI = 96
const LETTER = [612, 792]
/** A picture that would make a page this much larger than Letter is shrunk to fit Letter. */
const LARGEST = 1.6
/** ISO 32000-1, annex C.2. */
const SMALLEST_PAGE = 3

export async function picturesToPdf(
  engine: PdfEngine,
  files: PictureFile[],
  layout: PictureLayout,
  progress?: number
): Promise<Uint8Array> {
  const pdf = new PicturesPdf()
  for (const [done, { name, bytes }] of files.entries())
    try {
      const pictures = picturesOf(bytes)
      for (const [i, read] of pictures.entries()) {
        const share =
          files.length > 1 ? { done, total: files.length } : { done: i, total: pictures.length }
        if (progress && share.total > 1) engine.onProgress({ progress, ...share })
        await pdf.addPage(await read(), layout)
      }
    } catch (failure) {
      if (!(failure instanceof BadPicture)) throw failure
      throw codedError(
        `Vellumora could not read the picture ${name}. ${failure.message}`,
        'picture'
      )
    }
  return pdf.finish()
}

/** The page's size and the picture's, which lies in its middle. */
function arrange({ image, aspect = 1, orientation = 1 }: Picture, layout: PictureLayout) {
  const { paper, margin = 0, landscapeAuto = true, dpi } = layout
  // Of unequal resolutions, the finer one counts.
  const stored = [image.w / Math.min(aspect, 1), image.h * Math.max(aspect, 1)]
  const upright = orientation >= 5 && orientation <= 8 ? stored.toReversed() : stored
  const [w, h] = upright.map(pixels => (pixels * 72) / (dpi ?? SCREEN_DPI))
  const fitting = (room: number[]) => Math.min(room[0] / w, room[1] / h)
  if (!paper) {
    const scale = !dpi && fitting(LETTER) < 1 / LARGEST ? fitting(LETTER) : 1
    const size = [w * scale, h * scale]
    return { page: size.map(side => Math.max(side, SMALLEST_PAGE)), size }
  }
  const page = landscapeAuto && w > h ? paper.toReversed() : [...paper]
  const scale = Math.min(fitting(page.map(side => side - 2 * margin)), dpi ? 1 : Infinity)
  return { page, size: [w * scale, h * scale] }
}

const PAGE_TREE = new Ref(1)
/** By the number of components: the device colour space, and its signature in an ICC profile. */
const COLOR_SPACES: Record<number, [string, string]> = {
  1: ['/DeviceGray', 'GRAY'],
  3: ['/DeviceRGB', 'RGB '],
  4: ['/DeviceCMYK', 'CMYK']
}

class PicturesPdf {
  private readonly file = new FileBuilder(toBytes('%PDF-1.7\n%\xe2\xe3\xcf\xd3'))
  private readonly pages: Ref[] = []
  /** Photos from one camera share their profile. */
  private readonly profiles = new Map<string, Ref>()
  private count = PAGE_TREE.num

  private add(entries: Record<string, PdfValue>, data?: Uint8Array): Ref {
    this.file.addObject(++this.count, { value: dictionary(entries), data })
    return new Ref(this.count)
  }

  async addPage(picture: Picture, layout: PictureLayout): Promise<void> {
    const { page, size } = arrange(picture, layout)
    const [left, bottom] = page.map((side, i) => (side - size[i]) / 2)
    const turn = orientationMatrix(picture.orientation ?? 1)
    const matrix = multiply(turn, [size[0], 0, 0, size[1], left, bottom])
    const Im0 = await this.addImage(picture.image, picture.profile)
    this.pages.push(
      this.add({
        Type: '/Page',
        Parent: PAGE_TREE,
        MediaBox: [0, 0, ...page].map(decimal),
        Resources: dictionary({ XObject: dictionary({ Im0 }) }),
        Contents: this.add({}, toBytes(`q ${matrix.map(decimal).join(' ')} cm /Im0 Do Q`))
      })
    )
  }

  private async addImage(image: Pixels | Encoded, profile?: Uint8Array): Promise<Ref> {
    const { w, h, channels, palette, entries, data } = 'data' in image ? image : await encode(image)
    const base = this.colorSpace(channels, profile)
    const lastIndex = String(Math.floor((palette?.length ?? 0) / 3) - 1)
    const dict: Record<string, PdfValue> = {
      ...entries,
      Type: '/XObject',
      Subtype: '/Image',
      Width: String(w),
      Height: String(h),
      ColorSpace: palette ? ['/Indexed', base, lastIndex, hexString(toText(palette))] : base
    }
    if ('alpha' in image && image.alpha?.some(opacity => opacity < 255))
      dict.SMask = await this.addImage({ w, h, channels: 1, samples: image.alpha })
    return this.add(dict, data)
  }

  private colorSpace(channels: number, profile?: Uint8Array): PdfValue {
    const [device, signature] = COLOR_SPACES[channels]
    const text = profile ? toText(profile) : ''
    if (text.slice(16, 20) !== signature || text.slice(36, 40) !== 'acsp') return device
    if (!this.profiles.has(text))
      this.profiles.set(text, this.add({ N: String(channels), Alternate: device }, profile))
    return ['/ICCBased', this.profiles.get(text)!]
  }

  finish(): Uint8Array {
    const tree = dictionary({ Type: '/Pages', Kids: this.pages, Count: String(this.pages.length) })
    this.file.addObject(PAGE_TREE.num, { value: tree })
    const Root = this.add({ Type: '/Catalog', Pages: PAGE_TREE })
    const Info = this.add({
      Producer: textString('Vellumora (Tindlecraft)'),
      Creator: textString('Vellumora'),
      CreationDate: textString(pdfDate(new Date()))
    })
    return this.file.finish(dictionary({ Size: String(this.count + 1), Root, Info }), false)
  }
}

const PNG_UP = 2

/** Without loss: pure black and white with one bit a pixel, anything else with Flate. */
async function encode({ w, h, channels, samples }: Pixels): Promise<Encoded> {
  const bits = bilevelOf(samples, w * h, channels)
  const stream = bits
    ? bilevelStream(bits, w, h)
    : ({
        w,
        h,
        colorSpace: channels === 1 ? '/DeviceGray' : '/DeviceRGB',
        filter: '/FlateDecode',
        predicted: true,
        data: await deflate(differenceRows(samples, w * channels, h))
      } as const)
  const entries = Object.fromEntries(describeImage(new Map(), stream))
  return { w, h, channels: bits ? 1 : channels, entries, data: stream.data }
}

/** Each row as its difference from the one above, which compresses better. */
function differenceRows(samples: Uint8Array, stride: number, h: number): Uint8Array<ArrayBuffer> {
  const rows = new Uint8Array((stride + 1) * h)
  rows.set(samples.subarray(0, stride), 1)
  for (let at = stride, to = stride + 1; to < rows.length; ) {
    rows[to++] = PNG_UP
    for (const end = at + stride; at < end; at++) rows[to++] = samples[at] - samples[at - stride]
  }
  return rows
}

/** The browser's own compressor is several times as quick as one in script. */
async function deflate(data: Uint8Array<ArrayBuffer>): Promise<Uint8Array> {
  const stream = new Blob([data]).stream().pipeThrough(new CompressionStream('deflate'))
  return new Uint8Array(await new Response(stream).arrayBuffer())
}
