// Pages whose lengths are in larger units than points (ISO 32000-1, 7.7.3.3: /UserUnit). PDFium ignores them.
import { readableFile } from '../file/document-edit'
import { Ref } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { pageNumbers } from './page-order'

/** How many points a unit has, for the pages on which that isn't 1. */
export function userUnits(host: EngineHost, id: string): Map<number, number> {
  const file = readableFile(host, id)
  const units = new Map<number, number>()
  for (const [page, num] of pageNumbers(host, id).entries()) {
    const unit = Number(file.resolve(file.dict(new Ref(num)).get('UserUnit')))
    if (unit > 0 && unit !== 1) units.set(page, unit)
  }
  return units
}
