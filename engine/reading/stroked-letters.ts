// TeX's oldest fonts draw the stroke of an "ł" as a glyph before it, in the place of the space. Where a word begins so,
// PDFium drops that glyph behind the blank between the words, and only the content stream still has it.
import { readTexts } from '../content/glyph-positions'
import { EditedFile } from '../file/edited-file'
import { Ref } from '../file/pdf-syntax'
import type { PdfEngine } from '../pdf-engine'
import type { TextPage } from './glyph-letters'

const STROKE_CODE = ' '
/** So many codes from the letter on tell which one it is. */
const CONTEXT = 6

/** Codes beside which others may read other characters. */
const plain = (text: string) => text.replace(/[^!-~]/g, '').slice(0, CONTEXT)

/** Tells of an "l" that begins a word, by the text from there on, whether a page draws a stroke through it. */
export function strokedBeginnings(
  engine: PdfEngine,
  { docPtr, pageIdx }: TextPage
): (text: string) => boolean {
  const { inUse, m } = engine
  const num = m.EPDFDoc_GetPageObjectNumberByIndex(docPtr, pageIdx)
  const [stroked, bare] = [new Set<string>(), new Set<string>()]
  if (inUse?.docPtr === docPtr && inUse.isStored(num))
    inUse.read(({ bytes, password }) => {
      const file = new EditedFile(engine, bytes, password)
      const page = file.dict(new Ref(num))
      const resources = file.dict(file.inherited(page, 'Resources'))
      const content = file.joined(page.get('Contents'))
      const { glyphs } = readTexts(file, content, resources, { settings: {} })
      const codes = glyphs.map(({ code }) => code).join('')
      for (const { index } of codes.matchAll(/l/gi))
        (codes[index - 1] === STROKE_CODE ? stroked : bare).add(
          plain(codes.slice(index, index + 3 * CONTEXT))
        )
    })
  return text => {
    const context = plain(text)
    return stroked.has(context) && !bare.has(context)
  }
}
