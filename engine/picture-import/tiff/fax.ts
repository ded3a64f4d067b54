// Decoding CCITT fax data (ITU-T T.4 and T.6). Faxes arrive with line errors: a bad row of Group 3 ends
// where it breaks, and the next begins at the following end-of-line code.
import { HORIZONTAL, MAKE_UP, PASS, TERMINATING, VERTICAL } from '../../scans/g4'

/** "rows" is Modified Huffman without end-of-line codes, each row beginning at a byte. */
type FaxCoding = 'rows' | 'g3' | 'g3-2d' | 'g4'

const LONGEST_CODE = 13
/** Zeros in an end-of-line code, before its 1. */
const EOL_ZEROS = 11

/** Indexed by the next 13 bits: the code's value times 16, plus its length. 0 where no code begins so. */
function lookup(codes: (readonly [code: string, value: number])[]): Uint16Array {
  const table = new Uint16Array(1 << LONGEST_CODE)
  for (const [code, value] of codes) {
    const span = 1 << (LONGEST_CODE - code.length)
    const first = Number.parseInt(code, 2) * span
    table.fill(value * 16 + code.length, first, first + span)
  }
  return table
}

const RUNS = [0, 1].map(color =>
  lookup([
    ...TERMINATING[color].map((code, run) => [code, run] as const),
    ...MAKE_UP[color].map((code, i) => [code, 64 * (i + 1)] as const)
  ])
)
/** 0 to 6 are the vertical modes. */
const MODES = lookup([...VERTICAL, PASS, HORIZONTAL].map((code, mode) => [code, mode]))
const [PASS_MODE, HORIZONTAL_MODE] = [7, 8]

class FaxBits {
  at = 0

  constructor(private readonly data: Uint8Array) {}

  get ended(): boolean {
    return this.at >= this.data.length * 8
  }

  peek(count: number): number {
    const { data, at } = this
    const i = at >>> 3
    const bits = (data[i] << 16) | (data[i + 1] << 8) | data[i + 2]
    return (bits >> (24 - count - (at & 7))) & ((1 << count) - 1)
  }

  take(): number {
    const bit = this.peek(1)
    this.at++
    return bit
  }

  /** -1 where the bits are no code of this table. */
  code(table: Uint16Array): number {
    const entry = table[this.peek(LONGEST_CODE)]
    this.at += entry & 15
    return entry ? entry >> 4 : -1
  }

  run(color: number): number {
    for (let length = 0; ; ) {
      const part = this.code(RUNS[color])
      if (part < 0) return -1
      length += part
      if (part < 64) return length
    }
  }

  skipPastEol(): void {
    while (!this.ended && this.peek(EOL_ZEROS)) this.at++
    while (!this.ended && !this.take());
  }
}

/** Sets the black pixels' bits in `out`, whose rows begin at whole bytes. False when no row was whole. */
export function decodeFax(
  data: Uint8Array,
  out: Uint8Array,
  width: number,
  coding: FaxCoding
): boolean {
  const bits = new FaxBits(data)
  const stride = Math.ceil(width / 8)
  const hasEols = coding.startsWith('g3') && beginsWithEol(data)
  let reference: number[] = []
  let wholeRows = 0
  for (let start = 0; start < out.length && !bits.ended; start += stride) {
    if (hasEols) bits.skipPastEol()
    else if (coding === 'rows') bits.at = Math.ceil(bits.at / 8) * 8
    const is2d = coding === 'g4' || (coding === 'g3-2d' && !bits.take())
    // Where the colour changes, beginning with white.
    const changes: number[] = []
    const isWhole = is2d ? read2d(bits, changes, reference, width) : read1d(bits, changes, width)
    for (let i = 0; i + 1 < changes.length; i += 2)
      for (let x = changes[i], end = Math.min(changes[i + 1], width); x < end; x++)
        out[start + (x >> 3)] |= 128 >> (x & 7)
    if (isWhole) wholeRows++
    else if (coding === 'g4') break
    reference = changes
  }
  return wholeRows > 0
}

/** Some writers leave all end-of-line codes out; others begin with a little noise. */
function beginsWithEol(data: Uint8Array): boolean {
  const bits = new FaxBits(data.subarray(0, 1024))
  bits.skipPastEol()
  return !bits.ended || !new FaxBits(data).peek(EOL_ZEROS)
}

function read1d(bits: FaxBits, changes: number[], width: number): boolean {
  for (let x = 0; x < width; ) {
    const run = bits.run(changes.length & 1)
    // A run that overshoots the row is a line error too.
    if (run < 0 || x + run > width) return false
    x += run
    changes.push(x)
  }
  return true
}

function read2d(bits: FaxBits, changes: number[], reference: number[], width: number): boolean {
  for (let a0 = -1, b = 0; a0 < width; ) {
    const color = changes.length & 1
    // b1 is the first change above and right of a0 that goes to the other colour.
    b = Math.max(0, b - 2)
    if ((b & 1) !== color) b = b ? b - 1 : 1
    while (reference[b] <= a0) b += 2
    const mode = bits.code(MODES)
    if (mode < 0) return false
    if (mode === PASS_MODE) {
      a0 = reference[b + 1] ?? width
      if (a0 >= width) changes.push(width)
    } else if (mode === HORIZONTAL_MODE) {
      const [first, second] = [bits.run(color), bits.run(color ^ 1)]
      if (first < 0 || second < 0) return false
      a0 = Math.max(a0, 0) + first + second
      changes.push(a0 - second, a0)
    } else {
      const a1 = (reference[b] ?? width) + mode - 3
      if (a1 < Math.max(a0, 0)) return false
      a0 = a1
      changes.push(a1)
    }
  }
  return true
}
