// Making a damaged file sound: its cross-reference sections lead to every object, and every reader
// understands each object as PDFium does. The damaged file stays as the beginning of the new one.

import { joinPieces } from '../../common/pieces'
import { attempt } from '../attempt'
import type { PdfEngine } from '../pdf-engine'
import { withTempDoc } from '../temp-doc'
import { needsWhole } from './arriving-file'
import { FileVersion } from './file-version'
import { nodesWithoutCircles } from './number-tree-repair'
import { hasMisplacedObjects, oddObjects } from './odd-objects'
import { hasPageTree, promisesTooMany, withCatalog, withoutMissingPages } from './page-tree-repair'
import { toText } from './pdf-syntax'
import { openSaved, type SavedFile, type SavedObject } from './saved-file'
import { withNewSections } from './xref-repair'

const HEADER = '%PDF-'
/** Readers look for the header in the first bytes only. */
const HEADER_WITHIN = 1024

/** Of so many objects some are misplaced where a part of the file was lost. */
const SAMPLE = 500
/** Of a file that is still arriving, each costs a request. All are looked at once it is there. */
const FIRST_SAMPLE = 5

/** A file without what stands in front of its header, such as the lines of a server. */
export function fromHeader(file: FileVersion): FileVersion {
  const start = String.fromCharCode(...file.subarray(0, HEADER_WITHIN)).indexOf(HEADER)
  if (start > 0 && !file.isWhole) throw needsWhole()
  return start > 0 ? FileVersion.of(file.subarray(start)) : file
}

/** Whether PDFium finds what is in a file. Damage to single objects shows only when all are read. */
export function isInOrder(bytes: FileVersion, password: string): boolean {
  const file = opened(bytes, password)
  if (!file) return false
  // Whoever writes cross-reference streams counts bytes right, and these files are the longest to check.
  const sample = bytes.isWhole ? SAMPLE : FIRST_SAMPLE
  if (hasMisplacedObjects(file, file.hasXrefStream || !bytes.isWhole ? sample : undefined))
    return false
  // Without its password a file may keep its pages and labels to itself.
  return attempt(() => hasPageTree(file) && !labelRepairs(file).size) ?? true
}

/** PDFium follows page labels that lead in circles until its stack is full. */
function labelRepairs(file: SavedFile): Map<number, SavedObject> {
  const labels = file.dict(file.trailer.get('Root')).get('PageLabels')
  return nodesWithoutCircles(file, labels)
}

function opened(bytes: FileVersion | null, password: string): SavedFile | null {
  const file = bytes && attempt(() => openSaved(bytes, password))
  return file && attempt(() => file.leadsToCatalog()) && !file.hasDamagedSections ? file : null
}

const withPageTree = (file: SavedFile) =>
  hasPageTree(file) ? file : openSaved(withoutMissingPages(file), file.password)

/** With new cross-reference sections; null when there is no page in the file. */
function listed(bytes: FileVersion, password: string): SavedFile | null {
  const isHeaded = toText(bytes.subarray(0, HEADER.length)) === HEADER
  const headed = isHeaded ? bytes : FileVersion.of(joinPieces([`${HEADER}1.7\n`, bytes.whole()]))
  const complete = withNewSections(headed, password)
  return complete && opened(withCatalog(openSaved(complete, password)), password)
}

/** The file itself when nothing in it is damaged; null when it is beyond repair. */
export function repairedFile(
  engine: PdfEngine,
  bytes: FileVersion,
  password: string
): FileVersion | null {
  const inOrder = opened(bytes, password)
  const found =
    inOrder && !hasMisplacedObjects(inOrder) ? inOrder : attempt(() => listed(bytes, password))
  const file = found && (attempt(() => withPageTree(found)) ?? found)
  if (!file) return attempt(() => writtenByPdfium(engine, bytes, password).bytes) ?? null
  const labels = attempt(() => labelRepairs(file)) ?? []
  const objects = new Map(labels)
  const odd = oddObjects(file).filter(num => !objects.has(num))
  // What PDFium reads is what was shown.
  const shown = odd.length
    ? attempt(() => writtenByPdfium(engine, file.bytes, password))
    : undefined
  for (const num of odd) {
    const object = attempt(() => file.object(num))
    // Its objects are looked at one by one.
    if (object && CONTAINERS.includes(String(file.dict(object.value).get('Type')))) continue
    const seen = shown?.object(num)
    if (seen && seen.value !== 'null') objects.set(num, seen)
    else if (object !== null) objects.set(num, object ?? { value: 'null' })
  }
  const result = objects.size
    ? (attempt(() => file.updatedWith(objects)) ?? writtenByPdfium(engine, bytes, password).bytes)
    : file.bytes
  const isWorse =
    !attempt(() => promisesTooMany(found)) &&
    pagesShown(engine, result, password) < pagesShown(engine, bytes, password)
  return isWorse ? writtenByPdfium(engine, bytes, password).bytes : result
}

/** How many pages PDFium finds in a file. */
function pagesShown(engine: PdfEngine, bytes: FileVersion, password: string): number {
  return (
    attempt(() =>
      withTempDoc(engine, bytes, password, docPtr => {
        const { m, mem } = engine
        const pages = Array.from({ length: m.FPDF_GetPageCount(docPtr) }, (_, page) => page)
        const isThere = (page: number, ptr: number) => m.FPDF_GetPageSizeByIndexF(docPtr, page, ptr)
        return mem.with(8, ptr => pages.filter(page => isThere(page, ptr)).length)
      })
    ) ?? 0
  )
}

const CONTAINERS = ['/ObjStm', '/XRef']

function writtenByPdfium(engine: PdfEngine, bytes: FileVersion, password: string): SavedFile {
  const written = withTempDoc(engine, bytes, password, docPtr => engine.write(docPtr))
  return openSaved(FileVersion.of(written), password)
}
