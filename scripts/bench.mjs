// npm run bench [-- group ... file.pdf]: measures the built program and prints a table for each group.
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { ROOT } from './root.mjs'
import { setUp } from './setup.mjs'

await setUp()
const { buildTests } = await import('./build.mjs')
const out = join(ROOT, 'dist', `bench-${process.pid}`)
const from = (process.env.npm_lifecycle_event && process.env.INIT_CWD) || process.cwd()
try {
  await buildTests(['bench/main.ts'], out)
  const { bench } = await import(pathToFileURL(join(out, 'bench/main.js')))
  process.chdir(ROOT)
  await bench(process.argv.slice(2), from)
} finally {
  rmSync(out, { recursive: true, force: true })
}
