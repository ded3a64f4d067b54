// An engine host in Node, for tests.
import { existsSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { EngineHost } from './host'

const require = createRequire(import.meta.url)
const packageFolder = (name: string) => dirname(require.resolve(`${name}/package.json`))

/** Where fallback fonts are found while testing; "cjk/" names are found without their folder. */
const FONT_PACKAGES = ['latin', 'arabic', 'hebrew', 'jp', 'kr', 'sc']

function findFont(name: string): Uint8Array | null {
  const file = name.replace('cjk/', '')
  const path = FONT_PACKAGES.map(script =>
    join(packageFolder(`@embedpdf/fonts-${script}`), 'fonts', file)
  ).find(existsSync)
  return path ? new Uint8Array(readFileSync(path)) : null
}

let module: WebAssembly.Module | undefined

/** A host with no documents. Node has no picture encoder: pass one to `encodePicture` to test it. */
export function openHost(): Promise<EngineHost> {
  module ??= new WebAssembly.Module(readFileSync(require.resolve('@embedpdf/pdfium/pdfium.wasm')))
  return EngineHost.create(module, findFont)
}
