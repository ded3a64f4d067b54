// Copying a comment out of a document, and pasting it into the same or another one.
import { invert, type Matrix, multiply } from '../../common/matrix'
import { annotIndices } from '../annots/annot-removal'
import { dictionary, EditedFile } from '../file/edited-file'
import { pageCompleter } from '../file/page-tree'
import { pdfDate } from '../file/pdf-dates'
import { textString } from '../file/pdf-syntax'
import { pageToPdf } from '../geometry'
import type { EngineHost } from '../host'
import { ObjectCopier } from '../pages/copying/object-copier'
import { openDocument } from '../pages/copying/page-copies'
import { newPdf } from '../pages/new-pdf'
import type { PageGeometry, Point } from '../types'
import { addComments, copyOf, type Incoming } from './comment-copies'
import { commentsOn } from './comment-entries'

export interface CopiedComment {
  /** A PDF whose only page has the comment, then the others of its group. Replies stay behind. */
  pdf: Uint8Array
  /** Of the page that it came from. */
  geometry: PageGeometry
}

export function copyComment(
  host: EngineHost,
  id: string,
  page: number,
  name: string
): CopiedComment {
  const geometry = host.geo(id, page)
  const [index] = annotIndices(host, id, page, [{ id: name }])
  const { file, pages } = openDocument(host, id)
  const all = file.list(file.dict(pages[page]).get('Annots')).map(annot => file.dict(annot))
  const comment = all[index]
  if (!comment) throw new Error('That comment is no longer in the document.')
  const group = all.filter(
    dict => dict.get('RT') === '/Group' && file.dict(dict.get('IRT')) === comment
  )
  const pdf = newPdf(host, file, to => {
    const copier = new ObjectCopier(file, to)
    const annots = [comment, ...group].map(dict => to.add(copyOf(copier, dict)))
    copier.finish()
    return [to.add(pageCompleter(to)(dictionary({ Annots: annots })))]
  })
  return { pdf, geometry }
}

/** Pastes it upright, `offset` away from where it was on its own page. Answers the copy's id. */
export function pasteComment(
  host: EngineHost,
  id: string,
  page: number,
  comment: CopiedComment,
  offset: Point
): string {
  return repeatComment(host, id, comment, [{ page, offset }])[0]
}

/** Pastes it at all these places in one edit of the document. Answers the ids of the copies. */
export function repeatComment(
  host: EngineHost,
  id: string,
  { pdf, geometry }: CopiedComment,
  places: { page: number; offset: Point }[]
): string[] {
  const from = new EditedFile(host, pdf)
  const [carrier] = from.list(from.dict(from.catalog.get('Pages')).get('Kids'))
  const now = textString(pdfDate(new Date()))
  const entries = dictionary({ CreationDate: now, M: now })
  const batches = places.map(({ page, offset }) => {
    const moved = multiply(invert(toUserSpace(geometry)), [1, 0, 0, 1, offset.x, offset.y])
    const matrix = multiply(moved, toUserSpace(host.geo(id, page)))
    return commentsOn(from, carrier).map((annot, i): Incoming => {
      const parent = i ? '0' : undefined
      return { annot, page, name: crypto.randomUUID(), key: String(i), parent, matrix, entries }
    })
  })
  return addComments(host, id, from, ...batches).map(added => added.id)
}

/** From page space. */
function toUserSpace(geometry: PageGeometry): Matrix {
  const [e, f] = pageToPdf(geometry, 0, 0)
  const [[a, b], [c, d]] = [pageToPdf(geometry, 1, 0), pageToPdf(geometry, 0, 1)]
  return [Math.round(a - e), Math.round(b - f), Math.round(c - e), Math.round(d - f), e, f]
}
