// Page-piece dictionaries (ISO 32000-1, 14.5): the private data that programs keep to edit a file again.
import { editDocument } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { pageRefs } from '../file/page-tree'
import { Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pageNumbers } from '../pages/page-order'

/** Removes them from the catalog and from every page. */
export function removePieceInfo(doc: OpenDocument): true {
  const numbers = pageNumbers(doc)
  const remove = (file: EditedFile) => {
    for (const owner of [file.trailer.get('Root'), ...pageRefs(file, numbers)]) {
      const dict = new Map(file.dict(owner))
      if (owner instanceof Ref && dict.delete('PieceInfo')) file.set(owner.num, dict)
    }
  }
  editDocument(doc, remove, true)
  return true
}
