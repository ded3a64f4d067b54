// Text and choice fields on turned pages. PDFium draws a field's value along the page as it lies in
// the file; a field that was made on a turned page is to be read as the page is displayed.
import type { EngineHost } from './host'
import { AWAY, turnDrawing } from './layer-annots'

/** Remembers in a new field how the page was turned. */
export function markTurned({ m }: EngineHost, annot: number, turns: number): void {
  if (turns) m.EPDFAnnot_SetRotate(annot, turns * 90)
}

/**
 * Lets PDFium draw a field as on an upright page until the answered function is called, which turns
 * the drawing and puts the field back in its place.
 */
export function standUpright(host: EngineHost, annot: number): () => void {
  const { m, mem } = host
  const turns = mem.with(4, ptr =>
    m.EPDFAnnot_GetRotate(annot, ptr) ? (mem.f32(ptr) / 90) & 3 : 0
  )
  if (!turns) return () => {}
  const [left, top, right, bottom] = mem.with(16, ptr => {
    m.EPDFAnnot_GetRect(annot, ptr)
    return [0, 1, 2, 3].map(side => mem.f32(ptr, side))
  })
  const place = (box: number[]) => mem.withF32(box, ptr => m.FPDFAnnot_SetRect(annot, ptr))
  const [w, h] = [right - left, top - bottom]
  const [width, height] = turns & 1 ? [h, w] : [w, h]
  place([AWAY, AWAY + height, AWAY + width, AWAY])
  return () => {
    // Only a new drawing is upright; an older one has been turned before.
    const upright = (ptr: number) => m.EPDFAnnot_GetAPMatrix(annot, 0, ptr) && mem.f32(ptr) === 1
    if (mem.with(24, upright)) turnDrawing(m, annot, turns)
    place([left, top, right, bottom])
  }
}
