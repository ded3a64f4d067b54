// The fonts that a page's text is set in.

import type { EngineHost } from '../host'
import { OBJECT } from './content-types'
import { objectsOf } from './loaded-page'
import { readFont } from './objects'
import { withPage } from './page-edit'

/** In the order of their first use, also inside form XObjects. */
export function pageFonts(
  host: EngineHost,
  id: string,
  page: number
): [baseName: string, embedded: boolean][] {
  const { m, mem } = host
  const fontsOf = (object: number): number[] => {
    const type = m.FPDFPageObj_GetType(object)
    if (type !== OBJECT.form) return type === OBJECT.text ? [m.FPDFTextObj_GetFont(object)] : []
    const length = m.FPDFFormObj_CountObjects(object)
    return Array.from({ length }, (_, k) => m.FPDFFormObj_GetObject(object, k)).flatMap(fontsOf)
  }
  // A Type 3 font's glyphs are always in the file. It alone has no font program, not even a substitute.
  const isType3 = (font: number) =>
    mem.with(4, size => !!m.FPDFFont_GetFontData(font, 0, 0, size) && mem.u32(size) === 0)
  return withPage(host, id, page, loaded =>
    Array.from(new Set(objectsOf(host, loaded).flatMap(fontsOf)), font => {
      const { font: name = '', embedded } = readFont(host, font)
      return [name, embedded || isType3(font)]
    })
  )
}
