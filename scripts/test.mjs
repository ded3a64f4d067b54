// npm test: sets up what is missing, checks types and style, builds, then runs every *.test.ts with
// Node's test runner. Arguments choose tests by a part of their path and skip the checks:
// npm test -- page/core

import { spawnSync } from 'node:child_process'
import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { join, sep } from 'node:path'
import { ROOT } from './root.mjs'
import { installPackages, setUp } from './setup.mjs'
import { installSystemPackages, isInstalled } from './system-packages.mjs'

await installPackages()

const wanted = process.argv.slice(2)
const readJson = path => JSON.parse(readFileSync(path, 'utf8'))

/** Runs a package's command by its script: the links in node_modules/.bin don't start on Windows. */
function runTool(name, command, args) {
  const folder = join(ROOT, 'node_modules', name)
  const script = join(folder, readJson(join(folder, 'package.json')).bin[command])
  const { status } = spawnSync(process.execPath, [script, ...args], { cwd: ROOT, stdio: 'inherit' })
  if (status !== 0) process.exit(status ?? 1)
}

if (!wanted.length) {
  runTool('typescript', 'tsc', ['--noEmit'])
  runTool('@biomejs/biome', 'biome', ['check', '--error-on-warnings', '.'])
}

const missing = Object.entries(readJson(join(ROOT, 'tests', 'judges.json')))
  .filter(([program]) => !isInstalled(program))
  .map(([, name]) => name)
if (missing.length)
  installSystemPackages([...new Set(missing)], 'to judge the files that tests write', [
    '--no-install-recommends'
  ])

const tests = ['common', 'engine', 'host', 'page', 'tests']
  .flatMap(folder =>
    readdirSync(join(ROOT, folder), { recursive: true }).map(name => join(folder, String(name)))
  )
  .filter(name => /\.test\.tsx?$/.test(name))
  .map(name => name.split(sep).join('/'))
  .filter(name => !wanted.length || wanted.some(part => name.includes(part)))
if (!tests.length) {
  console.error(`No test's path contains ${wanted.join(' or ')}.`)
  process.exit(1)
}

// Some tests drive the real program: it must have been built, and needs the browser.
if (tests.some(name => /openProgram\(|dist\/host/.test(readFileSync(join(ROOT, name), 'utf8'))))
  await setUp()

// A folder of this run's own, so that several runs can go on side by side.
const { buildTests } = await import('./build.mjs')
const out = join(ROOT, 'dist', `test-${process.pid}`)
await buildTests(tests, out)
const { status } = spawnSync(
  process.execPath,
  [
    '--test',
    '--test-timeout=120000',
    ...tests.map(name => join(out, name.replace(/\.tsx?$/, '.js')))
  ],
  { cwd: ROOT, stdio: 'inherit' }
)
rmSync(out, { recursive: true, force: true })
process.exit(status ?? 1)
