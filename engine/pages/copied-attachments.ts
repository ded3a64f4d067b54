// The embedded files of another PDF, added to the target's /EmbeddedFiles name tree.
import { changeCatalog } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { nameTreeEntries } from '../file/name-tree'
import { hexString, stringBytes, textOfString, textString } from '../file/pdf-syntax'
import type { ObjectCopier } from './copying/object-copier'

function embeddedFiles(file: EditedFile) {
  const tree = file.dict(file.catalog.get('Names')).get('EmbeddedFiles')
  return nameTreeEntries(file, tree).map(
    ([key, specification]) => [stringBytes(String(file.resolve(key))), specification] as const
  )
}

export function copyAttachments(copier: ObjectCopier): void {
  const { from, to } = copier
  const added = embeddedFiles(from)
  if (!added.length) return
  const all = new Map(embeddedFiles(to))
  for (const [wanted, specification] of added) {
    const name = textOfString(hexString(wanted))
    let key = wanted
    for (let n = 2; all.has(key); n++)
      key = stringBytes(textString(name.replace(/(\.[^.]*)?$/, ` (${n})$&`)))
    all.set(key, copier.copy(specification))
  }
  const Names = [...all.keys()].sort().flatMap(key => [hexString(key), all.get(key)!])
  changeCatalog(to, ['Names'], names => names.set('EmbeddedFiles', to.add(dictionary({ Names }))))
}
