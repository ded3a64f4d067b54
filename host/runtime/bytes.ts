// Byte arrays in requests and answers. Requests and answers are JSON in which each array is replaced by
// its number; the bytes themselves travel as HTTP bodies, each array under a name of its own.
import { randomBytes } from 'node:crypto'
import { constants, type Stats } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { PassThrough, type Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'

/** Bytes that still lie in a file: a request may answer them in place of a byte array. */
export class FileBytes {
  constructor(
    readonly file: FileHandle,
    readonly size: number
  ) {}
}

/** Windows has no such files, nor the constant. */
const WITHOUT_WAITING = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)

/**
 * Opens a file to read it. Opening a named pipe waits until somebody writes into it: anybody can put some
 * into a shared folder, and a few would stop all other files from being read.
 */
export async function openToRead(path: string): Promise<{ file: FileHandle; facts: Stats }> {
  const file = await open(path, WITHOUT_WAITING)
  try {
    const facts = await file.stat()
    if (facts.isDirectory()) throw new Error('EISDIR: illegal operation on a directory, read')
    if (!facts.isFile()) throw new Error('It is no ordinary file, but a pipe or a device.')
    return { file, facts }
  } catch (error) {
    await file.close()
    throw error
  }
}

/** The bytes of a whole file, sent to the page straight from the disk. Fails when it can't be read. */
export async function fileBytes(path: string): Promise<FileBytes> {
  const { file, facts } = await openToRead(path)
  return new FileBytes(file, facts.size)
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

/** Everything that a stream brings, in one array that is filled only once. */
export async function collect(stream: Readable, size: number): Promise<Buffer> {
  const whole = Buffer.allocUnsafeSlow(size)
  let filled = 0
  for await (const block of stream) {
    whole.set(block, filled)
    filled += block.length
  }
  return whole.subarray(0, filled)
}

export const BROKEN = 'The window has stopped sending.'

/** The byte arrays that are on their way between the windows' pages and the host. */
export class Transfers {
  #toPages = new Map<string, { window: number; bytes: Uint8Array | FileBytes }>()
  #fromPages = new Map<string, { window: number; stream: PassThrough }>()

  /** Keeps an array until the page fetches it; the answer is its name. */
  keep(window: number, bytes: Uint8Array | FileBytes): string {
    const name = randomBytes(8).toString('hex')
    this.#toPages.set(name, { window, bytes })
    return name
  }

  async send(name: string, response: ServerResponse): Promise<void> {
    const bytes = this.#toPages.get(name)?.bytes
    this.#toPages.delete(name)
    response.setHeader('cache-control', 'no-store')
    if (!bytes) response.writeHead(404).end()
    else if (bytes instanceof Uint8Array) response.end(bytes)
    else if (bytes.size) {
      response.setHeader('content-length', bytes.size)
      // The file may have grown since it was measured.
      const range = { end: bytes.size - 1, highWaterMark: 1 << 20 }
      await pipeline(bytes.file.createReadStream(range), response)
    } else {
      await bytes.file.close()
      response.end()
    }
  }

  /**
   * An array that a page sends, as it arrives. Its name is known until the page has sent the last of it
   * or was told that nobody wants more.
   */
  stream(window: number, name: string): PassThrough {
    const known = this.#fromPages.get(name)
    if (known) return known.stream
    const stream = new PassThrough({ highWaterMark: 1 << 20 })
    stream.on('error', () => {})
    this.#fromPages.set(name, { window, stream })
    return stream
  }

  /** Takes the next piece of an array. Nobody wants more once its request is done. */
  async receive(
    window: number,
    name: string,
    isLast: boolean,
    request: IncomingMessage,
    response: ServerResponse
  ): Promise<void> {
    const stream = this.stream(window, name)
    try {
      for await (const block of request) {
        if (!stream.destroyed && !stream.write(block)) await hasRoom(stream)
      }
      if (isLast) stream.end()
    } catch (error) {
      stream.destroy(error as Error)
    }
    const forget = () => this.#fromPages.delete(name)
    if (stream.destroyed) forget()
    else if (isLast) stream.once('close', forget)
    // "Reset content" ends the sending. The request's own answer says why, so the browser needn't complain.
    response.writeHead(stream.destroyed && !stream.readableEnded ? 205 : 204).end()
  }

  /** Ends what a window's page has left over. */
  clear(window: number): void {
    for (const [name, { window: owner, bytes }] of this.#toPages) {
      if (owner !== window) continue
      this.#toPages.delete(name)
      if (bytes instanceof FileBytes) void bytes.file.close()
    }
    for (const [name, { window: owner, stream }] of this.#fromPages) {
      if (owner !== window) continue
      this.#fromPages.delete(name)
      stream.destroy(new Error(BROKEN))
    }
  }
}

function hasRoom(stream: PassThrough): Promise<void> {
  return new Promise(resolve => {
    const go = () => {
      stream.off('drain', go).off('close', go)
      resolve()
    }
    stream.on('drain', go).on('close', go)
  })
}
