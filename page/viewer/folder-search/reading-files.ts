// Reads the texts of many files with several engines at a time, which share the pages of long ones.
import type { EngineError } from '../../core/document/engine-client'
import { looksLikePdf } from '../../core/files/files'
import { freeBytes } from '../../core/free-bytes'
import { clamp, fileBytes } from '../../core/util'
import type { FileText } from './folder-texts'
import { FileTexts, LARGE_BYTES, TextReader } from './text-reader'

interface SizedFile {
  path: string
  size: number
}

const MOST_READERS = 6
/** An engine takes a fifth of a second to start, in which another one reads about so much. */
const BYTES_EACH = 1_000_000
/** A reader without work looks again. */
const IDLE_MS = 20

const wait = (ms: number) => new Promise<void>(resolve => setTimeout(resolve, ms))

/**
 * Tells `begin` of each file before it is read, and `done` of its text, which is null when the disk doesn't
 * give the file. The end of `signal` ends it at once.
 */
export async function readFiles(
  files: SizedFile[],
  signal: AbortSignal,
  begin: (path: string, at: number) => void,
  done: (path: string, text: FileText | null) => Promise<void>
): Promise<void> {
  const open = new Set<FileTexts>()
  const textOf = async (path: string, reader: TextReader): Promise<FileText> => {
    const file = new FileTexts(await fileBytes(path))
    signal.throwIfAborted()
    if (!looksLikePdf(file.bytes)) return { pages: [], problem: 'bad' }
    open.add(file)
    try {
      await reader.read(file)
      await Promise.all(file.helpers)
      return { pages: file.pages, unread: file.unread }
    } catch (failure) {
      signal.throwIfAborted()
      const isLocked = (failure as EngineError).code === 'password'
      return { pages: [], problem: isLocked ? 'locked' : 'bad' }
    } finally {
      open.delete(file)
      freeBytes(file.bytes)
    }
  }

  let large: Promise<unknown> = Promise.resolve()
  /** Several large files at a time could take more memory than the window has. */
  const inTurn = <Result>(work: () => Promise<Result>): Promise<Result> => {
    const result = large.then(work)
    large = result.catch(() => {})
    return result
  }

  let next = 0
  const work = async () => {
    const reader = new TextReader()
    const stop = () => reader.end()
    signal.addEventListener('abort', stop)
    try {
      while (next < files.length && !signal.aborted) {
        const { path, size } = files[next]!
        begin(path, next++)
        const read = () => textOf(path, reader)
        const text = await (size > LARGE_BYTES ? inTurn(read) : read()).catch(() => null)
        if (!signal.aborted) await done(path, text)
      }
      // The last files may be long ones.
      while (open.size && !signal.aborted) {
        const file = [...open].find(one => one.hasMore && one.bytes.length <= LARGE_BYTES)
        const helping = file ? reader.read(file) : wait(IDLE_MS)
        file?.helpers.push(helping)
        await helping.catch(() => {})
      }
    } finally {
      stop()
    }
  }
  const bytes = files.reduce((sum, { size }) => sum + size, 0)
  const most = clamp(navigator.hardwareConcurrency - 1, 1, MOST_READERS)
  const readers = clamp(Math.ceil(bytes / BYTES_EACH), 1, most)
  await Promise.all(Array.from({ length: readers }, work))
}
