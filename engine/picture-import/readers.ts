// Reading picture files, whatever their names say. JPEG and most PNG data goes into a PDF as it is.
import { unzlibSync } from 'fflate'
import { exifOrientation } from '../../common/exif'
import { joinPieces } from '../../common/pieces'
import { dictionary } from '../file/edited-file'
import { toText } from '../file/pdf-syntax'
import { aspectOf, BadPicture, type Encoded, type Picture, viewOf } from './picture'
import { isTiff } from './tiff/directories'
import { decodeTIFF } from './tiff/tiff-reader'

/**
 * Chooses a reader from a file's first bytes and decodes as little as it can. A TIFF goes to
 * decodeTIFF, which supplies its own list of readers. A JPEG is walked segment by segment for its
 * size, colours and profile, while its bytes are kept whole. A PNG keeps its compressed data if
 * pngPicture accepts it; when that returns null, or the format is another one, the browser decodes
 * the file into RGB and alpha. JPEG, PNG and browser work waits until the returned function is
 * called.
 */
const NO_PICTURE = 'It is damaged, or it is not a picture.'

/** A function for each picture in the file that reads it. */
export function picturesOf(file: Uint8Array): (() => Picture | Promise<Picture>)[] {
  if (isTiff(file)) return decodeTIFF(file)
  const start = toText(file.subarray(0, 4))
  if (start.startsWith('\xff\xd8')) return [() => jpegPicture(file)]
  return [async () => (start === '\x89PNG' && (await pngPicture(file))) || decodedPicture(file)]
}

const [SOF0, SOF2, SOS, APP0, APP2, APP14] = [0xc0, 0xc2, 0xda, 0xe0, 0xe2, 0xee]

function jpegPicture(file: Uint8Array): Picture {
  const segments: [marker: number, content: Uint8Array][] = []
  // Starts after the two-byte start marker and stops once SOS is stored, because entropy-coded
  // data follows it and has no segment lengths to step by.
  for (let at = 2; segments.at(-1)?.[0] !== SOS; ) {
    at = file.indexOf(0xff, at)
    if (at < 0) throw new BadPicture(NO_PICTURE)
    // Markers may be padded with more 0xff.
    while (file[at] === 0xff) at++
    // The length counts its own two bytes but not the marker. With the marker at 3 and a length of
    // 16, the content is bytes 6 to 19 and the search goes on at 20.
    const end = at + 1 + ((file[at + 1] << 8) | file[at + 2])
    segments.push([file[at], file.subarray(at + 3, end)])
    at = end
  }
  // Matches keep their file order, which the joining of the ICC profile's pieces relies on.
  const named = (wanted: number, name: string) =>
    segments
      .filter(
        ([marker, data]) => marker === wanted && toText(data.subarray(0, 12)).startsWith(name)
      )
      .map(([, data]) => data)
  const short = (data: Uint8Array, at: number) => (data[at] << 8) | data[at + 1]
  // The range takes in baseline, extended and progressive frames. The content holds the precision
  // at 0, the height at 1, the width at 3 and the component count at 5.
  const frame = segments.find(([marker]) => marker >= SOF0 && marker <= SOF2)?.[1]
  if (frame?.[0] !== 8 || ![1, 3, 4].includes(frame[5]) || !short(frame, 1) || !short(frame, 3))
    throw new BadPicture('It is a kind of JPEG that a PDF cannot hold. Save it as PNG first.')
  const channels = frame[5]
  const entries: Encoded['entries'] = { Filter: '/DCTDecode', BitsPerComponent: '8' }
  // The programs that write this segment store CMYK inverted.
  if (channels === 4 && named(APP14, 'Adobe').length) entries.Decode = [...'10101010']
  const [jfif] = named(APP0, 'JFIF')
  return {
    image: { w: short(frame, 3), h: short(frame, 1), channels, entries, data: file },
    orientation: exifOrientation(file),
    aspect: jfif && aspectOf(short(jfif, 8), short(jfif, 10)),
    profile: joinPieces(named(APP2, 'ICC_PROFILE').map(data => data.subarray(14)))
  }
}

const [GRAY, RGB, INDEXED] = [0, 2, 3]

/** Null for a PNG that has to be decoded: interlaced, transparent, or not whole. */
async function pngPicture(file: Uint8Array): Promise<Picture | null> {
  const chunks = new Map<string, Uint8Array>()
  const data: Uint8Array[] = []
  // Chunks begin after the 8-byte signature, and each has 12 bytes around its content: length,
  // type and checksum. A 13-byte IHDR at 8 thus leads to 33. Content cut off by the end of the
  // file pushes `at` past it, which ends the loop.
  for (let at = 8; at + 12 <= file.length && !chunks.has('IEND'); ) {
    const type = toText(file.subarray(at + 4, at + 8))
    const content = file.subarray(at + 8, at + 8 + viewOf(file).getUint32(at))
    // The IDAT chunks are pieces of one zlib stream, so their order must stay.
    if (type === 'IDAT') data.push(content)
    else chunks.set(type, content)
    at += content.length + 12
  }
  const header = chunks.get('IHDR')
  if (header?.length !== 13 || !data.length || !chunks.has('IEND')) return null
  const [w, h] = [viewOf(header).getUint32(0), viewOf(header).getUint32(4)]
  const [depth, colorType, , , interlace] = header.subarray(8)
  // An RGB PNG may carry a PLTE as a mere suggestion, so it counts for indexed colour alone. An
  // indexed PNG without one fails isPlain.
  const palette = colorType === INDEXED ? chunks.get('PLTE') : undefined
  const isPlain = colorType === GRAY || colorType === RGB || palette
  if (!w || !h || !isPlain || interlace || chunks.has('tRNS') || chunks.has('eXIf')) return null
  // Comes last because it unpacks the whole stream. The data is passed on still compressed, so
  // damage would otherwise go unnoticed here.
  if (!(await inflates(data))) return null
  const BitsPerComponent = String(depth)
  const Colors = colorType === RGB ? '3' : '1'
  // Predictor 15 tells the PDF reader that every row begins with a PNG filter byte. Colors counts
  // stored samples, so it is 1 for a palette although `channels` is 3.
  const DecodeParms = dictionary({ Predictor: '15', Colors, BitsPerComponent, Columns: String(w) })
  const entries = { Filter: '/FlateDecode', BitsPerComponent, DecodeParms }
  const density = chunks.get('pHYs')?.length === 9 ? viewOf(chunks.get('pHYs')!) : undefined
  return {
    image: { w, h, channels: colorType === GRAY ? 1 : 3, palette, entries, data: joinPieces(data) },
    aspect: aspectOf(density?.getUint32(0), density?.getUint32(4)),
    profile: pngProfile(chunks.get('iCCP'))
  }
}

/** Whether the pieces are a zlib stream with the right checksum. */
function inflates(pieces: Uint8Array[]): Promise<boolean> {
  // The unpacked bytes are dropped as they come, so a large picture is not held in memory. A
  // stream error rejects the pipe and becomes false.
  return new Blob(pieces as Uint8Array<ArrayBuffer>[])
    .stream()
    .pipeThrough(new DecompressionStream('deflate'))
    .pipeTo(new WritableStream())
    .then(
      () => true,
      () => false
    )
}

function pngProfile(chunk?: Uint8Array): Uint8Array | undefined {
  try {
    // A name, its end, and the compression method come first.
    return chunk && unzlibSync(chunk.subarray(chunk.indexOf(0) + 2))
  } catch {
    // The picture shows without its profile.
    return undefined
  }
}

/** Whatever else the browser can decode; it comes upright and in sRGB. */
async function decodedPicture(file: Uint8Array): Promise<Picture> {
  const bitmap = await createImageBitmap(new Blob([file as Uint8Array<ArrayBuffer>])).catch(() => {
    throw new BadPicture(NO_PICTURE)
  })
  const { width: w, height: h } = bitmap
  const context = new OffscreenCanvas(w, h).getContext('2d', { willReadFrequently: true })!
  context.drawImage(bitmap, 0, 0)
  bitmap.close()
  const { data } = context.getImageData(0, 0, w, h)
  const samples = new Uint8Array(w * h * 3)
  const alpha = new Uint8Array(w * h)
  // `at` moves four bytes a pixel and `to` three, parting RGBA into colour and alpha.
  for (let pixel = 0, at = 0, to = 0; pixel < w * h; pixel++) {
    samples[to++] = data[at++]
    samples[to++] = data[at++]
    samples[to++] = data[at++]
    alpha[pixel] = data[at++]
  }
  return { image: { w, h, channels: 3, samples, alpha } }
}
