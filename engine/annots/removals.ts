// Removing all annotations of a kind from the whole document.
import { editDocument } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { pageRefs } from '../file/page-tree'
import { type PdfValue, Ref } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { pageNumbers } from '../pages/page-order'
import { removeTags } from '../pages/page-tags'

const LINK = '/Link'
const FIELD = '/Widget'

/** Removes everything that isn't a link or a form field; answers how many. */
export function removeAllComments(host: EngineHost, id: string): number {
  return removeWhere(host, id, kind => kind !== LINK && kind !== FIELD)
}

export function removeLinks(host: EngineHost, id: string): number {
  return removeWhere(host, id, kind => kind === LINK)
}

function removeWhere(
  host: EngineHost,
  id: string,
  concerned: (kind: PdfValue | undefined) => boolean
): number {
  const numbers = pageNumbers(host, id)
  const remove = (file: EditedFile) => {
    const removed = pageRefs(file, numbers).flatMap(page => {
      const dict = file.dict(page)
      const annots = file.list(dict.get('Annots'))
      const gone = annots.filter(annot => concerned(file.dict(annot).get('Subtype')))
      if (gone.length) {
        const left = annots.filter(annot => !gone.includes(annot))
        file.set(page.num, new Map(dict).set('Annots', left))
      }
      // Damaged files list some that they don't have.
      return gone.filter(annot => file.dict(annot).size)
    })
    removeTags(file, removed)
    // Something else may still refer to them, and would keep what they say in the file.
    for (const annot of removed) if (annot instanceof Ref) file.set(annot.num, 'null')
    return removed.length
  }
  return editDocument(host, id, remove, true)
}
