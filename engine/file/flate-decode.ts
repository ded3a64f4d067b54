// Decoding cross-reference and object streams: Flate with its checksum, and PNG predictors.
import { inflate } from './inflate'
import type { PdfValue } from './pdf-syntax'

const ADLER_PRIME = 65_521
const MAX_PADDING = 18
/** So many bytes are summed up before the sums outgrow 31 bits. */
const SAFE_SUMS = 2048

/** Whether Flate-compressed data end in the checksum of what they hold (RFC 1950, 2.2: Adler-32). */
function hasChecksum(data: Uint8Array, plain: Uint8Array): boolean {
  let [a, b] = [1, 0]
  for (let from = 0; from < plain.length; from += SAFE_SUMS) {
    const end = Math.min(plain.length, from + SAFE_SUMS)
    for (let i = from; i < end; i++) b += a += plain[i]
    a %= ADLER_PRIME
    b %= ADLER_PRIME
  }
  const sum = [b >> 8, b & 255, a >> 8, a & 255]
  // An end of line may follow, or the padding of an encrypted stream.
  for (let at = data.length - 4; at >= data.length - 4 - MAX_PADDING; at--)
    if (sum.every((byte, i) => data[at + i] === byte)) return true
  return false
}

/** Decodes a cross-reference or object stream; undefined for any filter but FlateDecode. */
export function decodeFlate(
  dict: PdfValue,
  data: Uint8Array
): { bytes: Uint8Array; isIntact: boolean } | undefined {
  if (!(dict instanceof Map)) return undefined
  const single = (key: string) => {
    const value = dict.get(key)
    return Array.isArray(value) && value.length < 2 ? value[0] : value
  }
  const filter = single('Filter')
  if (filter === undefined) return { bytes: data, isIntact: true }
  if (filter !== '/FlateDecode') return undefined
  const params = single('DecodeParms')
  const plain = inflate(data)
  const isIntact = hasChecksum(data, plain)
  if (!(params instanceof Map) || !(Number(params.get('Predictor')) > 1))
    return { bytes: plain, isIntact }
  const bits = Number(params.get('Colors') ?? 1) * Number(params.get('BitsPerComponent') ?? 8)
  const columns = Number(params.get('Columns') ?? 1)
  const bytes = unpredicted(plain, Math.ceil((bits * columns) / 8), Math.ceil(bits / 8))
  return { bytes, isIntact }
}

/** The PNG predictors by filter type: None, Sub, Up, Average, Paeth. */
const PREDICTORS: ((left: number, up: number, corner: number) => number)[] = [
  () => 0,
  left => left,
  (_, up) => up,
  (left, up) => (left + up) >> 1,
  (left, up, corner) => {
    const a = Math.abs(up - corner)
    const b = Math.abs(left - corner)
    const c = Math.abs(left + up - 2 * corner)
    return a <= b && a <= c ? left : b <= c ? up : corner
  }
]

/** Undoes PNG prediction (ISO 32000-1, 7.4.4.4). */
function unpredicted(rows: Uint8Array, width: number, pixel: number): Uint8Array {
  const count = Math.floor(rows.length / (width + 1))
  const out = new Uint8Array(count * width)
  for (let row = 0; row < count; row++) {
    const predict = PREDICTORS[rows[row * (width + 1)]] ?? PREDICTORS[0]
    const at = row * width
    for (let i = 0; i < width; i++) {
      const left = i >= pixel ? out[at + i - pixel] : 0
      const up = row ? out[at + i - width] : 0
      const corner = row && i >= pixel ? out[at + i - width - pixel] : 0
      out[at + i] = rows[row * (width + 1) + 1 + i] + predict(left, up, corner)
    }
  }
  return out
}
