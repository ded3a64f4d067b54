// The ink of a picture whose paper changes its tone, such as a photograph: each part has a tone of its own.

/** How far ink is from the tone that prevails round it, and how large that part of the picture is, in pixels. */
const CONTRAST = 60
const TILE = 32

/** 1 for each pixel that is darker than its paper; with a sign of -1, that is lighter. */
export function localInk(luma: Uint8Array, w: number, h: number, sign: number): Uint8Array {
  const papers = prevailingTones(luma, w, h)
  const ink = new Uint8Array(w * h)
  for (let y = 0, at = 0; y < h; y++) {
    const row = Math.floor(y / TILE) * Math.ceil(w / TILE)
    for (let x = 0; x < w; x++, at++)
      if (sign * (papers[row + Math.floor(x / TILE)] - luma[at]) > CONTRAST) ink[at] = 1
  }
  return ink
}

/** The median of each tile. */
function prevailingTones(luma: Uint8Array, w: number, h: number): Uint8Array {
  const [columns, rows] = [Math.ceil(w / TILE), Math.ceil(h / TILE)]
  const tones = new Uint8Array(columns * rows)
  const histogram = new Uint32Array(256)
  for (let i = 0; i < tones.length; i++) {
    const [left, top] = [(i % columns) * TILE, Math.floor(i / columns) * TILE]
    const [right, bottom] = [Math.min(w, left + TILE), Math.min(h, top + TILE)]
    histogram.fill(0)
    for (let y = top; y < bottom; y++)
      for (let at = y * w + left; at < y * w + right; at++) histogram[luma[at]]++
    let tone = 0
    for (let rest = ((right - left) * (bottom - top)) / 2 - histogram[0]; rest > 0; )
      rest -= histogram[++tone]
    tones[i] = tone
  }
  return tones
}
