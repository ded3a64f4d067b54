// Reads ZIP archives, up to a limit: a few kilobytes can unpack to more than there is memory for, whatever
// their headers say.
import { Inflate } from 'fflate'

export class TooLarge extends Error {
  constructor() {
    super('It unpacks to more than can be read, as files do that are made to block computers.')
  }
}

const END = 0x06054b50
const ENTRY = 0x02014b50
/** Without its comment. */
const END_BYTES = 22
const LONGEST_COMMENT = 65_535
/** Compressed bytes at a time: they unpack to at most a thousand times as many. */
const STEP = 4096

/**
 * The files whose names are wanted. Fails with `TooLarge` when they unpack to more than `mostBytes`, and
 * with another error when the bytes are no ZIP archive.
 */
export function unzip(
  bytes: Uint8Array,
  isWanted: (name: string) => boolean,
  mostBytes: number
): Map<string, Uint8Array> {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length)
  const files = new Map<string, Uint8Array>()
  let room = mostBytes
  const end = endRecord(view)
  let at = view.getUint32(end + 16, true)
  // APPNOTE.TXT, 4.3.12: the central directory.
  for (
    let left = view.getUint16(end + 10, true);
    left && view.getUint32(at, true) === ENTRY;
    left--
  ) {
    const [method, size] = [view.getUint16(at + 10, true), view.getUint32(at + 20, true)]
    const [nameBytes, extraBytes, commentBytes] = [28, 30, 32].map(to =>
      view.getUint16(at + to, true)
    )
    const name = new TextDecoder().decode(bytes.subarray(at + 46, at + 46 + nameBytes!))
    if (isWanted(name)) {
      const header = view.getUint32(at + 42, true)
      const from =
        header + 30 + view.getUint16(header + 26, true) + view.getUint16(header + 28, true)
      const packed = bytes.subarray(from, from + size)
      const file = method ? inflate(packed, room) : packed
      room -= file.length
      if (room < 0) throw new TooLarge()
      files.set(name, file)
    }
    at += 46 + nameBytes! + extraBytes! + commentBytes!
  }
  return files
}

function endRecord(view: DataView): number {
  const last = view.byteLength - END_BYTES
  for (let at = last; at >= Math.max(0, last - LONGEST_COMMENT); at--)
    if (view.getUint32(at, true) === END) return at
  throw new Error('This is no ZIP archive.')
}

function inflate(packed: Uint8Array, room: number): Uint8Array {
  const pieces: Uint8Array[] = []
  let size = 0
  const stream = new Inflate(piece => {
    size += piece.length
    if (size > room) throw new TooLarge()
    pieces.push(piece)
  })
  for (let at = 0; at < packed.length; at += STEP)
    stream.push(packed.subarray(at, at + STEP), at + STEP >= packed.length)
  const whole = new Uint8Array(size)
  let to = 0
  for (const piece of pieces) {
    whole.set(piece, to)
    to += piece.length
  }
  return whole
}
