// Some producers give all pages one resource dictionary. A page that leaves its document must not take
// the other pages' images and forms along: they would bloat the file, and could be read from it.
import { ContentScanner } from '../content/content-scanner'
import { decodeName, type EditedFile } from '../file/edited-file'
import type { PdfDict, PdfValue } from '../file/pdf-syntax'

/** The page, with its inherited entries, without the XObjects that its content streams never paint. */
export function withUsedXObjects(file: EditedFile, page: PdfDict): PdfDict {
  const resources = file.dict(page.get('Resources'))
  const xobjects = file.dict(resources.get('XObject'))
  if (!xobjects.size) return page
  const painted = new Set<string>()
  for (const scanner = new ContentScanner(file.joined(page.get('Contents'))); scanner.next(); )
    if (scanner.op === 'Do') painted.add(decodeName(scanner.operand().slice(1)))
  const used = new Map([...xobjects].filter(([name]) => painted.has(decodeName(name))))
  // ISO 32000-1, 7.8.3: forms and Type 3 fonts without resources of their own use the page's.
  const borrows = (value: PdfValue) => {
    const dict = file.dict(value)
    return ['/Form', '/Type3'].includes(String(dict.get('Subtype'))) && !dict.has('Resources')
  }
  const users = [...used.values(), ...file.dict(resources.get('Font')).values()]
  if (used.size === xobjects.size || users.some(borrows)) return page
  return new Map(page).set('Resources', new Map(resources).set('XObject', used))
}
