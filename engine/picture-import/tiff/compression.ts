// PackBits and LZW as TIFF has them (TIFF 6.0, sections 9 and 13). Each fills its output as far as the
// data goes.

export function unpackBits(data: Uint8Array, out: Uint8Array): void {
  for (let at = 0, to = 0; at < data.length && to < out.length; ) {
    const header = data[at++]
    if (header < 128) {
      out.set(data.subarray(at, at + Math.min(header + 1, out.length - to)), to)
      at += header + 1
      to += header + 1
    } else if (header > 128) {
      out.fill(data[at++], to, to + 257 - header)
      to += 257 - header
    }
  }
}

const [CLEAR, END, FIRST_FREE, TABLE_SIZE] = [256, 257, 258, 4096]

/** False when the data holds a code that can't be. */
export function decodeLzw(data: Uint8Array, out: Uint8Array): boolean {
  // Before TIFF 6.0, codes were packed from the lowest bit and grew one code later.
  const isOld = data[0] === 0 && (data[1] & 1) === 1
  // Every string of the table already stands somewhere in the output.
  const starts = new Uint32Array(TABLE_SIZE)
  const lengths = new Uint16Array(TABLE_SIZE)
  let [free, width, previousLength] = [FIRST_FREE, 9, 0]
  for (let bit = 0, to = 0; bit + width <= data.length * 8 && to < out.length; ) {
    const at = bit >>> 3
    const bits = isOld
      ? (data[at] | (data[at + 1] << 8) | (data[at + 2] << 16)) >> (bit & 7)
      : ((data[at] << 16) | (data[at + 1] << 8) | data[at + 2]) >> (24 - width - (bit & 7))
    const code = bits & ((1 << width) - 1)
    bit += width
    if (code === END) break
    if (code === CLEAR) {
      free = FIRST_FREE
      width = 9
      previousLength = 0
      continue
    }
    if (previousLength && free < TABLE_SIZE) {
      starts[free] = to - previousLength
      lengths[free++] = previousLength + 1
      if (width < 12 && free + (isOld ? 0 : 1) >= 1 << width) width++
    }
    if (code >= free) return false
    previousLength = code < CLEAR ? 1 : lengths[code]
    if (code < CLEAR) out[to++] = code
    else for (let i = 0, from = starts[code]; i < previousLength; i++) out[to++] = out[from++]
  }
  return true
}
