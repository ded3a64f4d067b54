// Colour spaces that show every colour as its grey. Colours keep the numbers that they are written with, so
// that whatever names such a space turns grey without being changed itself.
import { dictionary, type EditedFile } from '../file/edited-file'
import { type PdfValue, toText } from '../file/pdf-syntax'

/** Kinds of colours: their numbers, and how they become grey, here and in a PDF's calculator. */
interface Colors {
  count: number
  toGray(numbers: number[]): number
  calculation: string
}

const RGB: Colors = {
  count: 3,
  toGray: ([r, g, b]) => 0.299 * r + 0.587 * g + 0.114 * b,
  calculation: '0.114 mul exch 0.587 mul add exch 0.299 mul add'
}
const CMYK: Colors = {
  count: 4,
  toGray: ([c, m, y, k]) => RGB.toGray([1 - c, 1 - m, 1 - y]) * (1 - k),
  // Black goes to the bottom, and the light that it leaves is multiplied in the end.
  calculation: `1 exch sub 4 1 roll ${'1 exch sub 3 1 roll '.repeat(3)}${RGB.calculation} mul`
}
const LAB: Colors = {
  count: 3,
  toGray: ([lightness]) => lightness / 100,
  calculation: 'pop pop 100 div'
}

/** The kind of colours in a space; null for grey and for those that are made of others. */
function colorsOf(file: EditedFile, space: PdfValue | undefined): Colors | null {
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
      return [RGB, CMYK].find(colors => colors.count === count) ?? null
    }
  }
  return null
}

/** The grey of a colour in red, green and blue or in the printing colours, as page content has it. */
export function grayOf(numbers: number[]): string {
  const gray = (numbers.length === 4 ? CMYK : RGB).toGray(numbers)
  return String(Math.round(gray * 1000) / 1000)
}

/**
 * A space of the same colours in grey; null when there is no colour in it. New objects go to `file`, and
 * all is read from `readable`.
 */
export function graySpace(
  file: EditedFile,
  readable: EditedFile,
  space: PdfValue | undefined
): PdfValue | null {
  const colors = colorsOf(readable, space)
  if (colors === LAB) return null
  if (colors) return calculated(file, colors)
  const found = readable.resolve(space)
  if (!Array.isArray(found)) return null
  const [kind, second, third, change, ...rest] = found
  if (kind === '/Indexed' || kind === '/Pattern') {
    const base = graySpace(file, readable, second)
    return base && [kind, base, ...found.slice(2)]
  }
  if (kind !== '/Separation' && kind !== '/DeviceN') return null
  const shownIn = colorsOf(readable, third)
  const gray = shownIn && grayFunction(file, readable, change, shownIn)
  return gray && [kind, second, '/DeviceGray', gray, ...rest]
}

/** Inks that no printer has, so that the colours are calculated. */
const INKS = ['/VelmA', '/VelmB', '/VelmC', '/VelmD']

/** The spaces that were already made for a file. */
const made = new WeakMap<EditedFile, Map<Colors, PdfValue>>()

function calculated(file: EditedFile, colors: Colors): PdfValue {
  const spaces = made.get(file) ?? new Map<Colors, PdfValue>()
  made.set(file, spaces)
  const known = spaces.get(colors)
  if (known) return known
  const { count, calculation } = colors
  const range = Array.from({ length: count }, () => ['0', '1']).flat()
  const entries = dictionary({ FunctionType: '4', Domain: range, Range: ['0', '1'] })
  const change = file.addPacked(entries, `{ ${calculation} }`)
  const space = file.add(['/DeviceN', INKS.slice(0, count), '/DeviceGray', change])
  spaces.set(colors, space)
  return space
}

/** A function with grey as its result in the place of such colours; null for rare kinds. */
function grayFunction(
  file: EditedFile,
  readable: EditedFile,
  value: PdfValue,
  colors: Colors
): PdfValue | null {
  const dict = new Map(readable.dict(value))
  const numbers = (key: string, otherwise: number[]) =>
    dict.has(key) ? readable.numbers(dict.get(key)) : otherwise
  const result = (list: number[]): PdfValue => [String(colors.toGray(list))]
  if (dict.has('Range')) dict.set('Range', ['0', '1'])
  const stream = readable.stream(value)
  switch (readable.resolve(dict.get('FunctionType'))) {
    case '0': {
      const range = readable.numbers(readable.dict(value).get('Range'))
      const limits = numbers('Decode', range)
      if (!stream || dict.get('BitsPerSample') !== '8') return null
      const samples = readable.decoded(stream)
      const gray = Uint8Array.from({ length: samples.length / colors.count }, (_, i) => {
        const color = Array.from({ length: colors.count }, (_, part) => {
          const [low, high] = limits.slice(part * 2)
          return low + ((high - low) * samples[i * colors.count + part]) / 255
        })
        return Math.round(colors.toGray(color) * 255)
      })
      dict.delete('Decode')
      return file.addPacked(dict, gray)
    }
    case '2':
      dict.set('C0', result(numbers('C0', [0]))).set('C1', result(numbers('C1', [1])))
      return dict
    case '3': {
      const parts = readable
        .list(dict.get('Functions'))
        .map(part => grayFunction(file, readable, part, colors))
      return parts.includes(null) ? null : dict.set('Functions', parts as PdfValue[])
    }
    case '4': {
      const body = stream && toText(readable.decoded(stream)).replace(/\}\s*$/, '')
      return body ? file.addPacked(dict, `${body} ${colors.calculation} }`) : null
    }
  }
  return null
}
