// Reading back what was written, before anybody is told that it is saved.
import type { EngineHost } from '../host'
import { codedError } from '../layer'
import { withTempDoc } from '../temp-doc'
import { saysAllOf } from './file-comparison'
import { FileVersion } from './file-version'
import { openSaved, type SavedFile } from './saved-file'

/** For each page its size, how it is turned, and how many annotations it has; no size for a missing one. */
export type PageFacts = number[]

const FACTS = 4

/** What a result is to hold: the pages as the open document has them, and all that this file says. */
export interface Expected {
  pages: PageFacts
  file: Uint8Array | FileVersion
}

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
export function hasPages(
  host: EngineHost,
  written: Uint8Array | FileVersion,
  password: string,
  expected: PageFacts
): boolean {
  try {
    if (openSaved(written, password).hasMisplacedObjects()) return false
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
  { pages, file }: Expected,
  ways: (() => Uint8Array<ArrayBuffer> | FileVersion)[]
): Uint8Array<ArrayBuffer> {
  const latest = openSaved(file, password)
  let cause: unknown
  const tryOut = (write: (typeof ways)[number]) => {
    try {
      const written = write()
      const isWhole =
        hasPages(host, written, password, pages) && saysAllOf(latest, openSaved(written, password))
      return isWhole && written
    } catch (error) {
      cause = error
      return false
    }
  }
  for (const write of ways) {
    const written = latest.whileKeeping(() => tryOut(write))
    if (written) return written instanceof FileVersion ? written.copy() : written
  }
  throw unreadable(cause)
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

const unreadable = (cause?: unknown): Error =>
  Object.assign(codedError(UNREADABLE, 'unreadable'), { cause })

/** For a file that PDFium can't open, or that it needn't: fails unless it says all that the latest version does. */
export function mustSayAllOf(latest: SavedFile, written: SavedFile): void {
  if (written.hasMisplacedObjects() || !saysAllOf(latest, written)) throw unreadable()
}

const UNREADABLE =
  'Something was missing when Vellumora read back what it had written, so the old file was kept.'
