// Large files that the pages' engines fetch part by part. They stay open for as long as their documents, so that
// one which is replaced can still be read when an engine has stopped.
import { randomBytes } from 'node:crypto'
import type { FileHandle } from 'node:fs/promises'
import type { ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import type { FilePlace } from '../../common/file-place'
import { openToRead } from './bytes'
import { ORIGIN } from './origin'

/** Smaller ones are read sooner in one piece. */
const LEAST_BYTES = 16_000_000
/** The same for a server or a plugged-in disk: it may be gone when a file is needed again. */
const LEAST_FAR_BYTES = 2 ** 26
const ADDRESS = `${ORIGIN}/parts/`

interface OpenFile {
  window?: number
  path: string
  /** Closed while nobody reads a file that others must be able to replace, or whose disk to take out. */
  file?: FileHandle
  size: number
  mtimeMs: number
}

const files = new Map<string, OpenFile>()

/** Null for a file that isn't large. */
export async function openParts(
  path: string,
  isFar: boolean,
  window?: number
): Promise<FilePlace | null> {
  const { file, facts } = await openToRead(path)
  const { size, mtimeMs } = facts
  if (size < (isFar ? LEAST_FAR_BYTES : LEAST_BYTES)) {
    await file.close()
    return null
  }
  const name = randomBytes(8).toString('hex')
  files.set(name, { window, path, file, size, mtimeMs })
  return { address: ADDRESS + name, size, isFar }
}

/** Nobody reads the file for now. Whether it can still be read when another has taken its place. */
export async function restParts(address: string, isFar: boolean): Promise<boolean> {
  const known = files.get(address.slice(ADDRESS.length))
  if (!known) return false
  // On Windows, no other program could replace an open file.
  if (!isFar && process.platform !== 'win32') return true
  const { file } = known
  known.file = undefined
  await file?.close()
  return false
}

/** The open file; one that was closed is opened again, unless it is another one by now. */
async function opened(known: OpenFile): Promise<FileHandle | null> {
  if (known.file) return known.file
  const { file, facts } = await openToRead(known.path)
  if (facts.size === known.size && facts.mtimeMs === known.mtimeMs) {
    known.file = file
    return file
  }
  await file.close()
  return null
}

/** Sends the bytes between each two offsets, unless the file isn't any more what it was; or all of them. */
export async function sendParts(
  name: string,
  range: URLSearchParams,
  response: ServerResponse
): Promise<void> {
  const known = files.get(name)
  const file = known && (await opened(known).catch(() => null))
  response.setHeader('cache-control', 'no-store')
  if (!known) response.writeHead(404).end()
  else if (!file) response.writeHead(410).end()
  else if (range.has('from')) {
    const ends = range.getAll('to')
    const ranges = range.getAll('from').map((from, i): Range => [Number(from), Number(ends[i])])
    await sendRanges(known, file, ranges, response)
  } else {
    const all = { start: 0, end: known.size - 1, autoClose: false, highWaterMark: 1 << 20 }
    await pipeline(file.createReadStream(all), response)
  }
}

type Range = [from: number, to: number]

async function sendRanges(
  { size, mtimeMs }: OpenFile,
  file: FileHandle,
  ranges: Range[],
  response: ServerResponse
): Promise<void> {
  if (!ranges.every(([from, to]) => from >= 0 && from < to && to <= size))
    return void response.writeHead(416).end()
  const all = Buffer.allocUnsafeSlow(ranges.reduce((sum, [from, to]) => sum + to - from, 0))
  let filled = 0
  for (const [from, to] of ranges) {
    const end = filled + to - from
    while (filled < end) {
      const { bytesRead } = await file.read(all, filled, end - filled, to - (end - filled))
      // It has become shorter, so that its time has changed, too.
      if (!bytesRead) return void response.writeHead(410).end()
      filled += bytesRead
    }
  }
  // Looked at after the reading: a program that writes into the file may have done so in between.
  const now = await file.stat()
  if (now.size === size && now.mtimeMs === mtimeMs) response.end(all)
  else response.writeHead(410).end()
}

export async function closeParts(address: string): Promise<void> {
  const name = address.slice(ADDRESS.length)
  const known = files.get(name)
  files.delete(name)
  await known?.file?.close()
}

/** Closes what a window's page has left open. */
export function closePartsOf(window: number): void {
  for (const [name, { window: owner }] of files)
    if (owner === window) closeParts(ADDRESS + name).catch(() => {})
}
