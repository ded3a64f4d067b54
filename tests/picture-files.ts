// Small picture files for tests, made on the spot.
import { crc32, deflateSync } from 'node:zlib'

type Rgba = [number, number, number, number?]

/** A PNG with the colour that `pixel` tells for each place. */
export function makePng(w: number, h: number, pixel: (x: number, y: number) => Rgba): Uint8Array {
  const rows = Buffer.alloc(h * (1 + w * 4))
  for (let y = 0; y < h; y++)
    for (let x = 0; x < w; x++) {
      const [r, g, b, a = 255] = pixel(x, y)
      rows.set([r, g, b, a], y * (1 + w * 4) + 1 + x * 4)
    }
  const header = Buffer.alloc(13)
  header.writeUInt32BE(w, 0)
  header.writeUInt32BE(h, 4)
  header.set([8, 6], 8) // 8 bits for each of red, green, blue and alpha
  const chunk = (type: string, data: Buffer) => {
    const size = Buffer.alloc(4)
    size.writeUInt32BE(data.length)
    const body = Buffer.concat([Buffer.from(type), data])
    const check = Buffer.alloc(4)
    check.writeUInt32BE(crc32(body))
    return Buffer.concat([size, body, check])
  }
  const signature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10])
  const chunks = [
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(rows)),
    chunk('IEND', Buffer.alloc(0))
  ]
  return new Uint8Array(Buffer.concat([signature, ...chunks]))
}

/** A JPEG in red, green and blue that is light grey (228) all over. */
export function makeJpeg(w: number, h: number): Uint8Array {
  const size = [h >> 8, h & 255, w >> 8, w & 255]
  const parts = [1, 2, 3]
  const segment = (marker: number, ...data: number[]) => [
    0xff,
    marker,
    (data.length + 2) >> 8,
    (data.length + 2) & 255,
    ...data
  ]
  // The first block says how light it is, all others that they are the same.
  const blocks = Math.ceil(w / 8) * Math.ceil(h / 8)
  const bits = `10${(100).toString(2)}0${'0000'}${'000000'.repeat(blocks - 1)}`
  const bytes = bits.match(/.{1,8}/g)!.map(byte => Number.parseInt(byte.padEnd(8, '1'), 2))
  return new Uint8Array([
    0xff,
    0xd8,
    ...segment(0xdb, 0, 8, ...Array(63).fill(1)),
    ...segment(0xc0, 8, ...size, 3, ...parts.flatMap(part => [part, 0x11, 0])),
    ...segment(0xc4, 0x00, 1, 1, ...Array(14).fill(0), 0, 7),
    ...segment(0xc4, 0x10, 1, ...Array(15).fill(0), 0),
    ...segment(0xda, 3, ...parts.flatMap(part => [part, 0]), 0, 63, 0),
    ...bytes,
    0xff,
    0xd9
  ])
}
