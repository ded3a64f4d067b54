// The opacity of annotations whose appearance can't be generated anew. Readers apply /CA only to the
// appearances that they make up themselves, so the stream is wrapped in one that fades it.

import { dictionary } from '../file/edited-file'
import { decimal, Ref } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { boundsOf, mapped, rectangle } from '../polygons'
import { changeAnnotDict } from './annot-dictionary'

/** The resource name of the appearance inside its wrapper. */
const FADED = 'VelmFaded'

export function setOpacity(
  host: EngineHost,
  id: string,
  page: number,
  name: string,
  opacity: number
): void {
  const alpha = decimal(opacity)
  changeAnnotDict(host, id, page, name, (annot, file) => {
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
    return annot.set('CA', alpha)
  })
}
