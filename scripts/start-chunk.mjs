// Keeps what a window loads at its start in one chunk. esbuild makes a chunk for every set of entry points
// that share code, and each `import()` is an entry point: left alone, the start is some fifty requests.
import { readFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { build } from 'esbuild'
import { ROOT } from './root.mjs'

const withoutLazy = {
  name: 'without-lazy',
  setup: ({ onResolve }) =>
    onResolve({ filter: /./ }, ({ kind }) =>
      kind === 'dynamic-import' ? { external: true } : null
    )
}

/** A plugin that has every module that loads later import the entry, so that all share the same of it. */
export async function startChunk(options, entry) {
  const { metafile } = await build({
    ...options,
    entryPoints: [entry],
    plugins: [withoutLazy],
    metafile: true,
    write: false,
    outdir: 'dist'
  })
  const atStart = new Set(Object.keys(metafile.inputs).map(file => join(ROOT, file)))
  const importEntry = `\nimport ${JSON.stringify(join(ROOT, entry))}\n`
  return {
    name: 'start-chunk',
    setup: ({ onLoad }) =>
      onLoad({ filter: /\.tsx?$/ }, async ({ path }) => {
        if (atStart.has(path) || !path.startsWith(join(ROOT, 'page'))) return null
        if (path.endsWith('warm-up.ts')) return null
        const contents = (await readFile(path, 'utf8')) + importEntry
        return { contents, loader: extname(path).slice(1) }
      })
  }
}
