// Giving annotations another appearance.

import { dictionary, EditedFile } from '../file/edited-file'
import { Ref } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { withTempDoc } from '../temp-doc'
import { NO_ROTATE } from './annot-numbers'
import { toBuffer, withAnnot } from './annotations'
import { turnDrawing } from './layer-annots'

/** Replaces an annotation's appearance by the first page of another PDF. */
export function setAppearanceFromPdf(
  host: EngineHost,
  id: string,
  page: number,
  annot: string,
  pdf: Uint8Array | ArrayBuffer
): boolean {
  let wrapped: ArrayBuffer
  try {
    wrapped = toBuffer(asDrawing(host, pdf))
  } catch {
    return false
  }
  const { rotation } = host.page(id, page)
  const replace = (ptr: number): boolean => {
    if (!host.e.setAppearanceFromPdf(host.docPtr(id), ptr, wrapped)) return false
    // It is to be upright on the page as it is displayed.
    if (!(host.m.FPDFAnnot_GetFlags(ptr) & NO_ROTATE)) turnDrawing(host.m, ptr, rotation)
    return true
  }
  return withAnnot(host, id, page, annot, replace) ?? false
}

/** The name by which PDFium's appearances know what they show. */
const SHOWN = 'EPDFWRAP'

/**
 * A PDF whose first page shows the other one's as a single drawing. PDFium takes over the words of a page
 * without the fonts and pictures that they name, except for the drawing of this name.
 */
function asDrawing(host: EngineHost, pdf: Uint8Array | ArrayBuffer): Uint8Array {
  return withTempDoc(host, pdf, '', docPtr => {
    const file = new EditedFile(host, host.write(docPtr))
    const page = new Ref(host.m.EPDFDoc_GetPageObjectNumberByIndex(docPtr, 0))
    const dict = file.dict(page)
    const form = dictionary({ Type: '/XObject', Subtype: '/Form' })
    form.set('BBox', file.inherited(dict, 'MediaBox') ?? ['0', '0', '612', '792'])
    form.set('Resources', file.inherited(dict, 'Resources') ?? new Map())
    if (dict.has('Group')) form.set('Group', dict.get('Group')!)
    const drawing = file.addPacked(form, file.joined(dict.get('Contents')))
    const changed = new Map(dict)
      .set('Contents', file.addPacked(new Map(), `q /${SHOWN} Do Q`))
      .set('Resources', dictionary({ XObject: dictionary({ [SHOWN]: drawing }) }))
    file.set(page.num, changed)
    return file.finish()
  })
}
