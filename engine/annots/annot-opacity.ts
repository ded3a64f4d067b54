// The opacity of annotations whose appearance can't be generated anew. Readers apply /CA only to the
// appearances that they make up themselves, so the stream is wrapped in one that fades it.

import { lookInto } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { decimal, type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { boundsOf, mapped, rectangle } from '../polygons'
import { changeAnnotDict } from './annot-dictionary'
import { changeAnnot } from './annotations'

/** The resource name of the appearance inside its wrapper. */
const FADED = 'VelmFaded'

/** Whether `setOpacity` has made it translucent. */
export function isFaded(doc: OpenDocument, page: number, name: string): boolean {
  const num = changeAnnot(doc, page, name, ({ ptr }) => doc.engine.m.EPDFAnnot_GetObjectNumber(ptr))
  return lookInto(doc, file => {
    const normal = file.dict(file.dict(new Ref(num ?? 0)).get('AP')).get('N')
    return fadedIn(file, normal) !== undefined
  })
}

export function setOpacity(doc: OpenDocument, page: number, name: string, opacity: number): void {
  changeAnnotDict(doc, page, name, (annot, file) => {
    let form = file.dict(annot.get('AP')).get('N')
    for (let inner = fadedIn(file, form); inner; inner = fadedIn(file, form)) form = inner
    if (form instanceof Ref && file.stream(form))
      annot.set('AP', dictionary({ N: opacity < 1 ? faded(file, form, opacity) : form }))
    return annot.set('CA', decimal(opacity))
  })
}

const fadedIn = (file: EditedFile, form: PdfValue | undefined) =>
  file.dict(file.dict(file.dict(form).get('Resources')).get('XObject')).get(FADED)

/** The form XObject in one that fades it as a whole, whatever opacity its own parts have. */
function faded(file: EditedFile, form: Ref, opacity: number): Ref {
  const dict = file.dict(form)
  // Some appearance streams lack /Subtype /Form, which the Do operator needs.
  file.set(form.num, new Map(dict).set('Subtype', '/Form'), file.stream(form)!.data)
  const drawn = mapped(rectangle(file.box(dict.get('BBox'))), file.matrix(dict.get('Matrix')))
  const { left, bottom, right, top } = boundsOf(drawn)
  const BBox = [left, bottom, right, top].map(side => decimal(side))
  const around = (inner: Ref, content: string, entries: Record<string, PdfValue>, GS?: PdfDict) => {
    const resources = dictionary({ XObject: dictionary({ [FADED]: inner }) })
    if (GS) resources.set('ExtGState', dictionary({ GS }))
    const wrapper = { Type: '/XObject', Subtype: '/Form', BBox, Resources: resources, ...entries }
    return file.addCompressed(dictionary(wrapper), content)
  }
  const Group = dictionary({ S: '/Transparency', I: 'true' })
  const alpha = decimal(opacity)
  // Nothing shows through an isolated group, so it has to darken the page itself.
  const GS = dictionary({ CA: alpha, ca: alpha, BM: blendModeOf(file, form) })
  return around(around(form, `/${FADED} Do`, { Group }), `/GS gs /${FADED} Do`, {}, GS)
}

const DEEPEST = 5

/** The first blend mode that a form XObject or one in it uses. */
function blendModeOf(file: EditedFile, form: PdfValue, depth = 0): PdfValue {
  const resources = file.dict(file.dict(form).get('Resources'))
  for (const state of file.dict(resources.get('ExtGState')).values()) {
    const mode = file.resolve(file.dict(state).get('BM'))
    if (mode && mode !== '/Normal') return mode
  }
  const inner = depth < DEEPEST ? [...file.dict(resources.get('XObject')).values()] : []
  const modes = inner.map(xobject => blendModeOf(file, xobject, depth + 1))
  return modes.find(mode => mode !== '/Normal') ?? '/Normal'
}
