// Embedded files: those of the document's /EmbeddedFiles name tree, and those of paper clip comments.
import { changeCatalog, editDocument, lookInto, readableFile } from '../file/document-edit'
import { decodeName, dictionary, type EditedFile } from '../file/edited-file'
import { embeddedData, embeddedStreams, fileNameIn } from '../file/file-specification'
import { nameTreeEntries } from '../file/name-tree'
import { parsePdfDate } from '../file/pdf-dates'
import {
  hexString,
  type PdfDict,
  type PdfValue,
  Ref,
  stringBytes,
  textIfString
} from '../file/pdf-syntax'

import { findAnnot } from '../media/media-annots'
import type { OpenDocument } from '../open-document'
import { pageNumbers } from '../pages/page-order'
import type { AttachmentInfo } from '../types'

/** A document's embedded file: its key in the name tree, and its file specification. */
type Attached = [key: PdfValue, specification: PdfValue]

/**
 * The order of these pairs gives the index by which callers name an attachment. Removing one
 * shifts those behind it, so an index counts only for the list it was read from.
 */
function attachedTo(file: EditedFile): Attached[] {
  return nameTreeEntries(file, file.dict(file.catalog.get('Names')).get('EmbeddedFiles'))
}

export function attachments(doc: OpenDocument): AttachmentInfo[] {
  const files = lookInto(doc, file =>
    attachedTo(file).map((attached, index) => ({ index, ...describe(file, attached) }))
  )
  // A size of 0 means unknown here. The streams are decoded only when at least one file has no
  // size; an empty list returns at once.
  if (files.every(({ size }) => size)) return files
  // A file needn't say how large it is.
  const file = readableFile(doc)
  const all = attachedTo(file)
  // Decodes the whole first stream just to count its bytes, and answers 0 if there is no stream.
  const sizeOf = (index: number) => {
    const stream = file.stream(embeddedStreams(file, all[index][1])[0])
    return stream ? file.decoded(stream).length : 0
  }
  // Both passes number the files by attachedTo, so it.index finds the same file in all. Sizes that
  // the file states are kept, not measured again.
  return files.map(it => ({ ...it, size: it.size || sizeOf(it.index) }))
}

function describe(file: EditedFile, [key, specification]: Attached): Omit<AttachmentInfo, 'index'> {
  const [stream] = embeddedStreams(file, specification)
  const entries = file.dict(stream)
  const params = file.dict(entries.get('Params'))
  const text = (dict: PdfDict, entry: string) => textIfString(file.resolve(dict.get(entry)))
  // A name is a string that begins with a slash: '/text#2Fcsv' loses it below and is then decoded
  // to 'text/csv'.
  const subtype = file.resolve(entries.get('Subtype'))
  const checksum = file.resolve(params.get('CheckSum'))
  return {
    name: fileNameIn(file, specification) || textIfString(file.resolve(key)),
    description: text(file.dict(specification), 'Desc'),
    mimeType: typeof subtype === 'string' ? decodeName(subtype.slice(1)) : '',
    size: Number(file.resolve(params.get('Size'))) || 0,
    creationDate: parsePdfDate(text(params, 'CreationDate')),
    checksum: typeof checksum === 'string' ? hexString(stringBytes(checksum)).slice(1, -1) : ''
  }
}

export function addAttachment(
  doc: OpenDocument,
  name: string,
  data: Uint8Array | ArrayBuffer,
  description = '',
  mimeType = ''
): true {
  const { m, mem } = doc.engine
  const docPtr = doc.forChange().docPtr
  // Copies a Uint8Array, but is only a view of an ArrayBuffer.
  const bytes = new Uint8Array(data)
  // Has to come before the entry is made, or an empty file would leave its name behind in the
  // document.
  if (!bytes.length) throw new Error('An empty file cannot be attached.')
  const file = mem.withUtf16(name, ptr => m.FPDFDoc_AddAttachment(docPtr, ptr))
  if (!file) throw new Error(`There is an attachment named "${name}" already.`)
  // The entry exists by now, though without data. A failure takes it out again before throwing, so
  // that the name is free for another try.
  if (!mem.withBytes(bytes, ptr => m.FPDFAttachment_SetFile(file, docPtr, ptr, bytes.length))) {
    m.FPDFDoc_DeleteAttachment(
      docPtr,
      attachments(doc).findIndex(it => it.name === name)
    )
    throw new Error('Vellumora could not attach that file.')
  }
  if (description) mem.withUtf16(description, ptr => m.EPDFAttachment_SetDescription(file, ptr))
  // The MIME type is an entry of the embedded file stream, which must exist first.
  if (mimeType) m.EPDFAttachment_SetSubtype(file, mimeType)
  return true
}

export function removeAttachment(doc: OpenDocument, { index }: { index: number }): true {
  const pages = pageNumbers(doc)
  const change = (file: EditedFile) => {
    // The tree is read again inside the change, and the index is checked against this state,
    // before anything is written.
    const all = attachedTo(file)
    const [, specification] = all[checked(all, index)]
    // Back to the flat list of a name tree: of three files, removing index 1 leaves [key0, file0,
    // key2, file2]. The result is one node, however many the tree had before.
    const Names = all.toSpliced(index, 1).flat()
    changeCatalog(file, ['Names'], trees => {
      if (Names.length) trees.set('EmbeddedFiles', file.add(dictionary({ Names })))
      else trees.delete('EmbeddedFiles')
    })
    forgetFile(file, pages, specification)
  }
  editDocument(doc, change, true)
  return true
}

/** Removes the file from every /AF array too (associated files), which would keep it in the document. */
function forgetFile(file: EditedFile, pages: number[], specification: PdfValue): void {
  // Only an indirect object can be shared by reference; a specification written directly into the
  // tree has no number to look for.
  if (!(specification instanceof Ref)) return
  const isLeft = (value: PdfValue) => !(value instanceof Ref && value.num === specification.num)
  // The catalog and the pages are the owners that are looked through.
  for (const owner of [(file.trailer.get('Root') as Ref).num, ...pages]) {
    const dict = file.dict(new Ref(owner))
    const named = file.list(dict.get('AF'))
    // Owners that don't name the file are left unwritten. The dictionary is copied first, so the
    // one that was read stays unchanged.
    if (!named.every(isLeft)) file.set(owner, new Map(dict).set('AF', named.filter(isLeft)))
  }
}

/**
 * Guards reading and removal alike against an index from an outdated list: with two files, 2 is
 * refused, and so is -1.
 */
function checked(all: Attached[], index: number): number {
  if (index >= 0 && index < all.length) return index
  throw new Error('That attachment is no longer in the document.')
}

export function attachmentData(doc: OpenDocument, { index }: { index: number }): Uint8Array {
  const file = readableFile(doc)
  const all = attachedTo(file)
  return embeddedData(file, all[checked(all, index)][1])
}

/** The file of a paper clip comment; null when there is none. */
export function fileAttachmentData(
  doc: OpenDocument,
  page: number,
  name: string
): { name: string; data: Uint8Array } | null {
  // Whether there is a file depends on its streams, not its name: a specification without a name
  // still gives its data, under an empty name.
  const { file, annot } = findAnnot(doc, page, name)
  const specification = annot.get('FS')
  if (!embeddedStreams(file, specification).length) return null
  return { name: fileNameIn(file, specification), data: embeddedData(file, specification) }
}
