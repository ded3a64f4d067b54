// What people should know about a document before they work with it, read without parsing page content.

import { byName } from '../../common/by-name'
import { lookInto } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, textIfString } from '../file/pdf-syntax'
import { type Loss, lossOf } from '../file/saving'
import type { OpenDocument } from '../open-document'
import { pageNumbers } from '../pages/page-order'
import { xmpPacket } from './extras'

export type CjkLanguage = 'SC' | 'TC' | 'JP' | 'KR'

export interface PdfaClaim {
  part: number
  /** In capitals; empty when the file names none. */
  conformance: string
}

export interface OpeningFacts {
  /** What is missing of a damaged file. */
  loss: Loss | null
  pdfa: PdfaClaim | null
  /** There are 3D annotations on the first pages. */
  models: boolean
  /** The first pages with a font for such text that is not in the file. */
  cjk: { page: number; language: CjkLanguage }[]
}

const MODEL_PAGES = 60
const CJK_PAGES = 10

export function openingFacts(doc: OpenDocument): OpeningFacts {
  const numbers = pageNumbers(doc).slice(0, MODEL_PAGES)
  // Somebody may have written the first comment already.
  const look = (file: EditedFile): Omit<OpeningFacts, 'loss'> => {
    const pages = numbers.map(num => file.dict(new Ref(num)))
    return {
      models: pages.some(page =>
        file
          .list(page.get('Annots'))
          .some(annot => file.resolve(file.dict(annot).get('Subtype')) === '/3D')
      ),
      cjk: pages.slice(0, CJK_PAGES).flatMap((dict, page) => {
        const language = missingCjk(file, dict)
        return language ? [{ page, language }] : []
      }),
      // Last, because PDFium may have to decode it.
      pdfa: pdfaClaim(xmpPacket(file))
    }
  }
  return { loss: lossOf(doc), ...lookInto(doc, look, true) }
}

/** The PDF/A identification in an XMP packet (ISO 19005-1, 6.7.11): attributes or elements. */
function pdfaClaim(xmp: string): PdfaClaim | null {
  const stated = (name: string, value: string) => {
    const found = new RegExp(`pdfaid:${name}(?:\\s*=\\s*["']|>\\s*)(${value})\\s*["'<]`).exec(xmp)
    return found?.[1] ?? ''
  }
  const part = stated('part', '\\d')
  return part
    ? { part: Number(part), conformance: stated('conformance', '[A-Za-z]').toUpperCase() }
    : null
}

/** By the character collection of a CID font (ISO 32000-1, 9.7.3). */
const COLLECTIONS = byName<CjkLanguage>({
  Japan1: 'JP',
  Korea1: 'KR',
  KR: 'KR',
  GB1: 'SC',
  CNS1: 'TC'
})

function missingCjk(file: EditedFile, page: PdfDict): CjkLanguage | undefined {
  // A set's loop also visits what is added meanwhile, and nothing twice.
  const all = new Set([file.dict(file.inherited(page, 'Resources'))])
  for (const resources of all) {
    for (const font of file.dict(resources.get('Font')).values()) {
      const language = languageOf(file, font)
      if (language) return language
    }
    for (const xobject of file.dict(resources.get('XObject')).values()) {
      const inner = file.dict(file.dict(xobject).get('Resources'))
      if (inner.size) all.add(inner)
    }
  }
  return undefined
}

/** None for a font that is in the file. */
function languageOf(file: EditedFile, font: PdfValue): CjkLanguage | undefined {
  const [descendant] = file.list(file.dict(font).get('DescendantFonts'))
  const dict = file.dict(descendant)
  const descriptor = file.dict(dict.get('FontDescriptor'))
  if (!dict.size || ['FontFile', 'FontFile2', 'FontFile3'].some(key => descriptor.has(key)))
    return undefined
  const ordering = file.resolve(file.dict(dict.get('CIDSystemInfo')).get('Ordering'))
  return COLLECTIONS.get(textIfString(ordering))
}
