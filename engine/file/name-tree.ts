// Name trees (ISO 32000-1, 7.9.6).
import type { EditedFile } from './edited-file'
import type { PdfValue } from './pdf-syntax'

/** The keys and values of a name tree, in order. */
export function nameTreeEntries(
  file: EditedFile,
  root: PdfValue | undefined
): [key: PdfValue, value: PdfValue][] {
  const entries: [PdfValue, PdfValue][] = []
  const seen = new Set<PdfValue>()
  const visit = (node: PdfValue | undefined) => {
    const dict = file.dict(node)
    // Damaged trees may go in circles.
    if (seen.has(dict)) return
    seen.add(dict)
    const names = file.list(dict.get('Names'))
    for (let i = 0; i + 1 < names.length; i += 2) entries.push([names[i], names[i + 1]])
    for (const kid of file.list(dict.get('Kids'))) visit(kid)
  }
  visit(root)
  return entries
}
