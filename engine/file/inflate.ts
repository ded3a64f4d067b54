// Undoes Flate compression (ISO 32000-1, 7.4.4).
import { unzlibSync } from 'fflate'

const buffer = new Uint8Array(1 << 20)
/** Few streams pack better than this. */
const BEST_RATIO = 20

/**
 * Throws when the data is damaged. Left to itself, fflate allocates 128 KB and more for each stream, which
 * outweighs decoding a short one.
 */
export function inflate(data: Uint8Array): Uint8Array {
  if (data.length < buffer.length / BEST_RATIO) {
    const plain = unzlibSync(data, { out: buffer })
    // What fills the buffer may have been cut off.
    if (plain.length < buffer.length) return plain.slice()
  }
  return unzlibSync(data)
}
