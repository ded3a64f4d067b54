// Rendering each annotation's appearance stream to a bitmap of its own.

import { WIDGET } from '../../common/annot-subtypes'
import type { OpenDocument } from '../open-document'
import { copied, paint, RGBA, toBitmap } from '../reading/rendering'
import type { EngineRect, PageBitmap, PagePixels } from '../types'
import { annotId } from './annot-ids'
import { OpenAnnot } from './open-annot'

const NORMAL = 0

interface DrawnAnnot {
  /** The annotation's name. */
  id: string
  rect: EngineRect
}
type AnnotPixels = DrawnAnnot & PagePixels
type AnnotBitmap = DrawnAnnot & PageBitmap

/** Only the annotations named when ids are given; those without an appearance are left out. */
export function renderAnnots(
  doc: OpenDocument,
  page: number,
  scale: number,
  ids?: string[] | null
): AnnotPixels[] {
  // `copied` is spread into the result here, inside the callback that receives the pixels, so the
  // returned list keeps nothing of the `pixels` object itself.
  return drawAnnots(doc, page, scale, ids, (annot, pixels) => ({
    ...annot,
    ...copied(pixels)
  }))
}

export function annotBitmaps(
  doc: OpenDocument,
  page: number,
  scale: number,
  ids?: string[] | null
): Promise<AnnotBitmap[]> {
  // Conversions run side by side, yet the results keep the order of the annotations on the page.
  // If one conversion fails, the whole call is rejected.
  return Promise.all(
    drawAnnots(doc, page, scale, ids, async (annot, pixels) => ({
      ...annot,
      ...(await toBitmap(pixels))
    }))
  )
}

/**
 * Goes through the page's annotations in index order and collects what `take` makes of each one
 * that was drawn. `take` may return a promise, which is stored unawaited, so `annotBitmaps` has to
 * wait for the list itself.
 */
function drawAnnots<T>(
  doc: OpenDocument,
  page: number,
  scale: number,
  ids: string[] | null | undefined,
  take: (annot: DrawnAnnot, pixels: PagePixels) => T
): T[] {
  const { engine } = doc
  const { m } = engine
  const geometry = doc.geo(page)
  const rendered: T[] = []
  doc.forReading().pageCache.borrow(page, ctx => {
    const draw = (annot: number): void => {
      const name = annotId(engine, annot)
      // An empty list of ids selects nothing; null or undefined selects all.
      if (ids && !ids.includes(name)) return
      const { rect, rotation, unrotatedRect } = new OpenAnnot(engine, geometry, annot)
      // An annotation with a rotation of its own is drawn by the caller that rotates it.
      if (rotation && unrotatedRect) return
      // A form field without any /AP gets one generated first, as the next check would otherwise
      // leave it out.
      if (m.FPDFAnnot_GetSubtype(annot) === WIDGET && !m.FPDFAnnot_HasKey(annot, 'AP'))
        m.EPDFAnnot_GenerateFormFieldAP(annot)
      if (!m.EPDFAnnot_HasAppearanceStream(annot, NORMAL)) return
      const { width: w, height: h } = rect.size
      if (!w || !h) return
      // Carries the result of the drawing callback to the one that takes the pixels, so a failed
      // rendering adds nothing to the list.
      let drawn = false
      paint(
        engine,
        { area: { ...rect.origin, w, h }, scale: Math.max(0.01, scale), transparent: true },
        (bitmap, matrix) => {
          drawn = m.EPDF_RenderAnnotBitmap(bitmap, ctx.pagePtr, annot, NORMAL, matrix, RGBA)
        },
        pixels => drawn && rendered.push(take({ id: name, rect }, pixels))
      )
    }
    const count = m.FPDFPage_GetAnnotCount(ctx.pagePtr)
    for (let i = 0; i < count; i++) {
      // The early returns in `draw` all come back here, so an annotation that is skipped is closed
      // too.
      const annot = m.FPDFPage_GetAnnot(ctx.pagePtr, i)
      draw(annot)
      m.FPDFPage_CloseAnnot(annot)
    }
  })
  return rendered
}
