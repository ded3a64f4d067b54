// Reads a font's ToUnicode CMap (ISO 32000-1, 9.10.3).
import { stringBytes } from '../file/pdf-syntax'

const HEX = '<[0-9a-fA-F\\s]*>'
const CHAR = new RegExp(`(${HEX})\\s*(${HEX})`, 'g')
const RANGE = new RegExp(`(${HEX})\\s*(${HEX})\\s*(${HEX}|\\[[^\\]]*\\])`, 'g')

/** No font has more codes; a damaged range may claim billions. */
const MAX_CODES = 0x10000

/** The number that the bytes of a character code spell. */
export const codeNumber = (code: string): number =>
  Array.from(code).reduce((sum, byte) => sum * 256 + byte.charCodeAt(0), 0)

function utf16(token: string, offset = 0): string {
  const units = (stringBytes(token).match(/..?/gs) ?? []).map(codeNumber)
  return String.fromCharCode(
    ...units.map((unit, i) => unit + (i === units.length - 1 ? offset : 0))
  )
}

/** The text of each character code, by the code's number. */
export function readToUnicode(cmap: string): Map<number, string> {
  const texts = new Map<number, string>()
  for (const [, kind, section] of cmap.matchAll(/beginbf(char|range)(.*?)endbf/gs)) {
    if (kind === 'char')
      for (const [, code, text] of section.matchAll(CHAR))
        texts.set(codeNumber(stringBytes(code)), utf16(text))
    else
      for (const [, low, high, target] of section.matchAll(RANGE)) {
        const [first, last] = [low, high].map(code => codeNumber(stringBytes(code)))
        const listed = target.startsWith('[') ? (target.match(/<[^>]*>/g) ?? []) : null
        const count = Math.min(last - first + 1, listed?.length ?? MAX_CODES - texts.size)
        for (let i = 0; i < count; i++)
          texts.set(first + i, listed ? utf16(listed[i]) : utf16(target, i))
      }
  }
  return texts
}
