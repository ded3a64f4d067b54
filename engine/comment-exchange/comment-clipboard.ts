// Copying a comment out of a document, and pasting it into the same or another one.
import { invert, type Matrix, multiply } from '../../common/matrix'
import { annotIndices } from '../annots/annot-removal'
import { dictionary, EditedFile } from '../file/edited-file'
import { pageCompleter } from '../file/page-tree'
import { pdfDate } from '../file/pdf-dates'
import { textString } from '../file/pdf-syntax'
import { pageToPdf } from '../geometry'
import type { OpenDocument } from '../open-document'
import { ObjectCopier } from '../pages/copying/object-copier'
import { ownSource } from '../pages/copying/page-copies'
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

export function copyComment(doc: OpenDocument, page: number, name: string): CopiedComment {
  const geometry = doc.geo(page)
  const [index] = annotIndices(doc, page, [{ id: name }])
  const { file, pages } = ownSource(doc)
  const all = file.list(file.dict(pages[page]).get('Annots')).map(annot => file.dict(annot))
  const comment = all[index]
  if (!comment) throw new Error('That comment is no longer in the document.')
  const group = all.filter(
    dict => dict.get('RT') === '/Group' && file.dict(dict.get('IRT')) === comment
  )
  const pdf = newPdf(doc.engine, file, to => {
    const copier = new ObjectCopier(file, to)
    const annots = [comment, ...group].map(dict => to.add(copyOf(copier, dict)))
    copier.finish()
    return [to.add(pageCompleter(to)(dictionary({ Annots: annots })))]
  })
  return { pdf, geometry }
}

/** Pastes it upright, `offset` away from where it was on its own page. Answers the copy's id. */
export function pasteComment(
  doc: OpenDocument,
  page: number,
  comment: CopiedComment,
  offset: Point
): string {
  return repeatComment(doc, comment, [{ page, offset }])[0]
}

/** Pastes it at all these places in one edit of the document. Answers the ids of the copies. */
export function repeatComment(
  doc: OpenDocument,
  { pdf, geometry }: CopiedComment,
  places: { page: number; offset: Point }[]
): string[] {
  const from = new EditedFile(doc.engine, pdf)
  const [carrier] = from.list(from.dict(from.catalog.get('Pages')).get('Kids'))
  const now = textString(pdfDate(new Date()))
  const entries = dictionary({ CreationDate: now, M: now })
  const batches = places.map(({ page, offset }) => {
    const moved = multiply(invert(toUserSpace(geometry)), [1, 0, 0, 1, offset.x, offset.y])
    const matrix = multiply(moved, toUserSpace(doc.geo(page)))
    return commentsOn(from, carrier).map((annot, i): Incoming => {
      const parent = i ? '0' : undefined
      return { annot, page, name: crypto.randomUUID(), key: String(i), parent, matrix, entries }
    })
  })
  return addComments(doc, from, ...batches).map(added => added.id)
}

/** From page space. */
function toUserSpace(geometry: PageGeometry): Matrix {
  const [e, f] = pageToPdf(geometry, 0, 0)
  const [[a, b], [c, d]] = [pageToPdf(geometry, 1, 0), pageToPdf(geometry, 0, 1)]
  return [Math.round(a - e), Math.round(b - f), Math.round(c - e), Math.round(d - f), e, f]
}
