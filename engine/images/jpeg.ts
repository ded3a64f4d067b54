// JPEG (ITU-T T.81) to quantised DCT coefficients and back. Editing coefficients leaves untouched
// blocks exactly as they were, where decoding to pixels and encoding again would lose quality.

export interface JpegComponent {
  id: number
  /** Horizontal and vertical sampling factors. */
  h: number
  v: number
  /** The quantisation table, in zigzag order. */
  quantTable: Uint16Array
  /** The size in blocks, padded to whole MCUs. */
  columns: number
  rows: number
  /** 64 quantised DCT coefficients a block, in zigzag order; blocks row after row. */
  coefficients: Int16Array
}

export interface Jpeg {
  width: number
  height: number
  /** Usually Y, Cb and Cr. */
  components: JpegComponent[]
  /** The APP14 segment, which names the colour transform. */
  adobeSegment?: Uint8Array
}

/** From zigzag index to row-major index in a block. */
export const ZIGZAG = Array.from({ length: 64 }, (_, index) => index).sort((a, b) => {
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
/** Start-of-frame markers of the Huffman-coded DCT processes. */
const BASELINE = 0xc0
const EXTENDED = 0xc1
const PROGRESSIVE = 0xc2

/** Indexed by the next 16 bits: the symbol in the low byte, its code length in the high byte. */
type HuffmanLookup = Uint16Array

/** A scan header. Each component carries its Huffman tables and its DC predictor. */
interface Scan {
  components: {
    component: JpegComponent
    dc: HuffmanLookup
    ac: HuffmanLookup
    predictor: number
  }[]
  /** Spectral selection: the first and last coefficient (Ss, Se). */
  first: number
  last: number
  /** Successive approximation (Al, Ah). `bitHigh` is 0 in a band's first scan. */
  bitLow: number
  bitHigh: number
  restart: number
}

/** Null for arithmetic-coded, lossless, hierarchical and 12-bit files. */
export function readJpeg(data: Uint8Array): Jpeg | null {
  const quantTables: Uint16Array[] = []
  const codes: HuffmanLookup[] = []
  let jpeg: Jpeg | null = null
  let quantTableIds: number[] = []
  let adobeSegment: Uint8Array | undefined
  let restart = 0
  let isProgressive = false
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
    if (marker === ADOBE) adobeSegment = segment.slice()
    else if (marker === DRI) restart = (segment[0] << 8) | segment[1]
    else if (marker === DQT) readQuantTables(segment, quantTables)
    else if (marker === DHT) readHuffmanTables(segment, codes)
    else if (marker >= BASELINE && marker <= PROGRESSIVE) {
      jpeg = readFrame(segment)
      isProgressive = marker === PROGRESSIVE
      quantTableIds = jpeg?.components.map((_, i) => segment[8 + i * 3]) ?? []
    } else if (marker <= 0xcf) return null
    if (marker !== SOS) continue
    if (!jpeg) return null
    // A sequential scan holds all coefficients, though some old writers leave zeros in its header.
    const band = isProgressive ? {} : { first: 0, last: 63, bitLow: 0, bitHigh: 0 }
    at = readScan(data, end, jpeg, { ...scanOf(segment, jpeg, codes), ...band, restart })
    // Tables may be changed between scans.
    jpeg.components.forEach((component, i) => {
      if (!component.quantTable.length)
        component.quantTable = quantTables[quantTableIds[i]] ?? component.quantTable
    })
  }
  return jpeg?.components.every(component => component.quantTable.length)
    ? { ...jpeg, adobeSegment }
    : null
}

function readQuantTables(segment: Uint8Array, quantTables: Uint16Array[]): void {
  for (let at = 0; at < segment.length; ) {
    const head = segment[at++]
    quantTables[head & 15] = Uint16Array.from({ length: 64 }, () =>
      head >> 4 ? (segment[at++] << 8) | segment[at++] : segment[at++]
    )
  }
}

function readHuffmanTables(segment: Uint8Array, codes: HuffmanLookup[]): void {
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
  const components = heads.map(([id, sampling]): JpegComponent => {
    const columns = Math.ceil(width / (8 * h)) * (sampling >> 4)
    const rows = Math.ceil(height / (8 * v)) * (sampling & 15)
    return {
      id,
      h: sampling >> 4,
      v: sampling & 15,
      quantTable: new Uint16Array(),
      columns,
      rows,
      coefficients: new Int16Array(columns * rows * 64)
    }
  })
  return { width, height, components }
}

function scanOf(
  segment: Uint8Array,
  { components }: Jpeg,
  codes: HuffmanLookup[]
): Omit<Scan, 'restart'> {
  const none = new Uint16Array(65_536)
  const count = segment[0]
  const [first, last, bits] = segment.subarray(1 + count * 2)
  return {
    components: Array.from({ length: count }, (_, i) => {
      const [id, tables] = segment.subarray(1 + i * 2)
      return {
        component: components.find(component => component.id === id) ?? components[i],
        dc: codes[tables >> 4] ?? none,
        ac: codes[16 + (tables & 15)] ?? none,
        predictor: 0
      }
    }),
    first,
    last,
    bitLow: bits & 15,
    bitHigh: bits >> 4
  }
}

/** Reads entropy-coded data, undoing byte stuffing. Past the next marker all bits are 0. */
class BitReader {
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

  symbol(codes: HuffmanLookup): number {
    if (this.count < 16) this.fill()
    const entry = codes[(this.value >> (this.count - 16)) & 0xffff]
    this.count -= entry >> 8 || 1
    return entry & 255
  }

  /** RECEIVE and EXTEND of the standard: values whose first bit is 0 are negative. */
  signed(length: number): number {
    const value = this.take(length)
    return length && value < 1 << (length - 1) ? value - (1 << length) + 1 : value
  }

  /** Skips to the data after the next restart marker. */
  restart(): void {
    this.count = 0
    const { data } = this
    while (this.at < data.length && !(data[this.at] === 0xff && data[this.at + 1] >= 0xc0))
      this.at++
    if ((data[this.at + 1] & 0xf8) === 0xd0) this.at += 2
  }
}

/**
 * Visits the blocks of these components in scan order, MCU by MCU. `use` gets the component's
 * index, the offset of the block's coefficients and the MCU's number.
 */
function eachBlock(
  { width, height, components: all }: Jpeg,
  components: JpegComponent[],
  use: (component: number, at: number, mcu: number) => void
): void {
  const h = 8 * Math.max(...all.map(component => component.h))
  const v = 8 * Math.max(...all.map(component => component.v))
  // A non-interleaved scan has one block per MCU and no padding blocks.
  const [w, high] = components.length > 1 ? [1, 1] : [components[0].h, components[0].v]
  const across = Math.ceil((width * w) / h)
  const mcuCount = across * Math.ceil((height * high) / v)
  for (let mcu = 0; mcu < mcuCount; mcu++) {
    const [x, y] = [mcu % across, Math.floor(mcu / across)]
    components.forEach((component, i) => {
      const [columns, rows] = components.length > 1 ? [component.h, component.v] : [1, 1]
      for (let row = y * rows; row < (y + 1) * rows; row++)
        for (let column = x * columns; column < (x + 1) * columns; column++)
          use(i, (row * component.columns + column) * 64, mcu)
    })
  }
}

/** Decodes one scan; returns the offset at which to look for the next marker. */
function readScan(data: Uint8Array, from: number, jpeg: Jpeg, scan: Scan): number {
  const bits = new BitReader(data, from)
  const reader = new BlockReader(bits, scan)
  let current = 0
  const components = scan.components.map(({ component }) => component)
  eachBlock(jpeg, components, (component, at, mcu) => {
    if (mcu !== current && scan.restart && mcu % scan.restart === 0) {
      bits.restart()
      reader.restart()
    }
    current = mcu
    reader.read(scan.components[component], at)
  })
  return bits.at
}

class BlockReader {
  /** How many blocks are left of the current end-of-band run. */
  private eobRun = 0

  constructor(
    private readonly bits: BitReader,
    private readonly scan: Scan
  ) {}

  restart(): void {
    this.eobRun = 0
    for (const coded of this.scan.components) coded.predictor = 0
  }

  read(coded: Scan['components'][0], at: number): void {
    const { bits, scan } = this
    const { coefficients } = coded.component
    if (scan.first === 0) {
      if (scan.bitHigh) coefficients[at] |= bits.take(1) << scan.bitLow
      else {
        coded.predictor += bits.signed(bits.symbol(coded.dc))
        coefficients[at] = coded.predictor << scan.bitLow
      }
    }
    if (!scan.last) return
    if (scan.bitHigh) this.refineAc(coded, at)
    else this.readAc(coded, at)
  }

  private readAc({ component: { coefficients }, ac }: Scan['components'][0], at: number): void {
    const { bits, scan } = this
    if (this.eobRun) {
      this.eobRun--
      return
    }
    for (let k = Math.max(1, scan.first); k <= scan.last; k++) {
      const symbol = bits.symbol(ac)
      const [run, size] = [symbol >> 4, symbol & 15]
      if (size) {
        k += run
        if (k < 64) coefficients[at + k] = bits.signed(size) << scan.bitLow
      } else if (run === 15) k += 15
      else {
        this.eobRun = (1 << run) - 1 + bits.take(run)
        return
      }
    }
  }

  /** AC refinement: one more bit for nonzero coefficients, and the newly nonzero ones. */
  private refineAc({ component: { coefficients }, ac }: Scan['components'][0], at: number): void {
    const { bits, scan } = this
    const one = 1 << scan.bitLow
    const more = (i: number) => {
      if (bits.take(1) && !(Math.abs(coefficients[i]) & one))
        coefficients[i] += coefficients[i] < 0 ? -one : one
    }
    let k = scan.first
    while (!this.eobRun && k <= scan.last) {
      const symbol = bits.symbol(ac)
      let run = symbol >> 4
      let value = 0
      if (symbol & 15) value = bits.take(1) ? one : -one
      else if (run < 15) {
        this.eobRun = (1 << run) + bits.take(run)
        break
      }
      for (; k <= scan.last; k++) {
        if (coefficients[at + k]) more(at + k)
        else if (!run--) break
      }
      if (value && k <= scan.last) coefficients[at + k] = value
      k++
    }
    if (!this.eobRun) return
    for (; k <= scan.last; k++) if (coefficients[at + k]) more(at + k)
    this.eobRun--
  }
}

const START = [0xff, SOI]

export function writeJpeg(jpeg: Jpeg): Uint8Array {
  const { width, height, components, adobeSegment } = jpeg
  const segment = (marker: number, ...content: number[]) => {
    const length = content.length + 2
    return [0xff, marker, length >> 8, length & 255, ...content]
  }
  // Luminance has its own Huffman tables; the chrominance components share theirs.
  const tables = [0, 1].map(() => ({ dc: new HuffmanEncoder(), ac: new HuffmanEncoder() }))
  const tableOf = (component: number) => Math.min(component, 1)
  const needs16Bits = components.some(({ quantTable }) => quantTable.some(step => step > 255))
  eachSymbol(jpeg, (component, kind, symbol) => tables[tableOf(component)][kind].count(symbol))
  const out = new BitWriter([
    ...START,
    ...(adobeSegment ? segment(ADOBE, ...adobeSegment) : []),
    ...components.flatMap(({ quantTable }, i) =>
      needs16Bits
        ? segment(DQT, 16 + i, ...Array.from(quantTable).flatMap(step => [step >> 8, step & 255]))
        : segment(DQT, i, ...quantTable)
    ),
    ...segment(
      needs16Bits ? EXTENDED : BASELINE,
      8,
      ...[height >> 8, height & 255, width >> 8, width & 255, components.length],
      ...components.flatMap(({ id, h, v }, i) => [id, (h << 4) | v, i])
    ),
    ...tables
      .slice(0, components.length)
      .flatMap(({ dc, ac }, i) => [
        ...segment(DHT, i, ...dc.finish()),
        ...segment(DHT, 16 + i, ...ac.finish())
      ]),
    ...segment(
      SOS,
      components.length,
      ...components.flatMap(({ id }, i) => [id, tableOf(i) * 17]),
      ...[0, 63, 0]
    )
  ])
  eachSymbol(jpeg, (component, kind, symbol, bits, length) => {
    const code = tables[tableOf(component)][kind].codes[symbol]
    out.add(code & 0xffff, code >> 16)
    out.add(bits, length)
  })
  return out.finish()
}

/** The luma of a JPEG in YCbCr, just as it was compressed. */
export const grayJpeg = ({ width, height, components: [luma] }: Jpeg): Uint8Array =>
  writeJpeg({ width, height, components: [{ ...luma, h: 1, v: 1 }] })

type SymbolUse = (
  component: number,
  kind: 'dc' | 'ac',
  symbol: number,
  bits: number,
  length: number
) => void

function eachSymbol(jpeg: Jpeg, use: SymbolUse): void {
  const last = jpeg.components.map(() => 0)
  eachBlock(jpeg, jpeg.components, (component, at) => {
    const { coefficients } = jpeg.components[component]
    const give = (kind: 'dc' | 'ac', run: number, value: number) => {
      const length = 32 - Math.clz32(Math.abs(value))
      use(
        component,
        kind,
        (run << 4) | length,
        value < 0 ? value + (1 << length) - 1 : value,
        length
      )
    }
    give('dc', 0, coefficients[at] - last[component])
    last[component] = coefficients[at]
    let run = 0
    for (let k = 1; k < 64; k++) {
      const value = coefficients[at + k]
      if (!value) {
        run++
        continue
      }
      for (; run > 15; run -= 16) use(component, 'ac', 0xf0, 0, 0)
      give('ac', run, value)
      run = 0
    }
    if (run) use(component, 'ac', 0, 0, 0)
  })
}

/** An optimal Huffman table, built from symbol frequencies. */
class HuffmanEncoder {
  /** By symbol: the code in the low 16 bits, its length above them. */
  readonly codes = new Uint32Array(256)
  private readonly uses = new Float64Array(256)

  count(symbol: number): void {
    this.uses[symbol]++
  }

  /** Assigns canonical codes; returns BITS and HUFFVAL for the DHT segment. */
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
    // Byte stuffing: a 0 follows each 0xff, which would otherwise start a marker.
    if (value === 255) this.bytes[this.size++] = 0
  }

  finish(): Uint8Array {
    this.add(127, 7)
    this.bytes.set([0xff, EOI], this.size)
    return this.bytes.slice(0, this.size + 2)
  }
}
