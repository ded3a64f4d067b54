// The advance widths in a CID-keyed CFF font program (Adobe Technical Notes 5176 and 5177). Neither PDFium
// nor HarfBuzz tells them: both take widths from elsewhere.
import { viewOf } from '../text/opentype/sfnt'

/** DICT operators; the two-byte ones from 1200 on. */
const [CHARSET, CHAR_STRINGS, PRIVATE, SUBRS, DEFAULT_WIDTH, NOMINAL_WIDTH] = [
  15, 17, 18, 19, 20, 21
]
const [FONT_MATRIX, ROS, FD_ARRAY, FD_SELECT] = [1207, 1230, 1236, 1237]

/** Charstring operators. */
const [VMOVETO, CALLSUBR, RETURN, HMOVETO, CALLGSUBR] = [4, 10, 11, 22, 29]
/** Those that may come first: stems, hint masks, moves and endchar. */
const OPENING = new Set([1, 3, 18, 23, 19, 20, 21, HMOVETO, VMOVETO, 14])
const MAX_CALL_DEPTH = 10

type Dict = Map<number, number[]>

/**
 * Gives the width of a CID in thousandths of an em; undefined when the font lacks it or isn't CID-keyed.
 * Damaged data fails with a RangeError.
 */
export function cffWidths(font: Uint8Array): (cid: number) => number | undefined {
  const topDicts = readIndex(font, readIndex(font, font[2]).end)
  const top = readDict(topDicts.items[0])
  if (!top.has(ROS)) return () => undefined
  const globalSubrs = readIndex(font, readIndex(font, topDicts.end).end).items
  const offset = (operator: number) => top.get(operator)?.[0] ?? 0
  const charStrings = readIndex(font, offset(CHAR_STRINGS)).items
  const glyphs = readCharset(font, offset(CHARSET), charStrings.length)
  const subfonts = readIndex(font, offset(FD_ARRAY)).items.map(item => {
    const dict = readDict(item)
    const [size, at] = dict.get(PRIVATE) ?? [0, 0]
    const own = readDict(font.subarray(at, at + size))
    const [outer, inner] = [top, dict].map(one => one.get(FONT_MATRIX)?.[0])
    return {
      scale: 1000 * (outer && inner ? outer * inner : (outer ?? inner ?? 0.001)),
      plain: own.get(DEFAULT_WIDTH)?.[0] ?? 0,
      nominal: own.get(NOMINAL_WIDTH)?.[0] ?? 0,
      subrs: own.has(SUBRS) ? readIndex(font, at + own.get(SUBRS)![0]).items : []
    }
  })
  return cid => {
    const glyph = glyphs.get(cid)
    if (glyph === undefined) return undefined
    const { scale, plain, nominal, subrs } = subfonts[subfontOf(font, offset(FD_SELECT), glyph)]
    const difference = widthOperand(charStrings[glyph], subrs, globalSubrs)
    return scale * (difference === undefined ? plain : nominal + difference)
  }
}

function readIndex(font: Uint8Array, at: number): { items: Uint8Array[]; end: number } {
  const count = viewOf(font).getUint16(at)
  if (!count) return { items: [], end: at + 2 }
  const size = font[at + 2]
  const placeOf = (i: number) => {
    const bytes = font.subarray(at + 3 + i * size, at + 3 + (i + 1) * size)
    return at + 2 + (count + 1) * size + bytes.reduce((sum, byte) => sum * 256 + byte, 0)
  }
  const items = Array.from({ length: count }, (_, i) => font.subarray(placeOf(i), placeOf(i + 1)))
  return { items, end: placeOf(count) }
}

/** The integers that DICTs and charstrings write alike, and their lengths. */
function integerAt(bytes: Uint8Array, at: number): [value: number, length: number] | null {
  const first = bytes[at]
  if (first === 28) return [viewOf(bytes).getInt16(at + 1), 3]
  if (first < 32 || first === 255) return null
  if (first < 247) return [first - 139, 1]
  const size = ((first - 247) % 4) * 256 + bytes[at + 1] + 108
  return [first < 251 ? size : -size, 2]
}

const NIBBLES = [...'0123456789.E', 'E-', '', '-', '']

function readDict(bytes: Uint8Array): Dict {
  const dict: Dict = new Map()
  let operands: number[] = []
  for (let at = 0; at < bytes.length; ) {
    const integer = bytes[at] === 29 ? [viewOf(bytes).getInt32(at + 1), 5] : integerAt(bytes, at)
    if (integer) {
      operands.push(integer[0])
      at += integer[1]
    } else if (bytes[at] === 30) {
      let real = ''
      do real += NIBBLES[bytes[++at] >> 4] + NIBBLES[bytes[at] & 15]
      while ((bytes[at] & 15) !== 15 && at < bytes.length)
      operands.push(Number(real))
      at++
    } else {
      dict.set(bytes[at] === 12 ? 1200 + bytes[++at] : bytes[at], operands)
      operands = []
      at++
    }
  }
  return dict
}

/** Glyph indices by CID. */
function readCharset(font: Uint8Array, start: number, count: number): Map<number, number> {
  const view = viewOf(font)
  const format = font[start]
  const glyphs = new Map<number, number>()
  for (let at = start + 1, glyph = 1; glyph < count; at += 2 + format) {
    const more = format === 2 ? view.getUint16(at + 2) : format && font[at + 2]
    for (let i = 0; i <= more && glyph < count; i++) glyphs.set(view.getUint16(at) + i, glyph++)
  }
  return glyphs
}

function subfontOf(font: Uint8Array, fdSelect: number, glyph: number): number {
  if (!fdSelect) return 0
  if (font[fdSelect] === 0) return font[fdSelect + 1 + glyph]
  let range = fdSelect + 3
  while (viewOf(font).getUint16(range + 3) <= glyph) range += 3
  return font[range + 2]
}

/** A charstring states its width as one operand too many for its first operator. */
function widthOperand(charString: Uint8Array, subrs: Uint8Array[], globalSubrs: Uint8Array[]) {
  const stack: number[] = []
  const firstOperator = (code: Uint8Array, depth: number): number | undefined => {
    if (!code || depth > MAX_CALL_DEPTH) throw new RangeError('A subroutine is missing.')
    for (let at = 0; at < code.length && code[at] !== RETURN; ) {
      const number =
        code[at] === 255 ? [viewOf(code).getInt32(at + 1) / 65_536, 5] : integerAt(code, at)
      if (number) stack.push(number[0])
      else if (code[at] !== CALLSUBR && code[at] !== CALLGSUBR) return code[at]
      else {
        const list = code[at] === CALLSUBR ? subrs : globalSubrs
        const bias = list.length < 1240 ? 107 : list.length < 33_900 ? 1131 : 32_768
        const found = firstOperator(list[stack.pop()! + bias], depth + 1)
        if (found !== undefined) return found
      }
      at += number?.[1] ?? 1
    }
    return undefined
  }
  const operator = firstOperator(charString, 0) ?? 0
  if (!OPENING.has(operator)) throw new RangeError('The charstring computes its operands.')
  const takesOne = operator === HMOVETO || operator === VMOVETO
  return stack.length % 2 === Number(takesOne) ? undefined : stack[0]
}
