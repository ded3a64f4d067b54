// An engine in Node, for tests.
import { existsSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { FONT_FILES } from '../scripts/font-files.mjs'
import { OpenDocuments } from './open-documents'
import { PdfEngine } from './pdf-engine'

const require = createRequire(import.meta.url)
export const WASM = require.resolve('@embedpdf/pdfium/pdfium.wasm')

const ROOT = join(WASM, '../../../../..')

/** Stand-ins for the CJK fonts that users download. */
const CJK_PACKAGES = ['jp', 'kr', 'sc']

/** A file of the program's fonts folder. */
export function findFont(name: string): Uint8Array | null {
  const file = name.replace('cjk/', '').replace('SansSC', 'SansHans')
  const sources = FONT_FILES[name]
    ? [FONT_FILES[name]]
    : CJK_PACKAGES.map(script => `node_modules/@embedpdf/fonts-${script}/fonts/${file}`)
  const path = sources.map(source => join(ROOT, source)).find(existsSync)
  return path ? new Uint8Array(readFileSync(path)) : null
}

let module: WebAssembly.Module | undefined

/** No documents yet. Node has no picture encoder: pass one to `encodePicture` to test it. */
export async function startDocuments(loadFont = findFont): Promise<OpenDocuments> {
  module ??= new WebAssembly.Module(readFileSync(WASM))
  return new OpenDocuments(await PdfEngine.create(module, loadFont))
}

/** A font's name without its subset tag. */
export const untagged = (font = '') => font.replace(/^[A-Z]{6}\+/, '')
