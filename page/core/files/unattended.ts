// Documents that no window shows, for work that nobody watches: what would be asked about them fails
// with its sentence.
import { Doc } from '../document/doc'
import { EngineError } from '../document/engine-client'
import { sentenceOf } from '../errors'
import { freeBytes } from '../free-bytes'
import { basename, fileBytes } from '../util'
import { isCertLocked, openForMe } from './hooks'

// The memory of an engine never shrinks, so a new one takes its place after a large file, or after many.
const LARGE_FILE = 2 ** 24
const FILES_AN_ENGINE = 20
let served = 0

/** Opens the file for this work, which ends at once when the signal calls it off. */
export async function withFile<Result>(
  path: string,
  password: string | undefined,
  signal: AbortSignal,
  work: (doc: Doc) => Promise<Result>
): Promise<Result> {
  const bytes = await fileBytes(path)
  signal.throwIfAborted()
  const doc = new Doc()
  doc.name = basename(path)
  doc.unattended = true
  const stop = () => doc.dispose()
  signal.addEventListener('abort', stop)
  let canPassOn = false
  try {
    await openQuietly(doc, bytes, password, isCertLocked(bytes))
    signal.throwIfAborted()
    const result = await work(doc)
    canPassOn = bytes.length < LARGE_FILE
    return result
  } finally {
    signal.removeEventListener('abort', stop)
    if (!doc.closed) doc.dispose(canPassOn && ++served % FILES_AN_ENGINE > 0)
    freeBytes(bytes)
  }
}

async function openQuietly(
  doc: Doc,
  bytes: Uint8Array,
  password: string | undefined,
  isSealed: boolean
): Promise<void> {
  const plain = isSealed ? await openForMe(bytes, doc.name, undefined, false) : { bytes }
  try {
    await doc.open(plain?.bytes ?? bytes, plain?.lock ?? password)
  } catch (failure) {
    // The quick look misses an encryption dictionary in the middle of a large file.
    if (!isSealed && failure instanceof EngineError && failure.code === 'security')
      return openQuietly(doc, bytes, password, true)
    throw failure
  }
}

/** Why the work on a file failed, for a list of results. */
export function reasonOf(failure: unknown): string {
  const code = failure instanceof EngineError && failure.code
  if (code === 'password') return 'needs a password'
  if (code === 'crash') return 'The file is damaged, and the PDF engine stopped on it.'
  return sentenceOf(failure)
}
