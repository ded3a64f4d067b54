// Rendering each annotation's appearance stream to a bitmap of its own.

import { WIDGET } from '../../common/annot-subtypes'
import type { EngineHost } from '../host'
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
  host: EngineHost,
  id: string,
  page: number,
  scale: number,
  ids?: string[] | null
): AnnotPixels[] {
  return drawAnnots(host, id, page, scale, ids, (annot, pixels) => ({
    ...annot,
    ...copied(pixels)
  }))
}

export function annotBitmaps(
  host: EngineHost,
  id: string,
  page: number,
  scale: number,
  ids?: string[] | null
): Promise<AnnotBitmap[]> {
  return Promise.all(
    drawAnnots(host, id, page, scale, ids, async (annot, pixels) => ({
      ...annot,
      ...(await toBitmap(pixels))
    }))
  )
}

function drawAnnots<T>(
  host: EngineHost,
  id: string,
  page: number,
  scale: number,
  ids: string[] | null | undefined,
  take: (annot: DrawnAnnot, pixels: PagePixels) => T
): T[] {
  const { m } = host
  const geometry = host.geo(id, page)
  const rendered: T[] = []
  host.ctx(id).borrowPage(page, ctx => {
    const draw = (annot: number): void => {
      const name = annotId(host, annot)
      if (ids && !ids.includes(name)) return
      const { rect, rotation, unrotatedRect } = new OpenAnnot(host, geometry, annot)
      // An annotation with a rotation of its own is drawn by the caller that rotates it.
      if (rotation && unrotatedRect) return
      if (m.FPDFAnnot_GetSubtype(annot) === WIDGET && !m.FPDFAnnot_HasKey(annot, 'AP'))
        m.EPDFAnnot_GenerateFormFieldAP(annot)
      if (!m.EPDFAnnot_HasAppearanceStream(annot, NORMAL)) return
      const { width: w, height: h } = rect.size
      if (!w || !h) return
      let drawn = false
      paint(
        host,
        { area: { ...rect.origin, w, h }, scale: Math.max(0.01, scale), transparent: true },
        (bitmap, matrix) => {
          drawn = m.EPDF_RenderAnnotBitmap(bitmap, ctx.pagePtr, annot, NORMAL, matrix, RGBA)
        },
        pixels => drawn && rendered.push(take({ id: name, rect }, pixels))
      )
    }
    const count = m.FPDFPage_GetAnnotCount(ctx.pagePtr)
    for (let i = 0; i < count; i++) ctx.withAnnotation(i, draw)
  })
  return rendered
}
