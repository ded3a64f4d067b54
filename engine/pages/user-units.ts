// Pages whose lengths are in larger units than points (ISO 32000-1, 7.7.3.3: /UserUnit). PDFium ignores them.
import { lookInto } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pageNumbers } from './page-order'

/** How many points a unit has, for the pages on which that isn't 1. */
export function userUnits(
  doc: OpenDocument,
  first = 0,
  end = Number.POSITIVE_INFINITY
): Map<number, number> {
  const numbers = pageNumbers(doc).slice(first, end)
  const unitsIn = (file: EditedFile) => {
    const units = new Map<number, number>()
    for (const [page, num] of numbers.entries()) {
      if (!file.mayMention(num, 'UserUnit')) continue
      const unit = Number(file.resolve(file.dict(new Ref(num)).get('UserUnit')))
      if (unit > 0 && unit !== 1) units.set(first + page, unit)
    }
    return units
  }
  // PDFium itself never changes them.
  return lookInto(doc, unitsIn, true)
}
