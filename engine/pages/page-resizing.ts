// Changes the media box of pages, transforming their content and annotations to match.

import { type Matrix, multiply } from '../../common/matrix'
import { wrappedContents } from '../content/state-isolation'
import { editDocument } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { inheritance, pageRefs } from '../file/page-tree'
import { decimal, type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import type { PageGeometry } from '../types'
import { pageNumbers } from './page-order'
import { transformedAnnot, transformedPoints } from './transformed-annots'
import { transformDestinations } from './transformed-destinations'

/** Puts pages on sheets of another size, centred, and scaled to it unless `fit` is false. */
export function resizePages(
  doc: OpenDocument,
  pages: number[],
  width: number,
  height: number,
  fit = true
): true {
  // The comparison is negated so that NaN is refused too. It runs before editDocument, so a
  // refused size leaves the file as it was.
  if (!(width > 0 && height > 0)) throw new Error('Vellumora could not change the page size.')
  for (const page of pages) doc.page(page)
  const { geometries: geo } = doc
  const numbers = pageNumbers(doc)
  editDocument(doc, file => {
    const refs = pageRefs(file, numbers)
    const resizer = new PageResizer(file)
    const matrices = new Map<number, Matrix>()
    // The set keeps a page listed twice from being scaled twice, the second time with a geometry
    // that no longer fits. The matrices are collected by object number, since destinations are
    // moved in one pass after the loop.
    for (const page of new Set(pages))
      matrices.set(refs[page].num, resizer.resize(refs[page], geo[page], width, height, fit))
    transformDestinations(file, refs, matrices)
  })
  return true
}

class PageResizer {
  private readonly inherited: (page: PdfDict) => PdfDict

  constructor(private readonly file: EditedFile) {
    this.inherited = inheritance(file)
  }

  /** Returns the matrix that was applied to the content. */
  resize(page: Ref, geo: PageGeometry, width: number, height: number, fit: boolean): Matrix {
    const { file } = this
    // Width and height are meant as seen by the reader, but boxes are stored unrotated. For a
    // quarter turn, a sheet of 300 by 400 becomes 400 by 300 here, and the shown size is swapped
    // back likewise.
    const [w, h] = geo.rot & 1 ? [height, width] : [width, height]
    const [shownW, shownH] = geo.rot & 1 ? [geo.h, geo.w] : [geo.w, geo.h]
    const scale = fit ? Math.min(w / shownW, h / shownH) : 1
    // Centres the page and cancels the origin of its shown box. With a sheet width of 400, a shown
    // width of 100, scale 2 and ox 10, x is 100 - 20 = 80, so the old left edge lands on 10 * 2 +
    // 80 = 100.
    const x = (w - shownW * scale) / 2 - geo.ox * scale
    const y = (h - shownH * scale) / 2 - geo.oy * scale
    const matrix: Matrix = [scale, 0, 0, scale, x, y]
    const dict = file.dict(page)
    // The page's own entries come last and win over inherited ones. Inherited resources are needed
    // here too, or their patterns would not be moved.
    const own = new Map([...this.inherited(dict), ...dict])
    // The new size is in points, and an embedded thumbnail would show the old layout.
    for (const key of ['UserUnit', 'Thumb']) own.delete(key)
    for (const key of ['BleedBox', 'TrimBox', 'ArtBox'])
      if (own.has(key)) own.set(key, transformedPoints(file.numbers(own.get(key)), matrix))
    const sheet = [0, 0, w, h].map(decimal)
    own.set('MediaBox', sheet).set('CropBox', sheet)
    const shown = [geo.ox, geo.oy, shownW, shownH].map(decimal)
    // What a crop had hidden stays hidden.
    const clips = [sheet, matrix.map(decimal), shown].map(numbers => numbers.join(' '))
    // The order matters: the sheet is clipped in new coordinates, then cm switches to the old
    // ones, in which the shown box is given.
    if (own.has('Contents'))
      own.set(
        'Contents',
        wrappedContents(file, dict, `${clips[0]} re W n ${clips[1]} cm ${clips[2]} re W n`)
      )
    this.movePatterns(own, matrix)
    const annots = file.list(own.get('Annots'))
    // An annotation with its own object is rewritten under the same number, so other references to
    // it still hold. Direct ones exist only in the array, which is then rebuilt.
    for (const annot of annots)
      if (annot instanceof Ref) file.set(annot.num, transformedAnnot(file, annot, matrix))
    if (annots.some(annot => !(annot instanceof Ref)))
      own.set(
        'Annots',
        annots.map(annot => (annot instanceof Ref ? annot : transformedAnnot(file, annot, matrix)))
      )
    file.set(page.num, own)
    return matrix
  }

  /** A pattern matrix maps to default user space and ignores the CTM, so it needs the transform too. */
  private movePatterns(page: PdfDict, matrix: Matrix): void {
    const { file } = this
    const resources = file.dict(page.get('Resources'))
    const patterns = file.dict(resources.get('Pattern'))
    if (!patterns.size) return
    // The patterns are added as new objects and the dictionaries copied, because other pages may
    // share the originals and must not move with this one.
    const moved = Array.from(patterns, ([name, value]): [string, PdfValue] => {
      const data = file.stream(value)?.data
      const pattern = new Map(file.dict(value))
      // The pattern's own matrix applies first, then that of the page. A step of 100 points at
      // scale 2 thus becomes 200.
      const placed = multiply(file.matrix(pattern.get('Matrix')), matrix)
      pattern.set('Matrix', placed.map(decimal))
      // Only tiling patterns have stream data; a shading pattern is added as a plain dictionary
      // without a length.
      if (data) pattern.set('Length', String(data.length))
      return [name, file.add(pattern, data)]
    })
    page.set('Resources', new Map(resources).set('Pattern', new Map(moved)))
  }
}
