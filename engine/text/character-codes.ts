// Splitting shown strings into character codes, by the codespace ranges of the font's CMap
// (ISO 32000-1, 9.7.6.2).
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, stringBytes, toText } from '../file/pdf-syntax'

/** Cuts the bytes of a string into codes. */
export type CodeSplitter = (bytes: string) => string[]

const oneByteCodes: CodeSplitter = bytes => Array.from(bytes)

/** Cuts by a function that tells a code's length from its first byte. */
const byLeadByte =
  (lengthOf: (first: number) => number): CodeSplitter =>
  bytes => {
    const codes: string[] = []
    for (let at = 0; at < bytes.length; ) {
      const length = lengthOf(bytes.charCodeAt(at))
      codes.push(bytes.slice(at, at + length))
      at += length
    }
    return codes
  }

/** The predefined CMaps, by parts of their names. */
const PREDEFINED_CMAPS: [RegExp, CodeSplitter][] = [
  [/UTF8/, byLeadByte(first => (first < 0xc0 ? 1 : first < 0xe0 ? 2 : first < 0xf0 ? 3 : 4))],
  [/UTF16/, byLeadByte(first => (first >= 0xd8 && first < 0xdc ? 4 : 2))],
  [/UTF32/, byLeadByte(() => 4)],
  [
    /RKSJ/,
    byLeadByte(first => (first < 0x81 || (first >= 0xa0 && first < 0xe0) || first > 0xfc ? 1 : 2))
  ],
  [/EUC|GBK|B5|UHC|KSCpc/, byLeadByte(first => (first <= 0x80 || first === 0xff ? 1 : 2))]
]
const twoByteCodes = byLeadByte(() => 2)

export function codeSplitterOf(file: EditedFile, font: PdfDict): CodeSplitter {
  if (file.resolve(font.get('Subtype')) !== '/Type0') return oneByteCodes
  const encoding = font.get('Encoding')
  const stream = file.stream(encoding)
  if (stream) return byCodespaceRanges(toText(file.decoded(stream)))
  const name = String(file.resolve(encoding))
  return PREDEFINED_CMAPS.find(([pattern]) => pattern.test(name))?.[1] ?? twoByteCodes
}

/** Whether the font's writing mode is vertical. */
export function isVertical(file: EditedFile, font: PdfDict): boolean {
  const encoding = font.get('Encoding')
  const stream = file.stream(encoding)
  return stream
    ? Number(file.resolve(file.dict(encoding).get('WMode'))) === 1
    : /[/-]V$/.test(String(file.resolve(encoding)))
}

/** Cuts by the codespace ranges of an embedded CMap. */
function byCodespaceRanges(cmap: string): CodeSplitter {
  const ranges: [low: string, high: string][] = []
  for (const [, block] of cmap.matchAll(/begincodespacerange([\s\S]*?)endcodespacerange/g))
    for (const [, low, high] of block.matchAll(/(<[^>]*>)\s*(<[^>]*>)/g))
      ranges.push([stringBytes(low), stringBytes(high)])
  if (!ranges.length) return twoByteCodes
  const shortest = Math.min(...ranges.map(([low]) => low.length))
  const fits = (code: string, [low, high]: [string, string]) =>
    code.length === low.length &&
    Array.from(code).every((byte, i) => byte >= low[i] && byte <= (high[i] ?? byte))
  return bytes => {
    const codes: string[] = []
    for (let at = 0; at < bytes.length; ) {
      const lengths = [1, 2, 3, 4].filter(length =>
        ranges.some(range => fits(bytes.slice(at, at + length), range))
      )
      const length = lengths[0] ?? Math.max(1, shortest)
      codes.push(bytes.slice(at, at + length))
      at += length
    }
    return codes
  }
}
