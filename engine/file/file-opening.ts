// How PDFium gets a file: damage that it doesn't see, or that would mislead it, is repaired first.
import { attempt } from '../attempt'
import { codedError } from '../coded-error'
import { removeEmptyStrings } from '../content/empty-strings'
import { noPages, type PageReading, readPages } from '../pages/page-reading'
import type { PdfEngine } from '../pdf-engine'
import { type ArrivingFile, needsWhole } from './arriving-file'
import { EditedFile } from './edited-file'
import { fromHeader, isInOrder, repairedFile } from './file-repair'
import { FileVersion } from './file-version'
import { type Origin, originOf } from './origin'
import { openSaved } from './saved-file'
import { readSignatureFields } from './signature-fields'

/** A file that PDFium has open, before a document takes it. */
export interface OpenedFile {
  origin: Origin
  file: FileVersion
  docPtr: number
  password: string
  count: number
  read: PageReading
  /** Nobody knows yet whether all its objects can be read. */
  isUnproven?: boolean
}

/** Opens a file, of whose pages the first ones are read. Whoever gets it closes it in PDFium. */
export function openFile(
  engine: PdfEngine,
  file: FileVersion,
  password: string,
  read = noPages(),
  firstPages = Number.POSITIVE_INFINITY
): OpenedFile {
  const { m, mem, files } = engine
  const docPtr = files.open(file, password)
  try {
    if (!docPtr) throw openingError(m.FPDF_GetLastError(), password)
    const count = m.FPDF_GetPageCount(docPtr)
    if (count <= 0) throw openingError(BAD_FORMAT, password)
    readPages(m, mem, docPtr, read, Math.min(count, firstPages))
    return { file, docPtr, password, count, read, origin: originOf(file) }
  } catch (error) {
    if (docPtr) m.FPDF_CloseDocument(docPtr)
    throw error
  }
}

/** Opens a user's file, or what it can be repaired to. */
export function openOrRepair(
  engine: PdfEngine,
  content: Uint8Array | ArrayBuffer | ArrivingFile,
  password: string,
  firstPages: number
): OpenedFile {
  const given = FileVersion.of(content)
  const file = fromHeader(given)
  const open = (version: FileVersion) => {
    const opened = openFile(engine, version, password, noPages(), firstPages)
    opened.origin.isUnchanged = true
    return opened
  }
  const openRepaired = (result: FileVersion, isSound = result === file) => {
    const opened = open(result)
    opened.origin.repair = { damaged: given, result, isSound }
    return opened
  }
  if (isInOrder(file, password))
    try {
      const shown = withoutEmptyStrings(engine, file, password)
      const opened = shown === given ? open(given) : openRepaired(shown, true)
      opened.isUnproven = true
      if (engine.m.FPDF_DocumentHasValidCrossReferenceTable(opened.docPtr)) return opened
      engine.m.FPDF_CloseDocument(opened.docPtr)
    } catch (error) {
      if ((error as { code?: string }).code !== 'format') throw error
    }
  if (!given.isWhole) throw needsWhole()
  const result = repairIfPossible(engine, file, password)
  return result ? openRepaired(result) : open(given)
}

/** Without what would make PDFium show text in the wrong place. A signed file stays as it is. */
function withoutEmptyStrings(engine: PdfEngine, version: FileVersion, password: string) {
  const mended = attempt(() => {
    const file = new EditedFile(engine, version, password)
    if (!version.isWhole || !removeEmptyStrings(file)) return version
    const isSigned = readSignatureFields(openSaved(version, password)).signatures.length > 0
    return isSigned ? version : file.update()
  })
  return mended ?? version
}

function repairIfPossible(
  engine: PdfEngine,
  file: FileVersion,
  password: string
): FileVersion | null {
  try {
    return repairedFile(engine, file, password)
  } catch {
    // Opening it as it is says what is wrong with it.
    return null
  }
}

/** PDFium's reasons for not opening a file. */
const BAD_FORMAT = 3
const BAD_PASSWORD = 4
const BAD_SECURITY = 5

function openingError(code: number, password: string): Error {
  if (code === BAD_PASSWORD)
    return codedError(
      password ? 'The password is not correct.' : 'This PDF needs a password to open.',
      'password'
    )
  if (code === BAD_FORMAT) return badFormat()
  if (code === BAD_SECURITY)
    return codedError(
      'Vellumora could not open this file. It has a kind of protection that Vellumora does not know.',
      'security'
    )
  return new Error('Vellumora could not open this file. It may be damaged.')
}

export const badFormat = () =>
  codedError('This file is not a PDF, or it is damaged beyond repair.', 'format')
