// Changing entries of an annotation's dictionary that PDFium has no call for.

import { changeDict, editDocument } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { annotIndices } from './annot-removal'

/**
 * `change` gets a copy of the dictionary, and answers the one that takes its place; null leaves the document
 * as it is.
 */
export function changeAnnotDict(
  doc: OpenDocument,
  page: number,
  name: string,
  change: (dict: PdfDict, file: EditedFile) => PdfDict | null
): void {
  const { engine, docPtr } = doc.forChange()
  const [index] = annotIndices(doc, page, [{ id: name }])
  const pageRef = new Ref(engine.m.EPDFDoc_GetPageObjectNumberByIndex(docPtr, page))
  const write = (file: EditedFile) => {
    const list = file.dict(pageRef).get('Annots')
    const own = file.list(list)[index]
    const changed = change(new Map(file.dict(own)), file)
    if (!changed) return file.changed.clear()
    if (own instanceof Ref) return file.set(own.num, changed)
    const annots = file.list(list).with(index, changed)
    if (list instanceof Ref) file.set(list.num, annots)
    else changeDict(file, pageRef, [], dict => dict.set('Annots', annots))
  }
  editDocument(doc, write, true)
}
