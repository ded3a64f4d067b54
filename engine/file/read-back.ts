// Reading back what was written, before anybody is told that it is saved.
import type { EngineHost } from '../host'
import { codedError } from '../layer'
import { withTempDoc } from '../temp-doc'
import type { FileVersion } from './file-version'
import { SavedFile } from './saved-file'

/** For each page its size, how it is turned, and how many annotations it has; no size for a missing one. */
export type PageFacts = number[]

const FACTS = 4

export function pageFacts({ m, mem }: EngineHost, docPtr: number): PageFacts {
  const facts: PageFacts = []
  const count = m.FPDF_GetPageCount(docPtr)
  mem.with(8, ptr => {
    for (let page = 0; page < count; page++) {
      const isThere = m.FPDF_GetPageSizeByIndexF(docPtr, page, ptr)
      const size = isThere ? [mem.f32(ptr), mem.f32(ptr, 1)] : [0, 0]
      const turns = m.EPDF_GetPageRotationByIndex(docPtr, page)
      facts.push(...size, turns, m.EPDFPage_GetAnnotCountRaw(docPtr, page))
    }
  })
  return facts
}

/** Whether this is a sound file with the pages and annotations that it is to have. */
export function holds(
  host: EngineHost,
  written: Uint8Array | FileVersion,
  password: string,
  expected: PageFacts
): boolean {
  try {
    if (new SavedFile(written, password).hasMisplacedObjects()) return false
    const found = withTempDoc(host, written, password, docPtr => pageFacts(host, docPtr))
    return found.length === expected.length && found.every((fact, i) => fact === expected[i])
  } catch {
    return false
  }
}

/** The result of the first way of writing that holds what it is to hold. */
export function readBack(
  host: EngineHost,
  password: string,
  expected: PageFacts,
  ways: (() => Uint8Array<ArrayBuffer>)[]
): Uint8Array<ArrayBuffer> {
  let cause: unknown
  for (const write of ways)
    try {
      const written = write()
      if (holds(host, written, password, expected)) return written
    } catch (error) {
      cause = error
    }
  throw Object.assign(codedError(UNREADABLE, 'unreadable'), { cause })
}

/** The new file, if it opens with so many pages. */
export function withPages(
  host: EngineHost,
  written: Uint8Array<ArrayBuffer>,
  count: number
): Uint8Array<ArrayBuffer> {
  const facts = withTempDoc(host, written, '', docPtr => pageFacts(host, docPtr))
  const isWhole = facts.length === FACTS * count && facts.every((fact, i) => i % FACTS || fact > 0)
  if (!isWhole)
    throw new Error('Pages were missing when Vellumora read back the new file, so it was not kept.')
  return written
}

const UNREADABLE =
  'Something was missing when Vellumora read back what it had written, so the old file was kept.'
