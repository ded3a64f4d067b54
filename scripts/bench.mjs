// npm run bench [-- file.pdf]: measures the built program and prints one table.
import { rmSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { ROOT } from './root.mjs'
import { setUp } from './setup.mjs'

await setUp()
const { buildTests } = await import('./build.mjs')
const out = join(ROOT, 'dist', `bench-${process.pid}`)
const [file] = process.argv.slice(2)
try {
  await buildTests(['bench/main.ts'], out)
  const { bench } = await import(pathToFileURL(join(out, 'bench/main.js')))
  const from = process.env.npm_lifecycle_event ? process.env.INIT_CWD : undefined
  process.chdir(ROOT)
  await bench(file && resolve(from ?? '.', file))
} finally {
  rmSync(out, { recursive: true, force: true })
}
