// Type 3 glyph procedures of redacted text. They must go too: one glyph may be a whole signature.

import { readTexts } from '../content/glyph-positions'
import { eachContent } from '../file/content-owners'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'

/** Removes the glyph procedures of those redacted codes that the document no longer shows. */
export function removeUnusedCharProcs(file: EditedFile, taken: Map<number, Set<string>>): void {
  if (!taken.size) return
  const shown = shownCodes(file, new Set(taken.keys()))
  for (const [num, codes] of taken) {
    const font = file.dict(new Ref(num))
    const names = namesByCode(file, font)
    const left = new Set(Array.from(shown.get(num) ?? [], code => names[code.charCodeAt(0)]))
    const charProcs = new Map(file.dict(font.get('CharProcs')))
    for (const code of codes) {
      const name = names[code.charCodeAt(0)]
      if (name && !left.has(name)) charProcs.delete(name)
    }
    file.set(num, new Map(font).set('CharProcs', charProcs))
  }
}

/** The codes of these fonts that any content shows. */
function shownCodes(file: EditedFile, fonts: Set<number>): Map<number, Set<string>> {
  const shown = new Map<number, Set<string>>()
  for (const { resources, text } of eachContent(file)) {
    const own = Array.from(file.dict(resources.get('Font')).values())
    if (!own.some(font => font instanceof Ref && fonts.has(font.num))) continue
    for (const { code, font } of readTexts(file, text(), resources, { settings: {} }).glyphs)
      if (font.value instanceof Ref) {
        const codes = shown.get(font.value.num) ?? new Set()
        shown.set(font.value.num, codes.add(code))
      }
  }
  return shown
}

/** Glyph names by character code, from the Differences array. */
function namesByCode(file: EditedFile, font: PdfDict): string[] {
  const names: string[] = []
  let code = 0
  for (const item of file.list(file.dict(font.get('Encoding')).get('Differences'))) {
    const value: PdfValue = file.resolve(item) ?? '0'
    if (typeof value === 'string' && value.startsWith('/')) names[code++] = value.slice(1)
    else code = Number(value)
  }
  return names
}
