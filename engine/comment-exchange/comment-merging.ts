// Bringing in the comments of another copy of the document.
import type { Matrix } from '../../common/matrix'
import type { EditedFile } from '../file/edited-file'
import { type PdfValue, Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'
import { openSource, ownSource } from '../pages/copying/page-copies'
import type { Bounds } from '../polygons'
import { type AddedComment, addComments, type Incoming } from './comment-copies'
import { commentsOn, textAt } from './comment-entries'

/** Pages whose sizes differ by no more than this share count as alike. */
const ALIKE = 0.01

export interface Arrivals {
  added: number
  /** Comments of the document that were changed in the copy since. */
  changed: number
}

export function counted(comments: AddedComment[]): Arrivals {
  const changed = comments.filter(({ isNewer }) => isNewer).length
  return { added: comments.length - changed, changed }
}

export async function mergeComments(
  doc: OpenDocument,
  pdf: Uint8Array,
  password = '',
  progress?: number
): Promise<Arrivals & { skippedPages: number }> {
  const pace = pacer(doc, progress)
  const { file, pages } = openSource(doc.engine, pdf, password)
  const own = ownSource(doc)
  const incoming: Incoming[] = []
  let skippedPages = 0
  for (const [page, ref] of pages.entries()) {
    await pace(page, pages.length)
    const comments = commentsOn(file, ref)
    if (page >= own.pages.length) skippedPages += comments.length
    if (page >= own.pages.length || !comments.length) continue
    const matrix = fitting(shownBox(file, ref), shownBox(own.file, own.pages[page]))
    for (const annot of comments) incoming.push(incomingOf(file, annot, page, matrix))
  }
  return { ...counted(addComments(doc, file, incoming)), skippedPages }
}

export function incomingOf(
  file: EditedFile,
  annot: PdfValue,
  page: number,
  matrix: Matrix
): Incoming {
  const dict = file.dict(annot)
  const name = textAt(file, dict, 'NM')
  const keyOf = (ref: Ref) => `${ref.num} R`
  const answered = dict.get('IRT')
  // In an FDF file, /IRT is the name of the other comment.
  const isRef = answered instanceof Ref && file.dict(answered).size > 0
  const parent = isRef ? keyOf(answered) : textAt(file, dict, 'IRT') || undefined
  return { annot, page, name, key: annot instanceof Ref ? keyOf(annot) : name, parent, matrix }
}

/** In user space, so that it doesn't matter whether a reviewer has turned the page. */
function shownBox(file: EditedFile, page: Ref): Bounds {
  const dict = file.dict(page)
  const box = file.inherited(dict, 'CropBox') ?? file.inherited(dict, 'MediaBox')
  return file.box(file.list(box).length === 4 ? box : ['0', '0', '612', '792'])
}

function fitting(from: Bounds, to: Bounds): Matrix {
  const ratios = [
    (to.right - to.left) / (from.right - from.left),
    (to.top - to.bottom) / (from.top - from.bottom)
  ]
  const differ = ratios.every(Number.isFinite) && ratios.some(ratio => Math.abs(ratio - 1) > ALIKE)
  const [x, y] = differ ? ratios : [1, 1]
  return [x, 0, 0, y, to.left - from.left * x, to.top - from.top * y]
}
