// Reading back what was written, before anybody is told that it is saved.

import { codedError } from '../coded-error'
import type { PdfEngine } from '../pdf-engine'
import { withTempDoc } from '../temp-doc'
import { saysAllOf } from './file-comparison'
import type { FileVersion } from './file-version'
import { hasMisplacedObjects } from './odd-objects'
import { FACTS, type PageFacts, pageFacts, storedPageFacts } from './page-facts'
import { openSaved, type SavedFile } from './saved-file'

/** What a result is to hold: all that this file says, and the pages as the open document has them. */
interface Expected {
  file: Uint8Array | FileVersion
  /** Left out when the document is just this file. */
  pages?: PageFacts
}

/** The first pages of a long file tell whether PDFium reads it as our own parser does. */
const SAMPLE = 50

const isSame = (a: PageFacts, b: PageFacts) =>
  a.length === b.length && a.every((fact, i) => fact === b[i])

/** Whether PDFium finds these pages in a file, of which it may look at the first only. */
function shows(
  engine: PdfEngine,
  written: Uint8Array | FileVersion,
  password: string,
  expected: PageFacts,
  most?: number
): boolean {
  return withTempDoc(
    engine,
    written,
    password,
    docPtr =>
      engine.m.FPDF_GetPageCount(docPtr) * FACTS === expected.length &&
      isSame(pageFacts(engine, docPtr, most), expected.slice(0, most && most * FACTS))
  )
}

/** Whether this is a sound file with the pages and annotations that it is to have. */
export function hasPages(
  engine: PdfEngine,
  written: Uint8Array | FileVersion,
  password: string,
  expected: PageFacts
): boolean {
  try {
    const isSound = !hasMisplacedObjects(openSaved(written, password))
    return isSound && shows(engine, written, password, expected)
  } catch {
    return false
  }
}

/** Whether PDFium shows the pages of the latest version in a file that says all that this one does. */
function showsPagesOf(
  engine: PdfEngine,
  latest: SavedFile,
  written: Uint8Array | FileVersion,
  pages?: PageFacts
): boolean {
  const { bytes, password } = latest
  const stored = storedPageFacts(latest)
  const isPlain = !pages || isSame(stored, pages)
  if (isPlain && shows(engine, written, password, stored, SAMPLE)) return true
  // Only PDFium knows how it reads odd pages.
  const shown = pages ?? withTempDoc(engine, bytes, password, docPtr => pageFacts(engine, docPtr))
  return shows(engine, written, password, shown)
}

/** The result of the first way of writing that holds what it is to hold. */
export function readBack<Written extends Uint8Array | FileVersion>(
  engine: PdfEngine,
  password: string,
  { file, pages }: Expected,
  ways: (() => Written)[]
): Written {
  const latest = openSaved(file, password)
  let cause: unknown
  const tryOut = (write: () => Written) => {
    try {
      const written = write()
      const saved = openSaved(written, password)
      const isWhole =
        !hasMisplacedObjects(saved) &&
        saysAllOf(latest, saved) &&
        showsPagesOf(engine, latest, written, pages)
      return isWhole && written
    } catch (error) {
      cause = error
      return false
    }
  }
  for (const write of ways) {
    const written = latest.whileKeeping(() => tryOut(write))
    if (written) return written
  }
  throw unreadable(cause)
}

/** The new file, if it opens with so many pages. */
export function withPages(
  engine: PdfEngine,
  written: Uint8Array<ArrayBuffer>,
  count: number
): Uint8Array<ArrayBuffer> {
  const facts = withTempDoc(engine, written, '', docPtr => pageFacts(engine, docPtr))
  const isWhole = facts.length === FACTS * count && facts.every((fact, i) => i % FACTS || fact > 0)
  if (!isWhole)
    throw new Error('Pages were missing when Vellumora read back the new file, so it was not kept.')
  return written
}

const unreadable = (cause?: unknown): Error =>
  Object.assign(codedError(UNREADABLE, 'unreadable'), { cause })

/** For a file that PDFium can't open, or that it needn't: fails unless it says all that the latest version does. */
export function mustSayAllOf(latest: SavedFile, written: SavedFile): void {
  if (hasMisplacedObjects(written) || !saysAllOf(latest, written)) throw unreadable()
}

const UNREADABLE =
  'Something was missing when Vellumora read back what it had written, so the old file was kept.'
