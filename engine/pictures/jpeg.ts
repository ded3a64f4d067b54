// JPEG pictures as the numbers that they store: 64 frequencies for each block of 8 by 8 samples. Reading
// and writing these loses nothing, as decoding to pixels and encoding again would.

export interface JpegPart {
  id: number
  /** How finely it is sampled across and down. */
  h: number
  v: number
  /** How many steps each frequency counts in, in the order of the file. */
  steps: Uint16Array
  /** How many blocks there are, filled up to whole groups. */
  columns: number
  rows: number
  /** 64 numbers a block in the order of the file, row after row. */
  blocks: Int16Array
}

export interface Jpeg {
  width: number
  height: number
  /** Usually brightness and two colours. */
  parts: JpegPart[]
  /** What the file says about its colours: the Adobe segment. */
  colors?: Uint8Array
}

/** The place in a block, row by row, of each of its numbers. */
export const ZIGZAG = Array.from({ length: 64 }, (_, place) => place).sort((a, b) => {
  const [ax, ay, bx, by] = [a & 7, a >> 3, b & 7, b >> 3]
  const sum = ax + ay
  return sum - bx - by || (sum & 1 ? bx - ax : ax - bx)
})

const SOI = 0xd8
const EOI = 0xd9
const SOS = 0xda
const DQT = 0xdb
const DHT = 0xc4
const DRI = 0xdd
const ADOBE = 0xee
/** Frames of Huffman-coded samples. */
const BASELINE = 0xc0
const EXTENDED = 0xc1
const PROGRESSIVE = 0xc2

/** By the next 16 bits: the symbol, and the length of its code above it. */
type Codes = Uint16Array

/** One pass over the blocks. */
interface Scan {
  parts: { part: JpegPart; dc: Codes; ac: Codes; last: number }[]
  /** Which of a block's numbers it gives. */
  first: number
  last: number
  /** Up to which bit it gives them, and up to which they are known; 0 when they aren't. */
  bit: number
  known: number
  restart: number
}

/** Null for the rare kinds that aren't read here. */
export function readJpeg(data: Uint8Array): Jpeg | null {
  const steps: Uint16Array[] = []
  const codes: Codes[] = []
  let jpeg: Jpeg | null = null
  let stepsOf: number[] = []
  let colors: Uint8Array | undefined
  let restart = 0
  for (let at = 0; at < data.length; ) {
    if (data[at++] !== 0xff) continue
    const marker = data[at++]
    if (marker === EOI) break
    if (marker < 0xc0 || marker === 0xff || (marker >= 0xd0 && marker <= SOI)) {
      if (marker === 0xff) at--
      continue
    }
    const end = at + ((data[at] << 8) | data[at + 1])
    const segment = data.subarray(at + 2, end)
    at = end
    if (marker === ADOBE) colors = segment.slice()
    else if (marker === DRI) restart = (segment[0] << 8) | segment[1]
    else if (marker === DQT) readSteps(segment, steps)
    else if (marker === DHT) readCodes(segment, codes)
    else if (marker >= BASELINE && marker <= PROGRESSIVE) {
      jpeg = readFrame(segment)
      stepsOf = jpeg?.parts.map((_, i) => segment[8 + i * 3]) ?? []
    } else if (marker <= 0xcf) return null
    if (marker !== SOS) continue
    if (!jpeg) return null
    at = readScan(data, end, jpeg, { ...scanOf(segment, jpeg, codes), restart })
    // Tables may be changed between scans.
    jpeg.parts.forEach((part, i) => {
      if (!part.steps.length) part.steps = steps[stepsOf[i]] ?? part.steps
    })
  }
  return jpeg?.parts.every(part => part.steps.length) ? { ...jpeg, colors } : null
}

function readSteps(segment: Uint8Array, steps: Uint16Array[]): void {
  for (let at = 0; at < segment.length; ) {
    const head = segment[at++]
    steps[head & 15] = Uint16Array.from({ length: 64 }, () =>
      head >> 4 ? (segment[at++] << 8) | segment[at++] : segment[at++]
    )
  }
}

function readCodes(segment: Uint8Array, codes: Codes[]): void {
  for (let at = 0; at < segment.length; ) {
    const head = segment[at]
    const counts = segment.subarray(at + 1, at + 17)
    at += 17
    const table = new Uint16Array(65_536)
    let code = 0
    counts.forEach((count, i) => {
      const span = 1 << (15 - i)
      for (let k = 0; k < count; k++, code += span)
        table.fill(((i + 1) << 8) | segment[at++], code, code + span)
    })
    codes[head] = table
  }
}

function readFrame(segment: Uint8Array): Jpeg | null {
  const [bits, height, width, count] = [
    segment[0],
    (segment[1] << 8) | segment[2],
    (segment[3] << 8) | segment[4],
    segment[5]
  ]
  if (bits !== 8 || !height || !width) return null
  const heads = Array.from({ length: count }, (_, i) => segment.subarray(6 + i * 3, 9 + i * 3))
  const most = (shift: number) => Math.max(...heads.map(head => (head[1] >> shift) & 15))
  const [h, v] = [most(4), most(0)]
  const parts = heads.map(([id, sampling]): JpegPart => {
    const columns = Math.ceil(width / (8 * h)) * (sampling >> 4)
    const rows = Math.ceil(height / (8 * v)) * (sampling & 15)
    return {
      id,
      h: sampling >> 4,
      v: sampling & 15,
      steps: new Uint16Array(),
      columns,
      rows,
      blocks: new Int16Array(columns * rows * 64)
    }
  })
  return { width, height, parts }
}

function scanOf(segment: Uint8Array, { parts }: Jpeg, codes: Codes[]): Omit<Scan, 'restart'> {
  const none = new Uint16Array(65_536)
  const count = segment[0]
  const [first, last, bits] = segment.subarray(1 + count * 2)
  return {
    parts: Array.from({ length: count }, (_, i) => {
      const [id, tables] = segment.subarray(1 + i * 2)
      return {
        part: parts.find(part => part.id === id) ?? parts[i],
        dc: codes[tables >> 4] ?? none,
        ac: codes[16 + (tables & 15)] ?? none,
        last: 0
      }
    }),
    first,
    last,
    bit: bits & 15,
    known: bits >> 4
  }
}

/** The bits of a scan. Behind its end they are all 0. */
class Bits {
  private value = 0
  private count = 0

  constructor(
    private readonly data: Uint8Array,
    public at: number
  ) {}

  private fill(): void {
    const { data } = this
    while (this.count <= 16) {
      const byte = this.at < data.length ? data[this.at] : 0xff
      const isMarker = byte === 0xff && data[this.at + 1] !== 0
      if (!isMarker) this.at += byte === 0xff ? 2 : 1
      this.value = ((this.value << 8) | (isMarker ? 0 : byte)) & 0xffffff
      this.count += 8
    }
  }

  take(length: number): number {
    if (!length) return 0
    if (this.count < length) this.fill()
    this.count -= length
    return (this.value >> this.count) & ((1 << length) - 1)
  }

  symbol(codes: Codes): number {
    if (this.count < 16) this.fill()
    const entry = codes[(this.value >> (this.count - 16)) & 0xffff]
    this.count -= entry >> 8 || 1
    return entry & 255
  }

  /** A number of so many bits; those that begin with 0 are negative. */
  signed(length: number): number {
    const value = this.take(length)
    return length && value < 1 << (length - 1) ? value - (1 << length) + 1 : value
  }

  /** Goes on behind the next restart marker. */
  restart(): void {
    this.count = 0
    const { data } = this
    while (this.at < data.length && !(data[this.at] === 0xff && data[this.at + 1] >= 0xc0))
      this.at++
    if ((data[this.at + 1] & 0xf8) === 0xd0) this.at += 2
  }
}

/**
 * Goes through the blocks of these parts as one pass stores them: in groups that show the same place of
 * the picture. `use` gets the part's index, where the block begins and the group's number.
 */
function eachBlock(
  { width, height, parts: all }: Jpeg,
  parts: JpegPart[],
  use: (part: number, at: number, group: number) => void
): void {
  const h = 8 * Math.max(...all.map(part => part.h))
  const v = 8 * Math.max(...all.map(part => part.v))
  // A part that comes alone has no blocks beyond the picture's edge.
  const [w, high] = parts.length > 1 ? [1, 1] : [parts[0].h, parts[0].v]
  const across = Math.ceil((width * w) / h)
  const groups = across * Math.ceil((height * high) / v)
  for (let group = 0; group < groups; group++) {
    const [x, y] = [group % across, Math.floor(group / across)]
    parts.forEach((part, i) => {
      const [columns, rows] = parts.length > 1 ? [part.h, part.v] : [1, 1]
      for (let row = y * rows; row < (y + 1) * rows; row++)
        for (let column = x * columns; column < (x + 1) * columns; column++)
          use(i, (row * part.columns + column) * 64, group)
    })
  }
}

/** Reads one pass; answers where the next segment may begin. */
function readScan(data: Uint8Array, from: number, jpeg: Jpeg, scan: Scan): number {
  const bits = new Bits(data, from)
  const reader = new BlockReader(bits, scan)
  let current = 0
  const parts = scan.parts.map(({ part }) => part)
  eachBlock(jpeg, parts, (part, at, group) => {
    if (group !== current && scan.restart && group % scan.restart === 0) {
      bits.restart()
      reader.restart()
    }
    current = group
    reader.read(scan.parts[part], at)
  })
  return bits.at
}

class BlockReader {
  /** How many blocks to come have nothing more in this pass. */
  private empty = 0

  constructor(
    private readonly bits: Bits,
    private readonly scan: Scan
  ) {}

  restart(): void {
    this.empty = 0
    for (const coded of this.scan.parts) coded.last = 0
  }

  read(coded: Scan['parts'][0], at: number): void {
    const { bits, scan } = this
    const { blocks } = coded.part
    if (scan.first === 0) {
      if (scan.known) blocks[at] |= bits.take(1) << scan.bit
      else {
        coded.last += bits.signed(bits.symbol(coded.dc))
        blocks[at] = coded.last << scan.bit
      }
    }
    if (!scan.last) return
    if (scan.known) this.refine(coded, at)
    else this.readRest(coded, at)
  }

  private readRest({ part: { blocks }, ac }: Scan['parts'][0], at: number): void {
    const { bits, scan } = this
    if (this.empty) {
      this.empty--
      return
    }
    for (let k = Math.max(1, scan.first); k <= scan.last; k++) {
      const symbol = bits.symbol(ac)
      const [run, size] = [symbol >> 4, symbol & 15]
      if (size) {
        k += run
        if (k < 64) blocks[at + k] = bits.signed(size) << scan.bit
      } else if (run === 15) k += 15
      else {
        this.empty = (1 << run) - 1 + bits.take(run)
        return
      }
    }
  }

  /** Gives one more bit to the numbers that aren't 0, and finds those that no longer are. */
  private refine({ part: { blocks }, ac }: Scan['parts'][0], at: number): void {
    const { bits, scan } = this
    const one = 1 << scan.bit
    const more = (i: number) => {
      if (bits.take(1) && !(Math.abs(blocks[i]) & one)) blocks[i] += blocks[i] < 0 ? -one : one
    }
    let k = scan.first
    while (!this.empty && k <= scan.last) {
      const symbol = bits.symbol(ac)
      let run = symbol >> 4
      let value = 0
      if (symbol & 15) value = bits.take(1) ? one : -one
      else if (run < 15) {
        this.empty = (1 << run) + bits.take(run)
        break
      }
      for (; k <= scan.last; k++) {
        if (blocks[at + k]) more(at + k)
        else if (!run--) break
      }
      if (value && k <= scan.last) blocks[at + k] = value
      k++
    }
    if (!this.empty) return
    for (; k <= scan.last; k++) if (blocks[at + k]) more(at + k)
    this.empty--
  }
}

const START = [0xff, SOI]

export function writeJpeg(jpeg: Jpeg): Uint8Array {
  const { width, height, parts, colors } = jpeg
  const segment = (marker: number, ...content: number[]) => {
    const length = content.length + 2
    return [0xff, marker, length >> 8, length & 255, ...content]
  }
  // Brightness has tables of its own, the colours share theirs.
  const tables = [0, 1].map(() => ({ dc: new SymbolTable(), ac: new SymbolTable() }))
  const tableOf = (part: number) => Math.min(part, 1)
  const wide = parts.some(({ steps }) => steps.some(step => step > 255))
  eachSymbol(jpeg, (part, kind, symbol) => tables[tableOf(part)][kind].count(symbol))
  const out = new BitWriter([
    ...START,
    ...(colors ? segment(ADOBE, ...colors) : []),
    ...parts.flatMap(({ steps }, i) =>
      wide
        ? segment(DQT, 16 + i, ...Array.from(steps).flatMap(step => [step >> 8, step & 255]))
        : segment(DQT, i, ...steps)
    ),
    ...segment(
      wide ? EXTENDED : BASELINE,
      8,
      ...[height >> 8, height & 255, width >> 8, width & 255, parts.length],
      ...parts.flatMap(({ id, h, v }, i) => [id, (h << 4) | v, i])
    ),
    ...tables
      .slice(0, parts.length)
      .flatMap(({ dc, ac }, i) => [
        ...segment(DHT, i, ...dc.finish()),
        ...segment(DHT, 16 + i, ...ac.finish())
      ]),
    ...segment(
      SOS,
      parts.length,
      ...parts.flatMap(({ id }, i) => [id, tableOf(i) * 17]),
      ...[0, 63, 0]
    )
  ])
  eachSymbol(jpeg, (part, kind, symbol, bits, length) => {
    const code = tables[tableOf(part)][kind].codes[symbol]
    out.add(code & 0xffff, code >> 16)
    out.add(bits, length)
  })
  return out.finish()
}

type SymbolUse = (
  part: number,
  kind: 'dc' | 'ac',
  symbol: number,
  bits: number,
  length: number
) => void

function eachSymbol(jpeg: Jpeg, use: SymbolUse): void {
  const last = jpeg.parts.map(() => 0)
  eachBlock(jpeg, jpeg.parts, (part, at) => {
    const { blocks } = jpeg.parts[part]
    const give = (kind: 'dc' | 'ac', run: number, value: number) => {
      const length = 32 - Math.clz32(Math.abs(value))
      use(part, kind, (run << 4) | length, value < 0 ? value + (1 << length) - 1 : value, length)
    }
    give('dc', 0, blocks[at] - last[part])
    last[part] = blocks[at]
    let run = 0
    for (let k = 1; k < 64; k++) {
      const value = blocks[at + k]
      if (!value) {
        run++
        continue
      }
      for (; run > 15; run -= 16) use(part, 'ac', 0xf0, 0, 0)
      give('ac', run, value)
      run = 0
    }
    if (run) use(part, 'ac', 0, 0, 0)
  })
}

/** The shortest codes for symbols by how often each comes. */
class SymbolTable {
  /** By symbol: the code, and its length above it. */
  readonly codes = new Uint32Array(256)
  private readonly uses = new Float64Array(256)

  count(symbol: number): void {
    this.uses[symbol]++
  }

  /** Sets the codes; answers how many there are of each length, and their symbols. */
  finish(): number[] {
    const lengths = this.lengths()
    const symbols = [...lengths.keys()].sort((a, b) => lengths.get(a)! - lengths.get(b)!)
    const counts = new Array(16).fill(0)
    let code = 0
    let last = 0
    for (const symbol of symbols) {
      const length = lengths.get(symbol)!
      code <<= length - last
      last = length
      counts[length - 1]++
      this.codes[symbol] = (length << 16) | code++
    }
    return [...counts, ...symbols]
  }

  private lengths(): Map<number, number> {
    const symbols = Array.from(this.uses.keys()).filter(symbol => this.uses[symbol])
    if (!symbols.length) symbols.push(0)
    // Codes may have 16 bits at most; the more alike the weights, the more alike the lengths.
    for (let lift = 0; ; lift = lift * 4 + 1) {
      const lengths = new Map(symbols.map(symbol => [symbol, 0]))
      // The last code, all ones, must stay free: it goes to no symbol.
      let groups = [{ weight: 0, members: [] as number[] }]
      groups.push(
        ...symbols.map(symbol => ({ weight: this.uses[symbol] + lift, members: [symbol] }))
      )
      while (groups.length > 1) {
        groups = groups.sort((a, b) => a.weight - b.weight)
        const [a, b] = groups.splice(0, 2)
        const members = [...a.members, ...b.members]
        for (const symbol of members) lengths.set(symbol, lengths.get(symbol)! + 1)
        groups.push({ weight: a.weight + b.weight, members })
      }
      if (Math.max(...lengths.values()) <= 16) return lengths
    }
  }
}

class BitWriter {
  private bytes: Uint8Array
  private size: number
  private value = 0
  private count = 0

  constructor(head: number[]) {
    this.bytes = new Uint8Array(Math.max(65_536, head.length))
    this.bytes.set(head)
    this.size = head.length
  }

  add(bits: number, length: number): void {
    this.value = (this.value << length) | bits
    this.count += length
    while (this.count >= 8) {
      this.count -= 8
      this.byte((this.value >> this.count) & 255)
    }
    this.value &= (1 << this.count) - 1
  }

  private byte(value: number): void {
    if (this.size + 4 > this.bytes.length) {
      const larger = new Uint8Array(this.bytes.length * 2)
      larger.set(this.bytes)
      this.bytes = larger
    }
    this.bytes[this.size++] = value
    // In the data, a marker's first byte is followed by a 0.
    if (value === 255) this.bytes[this.size++] = 0
  }

  finish(): Uint8Array {
    this.add(127, 7)
    this.bytes.set([0xff, EOI], this.size)
    return this.bytes.slice(0, this.size + 2)
  }
}
