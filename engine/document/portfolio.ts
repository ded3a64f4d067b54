// Turning a new document of cover pages into a portfolio: one that opens with its attached files shown.

import { changeCatalog, changeDict, editDocument } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { embedFile } from '../file/file-specification'
import { pdfDate } from '../file/pdf-dates'
import { textString } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'

export interface BundledFile {
  name: string
  mime: string
  data: Uint8Array
  modified: Date
}

export function bundleFiles(doc: OpenDocument, title: string, files: BundledFile[]): true {
  const bundle = (file: EditedFile) => {
    const names = files.flatMap((bundled, i) => [
      // A name tree is sorted by its keys; numbers keep the files in the order of the cover page.
      textString(String(i + 1).padStart(String(files.length).length, '0')),
      embedFile(
        file,
        { ...bundled, description: bundled.name, modified: pdfDate(bundled.modified) },
        true
      )
    ])
    changeCatalog(file, ['Names'], trees =>
      trees.set('EmbeddedFiles', dictionary({ Names: names }))
    )
    changeCatalog(file, [], catalog => catalog.set('PageMode', '/UseAttachments'))
    changeDict(file, file.trailer.get('Info'), [], info => info.set('Title', textString(title)))
  }
  editDocument(doc, bundle, true)
  return true
}
