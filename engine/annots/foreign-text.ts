// Text of comments and form fields that the standard fonts can't write. PDFium draws nothing in its place,
// or names fonts that aren't in the file; here its drawing gets the text anew, with fonts that are.
import { ContentScanner } from '../content/content-scanner'
import { dictionary, EditedFile } from '../file/edited-file'
import { decimal, Ref } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { fitsWinAnsi, inPlainLetters, STD_FONTS } from '../text/fonts'
import { type Area, LaidText, type ShownText } from '../text/laid-text'
import { ScriptFonts, StandardFont, type TextFonts } from '../text/script-fonts'

/** What PDFium calls the one drawing on a page that shows an annotation, and the one it makes of a page. */
const [EXPORTED, SHOWN] = ['FXX1', 'EPDFWRAP']

const COLORS = new Set(['g', 'rg', 'k'])

/** Whether the standard fonts lack some of a text's letters. */
export function isForeign(text: string): boolean {
  return !fitsWinAnsi(inPlainLetters(text))
}

/** Writes text into an annotation that has just been drawn with another text. */
export function writeForeignText(
  host: EngineHost,
  docPtr: number,
  annot: number,
  shown: ShownText
): void {
  const exported = exportDrawing(host, annot)
  if (!exported) return
  const { file, page } = exported
  const dict = file.dict(page)
  const form = file.dict(file.dict(dict.get('Resources')).get('XObject')).get(EXPORTED)
  if (!form || !file.stream(form)) return
  const drawn = new Map(file.dict(form))
  const [left, bottom, right, top] = file.numbers(drawn.get('BBox'))
  const [width, height] = [right - left, top - bottom]
  const resources = new Map(file.dict(drawn.get('Resources')))
  const [font] = file.dict(resources.get('Font')).values()
  const isList = Array.isArray(shown.text)
  const rows = [shown.text].flat().map(inPlainLetters)
  const fonts = fontsFor(host, rows, String(file.resolve(file.dict(font).get('BaseFont'))).slice(1))
  const lay = (area: Area) => new LaidText(area, { ...shown, text: isList ? rows : rows[0] }, fonts)
  const content = rewritten(file.joined(form), [left, bottom, width, height], lay, isList)
  drawn
    .set('Resources', resources.set('Font', fonts.resources(file)))
    .set('Matrix', ['1', '0', '0', '1', decimal(-left), decimal(-bottom)])
  const drawing = file.addPacked(drawn, content)
  file.set(
    page.num,
    new Map(dict)
      .set('MediaBox', ['0', '0', decimal(width), decimal(height)])
      .set('Contents', file.addPacked(new Map(), `q /${SHOWN} Do Q`))
      .set('Resources', dictionary({ XObject: dictionary({ [SHOWN]: drawing }) }))
  )
  // The drawing of a turned annotation is turned as a whole.
  const { m, mem } = host
  mem.with(24, matrix => {
    const isTurned = m.EPDFAnnot_GetAPMatrix(annot, 0, matrix)
    if (!host.e.setAppearanceFromPdf(docPtr, annot, file.finish().slice().buffer)) return
    if (isTurned) m.EPDFAnnot_SetAPMatrix(annot, 0, matrix)
  })
}

/** What an annotation shows, as the page of a small PDF. */
function exportDrawing(host: EngineHost, annot: number): { file: EditedFile; page: Ref } | null {
  const { m } = host
  const docPtr = m.EPDFAnnot_ExportAppearanceAsDocument(annot)
  if (!docPtr) return null
  try {
    const page = new Ref(m.EPDFDoc_GetPageObjectNumberByIndex(docPtr, 0))
    return { file: new EditedFile(host, host.write(docPtr)), page }
  } finally {
    m.FPDF_CloseDocument(docPtr)
  }
}

/** Fonts for these texts, in the style of the font that stood there before. */
function fontsFor(host: EngineHost, texts: string[], font: string): TextFonts {
  if (!texts.some(isForeign))
    return new StandardFont(host, STD_FONTS.includes(font) ? font : STD_FONTS[0])
  const style = { bold: /bold/i.test(font), italic: /italic|oblique/i.test(font) }
  return new ScriptFonts(host.e.loadFont, texts.join(), style)
}

/** The drawing with other text in its place and colours. */
function rewritten(
  content: string,
  box: Area,
  lay: (area: Area) => LaidText,
  isList: boolean
): string {
  const scanner = new ContentScanner(content)
  let [area, inside, done] = [box, false, 0]
  let laid: LaidText | undefined
  let result = ''
  while (scanner.next()) {
    const { op, start, end } = scanner
    let written = content.slice(start, end)
    // The text stands within the frame that is drawn before it, or what it is clipped to.
    if (op === 're' && !laid) area = scanner.numbers(4) as Area
    // Then only the background of chosen rows follows.
    else if (op === 're' && laid && isList) written = `${laid.row(done).map(decimal).join(' ')} re`
    if (op === 'BT' || op === 'W') laid ??= lay(area)
    if (op === 'ET') written = `${laid?.contents[done++] ?? ''}\nET`
    if (op === 'BT' || op === 'ET' || !inside || COLORS.has(op)) result += `${written}\n`
    if (op === 'BT' || op === 'ET') inside = op === 'BT'
  }
  return result
}
