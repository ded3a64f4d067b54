// The answers in an FDF file (ISO 32000-1, 12.7.7.3.2).
import type { FieldValue } from '../../common/forms/form-types'
import { loadFdf } from '../file/fdf'
import type { PdfDict, PdfValue } from '../file/pdf-syntax'
import { emptyFile } from '../pages/new-pdf'
import type { PdfEngine } from '../pdf-engine'
import { textOf } from './field-tree'

/** By fully qualified name; none when the bytes are no FDF. */
export function fdfValues(engine: PdfEngine, bytes: Uint8Array): Map<string, FieldValue> {
  const file = emptyFile(engine)
  const values = new Map<string, FieldValue>()
  const seen = new Set<PdfDict>()
  const visit = (node: PdfValue, above: string) => {
    const field = file.dict(node)
    if (seen.has(field)) return
    seen.add(field)
    const name = [above, textOf(file, field.get('T'))].filter(Boolean).join('.')
    const texts = file.items(field.get('V')).map(item => textOf(file, item))
    if (field.has('V')) values.set(name, texts.length > 1 ? texts : (texts[0] ?? ''))
    for (const kid of file.list(field.get('Kids'))) visit(kid, name)
  }
  for (const root of file.list(loadFdf(file, bytes).get('Fields'))) visit(root, '')
  return values
}
