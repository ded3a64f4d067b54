// Reads a font's ToUnicode CMap (ISO 32000-1, 9.10.3).
import { stringBytes } from '../file/pdf-syntax'
import { hex, sectionsOf } from '../text/cid-fonts'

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

/** The CMap with only these codes, and without comments, in which some have others. */
export function withCodes(cmap: string, isKept: (code: number) => boolean): string {
  return cmap
    .replace(/%[^\r\n]*/g, '')
    .replace(/\d*\s*beginbf(char|range)(.*?)endbf\1/gs, (_, kind, section) =>
      sectionsOf(
        `bf${kind as 'char' | 'range'}`,
        kind === 'char' ? keptChars(section, isKept) : keptRanges(section, isKept)
      ).join('\n')
    )
}

const keptChars = (section: string, isKept: (code: number) => boolean) =>
  Array.from(section.matchAll(CHAR)).flatMap(([line, code]) =>
    isKept(codeNumber(stringBytes(code))) ? line : []
  )

function keptRanges(section: string, isKept: (code: number) => boolean): string[] {
  return Array.from(section.matchAll(RANGE)).flatMap(([, low, high, target]) => {
    const [first, last] = [low, high].map(code => codeNumber(stringBytes(code)))
    const listed = target.startsWith('[') ? (target.match(/<[^>]*>/g) ?? []) : null
    const end = first + Math.min(last - first + 1, listed?.length ?? MAX_CODES)
    const hexCode = (code: number) =>
      `<${code.toString(16).padStart(2 * stringBytes(low).length, '0')}>`
    const lines: string[] = []
    for (let from = first; from < end; from++) {
      if (!isKept(from)) continue
      let to = from
      while (to + 1 < end && isKept(to + 1)) to++
      const texts = listed
        ? `[${listed.slice(from - first, to - first + 1).join(' ')}]`
        : `<${hex(utf16(target, from - first))}>`
      lines.push(`${hexCode(from)} ${hexCode(to)} ${texts}`)
      from = to
    }
    return lines
  })
}
