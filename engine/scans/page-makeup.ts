// What a page is made of, which tells a scan from a page that a program set.
import { OBJECT } from '../../common/page-objects'
import { objectsOf } from '../content/loaded-page'
import { boxOf, matrixOf } from '../content/objects/object-reading'
import { withPage } from '../content/page-edit'
import { readUnmasked } from '../images/images'
import { imagesAmong } from '../images/picture-files'
import type { OpenDocument } from '../open-document'

export function hasImages(doc: OpenDocument, page: number): boolean {
  return withPage(doc, page, ctx => imagesAmong(doc.engine, objectsOf(doc.engine, ctx)).length > 0)
}

/** Such an image leaves the page white here, but another program may show it. */
export function hasUndecodableImage(doc: OpenDocument, page: number): boolean {
  const { engine } = doc
  return withPage(doc, page, ctx =>
    imagesAmong(engine, objectsOf(engine, ctx)).some(image => !readUnmasked(engine, image))
  )
}

/** A scan, in one piece or in strips, covers at least this share of its page. */
const SCAN_COVER = 0.5
/** The sine of an angle that is only a rounding error. */
const LEVEL = 0.001

/** Whether the page is no scan and most of its text runs exactly along its edges. */
export function isTypeset(doc: OpenDocument, page: number): boolean {
  const { engine } = doc
  const geo = doc.geo(page)
  return withPage(doc, page, ctx => {
    let [level, tilted, covered] = [0, 0, 0]
    for (const object of objectsOf(engine, ctx))
      if (engine.m.FPDFPageObj_GetType(object) === OBJECT.text) {
        const [a, b] = matrixOf(engine, object).map(Math.abs)
        if (Math.min(a, b) <= LEVEL * Math.max(a, b)) level++
        else tilted++
      } else if (imagesAmong(engine, [object]).length) {
        const box = boxOf(engine, geo, object)
        if (box) covered += box.w * box.h
      }
    return level > tilted && covered < SCAN_COVER * geo.w * geo.h
  })
}
