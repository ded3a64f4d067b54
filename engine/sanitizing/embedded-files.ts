// Removing a document's attached files (ISO 32000-1, 7.11.4).
import { changeCatalog } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { nameTreeEntries } from '../file/name-tree'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { changeEveryDict } from './dictionaries'

/**
 * Removes the files of the /EmbeddedFiles name tree and the associated files (/AF) of any object, and
 * answers how many. FileAttachment annotations are left to `removeFromPages`.
 */
export function removeEmbeddedFiles(file: EditedFile): number {
  const tree = file.dict(file.catalog.get('Names')).get('EmbeddedFiles')
  const specifications: PdfValue[] = nameTreeEntries(file, tree).map(([, value]) => value)
  if (tree !== undefined) changeCatalog(file, ['Names'], names => names.delete('EmbeddedFiles'))
  changeCatalog(file, [], catalog => {
    catalog.delete('Collection')
    if (catalog.get('PageMode') === '/UseAttachments') catalog.delete('PageMode')
  })
  const unlink = (dict: PdfDict) => {
    specifications.push(...file.items(dict.get('AF')))
    dict.delete('AF')
  }
  changeEveryDict(file, unlink, ['AF'])
  const files = new Set(specifications.map(value => file.dict(value)).filter(({ size }) => size))
  // Something else may still refer to them, such as an action that opens one.
  for (const specification of files)
    for (const stream of file.dict(specification.get('EF')).values())
      if (stream instanceof Ref) file.set(stream.num, 'null')
  for (const value of specifications)
    if (value instanceof Ref && file.dict(value).has('EF')) file.set(value.num, 'null')
  return files.size
}
