// Replacing all that pages hold with pictures of them.
import { LINK, REDACTION } from '../../common/annot-subtypes'
import { removeFromPages } from '../annots/annot-removal'
import { flattenAll } from '../annots/flattening'
import { frameMatrix } from '../content/placing'
import { putChanges, readableFile } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { pageRefs } from '../file/page-tree'
import { decimal, type PdfDict, Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pageNumbers } from '../pages/page-order'
import { removeTags } from '../pages/page-tags'
import { removeUnpainted } from '../redaction/superseded-objects'
import type { EncodedPage } from '../types'

/** Entries of a page that repeat or describe its old content. */
const OLD_CONTENT = ['StructParents', 'Thumb', 'PieceInfo', 'Group']

/** A redaction mark that became part of the picture would look done and hide nothing. */
const STAYING = ['/Link', '/Redact']

/** Makes all else that shows page content, so that its words are found with the others. */
export function flattenPages(doc: OpenDocument, pages: number[]): true {
  flattenAll(doc, pages, subtype => subtype !== LINK && subtype !== REDACTION)
  return true
}

/**
 * `pictures` has a JPEG for each page. Only links and redaction marks stay; tags go, because they may
 * repeat the text.
 */
export function replaceWithPictures(doc: OpenDocument, pictures: Map<number, EncodedPage>): true {
  removeFromPages(doc, pictures.keys(), (file, { annots }) =>
    annots.filter(annot => !STAYING.includes(String(file.dict(annot).get('Subtype'))))
  )
  const file = readableFile(doc)
  const refs = pageRefs(file, pageNumbers(doc))
  const pages = Array.from(pictures.keys(), page => refs[page])
  const staying = pages.flatMap(page => file.list(file.dict(page).get('Annots')))
  removeTags(file, [...pages, ...staying])
  for (const annot of staying)
    if (annot instanceof Ref && file.dict(annot).has('StructParent'))
      file.set(annot.num, without(file.dict(annot), ['StructParent']))

  const oldXObjects = new Set(pages.flatMap(page => xobjectsOf(file, page)))
  for (const [page, picture] of pictures) {
    const geo = doc.geo(page)
    const matrix = frameMatrix(geo, { x: 0, y: 0, w: geo.w, h: geo.h }).map(decimal)
    const dict = without(file.dict(refs[page]), OLD_CONTENT)
      .set('Contents', file.addCompressed(new Map(), `q ${matrix.join(' ')} cm /Page Do Q`))
      .set('Resources', dictionary({ XObject: dictionary({ Page: addJpeg(file, picture) }) }))
    file.set(refs[page].num, dict)
  }
  // Resources that other pages share would keep the old images and forms in the file.
  removeUnpainted(file, refs, oldXObjects)
  putChanges(doc, file)
  return true
}

function without(dict: PdfDict, keys: string[]): PdfDict {
  return new Map([...dict].filter(([key]) => !keys.includes(key)))
}

function xobjectsOf(file: EditedFile, page: Ref): number[] {
  const resources = file.dict(file.inherited(file.dict(page), 'Resources'))
  const xobjects = [...file.dict(resources.get('XObject')).values()]
  return xobjects.flatMap(xobject => (xobject instanceof Ref ? xobject.num : []))
}

function addJpeg(file: EditedFile, { w, h, data }: EncodedPage): Ref {
  const entries = dictionary({
    Type: '/XObject',
    Subtype: '/Image',
    Width: String(w),
    Height: String(h),
    ColorSpace: '/DeviceRGB',
    BitsPerComponent: '8',
    Filter: '/DCTDecode',
    Length: String(data.length)
  })
  return file.add(entries, data)
}
