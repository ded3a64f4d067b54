// Unsigned numbers of up to 32 bits, packed with the most significant bit first.

export class BitReader {
  private at = 0

  constructor(private readonly data: Uint8Array) {}

  get bitsLeft(): number {
    return this.data.length * 8 - this.at
  }

  /** Past the end all bits are 0. */
  read(bits: number): number {
    let value = 0
    for (const end = this.at + bits; this.at < end; this.at++)
      value = value * 2 + ((this.data[this.at >>> 3] >> (7 - (this.at & 7))) & 1)
    return value
  }

  /** Skips to the next byte boundary. */
  align(): void {
    this.at = Math.ceil(this.at / 8) * 8
  }
}

export class BitWriter {
  readonly bytes: number[] = []
  private free = 0

  write(value: number, bits: number): void {
    for (let bit = bits - 1; bit >= 0; bit--) {
      if (!this.free) {
        this.bytes.push(0)
        this.free = 8
      }
      this.bytes[this.bytes.length - 1] |= ((value >>> bit) & 1) << --this.free
    }
  }

  align(): void {
    this.free = 0
  }
}
