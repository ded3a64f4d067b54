// Turning a page's content level about the page's centre, and its annotations with it.
import { apply, type Matrix, multiply } from '../../common/matrix'
import { moveObject, objectsOf } from '../content/loaded-page'
import { editPage } from '../content/page-edit'
import { editDocument } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { pageRefs } from '../file/page-tree'
import { decimal, type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { pageToPdf } from '../geometry'
import type { OpenDocument } from '../open-document'
import { pageNumbers } from '../pages/page-order'
import { movedGeometry, transformedPoints } from '../pages/transformed-annots'
import { type Bounds, boundsOf, rectangle } from '../polygons'
import type { PageGeometry } from '../types'

export interface CrookedPage {
  page: number
  /** Its skew in degrees, clockwise. */
  angle: number
}

/** The rotation in PDF user space that undoes the skew. */
function levelling(geo: PageGeometry, angle: number): Matrix {
  const [x, y] = pageToPdf(geo, geo.w / 2, geo.h / 2)
  const [cos, sin] = [Math.cos((angle * Math.PI) / 180), Math.sin((angle * Math.PI) / 180)]
  return multiply([1, 0, 0, 1, -x, -y], [cos, sin, -sin, cos, x, y])
}

/** Answers whether the page had anything to turn. */
export function levelContent(doc: OpenDocument, { page, angle }: CrookedPage): boolean {
  const matrix = levelling(doc.geo(page), angle)
  return editPage(doc, page, ctx => {
    const objects = objectsOf(doc.engine, ctx)
    for (const object of objects) moveObject(doc.engine, ctx, object, matrix)
    return objects.length > 0
  })
}

/** Moves annotations as `levelContent` moved what they mark: a redaction mark must cover the same words. */
export function levelAnnots(doc: OpenDocument, pages: CrookedPage[]): true {
  const numbers = pageNumbers(doc)
  const turns = pages.map(({ page, angle }) => [page, levelling(doc.geo(page), angle)] as const)
  const level = (file: EditedFile) => {
    const refs = pageRefs(file, numbers)
    for (const [page, matrix] of turns) {
      const dict = file.dict(refs[page])
      const annots = file.list(dict.get('Annots')).map(annot => {
        if (!file.dict(annot).has('Rect')) return annot
        const turned = turnedAnnot(file, file.dict(annot), matrix)
        if (!(annot instanceof Ref)) return turned
        file.set(annot.num, turned)
        return annot
      })
      if (annots.length) file.set(refs[page].num, new Map(dict).set('Annots', annots))
    }
  }
  editDocument(doc, level, true)
  return true
}

/** These trace the content. The others (notes, text boxes, stamps, fields) were level and stay so. */
const TRACING =
  /^\/(Highlight|Underline|Squiggly|StrikeOut|Redact|Ink|Line|Polygon|PolyLine|Square|Circle)$/

function turnedAnnot(file: EditedFile, annot: PdfDict, matrix: Matrix): PdfDict {
  const rect = file.box(annot.get('Rect'))
  const { left, bottom, right, top } = rect
  const subtype = String(annot.get('Subtype'))
  if (!TRACING.test(subtype)) {
    const [x, y] = [(left + right) / 2, (bottom + top) / 2]
    const [toX, toY] = apply(matrix, x, y)
    return movedGeometry(file, annot, [1, 0, 0, 1, toX - x, toY - y])
  }
  const turned = movedGeometry(file, annot, matrix)
  const around = transformedBounds(rect, matrix)
  turned.set('Rect', [around.left, around.bottom, around.right, around.top].map(decimal))
  // The new Rect is larger than what was marked.
  if (subtype === '/Redact' && !file.list(annot.get('QuadPoints')).length) {
    const quad = [left, top, right, top, left, bottom, right, bottom]
    turned.set('QuadPoints', transformedPoints(quad, matrix))
  }
  const appearances = Array.from(file.dict(annot.get('AP')), ([key, form]): [string, PdfValue] => [
    key,
    turnedAppearance(file, form, rect, matrix)
  ])
  return appearances.length ? turned.set('AP', new Map(appearances)) : turned
}

/** A copy of an appearance stream that is turned inside the new Rect (ISO 32000-1, 12.5.5). */
function turnedAppearance(
  file: EditedFile,
  form: PdfValue,
  rect: Bounds,
  matrix: Matrix
): PdfValue {
  const data = file.stream(form)?.data
  const dict = new Map(file.dict(form))
  const own = file.matrix(dict.get('Matrix'))
  const box = transformedBounds(file.box(dict.get('BBox')), own)
  const sx = (rect.right - rect.left) / (box.right - box.left)
  const sy = (rect.top - rect.bottom) / (box.top - box.bottom)
  if (!data || !Number.isFinite(sx * sy)) return form
  const fitted: Matrix = [sx, 0, 0, sy, rect.left - sx * box.left, rect.bottom - sy * box.bottom]
  dict.set('Matrix', multiply(multiply(own, fitted), matrix).map(decimal))
  return file.add(dict.set('Length', String(data.length)), data)
}

function transformedBounds(box: Bounds, matrix: Matrix): Bounds {
  return boundsOf(rectangle(box).map(corner => apply(matrix, ...corner)))
}
