// The colour filter of pages that are shown in two colours.

/** The shares of red, green and blue. */
const LUMINANCE = [0.2126, 0.7152, 0.0722]

/**
 * A CSS filter that shows black as the ink, white as the paper and greys in between. Colours are written
 * as "#" and six hexadecimal digits.
 */
export function pageFilter(paper: string, ink: string): string {
  const papers = channels(paper)
  // Each row gives a channel: the pixel's luminance leads from the ink to the paper.
  const rows = channels(ink).map((from, i) => {
    const weights = LUMINANCE.map(weight => weight * (papers[i]! - from))
    return [...weights, 0, from].map(value => value.toFixed(4)).join(' ')
  })
  const svg = `<svg xmlns="http://www.w3.org/2000/svg"><filter id="f" color-interpolation-filters="sRGB"><feColorMatrix values="${rows.join(' ')} 0 0 0 1 0"/></filter></svg>`
  return `url("data:image/svg+xml,${encodeURIComponent(svg)}#f")`
}

export function isDark(color: string): boolean {
  const [r, g, b] = channels(color)
  return r! * LUMINANCE[0]! + g! * LUMINANCE[1]! + b! * LUMINANCE[2]! < 0.4
}

const channels = (color: string) =>
  [1, 3, 5].map(at => Number.parseInt(color.slice(at, at + 2), 16) / 255)
