// Pictures for text recognition. As Netpbm files they need no compression, which takes longer than sending them.
import type { PagePixels } from '../types'

/** In gray if the picture is. `luma` is the picture's. */
export function netpbm(picture: PagePixels, luma: Uint8Array): Uint8Array {
  const { w, h, data } = picture
  if (isGray(data)) return grayNetpbm(w, h, luma)
  const [file, start] = fileFor('P6', w, h, 3)
  for (let at = 0, to = start; at < data.length; at += 4) {
    file[to++] = data[at]
    file[to++] = data[at + 1]
    file[to++] = data[at + 2]
  }
  return file
}

export function grayNetpbm(w: number, h: number, luma: Uint8Array): Uint8Array {
  const [file, start] = fileFor('P5', w, h, 1)
  file.set(luma, start)
  return file
}

/** The file with its header, and where its pixels begin. */
function fileFor(kind: string, w: number, h: number, channels: number): [Uint8Array, number] {
  const header = new TextEncoder().encode(`${kind}\n${w} ${h}\n255\n`)
  const file = new Uint8Array(header.length + channels * w * h)
  file.set(header)
  return [file, header.length]
}

function isGray(data: Uint8Array): boolean {
  for (let at = 0; at < data.length; at += 4)
    if (data[at] !== data[at + 1] || data[at] !== data[at + 2]) return false
  return true
}
