// The encoders of Code 128, Code 39, EAN-13 and QR codes: from a text to bars or modules.
import qrcode from 'qrcode-generator'

/** ISO/IEC 15417: the widths of bars and spaces, by symbol value. */
const C128 = `
  212222 222122 222221 121223 121322 131222 122213 122312 132212 221213 221312 231212 112232
  122132 122231 113222 123122 123221 223211 221132 221231 213212 223112 312131 311222 321122
  321221 312212 322112 322211 212123 212321 232121 111323 131123 131321 112313 132113 132311
  211313 231113 231311 112133 112331 132131 113123 113321 133121 313121 211331 231131 213113
  213311 213131 311123 311321 331121 312113 312311 332111 314111 221411 431111 111224 111422
  121124 121421 141122 141221 112214 112412 122114 122411 142112 142211 241211 221114 413111
  241112 134111 111242 121142 121241 114212 124112 124211 411212 421112 421211 212141 214121
  412121 111143 111341 131141 114113 114311 411113 411311 113141 114131 311141 411131 211412
  211214 211232 2331112
`
  .trim()
  .split(/\s+/)
const [CODE_C, CODE_B, START_B, START_C, STOP] = [99, 100, 104, 105, 106]

/** The symbol values from start to stop. Runs of four digits or more are packed in code set C. */
export function code128Values(text: string): number[] {
  if (/[^ -~]/.test(text)) throw new Error('Code 128 takes letters, digits and common signs only.')
  const values: number[] = []
  let inSetC: boolean | undefined
  for (const [part] of text.matchAll(/(?:\d\d){2,}|./g)) {
    const packed = part.length > 1
    if (inSetC === undefined) values.push(packed ? START_C : START_B)
    else if (inSetC !== packed) values.push(packed ? CODE_C : CODE_B)
    inSetC = packed
    values.push(...(packed ? part.match(/../g)!.map(Number) : [part.charCodeAt(0) - 32]))
  }
  if (!values.length) values.push(START_B)
  const sum = values.reduce((sum, value, position) => sum + value * position)
  return [...values, sum % 103, STOP]
}

/** Widths in modules: a bar, a space, a bar and so on. */
export function code128Widths(text: string): number[] {
  return code128Values(text).flatMap(value => Array.from(C128[value]!, Number))
}

const C39_CHARACTERS = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ-. $/+%*'
/** ISO/IEC 16388: the narrow and wide elements of those characters. */
const C39_TABLE = `
  nnnwwnwnn wnnwnnnnw nnwwnnnnw wnwwnnnnn nnnwwnnnw wnnwwnnnn nnwwwnnnn nnnwnnwnw wnnwnnwnn
  nnwwnnwnn wnnnnwnnw nnwnnwnnw wnwnnwnnn nnnnwwnnw wnnnwwnnn nnwnwwnnn nnnnnwwnw wnnnnwwnn
  nnwnnwwnn nnnnwwwnn wnnnnnnww nnwnnnnww wnwnnnnwn nnnnwnnww wnnnwnnwn nnwnwnnwn nnnnnnwww
  wnnnnnwwn nnwnnnwwn nnnnwnwwn wwnnnnnnw nwwnnnnnw wwwnnnnnn nwnnwnnnw wwnnwnnnn nwwnwnnnn
  nwnnnnwnw wwnnnnwnn nwwnnnwnn nwnwnwnnn nwnwnnnwn nwnnnwnwn nnnwnwnwn nwnnwnwnn
`
  .trim()
  .split(/\s+/)
/** In modules; a narrow element has one. */
const WIDE = 2.5

export function code39Widths(text: string): number[] {
  const capitals = text.toUpperCase()
  if (/[^0-9A-Z .$/+%-]/.test(capitals))
    throw new Error('Code 39 takes capital letters, digits, spaces and - . $ / + %.')
  const patterns = Array.from(`*${capitals}*`, char => C39_TABLE[C39_CHARACTERS.indexOf(char)])
  return Array.from(patterns.join('n'), element => (element === 'w' ? WIDE : 1))
}

/** ISO/IEC 15420: set C is set A inverted, and set B is set C backwards. */
const SET_A =
  '0001101 0011001 0010011 0111101 0100011 0110001 0101111 0111011 0110111 0001011'.split(' ')
const SET_C = SET_A.map(bits => bits.replace(/./g, bit => (bit === '0' ? '1' : '0')))
const SET_B = SET_C.map(bits => [...bits].reverse().join(''))
/** The first digit has no bars of its own: it chooses the sets of the next six. */
const PARITY = 'AAAAAA AABABB AABBAB AABBBA ABAABB ABBAAB ABBBAA ABABAB ABABBA ABBABA'.split(' ')

function ean13Check(twelve: string): string {
  const sum = Array.from(twelve, Number).reduce((sum, digit, i) => sum + digit * (i % 2 ? 3 : 1), 0)
  return String((10 - (sum % 10)) % 10)
}

/** The 13 digits, and their 95 modules as "1" for a bar and "0" for a space. */
export function ean13Bits(text: string): { digits: string; bits: string } {
  const typed = text.replace(/\D/g, '')
  if (typed.length !== 12 && typed.length !== 13)
    throw new Error('EAN-13 needs 12 digits (the 13th, the check digit, is worked out).')
  const digits = typed.slice(0, 12) + ean13Check(typed.slice(0, 12))
  if (!digits.startsWith(typed))
    throw new Error('The last digit of that EAN-13 number is not the right check digit.')
  const [first, ...rest] = Array.from(digits, Number)
  const left = rest
    .slice(0, 6)
    .map((digit, i) => (PARITY[first!]![i] === 'A' ? SET_A : SET_B)[digit])
  const right = rest.slice(6).map(digit => SET_C[digit])
  return { digits, bits: `101${left.join('')}01010${right.join('')}101` }
}

export type QrLevel = 'L' | 'M' | 'Q' | 'H'

qrcode.stringToBytes = text => [...new TextEncoder().encode(text)]

/** The rows of the smallest QR code that holds the text as UTF-8; true is dark. */
export function qrMatrix(text: string, level: QrLevel = 'M'): boolean[][] {
  const code = qrcode(0, level)
  code.addData(text, 'Byte')
  try {
    code.make()
  } catch (cause) {
    throw new Error('That is too much text for a QR code.', { cause })
  }
  const indices = Array.from({ length: code.getModuleCount() }, (_, i) => i)
  return indices.map(row => indices.map(column => code.isDark(row, column)))
}
