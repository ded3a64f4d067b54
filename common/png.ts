// The chunks of a PNG file (ISO 15948) with 8 bits a sample, around image data that is deflated already.

const SIGNATURE = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]
const [GRAYSCALE, TRUECOLOR] = [0, 2]

interface PngImage {
  w: number
  h: number
  /** Grey, or red, green and blue. */
  components: 1 | 3
  /** The pieces of one zlib stream, in which every row begins with its filter type. */
  data: Uint8Array[]
}

const CRC_TABLE = Int32Array.from({ length: 256 }, (_, byte) => {
  let crc = byte
  for (let bit = 0; bit < 8; bit++) crc = crc & 1 ? 0xedb88320 ^ (crc >>> 1) : crc >>> 1
  return crc
})

function crc32(bytes: Uint8Array): number {
  let crc = -1
  for (let i = 0; i < bytes.length; i++) crc = CRC_TABLE[(crc ^ bytes[i]) & 0xff] ^ (crc >>> 8)
  return ~crc
}

export function writePng({ w, h, components, data }: PngImage): Uint8Array {
  const header = new DataView(new ArrayBuffer(13))
  header.setUint32(0, w)
  header.setUint32(4, h)
  header.setUint8(8, 8)
  header.setUint8(9, components === 1 ? GRAYSCALE : TRUECOLOR)
  const chunks = { IHDR: [new Uint8Array(header.buffer)], IDAT: data, IEND: [] }
  const dataLength = data.reduce((sum, piece) => sum + piece.length, 0)
  const file = new Uint8Array(SIGNATURE.length + 3 * 12 + header.byteLength + dataLength)
  const view = new DataView(file.buffer)
  file.set(SIGNATURE)
  let start = SIGNATURE.length
  for (const [type, pieces] of Object.entries(chunks)) {
    let end = start + 4
    for (const piece of [new TextEncoder().encode(type), ...pieces]) {
      file.set(piece, end)
      end += piece.length
    }
    view.setUint32(start, end - start - 8)
    view.setInt32(end, crc32(file.subarray(start + 4, end)))
    start = end + 4
  }
  return file
}

/** Takes apart a file of the kind that `writePng` makes, without inflating it. */
export function readPng(file: Uint8Array): PngImage {
  const view = new DataView(file.buffer, file.byteOffset, file.length)
  const [depth, colorType, , , interlace] = file.subarray(24, 29)
  const isPng = SIGNATURE.every((byte, i) => file[i] === byte)
  if (!isPng || depth !== 8 || interlace || (colorType !== GRAYSCALE && colorType !== TRUECOLOR))
    throw new Error('That is not a picture of a sheet.')
  const data: Uint8Array[] = []
  for (let at = SIGNATURE.length; at + 12 <= file.length; at += view.getUint32(at) + 12)
    if (String.fromCharCode(...file.subarray(at + 4, at + 8)) === 'IDAT')
      data.push(file.subarray(at + 8, at + 8 + view.getUint32(at)))
  const components = colorType === GRAYSCALE ? 1 : 3
  return { w: view.getUint32(16), h: view.getUint32(20), components, data }
}
