// The fonts that new text is set in: the standard fonts by name, and font files, which are embedded.

import { needsShaping } from '../../common/scripts'
import { STD_TEXT_FONTS } from '../../common/standard-fonts'
import type { PdfEngine } from '../pdf-engine'
import { loadCidFont } from './cid-fonts'
import { Face } from './opentype/face'
import type { Subset } from './opentype/subset'

/** The standard 14 fonts. Every reader has them, so text in them embeds nothing. */
export const STD_FONTS = [...STD_TEXT_FONTS, 'Symbol', 'ZapfDingbats']

/** Precomposed (NFC) and without invisible characters, but for the joiners that shaping obeys. */
export function composeText(text: string): string {
  const invisible = needsShaping(text) ? /[\u200b\u2060\ufeff]/g : /[\u200b-\u200d\u2060\ufeff]/g
  return text.normalize('NFC').replace(invisible, '')
}

/** The same length of text with ordinary spaces and hyphens, which every font has. */
export function plainSpacing(text: string): string {
  return text.replace(/[\p{Cc}\u00a0\u2000-\u200a\u202f\u205f]/gu, ' ').replace(/\u00ad/g, '-')
}

/** The same text in characters that fonts have. */
export function normalizeText(text: string): string {
  return composeText(text).replace(/[^\r\n]+/g, plainSpacing)
}

/** Which face of a registered collection file is meant. */
const faceIndexes = new WeakMap<Uint8Array, number>()
const faces = new WeakMap<Uint8Array, Face>()

/** Keeps a font file under a name, by which requests can ask for it. */
export function registerFont(
  engine: PdfEngine,
  name: string,
  file: Uint8Array | ArrayBuffer,
  index = 0
): true {
  const bytes = new Uint8Array(file)
  engine.fontData.set(name, bytes)
  faceIndexes.set(bytes, index)
  return true
}

/** A registered face, or one from the program's fonts folder; undefined when there is none. */
export function faceNamed(engine: PdfEngine, name: string): Face | undefined {
  const isFile = /\.[ot]tf$/.test(name)
  const bytes = engine.fontData.get(name) ?? (isFile ? engine.loadFont(name) : null)
  if (!bytes) return undefined
  try {
    if (!faces.has(bytes))
      faces.set(bytes, new Face(engine.loadFont, bytes, faceIndexes.get(bytes)))
  } catch (cause) {
    throw new Error(`Vellumora could not use the font ${name}.`, { cause })
  }
  return faces.get(bytes)
}

/** The handles of the subsets that were loaded into each PDFium document. */
const loaded = new WeakMap<PdfEngine, Map<number, Map<Subset, number>>>()

/** Closes the fonts that were loaded into a PDFium document. */
export function forgetFonts(engine: PdfEngine, docPtr: number): void {
  const documents = loaded.get(engine)
  for (const handle of documents?.get(docPtr)?.values() ?? []) engine.m.FPDFFont_Close(handle)
  documents?.delete(docPtr)
}

/** A subset's font handle in this document; it is embedded on first use. */
export function loadFont(engine: PdfEngine, docPtr: number, subset: Subset): number {
  const documents = loaded.get(engine) ?? new Map<number, Map<Subset, number>>()
  loaded.set(engine, documents)
  const fonts = documents.get(docPtr) ?? new Map<Subset, number>()
  documents.set(docPtr, fonts)
  const handle = fonts.get(subset) ?? loadCidFont(engine, docPtr, subset.bytes, subset.entries)
  if (!handle) throw new Error('Vellumora could not embed the font.')
  fonts.set(subset, handle)
  return handle
}

const measuring = new WeakMap<PdfEngine, number>()

/** An empty PDFium document in which text can be measured without leaving a trace. */
export function measuringDoc(engine: PdfEngine): number {
  const docPtr = measuring.get(engine) ?? engine.m.FPDF_CreateNewDocument()
  measuring.set(engine, docPtr)
  return docPtr
}
