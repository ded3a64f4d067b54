// An engine host in Node, for tests.
import { existsSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { EngineHost } from './host'

const require = createRequire(import.meta.url)
const WASM = require.resolve('@embedpdf/pdfium/pdfium.wasm')

/** Where fallback fonts are found while testing. */
const FONT_PACKAGES = ['latin', 'arabic', 'hebrew', 'jp', 'kr', 'sc']

export function findFont(name: string): Uint8Array | null {
  const file = name.replace('cjk/', '').replace('SansSC', 'SansHans')
  const path = FONT_PACKAGES.map(script => join(WASM, `../../../fonts-${script}/fonts`, file)).find(
    existsSync
  )
  return path ? new Uint8Array(readFileSync(path)) : null
}

let module: WebAssembly.Module | undefined

/** A host with no documents. Node has no picture encoder: pass one to `encodePicture` to test it. */
export function openHost(loadFont = findFont): Promise<EngineHost> {
  module ??= new WebAssembly.Module(readFileSync(WASM))
  return EngineHost.create(module, loadFont)
}
