// The opacity of annotations whose appearance can't be generated anew. Readers apply /CA only to the
// appearances that they make up themselves, so the stream is wrapped in one that fades it.

import { changeDict, editDocument } from '../file/document-edit'
import { dictionary } from '../file/edited-file'
import { decimal, Ref } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { boundsOf, mapped, rectangle } from '../polygons'
import { annotIndices } from './annot-removal'

/** The resource name of the appearance inside its wrapper. */
const FADED = 'VelmFaded'

export function setOpacity(
  host: EngineHost,
  id: string,
  page: number,
  name: string,
  opacity: number
): void {
  const [index] = annotIndices(host, id, page, [{ id: name }])
  const pageRef = new Ref(host.m.EPDFDoc_GetPageObjectNumberByIndex(host.docPtr(id), page))
  const alpha = decimal(opacity)
  editDocument(
    host,
    id,
    file => {
      const annots = [...file.list(file.dict(pageRef).get('Annots'))]
      const annot = new Map(file.dict(annots[index])).set('CA', alpha)
      const normal = file.dict(annot.get('AP')).get('N')
      const wrapped = file.dict(file.dict(file.dict(normal).get('Resources')).get('XObject'))
      const form = wrapped.get(FADED) ?? normal
      if (form instanceof Ref && file.stream(form)) {
        const dict = file.dict(form)
        const drawn = mapped(rectangle(file.box(dict.get('BBox'))), file.matrix(dict.get('Matrix')))
        const { left, bottom, right, top } = boundsOf(drawn)
        file.set(form.num, new Map(dict).set('Subtype', '/Form'), file.stream(form)!.data)
        const wrapper = dictionary({
          Type: '/XObject',
          Subtype: '/Form',
          BBox: [left, bottom, right, top].map(side => decimal(side)),
          Resources: dictionary({
            ExtGState: dictionary({ GS: dictionary({ CA: alpha, ca: alpha }) }),
            XObject: dictionary({ [FADED]: form })
          })
        })
        const faded = opacity < 1 ? file.addCompressed(wrapper, `/GS gs /${FADED} Do`) : form
        annot.set('AP', dictionary({ N: faded }))
      }
      const own = annots[index]
      if (own instanceof Ref) return file.set(own.num, annot)
      annots[index] = annot
      const list = file.dict(pageRef).get('Annots')
      if (list instanceof Ref) file.set(list.num, annots)
      else changeDict(file, pageRef, [], dict => dict.set('Annots', annots))
    },
    true
  )
}
