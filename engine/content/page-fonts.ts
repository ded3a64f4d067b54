// The fonts that a page's text is set in.

import { withoutSubsetTag } from '../../common/font-names'
import { OBJECT } from '../../common/page-objects'
import { readableFile } from '../file/document-edit'
import { decodeName, type EditedFile } from '../file/edited-file'
import { type PdfDict, Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { objectsOf } from './loaded-page'
import { readFont } from './objects/objects'
import { withPage } from './page-edit'

/** In the order of their first use, also inside form XObjects. */
export function pageFonts(
  doc: OpenDocument,
  page: number
): [baseName: string, embedded: boolean][] {
  const { engine } = doc
  const { m, mem } = engine
  const fontsOf = (object: number): number[] => {
    const type = m.FPDFPageObj_GetType(object)
    if (type !== OBJECT.form) return type === OBJECT.text ? [m.FPDFTextObj_GetFont(object)] : []
    const length = m.FPDFFormObj_CountObjects(object)
    return Array.from({ length }, (_, k) => m.FPDFFormObj_GetObject(object, k)).flatMap(fontsOf)
  }
  // A Type 3 font's glyphs are always in the file. It alone has no font program, not even a substitute.
  const isType3 = (font: number) =>
    mem.with(4, size => !!m.FPDFFont_GetFontData(font, 0, 0, size) && mem.u32(size) === 0)
  const file = readableFile(doc)
  const pageRef = new Ref(m.EPDFDoc_GetPageObjectNumberByIndex(doc.forReading().docPtr, page))
  const subsets = subsetNames(file, file.dict(pageRef))
  return withPage(doc, page, loaded =>
    Array.from(new Set(objectsOf(engine, loaded).flatMap(fontsOf)), font => {
      const { font: name = '', embedded } = readFont(engine, font)
      return [(embedded && subsets.get(name)) || name, embedded || isType3(font)]
    })
  )
}

/** The tagged base names in a page's resources, by their bare names: PDFium drops a simple font's tag. */
function subsetNames(file: EditedFile, page: PdfDict): Map<string, string> {
  const names = new Map<string, string>()
  // A set's loop also visits what is added meanwhile, and nothing twice.
  const all = new Set([file.dict(file.inherited(page, 'Resources'))])
  for (const resources of all) {
    for (const font of file.dict(resources.get('Font')).values()) {
      const name = decodeName(String(file.resolve(file.dict(font).get('BaseFont'))).slice(1))
      if (withoutSubsetTag(name) !== name) names.set(withoutSubsetTag(name), name)
    }
    for (const xobject of file.dict(resources.get('XObject')).values())
      all.add(file.dict(file.dict(xobject).get('Resources')))
  }
  return names
}
