// Pictures of one, three or four channels. Most scans are gray, and need a quarter of the memory so.

/** Pixel by pixel the samples of gray, RGB or RGBA. */
export interface Samples {
  w: number
  h: number
  data: Uint8Array
}

export const channelsOf = ({ w, h, data }: Samples) => (data.length / (w * h)) | 0

/** How far the channels of a vivid colour differ, and the luma from which on it gets lost beside paper. */
const [VIVID, LIGHT] = [80, 140]

/** Whether an RGBA picture shows the same in gray: orange letters and the like would be paper there. */
export function isAsGoodInGray({ data }: Samples): boolean {
  for (let at = 0; at < data.length; at += 4) {
    const [red, green, blue] = [data[at], data[at + 1], data[at + 2]]
    if (red === green && red === blue) continue
    const isVivid = Math.max(red, green, blue) - Math.min(red, green, blue) > VIVID
    if (isVivid && 299 * red + 587 * green + 114 * blue > 1000 * LIGHT) return false
  }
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
