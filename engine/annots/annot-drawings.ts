// What annotations show, as content of their page.

import { closeOff } from '../content/closing-off'
import { transform } from '../content/content-settings'
import { changeDict } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { type Matrix, multiply } from '../matrix'
import { boundsOf, mapped, rectangle, type Spot } from '../polygons'
import { NO_ROTATE } from './annot-numbers'

export interface AnnotDrawing {
  form: Ref
  place: Matrix
}

/** Flags of annotations that aren't shown: invisible, hidden, not viewed. */
const UNSEEN = 1 + 2 + 32

/** Null when the annotation shows nothing. */
export function drawingOf(file: EditedFile, annot: PdfDict, turns: number): AnnotDrawing | null {
  return flagsOf(file, annot) & UNSEEN ? null : appearanceOf(file, annot, turns)
}

const flagsOf = (file: EditedFile, annot: PdfDict) => Number(file.resolve(annot.get('F')) ?? 0)

/** How an annotation looks when it is shown, on a page with so many quarter turns; null when it has no look. */
export function appearanceOf(file: EditedFile, annot: PdfDict, turns: number): AnnotDrawing | null {
  const normal = file.dict(annot.get('AP')).get('N')
  // Buttons have a drawing for each state.
  const state = String(file.resolve(annot.get('AS')) ?? '/Off').slice(1)
  const form = file.stream(normal) ? normal : file.dict(normal).get(state)
  if (!(form instanceof Ref) || !file.stream(form)) return null
  const dict = file.dict(form)
  // Some don't say that they are forms.
  if (dict.get('Subtype') !== '/Form')
    file.set(form.num, new Map(dict).set('Subtype', '/Form'), file.stream(form)!.data)
  const drawn = mapped(rectangle(file.box(dict.get('BBox'))), file.matrix(dict.get('Matrix')))
  const [from, to] = [boundsOf(drawn), file.box(annot.get('Rect'))]
  const x = (to.right - to.left) / (from.right - from.left)
  const y = (to.top - to.bottom) / (from.top - from.bottom)
  const fitted: Matrix = [x, 0, 0, y, to.left - x * from.left, to.bottom - y * from.bottom]
  const place = flagsOf(file, annot) & NO_ROTATE ? turned(fitted, turns, [to.left, to.top]) : fitted
  return place.every(Number.isFinite) ? { form, place } : null
}

/** Turned about a spot so that it is upright on a page with so many quarter turns. */
function turned(matrix: Matrix, turns: number, [x, y]: Spot): Matrix {
  const [cos, sin] = [
    [1, 0],
    [0, 1],
    [-1, 0],
    [0, -1]
  ][turns & 3]
  const about = multiply([1, 0, 0, 1, -x, -y], [cos, sin, -sin, cos, 0, 0])
  return multiply(matrix, multiply(about, [1, 0, 0, 1, x, y]))
}

/** Adds drawings to what a page shows. In encrypted documents, `readable` has its content. */
export function drawOnPage(
  file: EditedFile,
  readable: EditedFile,
  page: Ref,
  drawings: AnnotDrawing[]
): void {
  if (!drawings.length) return
  const dict = file.dict(page)
  const contents = dict.get('Contents')
  const { before, after } = closeOff(readable.joined(contents))
  const lines = drawings.map(
    ({ form, place }) => `q ${transform(place)} /VelmAnnot${form.num} Do Q`
  )
  const changed = [
    file.addShared(before),
    ...file.items(contents),
    file.addShared(after),
    file.addPacked(new Map(), lines.join('\n'))
  ]
  file.set(page.num, new Map(dict).set('Contents', changed))
  // Pages may share their resources, so these names are good for all of them.
  let owner: PdfValue | undefined = page
  const lacksThem = (node: PdfValue) => !file.dict(node).has('Resources')
  for (let steps = 0; owner instanceof Ref && lacksThem(owner) && steps < 100; steps++)
    owner = file.dict(owner).get('Parent')
  changeDict(file, owner instanceof Ref ? owner : page, ['Resources', 'XObject'], names => {
    for (const { form } of drawings) names.set(`VelmAnnot${form.num}`, form)
  })
}
