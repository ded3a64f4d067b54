// How requests, answers and the byte arrays inside them travel between a page and the host. Texts are
// JSON in which each byte array is replaced by its number; the bytes themselves go as HTTP bodies.
import { type FileHandle, open } from 'node:fs/promises'

/** Bytes that still lie in a file: a request may answer them in place of a byte array. */
export class FileBytes {
  constructor(
    readonly file: FileHandle,
    readonly size: number
  ) {}
}

/** The bytes of a whole file, sent to the page straight from the disk. Fails when it can't be read. */
export async function fileBytes(path: string): Promise<FileBytes> {
  const file = await open(path)
  try {
    const facts = await file.stat()
    if (facts.isDirectory()) throw new Error('EISDIR: illegal operation on a directory, read')
    return new FileBytes(file, facts.size)
  } catch (error) {
    await file.close()
    throw error
  }
}

/** The value as JSON, with the byte arrays that were taken out of it. */
export function takeOutBytes(value: unknown): { json: string; bytes: (Uint8Array | FileBytes)[] } {
  const bytes: (Uint8Array | FileBytes)[] = []
  const json = JSON.stringify(value, function (this: Record<string, unknown>, key, part) {
    // Node's buffers have turned into lists of numbers by the time they get here.
    const whole = this[key]
    if (!(whole instanceof Uint8Array || whole instanceof FileBytes)) return part
    return { $bytes: bytes.push(whole) - 1 }
  })
  return { json, bytes }
}

/** Reads JSON and puts each byte array back into its place. */
export function putBackBytes(json: string, bytes: unknown[]): unknown {
  return JSON.parse(json, (_, part) =>
    typeof part?.$bytes === 'number' && part.$bytes in bytes ? bytes[part.$bytes] : part
  )
}

/** Reads a body piece by piece, so that no byte is copied more than once. */
export class Body {
  #blocks: AsyncIterator<Uint8Array>
  #left: Uint8Array = new Uint8Array()

  constructor(blocks: AsyncIterable<Uint8Array>) {
    this.#blocks = blocks[Symbol.asyncIterator]()
  }

  async #block(): Promise<Uint8Array> {
    const { value, done } = await this.#blocks.next()
    if (done) throw new Error('The page stopped sending.')
    return value
  }

  /** The next bytes in an array of their own. */
  async take(length: number): Promise<Buffer> {
    const taken = Buffer.allocUnsafeSlow(length)
    for (let filled = 0; filled < length; ) {
      if (!this.#left.length) this.#left = await this.#block()
      const piece = this.#left.subarray(0, length - filled)
      taken.set(piece, filled)
      filled += piece.length
      this.#left = this.#left.subarray(piece.length)
    }
    return taken
  }

  /** The next bytes as they arrive. */
  async *stream(length: number): AsyncGenerator<Uint8Array> {
    while (length > 0) {
      const block = this.#left.length ? this.#left : await this.#block()
      this.#left = block.subarray(length)
      length -= block.length - this.#left.length
      yield block.subarray(0, block.length - this.#left.length)
    }
  }

  async skipRest(): Promise<void> {
    while (!(await this.#blocks.next()).done);
  }
}
