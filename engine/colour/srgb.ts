// The program's own sRGB profile (IEC 61966-2-1), an ICC version 2.1 display profile.
import { D50 } from '../../common/icc/lab'
import { type IccProfile, readProfile } from '../../common/icc/profile'

const NAME = 'sRGB IEC61966-2.1'
const COPYRIGHT = 'No copyright, use freely'
const SIZE = 2524
const SAMPLES = 1024

/** Signature, offset and size. The three tone curves share their data. */
const TAGS: [string, number, number][] = [
  ['desc', 240, 108],
  ['cprt', 348, 33],
  ['wtpt', 384, 20],
  ['rXYZ', 404, 20],
  ['gXYZ', 424, 20],
  ['bXYZ', 444, 20],
  ['rTRC', 464, 2060],
  ['gTRC', 464, 2060],
  ['bTRC', 464, 2060]
]

/** White, red, green and blue. */
const COLORANTS = [
  D50,
  [0.4361, 0.2225, 0.0139],
  [0.3851, 0.7169, 0.0971],
  [0.1431, 0.0606, 0.7141]
]

const srgbTone = (x: number) => (x <= 0.04045 ? x / 12.92 : ((x + 0.055) / 1.055) ** 2.4)

export const srgbIcc = (): Uint8Array<ArrayBuffer> => displayIcc(NAME, COLORANTS, srgbTone)

/**
 * An RGB profile with this white, red, green and blue, as XYZ relative to D50. `tone` gives the light
 * of a component. The name has at most as many letters as that of sRGB.
 */
export function displayIcc(
  name: string,
  colorants: number[][],
  tone: (component: number) => number
): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(SIZE)
  const view = new DataView(bytes.buffer)
  const text = (at: number, value: string) => bytes.set(new TextEncoder().encode(value), at)
  const xyz = (at: number, values: number[]) => {
    for (const [i, value] of values.entries()) view.setInt32(at + i * 4, Math.round(value * 65_536))
  }

  view.setUint32(0, SIZE)
  view.setUint32(8, 0x02100000)
  text(12, 'mntrRGB XYZ ')
  for (const [i, part] of [2026, 1, 1].entries()) view.setUint16(24 + i * 2, part)
  text(36, 'acspMSFT')
  xyz(68, D50)

  view.setUint32(128, TAGS.length)
  for (const [i, [tag, at, size]] of TAGS.entries()) {
    text(132 + i * 12, tag)
    view.setUint32(136 + i * 12, at)
    view.setUint32(140 + i * 12, size)
  }

  text(240, 'desc')
  view.setUint32(248, name.length + 1)
  text(252, name)
  text(348, `text\0\0\0\0${COPYRIGHT}`)
  for (const [i, colorant] of colorants.entries()) {
    text(384 + i * 20, 'XYZ ')
    xyz(392 + i * 20, colorant)
  }
  text(464, 'curv')
  view.setUint32(472, SAMPLES)
  for (let i = 0; i < SAMPLES; i++) {
    const light = tone(i / (SAMPLES - 1))
    view.setUint16(476 + i * 2, Math.round(light * 65_535))
  }
  return bytes
}

let profile: IccProfile | undefined

export function srgb(): IccProfile {
  profile ??= readProfile(srgbIcc())
  return profile
}
