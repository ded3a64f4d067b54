// Single colours between sRGB and a CMYK profile. Components run from 0 to 1.
import { unit } from '../../common/icc/curves'
import { type ColorMap, table3, table4 } from '../../common/icc/grids'
import { type IccProfile, type Intent, readCmykProfile } from '../../common/icc/profile'
import { toXyz, transform } from '../../common/icc/transform'
import { srgb } from './srgb'

/** What the page sends to have colours converted. */
export interface ColorOptions {
  /** The CMYK profile's file. */
  profile: Uint8Array
  intent: Intent
  /** Greys take black ink only. */
  keepBlack: boolean
}

export interface ColorConv {
  profile: IccProfile
  intent: Intent
  keepBlack: boolean
  /** For text and lines: with `keepBlack`, a grey takes black ink only. */
  rgbToCmyk: ColorMap
  /** For pixels and blends, where such a grey would stand out among its neighbours. */
  rgbToCmykPx: ColorMap
  cmykToRgb: ColorMap
  /** Few points for the grids, where colours are only compared: `colorsToCompare`. */
  points?: number
}

/** Sampling the grids takes longer than converting a page. */
let latest: ColorConv | undefined

/** With `own`, that profile takes the place of the one in the options. */
export function colorConv(options: ColorOptions, own?: IccProfile | null): ColorConv {
  const { intent, keepBlack } = options
  const bytes = own?.bytes ?? options.profile
  const known = latest?.intent === intent && latest.keepBlack === keepBlack && latest.profile.bytes
  const isSame = known && known.length === bytes.length && known.every((b, i) => b === bytes[i])
  if (!latest || !isSame) latest = newConverter(own ?? readCmykProfile(bytes), intent, keepBlack)
  return latest
}

/** A map that is made when its first colour comes. */
export function onDemand(make: () => ColorMap): ColorMap {
  let map: ColorMap | undefined
  return color => {
    map ??= make()
    return map(color)
  }
}

/** The same conversion for blends that are compared: sampling the fine grids takes longer than drawing them. */
export const colorsToCompare = ({ profile, intent, keepBlack }: ColorConv): ColorConv =>
  newConverter(profile, intent, keepBlack, 9)

function newConverter(
  profile: IccProfile,
  intent: Intent,
  keepBlack: boolean,
  points?: number
): ColorConv {
  const forward = onDemand(() => table3(transform(srgb(), profile, intent), 4, points))
  const rgbToCmykPx: ColorMap = rgb =>
    rgb[0] > 0.998 && rgb[1] > 0.998 && rgb[2] > 0.998 ? [0, 0, 0, 0] : withoutScum(forward(rgb))
  const ramp = [1]
  ramp[255] = 0
  return {
    profile,
    intent,
    keepBlack,
    rgbToCmykPx,
    rgbToCmyk(rgb) {
      if (!keepBlack || !isGray(rgb)) return rgbToCmykPx(rgb)
      const level = Math.round(unit(rgb[0]) * 255)
      ramp[level] ??= blackAsLightAs(profile, forward([level / 255, level / 255, level / 255]))
      return [0, 0, 0, ramp[level]]
    },
    cmykToRgb: onDemand(() => table4(transform(profile, srgb(), intent), 3, points)),
    points
  }
}

export const isGray = ([r, g, b]: number[]) => Math.abs(r - g) < 0.002 && Math.abs(g - b) < 0.002

/** Traces of ink that interpolation leaves would print as stray dots. */
export function withoutScum(cmyk: number[]): number[] {
  const least = cmyk.every(ink => ink < 0.005) ? 0.005 : 0.004
  for (let i = 0; i < 4; i++) if (cmyk[i] < least) cmyk[i] = 0
  return cmyk
}

/** How much black ink alone is as light as this colour. */
function blackAsLightAs(profile: IccProfile, cmyk: number[]): number {
  const xyzOf = toXyz(profile, 1)
  const [, target] = xyzOf(cmyk)
  let [low, high] = [0, 1]
  for (let step = 0; step < 22; step++) {
    const middle = (low + high) / 2
    if (xyzOf([0, 0, 0, middle])[1] > target) low = middle
    else high = middle
  }
  return (low + high) / 2
}

/** The plain formulas, for when there is no profile (ISO 32000-1, 10.3). */
export const cmykOf: ColorMap = rgb => {
  const k = 1 - Math.max(...rgb)
  return k >= 0.9999 ? [0, 0, 0, 1] : [...rgb.map(value => (1 - value - k) / (1 - k)), k]
}
export const rgbOf: ColorMap = ([c, m, y, k]) => [c, m, y].map(ink => (1 - ink) * (1 - k))
