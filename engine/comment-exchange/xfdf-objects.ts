// PDF objects as XFDF carries an appearance: DICT, STREAM and ARRAY elements, the whole in Base64.
import { fromBase64, toBase64 } from '../../common/crypto/bytes'
import { escapeXml } from '../../common/xml'
import { childrenOf, readXml, textIn, type XmlElement } from '../../common/xml-reader'
import { decodeName, type EditedFile } from '../file/edited-file'
import {
  decimal,
  hexString,
  isStringToken,
  type PdfDict,
  type PdfValue,
  stringBytes,
  toBytes,
  toText
} from '../file/pdf-syntax'

/** Entries that lead away from the object, into its document or out to other files. */
const OUTSIDE = new Set(['Parent', 'P', 'OC', 'Metadata', 'PieceInfo', 'Ref', 'OPI'])
const DEEPEST = 40

const HEX = Array.from({ length: 256 }, (_, byte) => byte.toString(16).padStart(2, '0'))
const toHex = (bytes: Uint8Array) => Array.from(bytes, byte => HEX[byte]).join('')

/** Null when it would take more than `limit` characters, as objects that refer to themselves do. */
export function encodeObject(
  file: EditedFile,
  key: string,
  root: PdfValue,
  limit: number
): string | null {
  let room = limit
  const element = (given: PdfValue, key: string | null, depth: number): string => {
    const value = file.resolve(given) ?? 'null'
    const data = file.stream(given)?.data
    room -= depth > DEEPEST ? limit : 40 + 2 * (data?.length ?? 0)
    if (room < 0) return ''
    const named = key === null ? '' : ` KEY="${escapeXml(decodeName(key))}"`
    const wrap = (tag: string, inner: string) => `<${tag}${named}>${inner}</${tag}>`
    const leaf = (tag: string, text: string) => `<${tag}${named} VAL="${escapeXml(text)}"/>`
    if (Array.isArray(value))
      return wrap('ARRAY', value.map(item => element(item, null, depth + 1)).join(''))
    if (value instanceof Map) {
      const kept = [...value].filter(([name]) => !OUTSIDE.has(name))
      const entries = kept.map(([name, item]) => element(item, name, depth + 1)).join('')
      if (!data) return wrap('DICT', entries)
      return wrap('STREAM', `${entries}<DATA MODE="RAW" ENCODING="HEX">${toHex(data)}</DATA>`)
    }
    if (typeof value !== 'string' || value === 'null') return `<NULL${named}/>`
    if (isStringToken(value))
      return `<STRING${named} ENCODING="HEX">${toHex(toBytes(stringBytes(value)))}</STRING>`
    if (value.startsWith('/')) return leaf('NAME', decodeName(value.slice(1)))
    if (value === 'true' || value === 'false') return leaf('BOOL', value)
    return leaf(value.includes('.') ? 'FIXED' : 'INT', value)
  }
  const xml = `<?xml version="1.0" encoding="UTF-8"?>${element(root, key, 0)}`
  return room < 0 ? null : toBase64(new TextEncoder().encode(xml))
}

/** A name's characters without the slash, so that none of them ends the token (ISO 32000-1, 7.3.5). */
export function nameToken(name: string): string {
  return name.replace(/[^\w.+:-]/g, char => `#${HEX[char.charCodeAt(0) & 255 || 32]}`)
}

/** The dictionary, whose streams are added to `file`; an empty one when the text is damaged. */
export function decodeObject(file: EditedFile, base64: string): PdfDict {
  let root: XmlElement | null = null
  try {
    root = readXml(fromBase64(base64))
  } catch {
    // It isn't Base64.
  }
  return root ? entriesOf(file, root) : new Map()
}

function entriesOf(file: EditedFile, element: XmlElement): PdfDict {
  const dict: PdfDict = new Map()
  for (const child of childrenOf(element)) {
    const key = child.attributes.get('KEY')
    if (key && !OUTSIDE.has(key)) dict.set(nameToken(key), objectOf(file, child))
  }
  return dict
}

function bytesOf(element: XmlElement): string {
  const text = element.attributes.get('VAL') ?? textIn(element)
  return element.attributes.get('ENCODING') === 'HEX' ? stringBytes(`<${text}>`) : text
}

function objectOf(file: EditedFile, element: XmlElement): PdfValue {
  const written = element.attributes.get('VAL') ?? ''
  switch (element.name) {
    case 'ARRAY':
      return childrenOf(element).map(child => objectOf(file, child))
    case 'DICT': {
      const dict = entriesOf(file, element)
      // Fonts and their descriptors have to be indirect objects.
      return /^\/Font/.test(String(dict.get('Type'))) ? file.add(dict) : dict
    }
    case 'STREAM':
      return streamOf(file, element)
    case 'STRING':
      return hexString(toText(toBytes(bytesOf(element))))
    case 'NAME':
      return `/${nameToken(written)}`
    case 'BOOL':
      return String(written === 'true')
    case 'INT':
    case 'FIXED':
      return decimal(Math.abs(Number(written)) < 2 ** 32 ? Number(written) : 0)
    default:
      return 'null'
  }
}

function streamOf(file: EditedFile, element: XmlElement): PdfValue {
  const dict = entriesOf(file, element)
  const written = childrenOf(element).find(({ name }) => name === 'DATA')
  const data = toBytes(written ? bytesOf(written) : '')
  if (written?.attributes.get('MODE') !== 'RAW') return file.addCompressed(dict, data)
  // It would name a file to take the data from.
  dict.delete('F')
  return file.add(dict.set('Length', String(data.length)), data)
}
