// npm test: sets up what is missing, checks types and style, builds, then runs every *.test.ts with
// Node's test runner. Arguments choose tests and skip the checks. One that is part of a test file's path
// chooses files; any other is a test's name, or a part of it that its source has:
//   npm test -- page/core
//   npm test -- "goes on after a save"
// With both, only tests of that name in those files run.

import { spawnSync } from 'node:child_process'
import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { join, sep } from 'node:path'
import { pathToFileURL } from 'node:url'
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
  console.log('Checking types and style …')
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

const all = ['common', 'engine', 'host', 'page', 'tests']
  .flatMap(folder =>
    readdirSync(join(ROOT, folder), { recursive: true }).map(name => join(folder, String(name)))
  )
  .filter(name => /\.test\.tsx?$/.test(name))
  .map(name => name.split(sep).join('/'))
const source = test => readFileSync(join(ROOT, test), 'utf8')
const escaped = text => text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')
/** Names are often put together from the rows of a table: `${count} pages are turned`. */
const isMadeIn = (test, name) =>
  [...source(test).matchAll(/\btest\(\s*`([^`]*)`/g)].some(([, made]) => {
    const parts = made.split(/\$\{[^}]*\}/)
    return (
      parts.some(part => /\w{3}/.test(part)) &&
      new RegExp(`^${parts.map(escaped).join('.*')}$`).test(name)
    )
  })
const hasName = (test, name) => source(test).includes(name) || isMadeIn(test, name)
const paths = wanted.filter(part => all.some(test => test.includes(part)))
const names = wanted.filter(part => !paths.includes(part))
const inPaths = all.filter(test => !paths.length || paths.some(part => test.includes(part)))
const tests = inPaths.filter(test => !names.length || names.some(name => hasName(test, name)))
for (const name of names)
  if (!tests.some(test => hasName(test, name))) {
    console.error(`No test${paths.length ? ' there' : ''} has "${name}" in its path or name.`)
    process.exit(1)
  }

// Some tests drive the real program: it must have been built, and needs the browser.
if (tests.some(test => /openProgram\(|dist\/host/.test(source(test)))) await setUp()

// A folder of this run's own, so that several runs can go on side by side.
const { buildTests } = await import('./build.mjs')
const out = join(ROOT, 'dist', `test-${process.pid}`)
try {
  await buildTests(tests, out)
} catch (error) {
  // The bundler has printed its errors itself.
  if (!error.errors) throw error
  process.exit(1)
}
console.log(`Running ${tests.length === 1 ? tests[0] : `${tests.length} test files`} …`)
const { status } = spawnSync(
  process.execPath,
  [
    '--test',
    `--import=${pathToFileURL(join(ROOT, 'scripts', 'test-watch.mjs'))}`,
    `--test-reporter=${pathToFileURL(join(ROOT, 'scripts', 'test-reporter.mjs'))}`,
    '--disable-warning=ExperimentalWarning',
    ...names.map(name => `--test-name-pattern=${escaped(name)}`),
    ...tests.map(name => join(out, name.replace(/\.tsx?$/, '.js')))
  ],
  { cwd: ROOT, stdio: 'inherit' }
)
rmSync(out, { recursive: true, force: true })
process.exit(status ?? 1)
