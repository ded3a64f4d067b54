// The appearances of annotations, each as a picture of its own.
import { paint, RGBA, toBitmap } from './drawing'
import type { EngineHost } from './host'
import { shownRect } from './layer-annots'
import type { EngineRect } from './types'

const WIDGET = 20
const NO_ROTATE = 16
const NORMAL = 0

interface AnnotPicture {
  /** The annotation's name. */
  id: string
  rect: EngineRect
  /**
   * Both come from paint, which is given the scale; rect leaves the scale out, so the two differ
   * in size unless the scale is 1.
   */
  w: number
  h: number
}
export type AnnotPixels = AnnotPicture & { data: Uint8Array }
export type AnnotBitmap = AnnotPicture & { bmp: ImageBitmap }

/** Only the annotations named when ids are given; those without an appearance are left out. */
export function renderAnnots(
  host: EngineHost,
  id: string,
  page: number,
  scale: number,
  ids?: string[] | null
): AnnotPixels[] {
  const { m, e } = host
  const record = host.page(id, page)
  const pictures: AnnotPixels[] = []
  host.ctx(id).borrowPage(page, ctx => {
    const draw = (annot: number): void => {
      const name = e.getAnnotString(annot, 'NM')
      // An empty list of ids yields no pictures, whereas null or undefined yields them all.
      // Annotations without a name are left out either way, as callers couldn't tell whose picture
      // it is.
      if (!name || (ids && !ids.includes(name))) return
      // Whoever turns such an annotation draws it, too.
      if (e.getAnnotExtendedRotation(annot) && e.readAnnotUnrotatedRect(annot)) return
      // Has to come before the check for an appearance stream, or form fields without one would be
      // skipped. It writes to the annotation itself, not to a copy.
      if (m.FPDFAnnot_GetSubtype(annot) === WIDGET && !m.FPDFAnnot_HasKey(annot, 'AP'))
        m.EPDFAnnot_GenerateFormFieldAP(annot)
      if (!m.EPDFAnnot_HasAppearanceStream(annot, NORMAL)) return
      const stored = e.convertPageRectToDeviceRect(host.doc(id), record, e.readPageAnnoRect(annot))
      const upright = m.FPDFAnnot_GetFlags(annot) & NO_ROTATE
      const rect = upright ? shownRect(stored, record.rotation) : stored
      const { width: w, height: h } = rect.size
      if (!w || !h) return
      // Set inside the callback, so that a picture PDFium failed to draw is dropped instead of
      // being returned blank.
      let drawn = false
      const picture = paint(
        host,
        { ...rect.origin, w, h },
        Math.max(0.01, scale),
        true,
        (b, matrix) => {
          drawn = m.EPDF_RenderAnnotBitmap(b, ctx.pagePtr, annot, NORMAL, matrix, RGBA)
        }
      )
      if (drawn) pictures.push({ id: name, rect, ...picture })
    }
    const count = m.FPDFPage_GetAnnotCount(ctx.pagePtr)
    for (let i = 0; i < count; i++) ctx.withAnnotation(i, draw)
  })
  return pictures
}

export function annotBitmaps(
  host: EngineHost,
  id: string,
  page: number,
  scale: number,
  ids?: string[] | null
): Promise<AnnotBitmap[]> {
  // Drawing happens before the promise exists, so an error in it is thrown at once and doesn't
  // reject the promise.
  const pictures = renderAnnots(host, id, page, scale, ids)
  return Promise.all(
    pictures.map(async ({ data, ...picture }) => ({
      ...picture,
      bmp: await toBitmap({ data, w: picture.w, h: picture.h })
    }))
  )
}
