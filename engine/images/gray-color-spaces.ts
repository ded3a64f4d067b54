// Colour spaces that map every colour to its grey. Component values stay as they are written, so an
// image or shading turns grey by getting such a space, without its data being touched.
import { dictionary, type EditedFile } from '../file/edited-file'
import { type PdfValue, toText } from '../file/pdf-syntax'

/**
 * A colour space family: its component count and its conversion to grey, also as Type 4 function
 * code.
 */
interface ColorFamily {
  count: number
  toGray(numbers: number[]): number
  postScript: string
}

const RGB: ColorFamily = {
  count: 3,
  toGray: ([r, g, b]) => 0.299 * r + 0.587 * g + 0.114 * b,
  postScript: '0.114 mul exch 0.587 mul add exch 0.299 mul add'
}
const CMYK: ColorFamily = {
  count: 4,
  toGray: ([c, m, y, k]) => RGB.toGray([1 - c, 1 - m, 1 - y]) * (1 - k),
  // K is rolled to the bottom of the stack; the result is multiplied by 1 - K at the end.
  postScript: `1 exch sub 4 1 roll ${'1 exch sub 3 1 roll '.repeat(3)}${RGB.postScript} mul`
}
const LAB: ColorFamily = {
  count: 3,
  toGray: ([lightness]) => lightness / 100,
  postScript: 'pop pop 100 div'
}

/** Null for gray spaces and for special ones (Indexed, Pattern, Separation, DeviceN). */
function familyOf(file: EditedFile, space: PdfValue | undefined): ColorFamily | null {
  const found = file.resolve(space)
  const [kind, profile] = Array.isArray(found) ? found : [found]
  switch (file.resolve(kind)) {
    case '/DeviceRGB':
    case '/CalRGB':
      return RGB
    case '/DeviceCMYK':
      return CMYK
    case '/Lab':
      return LAB
    case '/ICCBased': {
      const count = Number(file.resolve(file.dict(profile).get('N')))
      return [RGB, CMYK].find(family => family.count === count) ?? null
    }
  }
  return null
}

/** The DeviceGray operand for an RGB or CMYK colour. */
export function grayOf(numbers: number[]): string {
  const gray = (numbers.length === 4 ? CMYK : RGB).toGray(numbers)
  return String(Math.round(gray * 1000) / 1000)
}

/**
 * A grey colour space with the same components; null when none is needed or possible. New objects
 * go to `file`.
 */
export function grayColorSpace(file: EditedFile, space: PdfValue | undefined): PdfValue | null {
  const family = familyOf(file, space)
  if (family === LAB) return null
  if (family) return grayDeviceN(file, family)
  const found = file.resolve(space)
  if (!Array.isArray(found)) return null
  const [kind, second, third, tintTransform, ...rest] = found
  if (kind === '/Indexed' || kind === '/Pattern') {
    const base = grayColorSpace(file, second)
    return base && [kind, base, ...found.slice(2)]
  }
  if (kind !== '/Separation' && kind !== '/DeviceN') return null
  const alternate = familyOf(file, third)
  const gray = alternate && grayFunction(file, tintTransform, alternate)
  return gray && [kind, second, '/DeviceGray', gray, ...rest]
}

/** Colorants that no device has, so that the tint transform is always used. */
const COLORANTS = ['/VelmA', '/VelmB', '/VelmC', '/VelmD']

/** The spaces that were already made for a file. */
const made = new WeakMap<EditedFile, Map<ColorFamily, PdfValue>>()

function grayDeviceN(file: EditedFile, family: ColorFamily): PdfValue {
  const spaces = made.get(file) ?? new Map<ColorFamily, PdfValue>()
  made.set(file, spaces)
  const known = spaces.get(family)
  if (known) return known
  const { count, postScript } = family
  const range = Array.from({ length: count }, () => ['0', '1']).flat()
  const entries = dictionary({ FunctionType: '4', Domain: range, Range: ['0', '1'] })
  const tintTransform = file.addCompressed(entries, `{ ${postScript} }`)
  const space = file.add(['/DeviceN', COLORANTS.slice(0, count), '/DeviceGray', tintTransform])
  spaces.set(family, space)
  return space
}

/** The function with one grey output in place of its colour outputs; null for unsupported ones. */
function grayFunction(file: EditedFile, value: PdfValue, family: ColorFamily): PdfValue | null {
  const dict = new Map(file.dict(value))
  const numbers = (key: string, otherwise: number[]) =>
    dict.has(key) ? file.numbers(dict.get(key)) : otherwise
  const result = (list: number[]): PdfValue => [String(family.toGray(list))]
  if (dict.has('Range')) dict.set('Range', ['0', '1'])
  const stream = file.stream(value)
  switch (file.resolve(dict.get('FunctionType'))) {
    case '0': {
      const range = file.numbers(file.dict(value).get('Range'))
      const limits = numbers('Decode', range)
      if (!stream || dict.get('BitsPerSample') !== '8') return null
      const samples = file.decoded(stream)
      const gray = Uint8Array.from({ length: samples.length / family.count }, (_, i) => {
        const color = Array.from({ length: family.count }, (_, part) => {
          const [low, high] = limits.slice(part * 2)
          return low + ((high - low) * samples[i * family.count + part]) / 255
        })
        return Math.round(family.toGray(color) * 255)
      })
      dict.delete('Decode')
      return file.addCompressed(dict, gray)
    }
    case '2':
      dict.set('C0', result(numbers('C0', [0]))).set('C1', result(numbers('C1', [1])))
      return dict
    case '3': {
      const parts = file.list(dict.get('Functions')).map(part => grayFunction(file, part, family))
      return parts.includes(null) ? null : dict.set('Functions', parts as PdfValue[])
    }
    case '4': {
      const body = stream && toText(file.decoded(stream)).replace(/\}\s*$/, '')
      return body ? file.addCompressed(dict, `${body} ${family.postScript} }`) : null
    }
  }
  return null
}
