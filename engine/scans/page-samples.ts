// Pictures of one, three or four channels. Most scans are gray, and need a quarter of the memory so.

/** Pixel by pixel the samples of gray, RGB or RGBA. */
export interface Samples {
  w: number
  h: number
  data: Uint8Array
}

export const channelsOf = ({ w, h, data }: Samples) => (data.length / (w * h)) | 0

export function isGray({ data }: Samples): boolean {
  for (let at = 0; at < data.length; at += 4)
    if (data[at] !== data[at + 1] || data[at] !== data[at + 2]) return false
  return true
}

export function withoutAlpha({ w, h, data }: Samples): Samples {
  const colors = new Uint8Array(3 * w * h)
  for (let at = 0, to = 0; at < data.length; at += 4) {
    colors[to++] = data[at]
    colors[to++] = data[at + 1]
    colors[to++] = data[at + 2]
  }
  return { w, h, data: colors }
}
