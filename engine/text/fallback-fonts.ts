// FPDF_SYSFONTINFO: PDFium asks for a font when a document has text whose font isn't in it.
import type { WrappedPdfiumModule } from '@embedpdf/pdfium'

/** Finds the program's own fonts by their files' names. */
export type FontLoader = (name: string) => Uint8Array | null

/** Font families by PDFium's character sets. Those for CJK text, which are downloaded, have one face. */
const FAMILIES = new Map([
  [204, 'NotoSans'], // Cyrillic
  [161, 'NotoSans'], // Greek
  [163, 'NotoSans'], // Vietnamese
  [178, 'NotoNaskhArabic'],
  [177, 'NotoSansHebrew'],
  [128, 'cjk/NotoSansJP'],
  [129, 'cjk/NotoSansKR'],
  [134, 'cjk/NotoSansSC'],
  [136, 'cjk/NotoSansTC']
])

/** Half-way between regular and bold. */
const BOLD = 550

export function fallbackFont(charset: number, weight: number, italic: boolean): string | undefined {
  const family = FAMILIES.get(charset)
  if (!family) return undefined
  if (family.startsWith('cjk/')) return `${family}-Regular.otf`
  const style = (weight < BOLD ? '' : 'Bold') + (italic && family === 'NotoSans' ? 'Italic' : '')
  return `${family}-${style || 'Regular'}.ttf`
}

export function installFallbackFonts(m: WrappedPdfiumModule, load: FontLoader): void {
  const { pdfium } = m
  /** PDFium's handle of a font is its place in here, from 1 on. */
  const fonts: { file: string; charset: number }[] = []

  const mapFont = (_: number, weight: number, italic: number, charset: number) => {
    const file = fallbackFont(charset, weight, italic !== 0)
    if (!file) return 0
    const known = fonts.findIndex(font => font.file === file && font.charset === charset)
    return known < 0 ? fonts.push({ file, charset }) : known + 1
  }
  /** Answers the font's size, also when the buffer is too small for it. */
  const getFontData = (_: number, font: number, table: number, buffer: number, size: number) => {
    // Where it gets no single table, PDFium takes the whole file.
    const bytes = table ? null : load(fonts[font - 1].file)
    if (!bytes) return 0
    if (buffer && size >= bytes.length) pdfium.HEAPU8.set(bytes, buffer)
    return bytes.length
  }
  const getFontCharset = (_: number, font: number) => fonts[font - 1].charset

  // Version 1 of the structure, with its functions in order; PDFium does without those that are 0.
  const struct = [
    1,
    ...[0, 0, pdfium.addFunction(mapFont, 'iiiiiiii')],
    ...[0, pdfium.addFunction(getFontData, 'iiiiii')],
    ...[0, pdfium.addFunction(getFontCharset, 'iii'), 0]
  ]
  const ptr = pdfium.wasmExports.malloc(4 * struct.length)
  pdfium.HEAP32.set(struct, ptr >> 2)
  m.FPDF_SetSystemFontInfo(ptr)
}
