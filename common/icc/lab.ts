// CIE 1976 L*a*b* and XYZ, both relative to D50, the white of the profile connection space.

export const D50 = [0.9642, 1, 0.8249]

const KNEE = 6 / 29
const SLOPE = 3 * KNEE ** 2

const expand = (f: number) => (f > KNEE ? f * f * f : SLOPE * (f - 4 / 29))
const compress = (t: number) => (t > KNEE ** 3 ? Math.cbrt(t) : t / SLOPE + 4 / 29)

export function labToXyz([lightness, a, b]: number[]): number[] {
  const fy = (lightness + 16) / 116
  return [expand(fy + a / 500) * D50[0], expand(fy), expand(fy - b / 200) * D50[2]]
}

export function xyzToLab([x, y, z]: number[]): number[] {
  const fy = compress(y)
  return [116 * fy - 16, 500 * (compress(x / D50[0]) - fy), 200 * (fy - compress(z / D50[2]))]
}
