// Replacing an annotation's appearance stream.

import { NO_ROTATE } from '../../common/annot-subtypes'
import { dictionary, EditedFile } from '../file/edited-file'
import { Ref } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { withTempDoc } from '../temp-doc'
import { toBuffer, withAnnot } from './annotations'
import { rotateAppearance } from './layer-annots'
import { WRAPPED } from './unicode-appearance'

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
    wrapped = toBuffer(asFormXObject(host, pdf))
  } catch {
    return false
  }
  const { rotation } = host.page(id, page)
  const replace = (ptr: number): boolean => {
    if (!host.e.setAppearanceFromPdf(host.docPtr(id), ptr, wrapped)) return false
    // It is to be upright on the page as it is displayed.
    if (!(host.m.FPDFAnnot_GetFlags(ptr) & NO_ROTATE)) rotateAppearance(host.m, ptr, rotation)
    return true
  }
  return withAnnot(host, id, page, annot, replace) ?? false
}

/**
 * A PDF whose first page shows the other one's as a single form XObject. PDFium copies a page's content
 * stream without its fonts and images; of its resources only the XObject of this name comes along.
 */
function asFormXObject(host: EngineHost, pdf: Uint8Array | ArrayBuffer): Uint8Array {
  return withTempDoc(host, pdf, '', docPtr => {
    const file = new EditedFile(host, host.write(docPtr))
    const page = new Ref(host.m.EPDFDoc_GetPageObjectNumberByIndex(docPtr, 0))
    const dict = file.dict(page)
    const form = dictionary({ Type: '/XObject', Subtype: '/Form' })
    form.set('BBox', file.inherited(dict, 'MediaBox') ?? ['0', '0', '612', '792'])
    form.set('Resources', file.inherited(dict, 'Resources') ?? new Map())
    if (dict.has('Group')) form.set('Group', dict.get('Group')!)
    const xobject = file.addCompressed(form, file.joined(dict.get('Contents')))
    const changed = new Map(dict)
      .set('Contents', file.addCompressed(new Map(), `q /${WRAPPED} Do Q`))
      .set('Resources', dictionary({ XObject: dictionary({ [WRAPPED]: xobject }) }))
    file.set(page.num, changed)
    return file.finish()
  })
}
