// Colour transforms from one ICC profile to another, with black point compensation.
import type { ColorMap } from './grids'
import { D50, labToXyz, xyzToLab } from './lab'
import { chain } from './lut-tags'
import type { IccProfile, Intent } from './profile'

export function toXyz(profile: IccProfile, intent: Intent): ColorMap {
  return chain(profile.toPCS(intent), profile.pcsIsLab(intent, 'in') && labToXyz)
}

export function fromXyz(profile: IccProfile, intent: Intent): ColorMap {
  return chain(profile.pcsIsLab(intent, 'out') && xyzToLab, profile.fromPCS(intent))
}

/** The darkest colour that the device makes, as XYZ. */
function blackPoint(profile: IccProfile, intent: Intent): number[] {
  try {
    const black = profile.channels === 4 ? profile.fromPCS(0)([0, 0, 0]) : [0, 0, 0]
    // Only its lightness counts: the cast of a press's darkest black would tint every shadow.
    const [, luminance] = toXyz(profile, intent)(black)
    return D50.map(white => white * luminance)
  } catch {
    return [0, 0, 0]
  }
}

/** Scales XYZ so that one black becomes the other and white stays; false when they are alike. */
function compensation(from: number[], to: number[]): ColorMap | false {
  if (Math.abs(from[1] - to[1]) <= 0.0001) return false
  const scales = D50.map((white, k) => (white - to[k]) / (white - from[k]))
  return xyz => xyz.map((value, k) => (value - from[k]) * scales[k] + to[k])
}

/** Slow: sample it with `table3` or `table4` for more than a few colours. */
export function transform(
  source: IccProfile,
  destination: IccProfile,
  intent: Intent = 1
): ColorMap {
  return chain(
    toXyz(source, intent),
    intent === 1 && compensation(blackPoint(source, intent), blackPoint(destination, intent)),
    fromXyz(destination, intent)
  )
}
