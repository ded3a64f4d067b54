// The licences of everything that a build ships from other people, in one text.
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { ROOT } from './root.mjs'

/** What is inside the WebAssembly that a package ships, each with a text in `licenses/`. */
const INSIDE = {
  '@embedpdf/pdfium': [
    'abseil',
    'agg',
    'emscripten',
    'fast_float',
    'freetype',
    'icu',
    'lcms2',
    'libjpeg',
    'libjpeg-turbo',
    'libpng',
    'openjpeg',
    'zlib'
  ],
  harfbuzzjs: ['emscripten', 'harfbuzz'],
  'tesseract.js-core': [
    'emscripten',
    'giflib',
    'leptonica',
    'libjpeg',
    'libpng',
    'libtiff',
    'libwebp',
    'openlibm',
    'zlib'
  ]
}

const FOLDER = /^(?:.*\/)?node_modules\/((?:@[^/]+\/)?[^/]+)/
const textOf = (...path) => readFileSync(join(ROOT, ...path), 'utf8').trim()

/** `files`: paths of all that went into the build, from the project's folder. */
export function notices(files) {
  const packages = new Map(
    files.flatMap(file => {
      const [folder, name] = FOLDER.exec(file) ?? []
      if (file.endsWith('.wasm') && !INSIDE[name])
        throw new Error(`scripts/notices.mjs doesn't say what is inside ${file}.`)
      return folder ? [[folder, name]] : []
    })
  )
  const folders = [...packages.keys()].sort()
  const inside = new Set(folders.flatMap(folder => INSIDE[packages.get(folder)] ?? []))
  const texts = [...inside].sort().map(name => `${textOf('licenses', `${name}.txt`)}\n`)
  return [...folders.map(notice), ...texts].join(`\n${'-'.repeat(80)}\n\n`)
}

function notice(folder) {
  const { name, version, license } = JSON.parse(textOf(folder, 'package.json'))
  const texts = readdirSync(join(ROOT, folder))
    .filter(file => /^(licen[cs]e|notice|copying)/i.test(file))
    .map(file => textOf(folder, file))
  if (INSIDE[name])
    texts.push(`It contains ${INSIDE[name].join(', ')}, whose licenses follow below.`)
  return `${name} ${version} (${license})\n\n${texts.join('\n\n')}\n`
}
