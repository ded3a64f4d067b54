// Painting annotations' appearance streams into their page's content (ISO 32000-1, 12.5.5).

import { NO_ROTATE } from '../../common/annot-subtypes'
import { type Matrix, multiply } from '../../common/matrix'
import { transform } from '../content/graphics-state'
import { isolateState } from '../content/state-isolation'
import { changeDict } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { boundsOf, mapped, rectangle, type Spot } from '../polygons'

export interface PlacedAppearance {
  form: Ref
  matrix: Matrix
  /** The optional content that the annotation belongs to. */
  layer?: PdfValue
}

/** The annotation flags Hidden and NoView. Invisible is for subtypes that no reader knows. */
const UNSEEN = 2 + 32

/** Null when the annotation shows nothing. */
export function visibleAppearanceOf(
  file: EditedFile,
  annot: PdfDict,
  turns: number
): PlacedAppearance | null {
  return isUnseen(file, annot) ? null : appearanceOf(file, annot, turns)
}

export const isUnseen = (file: EditedFile, annot: PdfDict) => !!(flagsOf(file, annot) & UNSEEN)

const flagsOf = (file: EditedFile, annot: PdfDict) => Number(file.resolve(annot.get('F')) ?? 0)

/** The normal appearance and its matrix on a page rotated by `turns` quarters; null without one. */
export function appearanceOf(
  file: EditedFile,
  annot: PdfDict,
  turns: number
): PlacedAppearance | null {
  const normal = file.dict(annot.get('AP')).get('N')
  // Buttons have an appearance stream for each appearance state.
  const state = String(file.resolve(annot.get('AS')) ?? '/Off').slice(1)
  const form = file.stream(normal) ? normal : file.dict(normal).get(state)
  if (!(form instanceof Ref) || !file.stream(form)) return null
  const dict = new Map(file.dict(form))
  // Some appearance streams lack /Subtype /Form, which the Do operator needs.
  const hadGroup = dropNeedlessGroup(file, dict)
  if (hadGroup || dict.get('Subtype') !== '/Form')
    file.set(form.num, dict.set('Subtype', '/Form'), file.stream(form)!.data)
  const drawn = mapped(rectangle(file.box(dict.get('BBox'))), file.matrix(dict.get('Matrix')))
  const [from, to] = [boundsOf(drawn), file.box(annot.get('Rect'))]
  const x = (to.right - to.left) / (from.right - from.left)
  const y = (to.top - to.bottom) / (from.top - from.bottom)
  const fitted: Matrix = [x, 0, 0, y, to.left - x * from.left, to.bottom - y * from.bottom]
  const matrix =
    flagsOf(file, annot) & NO_ROTATE ? rotatedAbout(fitted, turns, [to.left, to.top]) : fitted
  // Without a size it shows nothing.
  return x && y && matrix.every(Number.isFinite) ? { form, matrix, layer: annot.get('OC') } : null
}

/**
 * Poppler has nothing in a group blend with the page, so that a highlight would cover its words. ISO 32000-1,
 * 11.4: painted as it is, a group that is neither isolated nor knockout looks the same without being one.
 */
function dropNeedlessGroup(file: EditedFile, form: PdfDict): boolean {
  const group = file.dict(form.get('Group'))
  const isNeeded = ['I', 'K'].some(key => file.resolve(group.get(key)) === 'true')
  return !isNeeded && form.delete('Group')
}

/** Rotates about a point so that the result is upright on a page rotated by `turns` quarters. */
function rotatedAbout(matrix: Matrix, turns: number, [x, y]: Spot): Matrix {
  const [cos, sin] = [
    [1, 0],
    [0, 1],
    [-1, 0],
    [0, -1]
  ][turns & 3]
  const about = multiply([1, 0, 0, 1, -x, -y], [cos, sin, -sin, cos, 0, 0])
  return multiply(matrix, multiply(about, [1, 0, 0, 1, x, y]))
}

/** Appends the appearances to a page's content. */
export function paintAppearances(
  file: EditedFile,
  page: Ref,
  appearances: PlacedAppearance[]
): void {
  if (!appearances.length) return
  const dict = file.dict(page)
  const contents = dict.get('Contents')
  const { before, after } = isolateState(file.joined(contents))
  const lines = appearances.map(({ form, matrix, layer }) => {
    const painted = `q ${transform(matrix)} /VelmAnnot${form.num} Do Q`
    return layer instanceof Ref ? `/OC /VelmLayer${layer.num} BDC ${painted} EMC` : painted
  })
  const changed = [
    file.addShared(before),
    ...file.items(contents),
    file.addShared(after),
    file.addCompressed(new Map(), lines.join('\n'))
  ]
  file.set(page.num, new Map(dict).set('Contents', changed))
  // Pages may share their resources, so these names are good for all of them.
  let owner: PdfValue | undefined = page
  const lacksThem = (node: PdfValue) => !file.dict(node).has('Resources')
  for (let steps = 0; owner instanceof Ref && lacksThem(owner) && steps < 100; steps++)
    owner = file.dict(owner).get('Parent')
  const holder = owner instanceof Ref ? owner : page
  changeDict(file, holder, ['Resources', 'XObject'], names => {
    for (const { form } of appearances) names.set(`VelmAnnot${form.num}`, form)
  })
  for (const { layer } of appearances)
    if (layer instanceof Ref)
      changeDict(file, holder, ['Resources', 'Properties'], names => {
        names.set(`VelmLayer${layer.num}`, layer)
      })
}
