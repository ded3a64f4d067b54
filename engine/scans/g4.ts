// CCITT Group 4 encoding of bilevel images (ITU-T T.6), with the Modified Huffman codes of T.4.

const codes = (table: string) => table.trim().split(/\s+/)

/** T.4, table 2: terminating codes for runs of 0 to 63 pixels; white, then black. */
export const TERMINATING = [
  codes(`
    00110101 000111 0111 1000 1011 1100 1110 1111
    10011 10100 00111 01000 001000 000011 110100 110101
    101010 101011 0100111 0001100 0001000 0010111 0000011 0000100
    0101000 0101011 0010011 0100100 0011000 00000010 00000011 00011010
    00011011 00010010 00010011 00010100 00010101 00010110 00010111 00101000
    00101001 00101010 00101011 00101100 00101101 00000100 00000101 00001010
    00001011 01010010 01010011 01010100 01010101 00100100 00100101 01011000
    01011001 01011010 01011011 01001010 01001011 00110010 00110011 00110100`),
  codes(`
    0000110111 010 11 10 011 0011 0010 00011
    000101 000100 0000100 0000101 0000111 00000100 00000111 000011000
    0000010111 0000011000 0000001000 00001100111 00001101000 00001101100 00000110111 00000101000
    00000010111 00000011000 000011001010 000011001011 000011001100 000011001101 000001101000
    000001101001 000001101010 000001101011 000011010010 000011010011 000011010100 000011010101
    000011010110 000011010111 000001101100 000001101101 000011011010 000011011011 000001010100
    000001010101 000001010110 000001010111 000001100100 000001100101 000001010010 000001010011
    000000100100 000000110111 000000111000 000000100111 000000101000 000001011000 000001011001
    000000101011 000000101100 000001011010 000001100110 000001100111`)
]

/** T.4, table 3b: make-up codes for 1792 to 2560 pixels, the same in both colours. */
const EXTENDED = `
  00000001000 00000001100 00000001101 000000010010 000000010011 000000010100 000000010101
  000000010110 000000010111 000000011100 000000011101 000000011110 000000011111`

/** T.4, table 3a: make-up codes for 64, 128, … 1728 pixels; white, then black. */
export const MAKE_UP = [
  codes(`
    11011 10010 010111 0110111 00110110 00110111 01100100 01100101 01101000
    01100111 011001100 011001101 011010010 011010011 011010100 011010101 011010110 011010111
    011011000 011011001 011011010 011011011 010011000 010011001 010011010 011000 010011011
    ${EXTENDED}`),
  codes(`
    0000001111 000011001000 000011001001 000001011011 000000110011 000000110100 000000110101
    0000001101100 0000001101101 0000001001010 0000001001011 0000001001100 0000001001101
    0000001110010 0000001110011 0000001110100 0000001110101 0000001110110 0000001110111
    0000001010010 0000001010011 0000001010100 0000001010101 0000001011010 0000001011011
    0000001100100 0000001100101
    ${EXTENDED}`)
]
/**
 * This is the last entry of both make-up tables, at index 2560 / 64 - 1 = 39. A larger number
 * would look up a code that isn't there.
 */
const LONGEST_MAKE_UP = 2560

// T.6, table 1: the coding modes.
export const PASS = '0001'
/**
 * Two run lengths follow it, the first in the current colour and the second in the other.
 */
export const HORIZONTAL = '001'
/** By a1 - b1, from -3 to 3. */
export const VERTICAL = codes('0000010 000010 010 1 011 000011 0000011')
/**
 * The end-of-line code 000000000001 twice, which ends the data.
 */
const EOFB = '000000000001000000000001'

/**
 * Collects codes bit by bit, the highest bit of each byte first. Bits are only ever set, so the
 * buffer must be zero beyond `count`.
 */
class BitWriter {
  private bytes: Uint8Array
  private count = 0

  constructor(expectedBytes: number) {
    this.bytes = new Uint8Array(Math.max(1024, Math.ceil(expectedBytes)))
  }

  write(code: string): void {
    if (this.count + code.length > 8 * this.bytes.length) {
      // Doubling once is enough: the buffer has at least 1024 bytes, and the longest code written
      // here has 24 bits.
      const larger = new Uint8Array(2 * this.bytes.length)
      larger.set(this.bytes)
      this.bytes = larger
    }
    // With `count` at 10, the bit goes into byte 1 as 128 >> 2 = 32.
    for (let i = 0; i < code.length; i++, this.count++)
      if (code[i] === '1') this.bytes[this.count >>> 3] |= 128 >> (this.count & 7)
  }

  end(): Uint8Array {
    // The last byte is filled up with zero bits: 25 bits give 4 bytes.
    return this.bytes.slice(0, Math.ceil(this.count / 8))
  }
}

/** `bits` has a byte for each pixel: 1 is black, 0 white. */
export function encodeG4(bits: Uint8Array, width: number, height: number): Uint8Array {
  // Half a bit for each pixel is just a first size, as the writer grows when it needs more.
  const out = new BitWriter((width * height) / 16)
  // The first row is coded against an imaginary white one.
  let reference: Uint8Array = new Uint8Array(width)
  for (let y = 0; y < height; y++) {
    // A view and not a copy. It serves as the reference of the next row too, so `bits` must not
    // change meanwhile.
    const row = bits.subarray(y * width, (y + 1) * width)
    encodeRow(out, row, reference)
    reference = row
  }
  out.write(EOFB)
  return out.end()
}

function encodeRow(out: BitWriter, row: Uint8Array, reference: Uint8Array): void {
  // `a0` starts before the first pixel, so that a black pixel in column 0 counts as a change. Each
  // mode moves `a0` to the right, and the row is done when it reaches the width.
  for (let a0 = -1, a1 = -1, color = 0; a0 < row.length; ) {
    // After a pass, a1 is still ahead.
    if (a1 <= a0) a1 = nextChange(row, a0 + 1)
    // `b1` has to be a change away from `color`. If the first one after `a0` turns into `color`,
    // the next one is taken. At the end of the row `reference[b1]` is undefined, so `b1` stays at
    // the width.
    let b1 = nextChange(reference, a0 + 1)
    if (reference[b1] === color) b1 = nextChange(reference, b1 + 1)
    const b2 = nextChange(reference, b1 + 1)
    if (b2 < a1) {
      out.write(PASS)
      // The run goes on below `b2`, so `color` stays. `a1` is kept as well, since nothing has
      // changed before it.
      a0 = b2
    } else if (Math.abs(a1 - b1) <= 3) {
      // For example, a1 = 5 and b1 = 7 give index 1, the code for two pixels to the left.
      out.write(VERTICAL[a1 - b1 + 3])
      a0 = a1
      color ^= 1
    } else {
      const a2 = nextChange(row, a1 + 1)
      out.write(HORIZONTAL)
      // At the start of a row `a0` is -1, which would make the run one pixel too long. A row that
      // begins in black gets a white run of 0 first.
      writeRun(out, a1 - Math.max(0, a0), color)
      writeRun(out, a2 - a1, color ^ 1)
      // Two runs are done, so the colour is the same again and `color` isn't flipped.
      a0 = a2
    }
  }
}

/** The first changing element at or after `from`, or else the row's width. */
function nextChange(row: Uint8Array, from: number): number {
  // What comes before the row is white. A `from` beyond the end, as when `b1` is already the
  // width, gives the width again.
  const left = from > 0 ? row[from - 1] : 0
  let x = from
  while (x < row.length && row[x] === left) x++
  return Math.min(x, row.length)
}

/**
 * 2700 pixels are written as 2560, then 128, then the terminating code for 12. That last code is
 * needed even for 0, as it is what ends a run: 64 is the make-up code for 64 and the terminating
 * code for 0.
 */
function writeRun(out: BitWriter, length: number, color: number): void {
  let left = length
  while (left >= 64) {
    const part = Math.min(LONGEST_MAKE_UP, left - (left % 64))
    out.write(MAKE_UP[color][part / 64 - 1])
    left -= part
  }
  out.write(TERMINATING[color][left])
}
