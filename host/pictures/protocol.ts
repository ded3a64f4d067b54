// What the file manager's side and the picture service say to each other, in little-endian binary records.
import { userInfo } from 'node:os'
import { join } from 'node:path'
import { isPrivate } from '../run-folders'
import { userFolder } from '../this-run'

export interface PictureRequest {
  version: number
  /** The picture's largest size in pixels. */
  maxW: number
  maxH: number
  page: number
  /** Who asks knows the file by it: another content is another key. */
  key: bigint
  /** The whole PDF; null when the service may still hold it. */
  file: Uint8Array | null
}

export const STATUS = { picture: 0, failed: 1, unknownFile: 2, needsPassword: 3 }

export interface PictureReply {
  status: number
  w: number
  h: number
  pageCount: number
  /** Blue, green, red and alpha of each pixel. */
  pixels: Uint8Array
}

export const withoutPicture = (status: number): PictureReply => ({
  status,
  w: 0,
  h: 0,
  pageCount: 0,
  pixels: new Uint8Array()
})

export const VERSION = 1
/** "VELM" */
const MAGIC = 0x4d4c4556
const REQUEST_BYTES = 40
export const REPLY_BYTES = 16
const MOST_FILE_BYTES = 2 ** 31

/** Where the service of this user listens: files are sent there, so nobody else may wait in its place. */
export function pipeName(): string {
  const { VELLUMORA_SHELL_PIPE, XDG_RUNTIME_DIR = '' } = process.env
  if (process.platform === 'win32') return `\\\\.\\pipe\\Vellumora-shell-${userInfo().username}`
  // A socket's path has room for 107 bytes, which only the user's own runtime folder is sure to leave.
  const folder = () => (isPrivate(XDG_RUNTIME_DIR) ? XDG_RUNTIME_DIR : userFolder())
  return VELLUMORA_SHELL_PIPE || join(folder(), 'vellumora-shell.sock')
}

/** The record that goes before the file's bytes. */
export function requestHeader(request: PictureRequest): Uint8Array {
  const { version, maxW, maxH, page, key, file } = request
  const header = new DataView(new ArrayBuffer(REQUEST_BYTES))
  const numbers = [MAGIC, version, maxW, maxH, page]
  for (const [i, number] of numbers.entries()) header.setUint32(4 * i, number, true)
  header.setBigUint64(24, key, true)
  header.setBigUint64(32, BigInt(file?.length ?? 0), true)
  return new Uint8Array(header.buffer)
}

export function replyHeader({ status, w, h, pageCount }: PictureReply): Uint8Array {
  return new Uint8Array(Uint32Array.of(status, w, h, pageCount).buffer)
}

export function readReplyHeader(bytes: Buffer): Omit<PictureReply, 'pixels'> {
  const [status, w, h, pageCount] = [0, 4, 8, 12].map(at => bytes.readUInt32LE(at)) as number[]
  return { status: status!, w: w!, h: h!, pageCount: pageCount! }
}

/** Puts together what a connection brings, and gives each request as soon as it is whole. */
export class RequestReader {
  #pieces: Buffer[] = []
  #size = 0
  /** Before there is anything to be read. */
  #needed = REQUEST_BYTES

  /** Fails for what no file manager sends. */
  take(piece: Buffer): PictureRequest[] {
    const requests: PictureRequest[] = []
    this.#pieces.push(piece)
    this.#size += piece.length
    while (this.#size >= this.#needed) {
      const all = Buffer.concat(this.#pieces)
      const fileBytes = all.readBigUInt64LE(32)
      if (all.readUInt32LE(0) !== MAGIC || fileBytes > MOST_FILE_BYTES)
        throw new Error('That is no request for a picture.')
      const end = REQUEST_BYTES + Number(fileBytes)
      const isWhole = all.length >= end
      const rest = isWhole ? all.subarray(end) : all
      this.#pieces = [rest]
      this.#size = rest.length
      this.#needed = isWhole ? REQUEST_BYTES : end
      if (!isWhole) break
      requests.push({
        version: all.readUInt32LE(4),
        maxW: all.readUInt32LE(8),
        maxH: all.readUInt32LE(12),
        page: all.readUInt32LE(16),
        key: all.readBigUInt64LE(24),
        file: fileBytes ? all.subarray(REQUEST_BYTES, end) : null
      })
    }
    return requests
  }
}
