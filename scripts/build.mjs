// Builds the program into dist/: the host, the page, the engine worker and the files they need.

import {
  cpSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync
} from 'node:fs'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'
import { FONT_FILES } from './font-files.mjs'
import { genericAdvances } from './generic-advances.mjs'
import { notices } from './notices.mjs'
import { ROOT } from './root.mjs'
import { startChunk } from './start-chunk.mjs'
import { gatherWords } from './words.mjs'

const OUT = join(ROOT, 'dist')
const BUNDLE = join(OUT, 'bundle')

const shared = {
  absWorkingDir: ROOT,
  bundle: true,
  format: 'esm',
  sourcemap: true,
  logLevel: 'warning',
  jsx: 'automatic',
  jsxImportSource: 'preact',
  define: { GENERIC_ADVANCES: JSON.stringify(genericAdvances()) },
  // Otherwise each /\p{L}/u becomes a call of RegExp, which makes it anew wherever it is used.
  supported: { 'regexp-unicode-property-escapes': true }
}
const browser = {
  ...shared,
  platform: 'browser',
  target: 'chrome120',
  minify: true,
  // Node-only branches of the libraries; no browser reaches them.
  external: ['module', 'fs', 'path', 'url']
}

/** Files that are shipped as they are: source, and the place under dist/bundle. */
const COPIES = [
  ['page/index.html', 'index.html'],
  ['page/img', 'img'],
  ['fonts', 'fonts'],
  ['icc', 'icc'],
  ['node_modules/@embedpdf/pdfium/dist/pdfium.wasm', 'pdfium.wasm'],
  ['node_modules/dictionary-en/index.aff', 'spelling/index.aff'],
  ['node_modules/dictionary-en/index.dic', 'spelling/index.dic'],
  [
    'node_modules/@tesseract.js-data/eng/4.0.0_best_int/eng.traineddata.gz',
    'ocr/lang/eng.traineddata.gz'
  ],
  ...['lstm.js', 'lstm.wasm', 'relaxedsimd-lstm.js', 'relaxedsimd-lstm.wasm'].map(name => [
    `node_modules/tesseract.js-core/tesseract-core-${name}`,
    `ocr/core/tesseract-core-${name}`
  ]),
  ...['pdf', 'pdf.worker'].map(name => [
    `node_modules/pdfjs-dist/legacy/build/${name}.min.mjs`,
    `xfa/${name}.js`
  ]),
  // The renderer's tables of widths go by the glyph numbers of its own faces.
  ['node_modules/pdfjs-dist/standard_fonts', 'xfa/fonts'],
  ...Object.entries(FONT_FILES).map(([name, source]) => [source, `fonts/${name}`])
]

export async function buildAll() {
  const begun = new Date()
  mkdirSync(BUNDLE, { recursive: true })
  for (const [from, to] of COPIES) cpSync(join(ROOT, from), join(BUNDLE, to), { recursive: true })
  writeFileSync(join(BUNDLE, 'xfa/layer.css'), xfaStyles())
  const [page, engine, words] = await Promise.all([
    build({
      ...browser,
      splitting: true,
      metafile: true,
      write: false,
      plugins: [await startChunk(browser, 'page/main.tsx')],
      entryPoints: { page: 'page/main.tsx', 'warm-up': 'page/window/warm-up.ts' },
      outdir: BUNDLE,
      chunkNames: 'chunks/[name]-[hash]'
    }),
    build({
      ...browser,
      metafile: true,
      entryPoints: {
        engine: 'engine/worker.ts',
        export: 'page/convert/export/worker.ts',
        reading: 'page/convert/reading/worker.ts',
        sheet: 'page/forms/data/sheet-worker.ts',
        'foreign-files': 'page/convert/create/reading-worker.ts',
        compare: 'page/convert/compare/worker.ts',
        tagging: 'page/pages/accessibility/tagging-worker.ts',
        'folder-search': 'page/viewer/folder-search/worker.ts',
        replace: 'page/edit/replacing/worker.ts',
        'find-redact': 'page/protect/redaction/finding-worker.ts'
      },
      outdir: BUNDLE
    }),
    gatherWords(),
    // A classic worker, because Tesseract's core is a classic script.
    build({
      ...browser,
      format: 'iife',
      entryPoints: { 'ocr/worker': 'page/convert/ocr/worker.ts' },
      outdir: BUNDLE
    }),
    build({
      ...shared,
      platform: 'node',
      target: 'node20',
      packages: 'external',
      // A later start loads only the small first part.
      splitting: true,
      entryPoints: {
        'host/main': 'host/main.ts',
        'host/browser': 'host/runtime/browser.ts',
        'host/picture-worker': 'host/pictures/worker.ts',
        'host/save-process': 'host/files/save-process.ts',
        'host/thumbnailer': 'host/pictures/thumbnailer.ts'
      },
      outdir: OUT,
      chunkNames: 'host/[name]-[hash]'
    })
  ])
  writeFileSync(join(BUNDLE, 'words.json'), JSON.stringify(words))
  mkdirSync(join(BUNDLE, 'chunks'), { recursive: true })
  // page.css holds every style; the copies beside the chunks are never loaded.
  for (const { path, contents } of page.outputFiles)
    if (!/chunks.[^/\\]*\.css/.test(path)) writeFileSync(path, contents)
  preloadChunks(page.metafile)
  const shipped = [page, engine]
    .flatMap(({ metafile }) => Object.values(metafile.outputs))
    .flatMap(({ inputs }) => Object.keys(inputs).filter(file => inputs[file].bytesInOutput))
  writeFileSync(join(BUNDLE, 'notices.txt'), notices([...shipped, ...COPIES.map(([from]) => from)]))
  for (const folder of [join(OUT, 'host'), join(BUNDLE, 'chunks')]) removeOld(folder)
  // Sources changed since then are built again.
  writeFileSync(join(OUT, 'built'), '')
  utimesSync(join(OUT, 'built'), begun, begun)
}

/** The XFA renderer's own rules. The rest of its style sheet is for a viewer, and would restyle ours. */
function xfaStyles() {
  const all = readFileSync(join(ROOT, 'node_modules/pdfjs-dist/web/pdf_viewer.css'), 'utf8')
  const rules = all.split(/(?<=^})/m)
  return rules.filter(rule => /(\.|--)xfa/.test(rule) && !rule.includes('.pdfViewer')).join('')
}

/** Removes what former builds have left. A copy that still runs may load what is younger than a day. */
function removeOld(folder) {
  for (const name of readdirSync(folder)) {
    const file = join(folder, name)
    const facts = statSync(file, { throwIfNoEntry: false })
    if (facts && Date.now() - facts.mtimeMs > 86_400_000) rmSync(file, { force: true })
  }
}

/** Lets the browser fetch the chunks that a page begins with at once, not when it has read the first. */
function preloadChunks({ outputs }) {
  const isStart = ([path]) => /(page|warm-up)\.js$/.test(path)
  const chunks = Object.entries(outputs)
    .filter(isStart)
    .flatMap(([, { imports }]) => imports)
    .filter(({ kind, external }) => kind === 'import-statement' && !external)
    .map(({ path }) => `<link rel="modulepreload" href="chunks/${basename(path)}">`)
  const index = join(BUNDLE, 'index.html')
  const page = readFileSync(index, 'utf8')
  writeFileSync(index, page.replace('<!-- chunks -->', [...new Set(chunks)].join('\n    ')))
}

/** Bundles tests for Node, each under its own path below `outdir`. */
export async function buildTests(tests, outdir) {
  await build({
    ...shared,
    platform: 'node',
    target: 'node20',
    packages: 'external',
    splitting: true,
    loader: { '.css': 'empty' },
    // As an entry of its own, this one is in a chunk directly below `outdir`, from where it finds the bundle.
    entryPoints: [...tests, 'host/addresses.ts'],
    outbase: ROOT,
    outdir
  })
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await buildAll()
