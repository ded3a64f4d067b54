// What stands out from the paper of a picture, whatever made it: text, outlines, drawings or a scan. Paper is
// what remains when everything thinner than a line of text is smoothed away, so a highlight is paper, too.

/** A part of a picture: one byte for each pixel and colour channel. In a grey one all channels are the same. */
export interface Picture {
  w: number
  h: number
  channels: [Uint8Array, Uint8Array, Uint8Array]
}

/** How far each pixel stands out: as an eye sees it, and in the channel where it differs most. */
export interface Ink {
  shade: Uint8Array
  tint: Uint8Array
  /** How bright the picture is without the ink. What is still dark is thicker than strokes. */
  paper: Uint8Array
}

/** How bright red, green and blue look, out of 256. */
const [RED, GREEN, BLUE] = [77, 150, 29]
/** Light ink stands on paper that is darker than this. */
export const DARK = 72

export function brightnessOf([red, green, blue]: Picture['channels']): Uint8Array {
  if (red === green && red === blue) return red
  const brightness = new Uint8Array(red.length)
  for (let at = 0; at < red.length; at++)
    brightness[at] = (RED * red[at] + GREEN * green[at] + BLUE * blue[at]) >> 8
  return brightness
}

/** `thickness` is that of the thickest strokes, in pixels. */
export function inkOf({ w, h, channels }: Picture, thickness: number): Ink {
  const distinct = [...new Set(channels)]
  const inAll = (planes: Uint8Array[]) =>
    channels.map(channel => planes[distinct.indexOf(channel)]) as Picture['channels']
  const smooth = (plane: Uint8Array, strokes: Strokes, size = thickness) =>
    withoutStrokes(plane, w, h, strokes, size)

  const papers = distinct.map(channel => smooth(channel, 'dark'))
  const contrasts = papers.map((paper, i) => {
    const contrast = new Uint8Array(w * h)
    for (let at = 0; at < contrast.length; at++) contrast[at] = paper[at] - distinct[i][at]
    return contrast
  })
  const paper = brightnessOf(inAll(papers))
  if (paper.some(value => value < DARK)) {
    const grounds = papers.map(paper => smooth(paper, 'light'))
    // The inside of a thick letter isn't paper.
    const wide = brightnessOf(inAll(grounds.map(ground => smooth(ground, 'dark', 2 * thickness))))
    for (const [i, contrast] of contrasts.entries())
      for (let at = 0; at < contrast.length; at++)
        if (wide[at] < DARK) contrast[at] = Math.max(0, distinct[i][at] - grounds[i][at])
  }
  const [r, g, b] = inAll(contrasts)
  const tint = r.slice()
  for (let at = 0; at < tint.length; at++) tint[at] = Math.max(r[at], g[at], b[at])
  return { shade: brightnessOf([r, g, b]), tint, paper }
}

/** How bright the picture is without its light strokes, and then without the dark ones that are left. */
export function groundOf({ w, h, channels }: Picture, thickness: number): Uint8Array {
  const dark = withoutStrokes(brightnessOf(channels), w, h, 'light', thickness)
  return withoutStrokes(dark, w, h, 'dark', thickness)
}

type Strokes = 'dark' | 'light'

/** Without the strokes that are darker, or lighter, than what is around them. */
function withoutStrokes(plane: Uint8Array, w: number, h: number, strokes: Strokes, size: number) {
  const smoothed = plane.slice()
  spread(smoothed, w, h, size, strokes === 'dark')
  spread(smoothed, w, h, size, strokes === 'light')
  return smoothed
}

/**
 * Gives each pixel the lightest, or darkest, value of a square of `size` pixels: of the one that begins
 * at it, or that ends at it. One after the other, they leave what is larger than the square as it was.
 */
function spread(data: Uint8Array, w: number, h: number, size: number, isLightest: boolean): void {
  slide(data, w, h, size, 1, isLightest)
  slide(data, w, h, size, w, isLightest)
}

function slide(
  data: Uint8Array,
  w: number,
  h: number,
  size: number,
  step: number,
  isLightest: boolean
): void {
  const length = step === 1 ? w : h
  // Each pass doubles the length that a pixel has seen.
  for (let seen = 1; seen < Math.min(size, length); ) {
    const reach = Math.min(seen, size - seen)
    const by = reach * step
    const rows = step === 1 ? h : h - reach
    const columns = step === 1 ? w - reach : w
    if (isLightest)
      for (let y = 0; y < rows; y++)
        for (let at = y * w, end = at + columns; at < end; at++) {
          if (data[at + by] > data[at]) data[at] = data[at + by]
        }
    else
      for (let y = rows - 1; y >= 0; y--)
        for (let at = y * w + columns - 1, end = y * w; at >= end; at--) {
          if (data[at] < data[at + by]) data[at + by] = data[at]
        }
    seen += reach
  }
}
