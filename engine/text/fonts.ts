// The fonts that new text is set in: the standard fonts by name, and registered ones, embedded.

import { EngineHost } from '../host'
import { loadCidFont } from './cid-fonts'
import { readCmap } from './cmap-table'

/** The standard 14 fonts. Every reader has them, so text in them embeds nothing. */
export const STD_FONTS = [
  'Helvetica',
  'Helvetica-Bold',
  'Helvetica-Oblique',
  'Helvetica-BoldOblique',
  'Times-Roman',
  'Times-Bold',
  'Times-Italic',
  'Times-BoldItalic',
  'Courier',
  'Courier-Bold',
  'Courier-Oblique',
  'Courier-BoldOblique',
  'Symbol',
  'ZapfDingbats'
]

const WIN_ANSI = '\\r\\n\\x20-\\x7e\\xa0-\\xff€‚ƒ„…†‡ˆ‰Š‹ŒŽ‘’“”•–—˜™š›œžŸ'
const FITS = new RegExp(`^[${WIN_ANSI}]*$`, 'u')
const DOES_NOT_FIT = new RegExp(`[^${WIN_ANSI}]`, 'gu')

/** Whether a standard font can write the text. */
export function fitsWinAnsi(text: string): boolean {
  return FITS.test(text)
}

/** The same text in characters that fonts have: precomposed (NFC), with ordinary spaces. */
export function normalizeText(text: string): string {
  return text
    .normalize('NFC')
    .replace(/[\u200b-\u200d\u2060\ufeff]/g, '')
    .replace(/[\t\u00a0\u2000-\u200a\u202f\u205f]/g, ' ')
    .replace(/\u00ad/g, '-')
}

/** What a standard font writes in the place of text for which there is no other font. */
export function standardText(font: string, text: string): string {
  // PDFium would write "ÿ" for each missing glyph.
  return font === 'Symbol' || font === 'ZapfDingbats' ? text : text.replace(DOES_NOT_FIT, '?')
}

interface LoadedFont {
  /** What the font was loaded from: a name may be registered again with other bytes. */
  bytes: Uint8Array
  handle: number
}

/** The fonts loaded into each PDFium document, by their registered names and codes. */
const loaded = new WeakMap<EngineHost, Map<number, Map<string, LoadedFont>>>()

EngineHost.closeHooks.push((host, id) => {
  const ctx = host.e.cache.getContext(id)
  if (ctx) forgetFonts(host, ctx.docPtr)
})

/** Closes the fonts that were loaded into a PDFium document. */
export function forgetFonts(host: EngineHost, docPtr: number): void {
  const documents = loaded.get(host)
  for (const font of documents?.get(docPtr)?.values() ?? []) host.m.FPDFFont_Close(font.handle)
  documents?.delete(docPtr)
}

/** What the character codes of a loaded font are. */
type Codes = 'text' | 'glyphs'

/** A registered font's handle in this document; loaded on first use, undefined when not registered. */
export function loadFont(
  host: EngineHost,
  docPtr: number,
  name: string,
  codes: Codes = 'text'
): number | undefined {
  const bytes = STD_FONTS.includes(name) ? undefined : host.fontData.get(name)
  if (!bytes) return undefined
  const documents = loaded.get(host) ?? new Map<number, Map<string, LoadedFont>>()
  loaded.set(host, documents)
  const fonts = documents.get(docPtr) ?? new Map<string, LoadedFont>()
  documents.set(docPtr, fonts)
  const key = `${codes} ${name}`
  const known = fonts.get(key)
  if (known?.bytes === bytes) return known.handle
  const handle =
    (codes === 'text' && loadTextFont(host, docPtr, bytes)) || loadGlyphFont(host, docPtr, bytes)
  if (!handle) throw new Error(`Vellumora could not use the font ${name}.`)
  if (known) host.m.FPDFFont_Close(known.handle)
  fonts.set(key, { bytes, handle })
  return handle
}

/** A font with one CID for each character of its cmap; 0 when it has no usable cmap. */
function loadTextFont(host: EngineHost, docPtr: number, bytes: Uint8Array): number {
  const characters = [...(readCmap(bytes) ?? [])].sort(([a], [b]) => a - b)
  const codes = characters.map(([character, glyph], i) => ({ code: i + 1, character, glyph }))
  return codes.length ? loadCidFont(host, docPtr, bytes, codes) : 0
}

/** PDFium's TrueType kind, which serves every registered font. */
const TRUE_TYPE = 2

/** A font whose CIDs are glyph ids. Readers can't tell apart characters that share a glyph. */
function loadGlyphFont({ m, mem }: EngineHost, docPtr: number, bytes: Uint8Array): number {
  return mem.withBytes(bytes, ptr =>
    m.FPDFText_LoadFont(docPtr, ptr, bytes.length, TRUE_TYPE, true)
  )
}

const measuring = new WeakMap<EngineHost, number>()

/** An empty PDFium document in which text can be measured without leaving a trace. */
export function measuringDoc(host: EngineHost): number {
  const docPtr = measuring.get(host) ?? host.m.FPDF_CreateNewDocument()
  measuring.set(host, docPtr)
  return docPtr
}

/** A text object in the named font; 0 when there is no such font. */
export function newText(
  host: EngineHost,
  docPtr: number,
  font: string,
  size: number,
  text: string
): number {
  const { m, mem } = host
  const handle = loadFont(host, docPtr, font)
  const object = handle
    ? m.FPDFPageObj_CreateTextObj(docPtr, handle, size)
    : m.FPDFPageObj_NewTextObj(docPtr, font, size)
  const plain = normalizeText(text)
  const written = handle ? plain : standardText(font, plain)
  if (object) mem.withUtf16(written, ptr => m.FPDFText_SetText(object, ptr))
  return object
}
