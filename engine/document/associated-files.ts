// Associated files: embedded files that the catalog or a page also lists in /AF.
import { editDocument, readableFile } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { nameTreeEntries } from '../file/name-tree'
import { type PdfValue, Ref } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { pageNumbers } from '../pages/page-order'

/** The file specifications of the /EmbeddedFiles name tree, in order. */
export function embeddedFiles(host: EngineHost, id: string): PdfValue[] {
  const file = readableFile(host, id)
  const tree = file.dict(file.catalog.get('Names')).get('EmbeddedFiles')
  return nameTreeEntries(file, tree).map(([, specification]) => specification)
}

/** Removes these files from every /AF array, which would keep them in the document. */
export function forgetFiles(host: EngineHost, id: string, files: PdfValue[]): void {
  const gone = new Set(files.flatMap(file => (file instanceof Ref ? [file.num] : [])))
  const isLeft = (file: PdfValue) => !(file instanceof Ref && gone.has(file.num))
  const numbers = pageNumbers(host, id)
  const forget = (file: EditedFile) => {
    const { num } = file.trailer.get('Root') as Ref
    for (const owner of [num, ...numbers]) {
      const dict = file.dict(new Ref(owner))
      const named = file.list(dict.get('AF'))
      if (!named.every(isLeft)) file.set(owner, new Map(dict).set('AF', named.filter(isLeft)))
    }
  }
  editDocument(host, id, forget, true)
}
