// Folds the title bar of the program's window into the page, so that only the window's buttons remain of
// it. Otherwise people do that with the small arrow in the title bar. The browser keeps that choice in a
// database of its own, to which this adds one record while the browser doesn't run.
import { appendFileSync, existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const DATABASE = join('Default', 'Sync Data', 'LevelDB')
/** Among the browser's facts about an app, field 34 tells whether its title bar is folded. */
const FOLDED = Buffer.from([0x90, 0x02, 1])

/** A note in the browser's folder that this has been done. */
export const FOLDED_NOTE = 'title-bar-folded'

/** Folds it once: whoever unfolds it again has the last word. */
export function foldTitleBar(profile: string, app: string): void {
  const done = join(profile, FOLDED_NOTE)
  if (existsSync(done)) return
  try {
    writeFileSync(done, '')
    const logs = readdirSync(join(profile, DATABASE)).filter(name => name.endsWith('.log'))
    const log = join(profile, DATABASE, logs.sort().at(-1) ?? '')
    const addition = fold(readFileSync(log), `web_apps-dt-${app}`)
    if (addition) appendFileSync(log, addition)
  } catch {
    // The title bar stays above the page.
  }
}

/** What the database's log lacks for the app's title bar to be folded; null when it doesn't tell of the app. */
export function fold(log: Buffer, key: string): Buffer | null {
  let last = 0n
  let facts: Buffer | undefined
  for (const batch of readRecords(log)) {
    last = batch.readBigUInt64LE() + BigInt(batch.readUInt32LE(8)) - 1n
    facts = putValue(batch, key) ?? facts
  }
  if (!facts) return null
  const head = Buffer.alloc(12)
  head.writeBigUInt64LE(last + 1n)
  head.writeUInt32LE(1, 8)
  // Of a field that stands there twice, the second counts.
  const folded = Buffer.concat([facts, FOLDED])
  const put = Buffer.concat([head, Buffer.from([1]), sized(Buffer.from(key)), sized(folded)])
  return writeRecord(put, log.length)
}

// The log consists of blocks, and a record that doesn't fit into the rest of one is split. Each part has
// a checksum of 4 bytes, its length in 2 and its kind in 1.
const BLOCK = 32_768
const HEAD = 7
const WHOLE = 1
const BEGIN = 2
const MIDDLE = 3
const END = 4

function* readRecords(log: Buffer): Generator<Buffer> {
  let parts: Buffer[] = []
  for (let at = 0; at + HEAD <= log.length; ) {
    const rest = BLOCK - (at % BLOCK)
    const size = log.readUInt16LE(at + 4)
    const kind = log[at + 6]
    if (rest < HEAD || !kind) {
      at += rest
      continue
    }
    if (kind === WHOLE || kind === BEGIN) parts = []
    parts.push(log.subarray(at + HEAD, at + HEAD + size))
    if (kind === WHOLE || kind === END) yield Buffer.concat(parts)
    at += HEAD + size
  }
}

function writeRecord(record: Buffer, end: number): Buffer {
  const parts: Buffer[] = []
  for (let at = 0, place = end % BLOCK; at < record.length; place = 0) {
    let room = BLOCK - place
    if (room < HEAD) {
      parts.push(Buffer.alloc(room))
      room = BLOCK
    }
    const data = record.subarray(at, at + room - HEAD)
    const isEnd = at + data.length === record.length
    const kind = at ? (isEnd ? END : MIDDLE) : isEnd ? WHOLE : BEGIN
    const head = Buffer.alloc(HEAD)
    head.writeUInt32LE(checksum(Buffer.concat([Buffer.from([kind]), data])))
    head.writeUInt16LE(data.length, 4)
    head[6] = kind
    parts.push(head, data)
    at += data.length
  }
  return Buffer.concat(parts)
}

/** The value that a batch of changes gives a key. */
function putValue(batch: Buffer, key: string): Buffer | undefined {
  let at = 12
  const next = () => {
    let size = 0
    for (let shift = 0; ; shift += 7) {
      const byte = batch[at++] ?? 0
      size += (byte & 0x7f) * 2 ** shift
      if (byte < 0x80) break
    }
    at += size
    return batch.subarray(at - size, at)
  }
  let found: Buffer | undefined
  while (at < batch.length) {
    const isPut = batch[at++] === 1
    const isKey = next().toString() === key
    const value = isPut ? next() : undefined
    if (isKey) found = value
  }
  return found
}

/** The bytes behind their number, which takes 7 bits of a byte as long as the eighth is set. */
function sized(bytes: Buffer): Buffer {
  const size: number[] = []
  for (let rest = bytes.length; ; rest >>= 7) {
    if (rest < 0x80) return Buffer.concat([Buffer.from([...size, rest]), bytes])
    size.push((rest & 0x7f) | 0x80)
  }
}

/** CRC-32C, turned and shifted as the database wants it. */
function checksum(bytes: Buffer): number {
  let crc = -1
  for (const byte of bytes) {
    crc ^= byte
    for (let bit = 0; bit < 8; bit++) crc = (crc >>> 1) ^ (crc & 1 ? 0x82f63b78 : 0)
  }
  crc = ~crc
  return (((crc >>> 15) | (crc << 17)) + 0xa282ead8) >>> 0
}
