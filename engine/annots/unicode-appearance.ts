// Appearance streams for text outside WinAnsiEncoding. PDFium shows no glyphs for it, or names fonts that
// aren't embedded, so the text objects of its appearance stream are rewritten with embedded fonts.
import { ContentScanner } from '../content/content-scanner'
import { dictionary, EditedFile } from '../file/edited-file'
import { decimal, Ref } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { ScriptFonts, StandardFont, type TextFonts } from '../text/appearance-fonts'
import { AppearanceText, type AppearanceTextSpec, type Area } from '../text/appearance-text'
import { fitsWinAnsi, normalizeText, STD_FONTS } from '../text/fonts'
import type { Annot } from '../types'

/** PDFium's resource name for the form XObject of an appearance that it exports. */
const EXPORTED = 'FXX1'
/** The same for one that it imports. */
export const WRAPPED = 'EPDFWRAP'

const COLOR_OPERATORS = new Set(['g', 'rg', 'k'])

/** Whether the standard fonts lack glyphs for some of the text. */
export function needsEmbeddedFont(text: string): boolean {
  return !fitsWinAnsi(normalizeText(text))
}

/** Replaces the placeholder text in an appearance stream that PDFium has just generated. */
export function writeUnicodeAppearance(
  host: EngineHost,
  docPtr: number,
  annot: number,
  shown: AppearanceTextSpec & { text: string }
): void {
  const exported = exportAppearance(host, annot)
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
  const text = normalizeText(shown.text)
  const fonts = fontsFor(host, text, String(file.resolve(file.dict(font).get('BaseFont'))).slice(1))
  const lay = (area: Area) => new AppearanceText(area, { ...shown, text }, fonts)
  const content = rewritten(file.joined(form), [left, bottom, width, height], lay)
  drawn
    .set('Resources', resources.set('Font', fonts.resources(file)))
    .set('Matrix', ['1', '0', '0', '1', decimal(-left), decimal(-bottom)])
  const xobject = file.addCompressed(drawn, content)
  file.set(
    page.num,
    new Map(dict)
      .set('MediaBox', ['0', '0', decimal(width), decimal(height)])
      .set('Contents', file.addCompressed(new Map(), `q /${WRAPPED} Do Q`))
      .set('Resources', dictionary({ XObject: dictionary({ [WRAPPED]: xobject }) }))
  )
  // A rotated annotation has its rotation in the appearance's /Matrix, which must be kept.
  const { m, mem } = host
  mem.with(24, matrix => {
    const isTurned = m.EPDFAnnot_GetAPMatrix(annot, 0, matrix)
    if (!host.e.setAppearanceFromPdf(docPtr, annot, file.finish().slice().buffer)) return
    if (isTurned) m.EPDFAnnot_SetAPMatrix(annot, 0, matrix)
  })
}

/** The standard fonts by a text box's font number. */
const TEXT_BOX_FONTS = [
  ...['Courier', 'Courier-Bold', 'Courier-BoldOblique', 'Courier-Oblique'],
  ...['Helvetica', 'Helvetica-Bold', 'Helvetica-BoldOblique', 'Helvetica-Oblique'],
  ...['Times-Roman', 'Times-Bold', 'Times-BoldItalic', 'Times-Italic']
]

/** The room that a text box's text needs when its lines wrap at `width`. */
export function textBoxExtent(
  host: EngineHost,
  { contents = '', fontFamily = -1, fontSize }: Pick<Annot, 'contents' | 'fontFamily' | 'fontSize'>,
  width: number
): { w: number; h: number } {
  const text = normalizeText(contents)
  const fonts = fontsFor(host, text, TEXT_BOX_FONTS[fontFamily] ?? '')
  const shown = { text, size: fontSize || 12, wraps: true }
  return new AppearanceText([0, 0, width, 0], shown, fonts).extent()
}

/** An annotation's appearance stream, as the page of a small PDF. */
function exportAppearance(host: EngineHost, annot: number): { file: EditedFile; page: Ref } | null {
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

/** Fonts for this text, in the style of the font that stood there before. */
function fontsFor(host: EngineHost, text: string, font: string): TextFonts {
  if (!needsEmbeddedFont(text))
    return new StandardFont(host, STD_FONTS.includes(font) ? font : STD_FONTS[0])
  const style = { bold: /bold/i.test(font), italic: /italic|oblique/i.test(font) }
  return new ScriptFonts(host, text, style)
}

/** The content stream with its text objects replaced; their colour operators stay. */
function rewritten(content: string, box: Area, lay: (area: Area) => AppearanceText): string {
  const scanner = new ContentScanner(content)
  let [area, inside, done] = [box, false, 0]
  let laid: AppearanceText | undefined
  let result = ''
  while (scanner.next()) {
    const { op, start, end } = scanner
    let written = content.slice(start, end)
    // The text goes inside the last rectangle before it: the border or the clipping path.
    if (op === 're' && !laid) area = scanner.numbers(4) as Area
    if (op === 'BT' || op === 'W') laid ??= lay(area)
    if (op === 'ET') written = `${laid?.contents[done++] ?? ''}\nET`
    if (op === 'BT' || op === 'ET' || !inside || COLOR_OPERATORS.has(op)) result += `${written}\n`
    if (op === 'BT' || op === 'ET') inside = op === 'BT'
  }
  return result
}
