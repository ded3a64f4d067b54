// The signature fields of a form, at any depth of the field tree (ISO 32000-1, 12.7.4.5 and 12.8).
// PDFium looks only at the top level.
import type { SignatureInfo } from '../types'
import { decodeName } from './edited-file'
import { type PdfDict, type PdfValue, Ref, stringBytes, textOfString, toBytes } from './pdf-syntax'
import type { SavedFile } from './saved-file'

export interface SignatureFields {
  /** Signed or not. */
  count: number
  signatures: SignatureInfo[]
}

export function readSignatureFields(file: SavedFile): SignatureFields {
  const found: SignatureFields = { count: 0, signatures: [] }
  const seen = new Set<number>()
  const visit = (node: PdfValue, inherited: PdfValue | undefined): void => {
    if (node instanceof Ref) {
      if (seen.has(node.num)) return
      seen.add(node.num)
    }
    const field = file.dict(node)
    const type = file.resolve(field.get('FT')) ?? inherited
    const kids = file.list(field.get('Kids'))
    // Kids without a name are the field's widgets. With any other a signature is none to most readers, and must
    // not vanish from the list for that.
    const isGroup = type !== '/Sig' || kids.some(kid => file.dict(kid).has('T'))
    if (isGroup) for (const kid of kids) visit(kid, type)
    if (isGroup && !(type === '/Sig' && file.dict(field.get('V')).has('Contents'))) return
    found.count++
    for (const kid of kids) if (kid instanceof Ref) seen.add(kid.num)
    const holder = [field, ...kids.map(kid => file.dict(kid))].find(dict => dict.has('V'))
    const value = holder?.get('V')
    if (value instanceof Ref) seen.add(value.num)
    const signature = readSignature(file, file.dict(value))
    if (signature.contents.length) found.signatures.push(signature)
  }
  const form = file.dict(file.dict(file.trailer.get('Root')).get('AcroForm'))
  for (const field of file.list(form.get('Fields'))) visit(field, undefined)
  for (const widget of appendedWidgets(file, seen)) visit(widget, undefined)
  return found
}

/** Enough for the updates of several signers, without making a long document slow to open. */
const MAX_APPENDED = 500

/** Some signers put their widget on its page but not into the field tree; other readers still count it. */
function appendedWidgets(file: SavedFile, seen: Set<number>): Ref[] {
  if (!file.trailer.has('Prev')) return []
  const isOnItsPage = ({ num }: Ref, widget: PdfDict) =>
    file
      .list(file.dict(widget.get('P')).get('Annots'))
      .some(annot => annot instanceof Ref && annot.num === num)
  return file
    .numbersFrom(0, MAX_APPENDED)
    .filter(num => !seen.has(num))
    .map(num => new Ref(num))
    .filter(ref => file.dict(ref).get('FT') === '/Sig' && isOnItsPage(ref, file.dict(ref)))
}

function readSignature(file: SavedFile, signature: PdfDict): SignatureInfo {
  const token = (key: string) => {
    const value = file.resolve(signature.get(key))
    return typeof value === 'string' && value !== 'null' ? value : ''
  }
  const reason = textOfString(token('Reason'))
  const time = textOfString(token('M'))
  return {
    contents: toBytes(stringBytes(token('Contents'))),
    byteRange: file.list(signature.get('ByteRange')).map(item => Number(file.resolve(item))),
    subFilter: decodeName(token('SubFilter').slice(1)),
    ...(reason && { reason }),
    ...(time && { time }),
    docMDP: certificationLevel(file, signature)
  }
}

/** The /P of the DocMDP transform, which is 2 unless stated; 0 for a signature that doesn't certify. */
function certificationLevel(file: SavedFile, signature: PdfDict): number {
  const docMdp = file
    .list(signature.get('Reference'))
    .map(reference => file.dict(reference))
    .find(reference => file.resolve(reference.get('TransformMethod')) === '/DocMDP')
  if (!docMdp) return 0
  const level = Number(file.resolve(file.dict(docMdp.get('TransformParams')).get('P')) ?? 2)
  return level >= 1 && level <= 3 ? level : 0
}
