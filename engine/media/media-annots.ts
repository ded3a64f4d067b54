// What sound comments and clips share: finding their dictionary, adding one, reading their streams.
import { unzlibSync } from 'fflate'
import { NO_ROTATE } from '../../common/annot-subtypes'
import { annotIndices } from '../annots/annot-removal'
import { storedRect } from '../annots/stored-geometry'
import { editDocument } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { pageRefs } from '../file/page-tree'
import { pdfDate } from '../file/pdf-dates'
import { decimal, type PdfDict, type Ref, textString } from '../file/pdf-syntax'
import type { SavedObject } from '../file/saved-file'
import { pageToPdf } from '../geometry'
import type { OpenDocument } from '../open-document'
import { ownSource } from '../pages/copying/page-copies'
import { pageNumbers } from '../pages/page-order'
import { boundsOf } from '../polygons'
import type { EngineRect } from '../types'

export interface MediaAnnotSpec {
  /** The new annotation's name. */
  id: string
  rect: EngineRect
  author: string
  contents: string
}

/** The annotation's dictionary, which is empty when the page has none of that id. */
export function findAnnot(doc: OpenDocument, page: number, name: string) {
  doc.page(page)
  const [index] = annotIndices(doc, page, [{ id: name }])
  const { file, pages } = ownSource(doc)
  return { file, annot: file.dict(file.list(file.dict(pages[page]).get('Annots'))[index]) }
}

/** Adds an annotation with the common entries and those that `entriesOf` makes. */
export function addMediaAnnot(
  doc: OpenDocument,
  page: number,
  spec: MediaAnnotSpec,
  entriesOf: (file: EditedFile) => PdfDict
): void {
  const geometry = doc.geo(page)
  const numbers = pageNumbers(doc)
  const add = (file: EditedFile) => {
    const owner = pageRefs(file, numbers)[page]
    const own = entriesOf(file)
    const isUpright = Number(own.get('F')) & NO_ROTATE
    const { origin, size } = isUpright ? storedRect(spec.rect, geometry.rot) : spec.rect
    const { left, bottom, right, top } = boundsOf([
      pageToPdf(geometry, origin.x, origin.y),
      pageToPdf(geometry, origin.x + size.width, origin.y + size.height)
    ])
    const now = textString(pdfDate(new Date()))
    const common = dictionary({
      Type: '/Annot',
      Rect: [left, bottom, right, top].map(decimal),
      P: owner,
      NM: textString(spec.id),
      T: textString(spec.author),
      Contents: textString(spec.contents),
      CreationDate: now,
      M: now
    })
    const dict = file.dict(owner)
    const annots = [...file.list(dict.get('Annots')), file.add(new Map([...common, ...own]))]
    file.set(owner.num, new Map(dict).set('Annots', annots))
  }
  editDocument(doc, add, true)
}

/** An appearance dictionary whose normal appearance is a new form XObject. */
export function appearance(file: EditedFile, entries: PdfDict, content: string): Map<string, Ref> {
  const form = new Map([...dictionary({ Type: '/XObject', Subtype: '/Form' }), ...entries])
  return new Map([['N', file.addCompressed(form, content)]])
}

export function filtersOf(file: EditedFile, stream: SavedObject): string[] {
  return file.items(file.dict(stream.value).get('Filter')).map(name => String(file.resolve(name)))
}

/** A copy of the stream's decoded data; null when it is damaged, where PDFium would hand out noise. */
export function wholeData(file: EditedFile, stream: SavedObject): Uint8Array<ArrayBuffer> | null {
  const isDeflated = filtersOf(file, stream).join() === '/FlateDecode'
  const isPredicted = file.dict(stream.value).has('DecodeParms')
  try {
    const data = isDeflated && !isPredicted ? unzlibSync(stream.data!) : file.decoded(stream)
    return data.length ? data.slice() : null
  } catch {
    return null
  }
}
