// Tokens and objects (ISO 32000-1, 7.2 and 7.3), for the parts of a file that the worker parses and writes
// without PDFium. JavaScript strings here are binary: one character per byte.
import { fromLatin1, toLatin1 } from '../../common/crypto/bytes'

/** An indirect reference. */
export class Ref {
  constructor(
    readonly num: number,
    /** The generation number. */
    readonly gen = 0
  ) {}
}
export type PdfDict = Map<string, PdfValue>
/** Names, numbers, strings and keywords are kept as their raw tokens. */
export type PdfValue = string | Ref | PdfDict | PdfValue[]

/** A copy of the value with `change` applied to every leaf of its arrays and dictionaries. */
export function mapValue(value: PdfValue, change: (part: string | Ref) => PdfValue): PdfValue {
  if (Array.isArray(value)) return value.map(item => mapValue(item, change))
  if (!(value instanceof Map)) return change(value)
  const dict: PdfDict = new Map()
  for (const [key, item] of value) dict.set(key, mapValue(item, change))
  return dict
}

export function eachRef(value: PdfValue, visit: (ref: Ref) => unknown): void {
  // Most values are strings, and each save looks through all objects: no call for those.
  if (typeof value === 'string') return
  if (value instanceof Ref) visit(value)
  else if (Array.isArray(value)) {
    for (const item of value) if (typeof item !== 'string') eachRef(item, visit)
  } else for (const item of value.values()) if (typeof item !== 'string') eachRef(item, visit)
}

/** Whether a value is a string, which is encrypted in encrypted files. */
export function isStringToken(value: string): boolean {
  return /^[(<]/.test(value)
}

const [REGULAR, SPACE, DELIMITER] = [0, 1, 2]
const KINDS = new Uint8Array(256)
for (const char of '\0\t\n\f\r ') KINDS[char.charCodeAt(0)] = SPACE
for (const char of '()<>[]{}/%') KINDS[char.charCodeAt(0)] = DELIMITER

const kindAt = (text: string, at: number) => KINDS[text.charCodeAt(at)] ?? REGULAR

function runEnd(text: string, start: number, kind: number): number {
  let at = start
  while (at < text.length && kindAt(text, at) === kind) at++
  return at
}

const COMMENT = /[^\r\n]*/y

/** The token that starts here; white space and comments are tokens too. */
function tokenAt(text: string, at: number): string {
  const char = text[at]
  if (char === undefined) return ''
  const kind = kindAt(text, at)
  if (kind !== DELIMITER) return text.slice(at, runEnd(text, at, kind))
  if (char === '/') return text.slice(at, runEnd(text, at + 1, REGULAR))
  if (char === '(') return text.slice(at, stringEnd(text, at))
  if (char === '%') {
    COMMENT.lastIndex = at
    return COMMENT.exec(text)![0]
  }
  if (char === '>') return text[at + 1] === '>' ? '>>' : char
  if (char !== '<') return char
  return text[at + 1] === '<' ? '<<' : text.slice(at, text.indexOf('>', at) + 1) || char
}

function stringEnd(text: string, start: number): number {
  let depth = 0
  for (let i = start; i < text.length; i++) {
    if (text[i] === '\\') i++
    else if (text[i] === '(') depth++
    else if (text[i] === ')' && !--depth) return i + 1
  }
  return text.length
}

export function* tokens(text: string): Generator<string> {
  for (let at = 0; at < text.length; ) {
    const token = tokenAt(text, at)
    yield token
    at += token.length
  }
}

const FIRST_LETTER = 0x41
/** What isn't a name, string or number; a damaged number may begin with a sign. */
const isOddToken = (token: string) =>
  token.charCodeAt(0) >= FIRST_LETTER
    ? token !== 'true' && token !== 'false' && token !== 'null'
    : /^(?:[+-][^\d.]|[^+\-\d./(<])/.test(token)

/**
 * Reads the value that starts here, and where it ends; null when the text breaks off before. It is odd when
 * readers may understand it differently: it was never closed, or has tokens that don't belong there.
 */
export function readValue(
  text: string,
  at: number
): { value: PdfValue; end: number; isOdd: boolean } | null {
  let isOdd = false
  const next = (): string => {
    let token: string
    do {
      at = runEnd(text, at, SPACE)
      token = tokenAt(text, at)
      at += token.length
    } while (token[0] === '%')
    return token
  }
  const list = (end: string): PdfValue[] | null => {
    const items: PdfValue[] = []
    for (let token = next(); token !== end; token = next()) {
      // What was never closed ends with its object, as it does for PDFium.
      if (token === 'endobj') {
        at -= token.length
        isOdd = true
        break
      }
      if (token === 'R') {
        const gen = Number(items.pop())
        items.push(new Ref(Number(items.pop()), gen))
      } else {
        const item = value(token)
        if (item === null) return null
        items.push(item)
      }
    }
    return items
  }
  const value = (token: string): PdfValue | null => {
    if (token === '[') return list(']')
    if (token !== '<<') {
      isOdd ||= isOddToken(token)
      return token || null
    }
    const items = list('>>')
    if (!items) return null
    const dict: PdfDict = new Map()
    let i = 0
    for (; i + 1 < items.length; i++) {
      const key = items[i]
      // A stray token must not make keys of all the values after it.
      if (typeof key !== 'string' || key[0] !== '/') {
        isOdd = true
        continue
      }
      dict.set(key.slice(1), items[++i])
    }
    isOdd ||= i < items.length
    return dict
  }
  const result = value(next())
  return result === null ? null : { value: result, end: at, isOdd }
}

/** The rest of a reference, if this text goes on with it after the number of an object: `readValue` takes that alone. */
export function referenceAfter(text: string): { gen: number; length: number } | null {
  const rest = /^\s+(\d+)\s+R\b/.exec(text)
  return rest && { gen: Number(rest[1]), length: rest[0].length }
}

export function writeValue(value: PdfValue): string {
  if (typeof value === 'string') return value
  if (value instanceof Ref) return `${value.num} ${value.gen} R`
  if (Array.isArray(value)) return `[${value.map(writeValue).join(' ')}]`
  let entries = ''
  for (const [key, item] of value) entries += `${entries && ' '}/${key} ${writeValue(item)}`
  return `<<${entries}>>`
}

/** The bytes of a literal or hexadecimal string token, one character a byte. */
export function stringBytes(operand: string): string {
  if (operand.startsWith('<')) {
    const digits = operand.replace(/[^0-9a-f]/gi, '')
    // Digit by digit: a signature's /Contents has tens of thousands.
    const bytes = new Uint8Array(Math.ceil(digits.length / 2))
    for (let i = 0; i < digits.length; i++) {
      const code = digits.charCodeAt(i)
      bytes[i >> 1] |= ((code & 15) + 9 * (code >> 6)) << (i % 2 ? 0 : 4)
    }
    return toText(bytes)
  }
  return operand
    .slice(1, -1)
    .replace(/\\([0-7]{1,3}|\r\n|[\s\S])|\r\n?/g, (all, escaped?: string) => {
      if (!escaped) return '\n'
      if (/^[0-7]/.test(escaped)) return String.fromCharCode(Number.parseInt(escaped, 8) & 255)
      if (/^[\r\n]/.test(escaped)) return ''
      return ESCAPES[escaped] ?? all.slice(1)
    })
}

const ESCAPES: Record<string, string> = { n: '\n', r: '\r', t: '\t', b: '\b', f: '\f' }

/** These bytes as a hexadecimal string token. */
export function hexString(bytes: string): string {
  const hex = Array.from(bytes, char => char.charCodeAt(0).toString(16).padStart(2, '0'))
  return `<${hex.join('')}>`
}

/** A text as a name without its slash: UTF-8, with #xx escapes (ISO 32000-1, 7.3.5). */
export function encodeName(text: string): string {
  const bytes = toText(new TextEncoder().encode(text))
  return bytes.replace(/[^!-~]|[#()<>[\]{}/%]/g, char => `#${hexString(char).slice(1, -1)}`)
}

/** A real number token; PDF allows no exponent. */
export function decimal(value: number): string {
  return Math.abs(value) < 1e-6 ? '0' : String(Number(value.toPrecision(9)))
}

/** The bytes of a text in UTF-16BE, after its byte order mark. */
export function utf16Bytes(text: string): string {
  const bytes = Array.from({ length: text.length }, (_, i) => {
    const unit = text.charCodeAt(i)
    return String.fromCharCode(unit >> 8, unit & 255)
  })
  return `\xfe\xff${bytes.join('')}`
}

/** A text string (ISO 32000-1, 7.9.2.2): UTF-16BE unless it is printable ASCII. */
export function textString(text: string): string {
  return hexString(/^[ -~]*$/.test(text) ? text : utf16Bytes(text))
}

/** Where PDFDocEncoding differs from Latin-1 (ISO 32000-1, D.2): from 0x18 and from 0x80. */
const DOC_ACCENTS = '˘ˇˆ˙˝˛˚˜'
const DOC_SIGNS = '•†‡…—–ƒ⁄‹›−‰„“”‘’‚™ﬁﬂŁŒŠŸŽıłœšž\ufffd€'

/** What a text string token says: it is UTF-16, UTF-8 or PDFDocEncoding. */
export function textOfString(token: string): string {
  const bytes = stringBytes(token)
  const marks = { '\xfe\xff': 'utf-16be', '\xff\xfe': 'utf-16le', '\xef\xbb\xbf': 'utf-8' }
  for (const [mark, encoding] of Object.entries(marks))
    if (bytes.startsWith(mark)) return new TextDecoder(encoding).decode(toBytes(bytes))
  return bytes.replace(/[^ -~]/g, char => {
    const code = char.charCodeAt(0)
    return DOC_ACCENTS[code - 0x18] ?? DOC_SIGNS[code - 0x80] ?? char
  })
}

/** "" for a direct value that is no string. */
export const textIfString = (value: PdfValue | undefined): string =>
  typeof value === 'string' && isStringToken(value) ? textOfString(value) : ''

/** A binary string as bytes, and back. */
export const toBytes = fromLatin1
export const toText = toLatin1
