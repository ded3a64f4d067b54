// Turns a whole document grey: all that its pages, comments and form fields paint, and the colours from
// which viewers draw comments and fields anew.
import { putChanges, readableFile } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import {
  decimal,
  hexString,
  type PdfDict,
  type PdfValue,
  Ref,
  stringBytes
} from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'
import { pagesIn } from './conversion'
import { isGray, rgbOf } from './converter'
import { Recoloring, type Tally } from './recoloring'
import { grayTargets, luma } from './targets'

export interface GrayReport {
  /** Whether there was any colour; without one the document stays as it is. */
  hadColor: boolean
  /** How many of each kind keep their colours, because they can't be converted. */
  kept: Tally['failed']
}

export async function grayscale(doc: OpenDocument, progress?: number): Promise<GrayReport> {
  const file = readableFile(doc)
  let hadColor = false
  const noteColor = () => {
    hadColor = true
  }
  const pages = pagesIn(file)
  for (const page of pages)
    for (const annot of file.items(file.dict(page).get('Annots')))
      grayEntries(file, annot, noteColor)
  grayEntries(file, file.catalog.get('AcroForm'), noteColor)
  const recoloring = new Recoloring(doc.engine, file, grayTargets(noteColor), pacer(doc, progress))
  const { failed } = await recoloring.run(pages, file.trailer.get('Root')!, () => hadColor)
  if (hadColor) putChanges(doc, file)
  return { hadColor, kept: failed }
}

/** The colours of an annotation, a field or a form that its appearance streams are made from. */
function grayEntries(file: EditedFile, ref: PdfValue | undefined, noteColor: () => void): void {
  if (!(ref instanceof Ref)) return
  const old = file.dict(ref)
  const dict = new Map(old)
  grayArrays(file, dict, ['C', 'IC'], noteColor)
  const look = new Map(file.dict(old.get('MK')))
  if (grayArrays(file, look, ['BC', 'BG'], noteColor)) dict.set('MK', look)
  const text = file.resolve(old.get('DA'))
  if (typeof text === 'string') {
    const operations = stringBytes(text)
    const gray = operations.replace(COLOR_OPERATION, (operation, numbers: string) => {
      const level = grayOf(numbers.trim().split(/\s+/).map(Number), noteColor)
      return level === null ? operation : `${decimal(level)} g`
    })
    if (gray !== operations) dict.set('DA', hexString(gray))
  }
  if ([...dict].some(([key, value]) => old.get(key) !== value)) file.set(ref.num, dict)
}

/** "1 0 0 rg" or "0 1 1 0 k" in a default appearance string. */
const COLOR_OPERATION = /((?:[-+.\d]+\s+){3,4})(?:rg|k)(?!\S)/g

function grayArrays(
  file: EditedFile,
  dict: PdfDict,
  keys: string[],
  noteColor: () => void
): boolean {
  let isChanged = false
  for (const key of keys) {
    const level = grayOf(file.numbers(dict.get(key)), noteColor)
    if (level === null) continue
    dict.set(key, new Array(3).fill(decimal(level)))
    isChanged = true
  }
  return isChanged
}

/** Null for what is grey, or no colour. */
function grayOf(color: number[], noteColor: () => void): number | null {
  const rgb = color.length === 4 ? rgbOf(color) : color
  if (rgb.length !== 3 || isGray(rgb)) return null
  noteColor()
  return luma(rgb)[0]
}
