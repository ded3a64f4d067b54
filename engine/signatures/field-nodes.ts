// The dictionaries of a form's field tree by their object numbers, with what they inherit.
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, textOfString } from '../file/pdf-syntax'

/** A field, a widget, or both in one. */
export interface FieldNode {
  ref: Ref
  dict: PdfDict
  /** Fully qualified; a widget has its field's. */
  name: string
}

/** Depth first, a field before its kids. */
export function fieldNodes(file: EditedFile): Map<number, FieldNode> {
  const nodes = new Map<number, FieldNode>()
  const visit = (ref: PdfValue, above: string): void => {
    if (!(ref instanceof Ref) || nodes.has(ref.num) || !file.dict(ref).size) return
    const dict = file.dict(ref)
    const name = [above, textIn(file, dict.get('T'))].filter(Boolean).join('.')
    nodes.set(ref.num, { ref, dict, name })
    for (const kid of file.list(dict.get('Kids'))) visit(kid, name)
  }
  for (const field of file.list(file.dict(file.catalog.get('AcroForm')).get('Fields')))
    visit(field, '')
  return nodes
}

/** A text string's text; "" for any other value. */
export function textIn(file: EditedFile, value: PdfValue | undefined): string {
  const token = file.resolve(value)
  return typeof token === 'string' && /^[(<]/.test(token) ? textOfString(token) : ''
}

export const inheritedIn = (file: EditedFile, dict: PdfDict, key: string) =>
  file.resolve(file.inherited(dict, key))

export const isSignatureField = (file: EditedFile, dict: PdfDict): boolean =>
  inheritedIn(file, dict, 'FT') === '/Sig'
