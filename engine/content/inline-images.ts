// Converts an inline image to an image XObject, expanding its abbreviations, and back (ISO 32000-1, 8.9.7).
import { byName } from '../../common/by-name'
import { type EditedFile, named } from '../file/edited-file'
import {
  hexString,
  type PdfDict,
  type PdfValue,
  readValue,
  toBytes,
  toText,
  writeValue
} from '../file/pdf-syntax'
import type { SavedObject } from '../file/saved-file'

const LONG_NAMES = byName<string>({
  BPC: 'BitsPerComponent',
  CS: 'ColorSpace',
  D: 'Decode',
  DP: 'DecodeParms',
  F: 'Filter',
  H: 'Height',
  IM: 'ImageMask',
  I: 'Interpolate',
  W: 'Width',
  '/G': '/DeviceGray',
  '/RGB': '/DeviceRGB',
  '/CMYK': '/DeviceCMYK',
  '/I': '/Indexed',
  '/AHx': '/ASCIIHexDecode',
  '/A85': '/ASCII85Decode',
  '/LZW': '/LZWDecode',
  '/Fl': '/FlateDecode',
  '/RL': '/RunLengthDecode',
  '/CCF': '/CCITTFaxDecode',
  '/DCT': '/DCTDecode'
})

const long = (name: string) => LONG_NAMES.get(name) ?? name

function lengthened(value: PdfValue): PdfValue {
  if (typeof value === 'string') return long(value)
  return Array.isArray(value) ? value.map(lengthened) : value
}

export function inlineImage(
  file: EditedFile,
  { entries, data }: { entries: string; data: string },
  colorSpaces: PdfDict
): SavedObject {
  const read = file.dict(readValue(`<<${entries}>>`, 0)?.value)
  const dict: PdfDict = new Map(
    Array.from(read, ([key, value]) => [long(key), key === 'DP' ? value : lengthened(value)])
  )
  const space = dict.get('ColorSpace')
  // A name may stand for a colour space of the page.
  const own = typeof space === 'string' && named(colorSpaces, space)
  if (own) dict.set('ColorSpace', own)
  const bytes = toBytes(data)
  dict.set('Type', '/XObject').set('Subtype', '/Image').set('Length', String(bytes.length))
  return { value: dict, data: bytes }
}

/** The operation for an image XObject's entries and data. */
export function inlineOperation(dict: PdfDict, data: string): string {
  for (const key of ['Type', 'Subtype', 'Length', 'L']) dict.delete(key)
  return `BI ${writeValue(dict).slice(2, -2)} ID\n${data}\nEI`
}

/** The same for binary data with an array of filters: in hexadecimal digits no "EI" can end it early. */
export function hexInlineOperation(dict: PdfDict, data: Uint8Array): string {
  for (const [key, first] of Object.entries({ Filter: '/ASCIIHexDecode', DecodeParms: 'null' })) {
    const list = dict.get(key)
    if (Array.isArray(list)) dict.set(key, [first, ...list])
  }
  return inlineOperation(dict, hexString(toText(data)).slice(1))
}
