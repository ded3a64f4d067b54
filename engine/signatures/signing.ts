// The incremental update that holds the place for a signature (ISO 32000-1, 12.8).

import { FIELD } from '../../common/annot-subtypes'
import { digest } from '../../common/crypto/keys'
import { fieldsLockedBy, lockFields, lockOf } from '../fields/field-lock'
import { type Field, fieldEntry, walkFields } from '../fields/field-tree'
import { fillForm } from '../fields/open-form'
import { completeAppearances } from '../fields/undrawn-fields'
import { changeCatalog, changeDict } from '../file/document-edit'
import { dictionary, EditedFile } from '../file/edited-file'
import { compacted } from '../file/loaded-file'
import { pdfDate } from '../file/pdf-dates'
import {
  decimal,
  type PdfDict,
  type PdfValue,
  Ref,
  textString,
  toBytes,
  toText
} from '../file/pdf-syntax'
import { openSaved } from '../file/saved-file'
import { savedFile, wasDamaged } from '../file/saving'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import { type SignatureLook, signatureAppearance } from './signature-appearance'

export interface SignatureSpec {
  page: number
  /** In PDF user space; an invisible signature has none. */
  rect?: [x1: number, y1: number, x2: number, y2: number]
  /** The partial name of a new field. */
  name: string
  /** The page's rotation in degrees. */
  rot?: number
  look?: SignatureLook
  /** The full name of an empty signature field, to be signed in place of a new one. */
  existing?: string
  sign: {
    name: string
    reason?: string
    location?: string
    contact?: string
    time: Date
    /** The DocMDP level. */
    certify?: 1 | 2 | 3
  }
}

/** A whole file that lacks only the signature value. */
interface PreparedSignature {
  bytes: Uint8Array
  /** From the "<" of /Contents to just after its ">". */
  contentsAt: [start: number, end: number]
  /** SHA-256 of all bytes but those. */
  digest: Uint8Array
}

/** In bytes. */
const SIGNATURE_SPACE = 16_384
const BYTE_RANGE_PLACEHOLDER = '[0 0000000000 0000000000 0000000000]'
const PRINT_AND_LOCKED = 132
const SIGNATURES_EXIST_AND_APPEND_ONLY = 3

/** The document as it would be saved, with one more update for a signature. The document stays as it is. */
export async function prepareSignature(
  doc: OpenDocument,
  spec: SignatureSpec,
  incremental: boolean
): Promise<PreparedSignature> {
  return reserveSpace(withOwnLooks(doc, () => withSignature(doc, spec, incremental)))
}

export async function reserveSpace({
  file,
  signature
}: UnfinishedFile): Promise<PreparedSignature> {
  const version = file.update()
  const { at } = openSaved(version).entryOf(signature.num) as { at: number }
  const bytes = version.copy()
  const head = toText(bytes.subarray(at, at + 400))
  const rangeAt = head.indexOf(BYTE_RANGE_PLACEHOLDER)
  if (rangeAt < 0) throw new Error('Vellumora lost track of the signature space.')
  const start = at + head.indexOf('<', rangeAt)
  const end = start + 2 * SIGNATURE_SPACE + 2
  const byteRange = `[0 ${start} ${end} ${bytes.length - end}]`
  bytes.set(toBytes(byteRange.padEnd(BYTE_RANGE_PLACEHOLDER.length)), at + rangeAt)
  const signed = await digest('SHA-256', bytes.subarray(0, start), bytes.subarray(end))
  return { bytes, contentsAt: [start, end], digest: signed }
}

/** Readers draw the fields of some forms each in their own way, and once it is signed, that can't be mended. */
function withOwnLooks<Result>(doc: OpenDocument, work: () => Result): Result {
  const [before, file] = [doc.snapshot(), doc.version()]
  try {
    fillForm(doc, completeAppearances)
    return work()
  } finally {
    if (doc.version() !== file) doc.restore(before)
    doc.snapshots.drop(before)
  }
}

interface UnfinishedFile {
  file: EditedFile
  signature: Ref
}

export function withSignature(
  doc: OpenDocument,
  spec: SignatureSpec,
  incremental: boolean
): UnfinishedFile {
  const { engine, password } = doc
  const earlier = incremental ? doc.signatureFields().signatures : []
  if (earlier.some(({ docMDP }) => docMDP === 1))
    throw new Error('Its author has certified this PDF and allows no changes, not even signatures.')
  if (earlier.length && spec.sign.certify)
    throw new Error('Only the first signature of a PDF can certify it.')
  const isDamaged = wasDamaged(doc)
  if (earlier.length && isDamaged) throw new Error(DAMAGED_END)
  // Nothing can be appended to a damaged file, and without signatures nothing is lost by mending it.
  const saved = isDamaged
    ? compacted(engine, doc.version(), password)
    : savedFile(doc, { incremental })
  const file = new EditedFile(engine, saved, password)
  const empty = spec.existing === undefined ? undefined : takeField(file, spec.existing)
  const lock = empty && lockOf(file, empty)
  const signature = file.add(signatureDictionary(spec.sign, referencesOf(file, spec.sign, lock)))
  const field = empty ? showIn(engine, file, empty, spec) : addField(doc, file, spec)
  changeDict(file, field, [], dict => dict.set('V', signature))
  changeCatalog(file, ['AcroForm'], form => {
    const flags = Number(file.resolve(form.get('SigFlags'))) | SIGNATURES_EXIST_AND_APPEND_ONLY
    form.set('SigFlags', String(flags))
  })
  if (spec.sign.certify) changeCatalog(file, ['Perms'], perms => perms.set('DocMDP', signature))
  return { file, signature }
}

export const DAMAGED_END =
  'This PDF has a damaged end, so nothing can be added to it without breaking its signatures.'

/** /ByteRange comes first and /Contents next, which is where `prepareSignature` looks for them. */
function signatureDictionary(sign: SignatureSpec['sign'], references: PdfDict[]): PdfDict {
  const dict = dictionary({
    Type: '/Sig',
    Filter: '/Adobe.PPKLite',
    SubFilter: '/adbe.pkcs7.detached',
    ByteRange: BYTE_RANGE_PLACEHOLDER,
    Contents: `<${'0'.repeat(2 * SIGNATURE_SPACE)}>`,
    M: `(${pdfDate(sign.time)})`
  })
  if (references.length) dict.set('Reference', references)
  const { name, reason, location, contact } = sign
  const texts = { Name: name, Reason: reason, Location: location, ContactInfo: contact }
  for (const [key, text] of Object.entries(texts)) if (text) dict.set(key, textString(text))
  return dict.set('Prop_Build', dictionary({ App: dictionary({ Name: '/Vellumora' }) }))
}

/** What the signature forbids to change: DocMDP for the document, FieldMDP for the fields that it locks. */
function referencesOf(
  file: EditedFile,
  { certify }: SignatureSpec['sign'],
  lock?: PdfDict
): PdfDict[] {
  const reference = (method: string, params: Record<string, PdfValue>, more = {}) =>
    dictionary({
      Type: '/SigRef',
      TransformMethod: method,
      TransformParams: dictionary({ Type: '/TransformParams', ...params, V: '/1.2' }),
      ...more
    })
  const references = certify ? [reference('/DocMDP', { P: String(certify) })] : []
  if (!lock?.has('Action')) return references
  const params: Record<string, PdfValue> = { Action: file.resolve(lock.get('Action'))! }
  if (lock.has('Fields')) params.Fields = file.list(lock.get('Fields'))
  const data = { Data: file.trailer.get('Root')! }
  return [...references, reference('/FieldMDP', params, data)]
}

function appearanceOf(engine: PdfEngine, file: EditedFile, spec: SignatureSpec): PdfDict {
  const { rect, look, rot = 0 } = spec
  if (!rect || !look) return new Map()
  return dictionary({ AP: dictionary({ N: signatureAppearance(engine, file, look, rot) }) })
}

/** A new field that is its own widget. */
function addField(doc: OpenDocument, file: EditedFile, spec: SignatureSpec): Ref {
  const page = new Ref(
    doc.engine.m.EPDFDoc_GetPageObjectNumberByIndex(doc.forReading().docPtr, spec.page)
  )
  if (page.num <= 0 || !file.dict(page).size) throw new Error('That page is not in the file.')
  const entries = dictionary({
    Type: '/Annot',
    Subtype: '/Widget',
    FT: '/Sig',
    T: textString(spec.name),
    Rect: (spec.rect ?? [0, 0, 0, 0]).map(decimal),
    F: String(PRINT_AND_LOCKED),
    P: page
  })
  const widget = file.add(new Map([...entries, ...appearanceOf(doc.engine, file, spec)]))
  // Into a list of their own: pages may share one.
  changeDict(file, page, [], dict => dict.set('Annots', [...file.list(dict.get('Annots')), widget]))
  changeCatalog(file, ['AcroForm'], form =>
    form.set('Fields', [...file.list(form.get('Fields')), widget])
  )
  return widget
}

/** Finds the empty signature field of that name, and locks the fields that it says. */
function takeField(file: EditedFile, name: string): Field {
  const tree = walkFields(file, [])
  const field = tree.fields.get(name)
  if (field?.type !== FIELD.SIGNATURE)
    throw new Error('Vellumora could not find that signature field in the saved file.')
  if (file.dict(fieldEntry(file, field, 'V')).has('Contents'))
    throw new Error('That field is already signed.')
  lockFields(file, fieldsLockedBy(file, tree, field))
  return field
}

/** Gives the field's widget the appearance. */
function showIn(engine: PdfEngine, file: EditedFile, field: Field, spec: SignatureSpec): Ref {
  const [num] = field.nums
  changeDict(file, new Ref(field.widgets[0]?.num ?? num), [], dict => {
    for (const [key, value] of appearanceOf(engine, file, spec)) dict.set(key, value)
    dict.set('F', String(Number(file.resolve(dict.get('F'))) | PRINT_AND_LOCKED))
  })
  return new Ref(num)
}
