// What npm test prints: each failure as it happens, what the tests themselves print, each minute how far it
// is, why some were skipped, the slowest files, and the totals, also in TAP's form. Passing tests are only
// counted.
import { existsSync, readFileSync } from 'node:fs'
import { SourceMap } from 'node:module'
import { dirname, join, parse, relative, resolve, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import { inspect } from 'node:util'
import { ROOT } from './root.mjs'

const SLOWEST = 5
const PROGRESS_MS = 60_000
/** So few files are named while they run. */
const FEW = 3
const TOTAL = /^(tests|suites|pass|fail|cancelled|skipped|todo|duration_ms) ([\d.]+)$/
/** What Node says of tests that --test-name-pattern leaves out. */
const NOT_CHOSEN = 'test name does not match pattern'

const CLOCK = { type: 'clock', data: {} }

/** The events, and one each time that this long has passed. */
async function* withClock(events, everyMs) {
  const iterator = events[Symbol.asyncIterator]()
  let timer
  const tick = () =>
    new Promise(resolve => {
      timer = setTimeout(resolve, everyMs, { value: CLOCK })
    })
  let [next, clock] = [iterator.next(), tick()]
  for (;;) {
    const { value, done } = await Promise.race([next, clock])
    if (done) break
    yield value
    if (value === CLOCK) clock = tick()
    else next = iterator.next()
  }
  clearTimeout(timer)
}

/** The events of Node's test runner; it reports one file after the other. */
export default async function* report(events) {
  const skipped = new Map()
  const seconds = new Map()
  const totals = {}
  /** The names of a test and of those around it. */
  const names = []
  /** The tests of each file that have begun and not ended. */
  const running = new Map()
  let printing
  /** The file whose tests are being reported. */
  let current
  const begun = Date.now()
  const files = new Set(process.argv.filter(word => word.endsWith('.test.js')))
  const open = new Set()
  const progress = () => {
    const left = files.size - seconds.size
    const names =
      left <= FEW ? `, still running: ${[...open].map(file => sourceOf(file)).join(', ')}` : ''
    const minutes = Math.round((Date.now() - begun) / 60_000)
    return `${minutes} min: ${seconds.size} of ${files.size} files${names}\n`
  }

  for await (const { type, data } of withClock(events, PROGRESS_MS)) {
    if (type === 'clock') {
      yield progress()
      continue
    }
    const isFile = data.nesting === 0 && data.file && resolve(data.name ?? '') === data.file
    if (type === 'test:dequeue' && !isFile) {
      if (!running.has(data.file)) running.set(data.file, new Set())
      running.get(data.file).add(data.name)
    } else if (type === 'test:dequeue') open.add(data.file)
    else if (type === 'test:start') {
      names.splice(data.nesting, Infinity, data.name)
      if (!isFile) current = data.file
    } else if (type === 'test:complete') {
      if (isFile) {
        seconds.set(data.file, data.details.duration_ms / 1000)
        open.delete(data.file)
      } else {
        running.get(data.file)?.delete(data.name)
      }
    } else if (type === 'test:pass') {
      const reason = data.skip === true ? 'no reason given' : data.skip
      if (reason) skipped.set(reason, (skipped.get(reason) ?? 0) + 1)
    } else if (type === 'test:fail') {
      const { error } = data.details
      // Node names the place of the hook, which may be shared by all tests.
      if (isFile && error.failureType === 'hookFailed')
        yield `\n✖ ${sourceOf(current)}\n${describe(error.cause)}\n`
      else if (isFile)
        yield `\n✖ ${sourceOf(data.file)} ${fileFailure(error, running.get(data.file))}\n`
      else if (error.failureType !== 'subtestsFailed') {
        const name = [...names.slice(0, data.nesting), data.name].join(' > ')
        yield `\n✖ ${sourceOf(data.file, data.line, data.column)} ${name}\n`
        yield `${describe(error.cause ?? error)}\n`
      }
    } else if (type === 'test:stdout' || type === 'test:stderr') {
      if (printing !== data.file) yield `\n${sourceOf(data.file)} prints:\n`
      printing = data.file
      yield toSources(data.message)
    } else if (type === 'test:diagnostic') {
      const [, name, count] = TOTAL.exec(data.message) ?? []
      if (name) totals[name] = Number(count)
      else yield `\n${toSources(data.message)}\n`
    }
  }

  const leftOut = skipped.get(NOT_CHOSEN) ?? 0
  skipped.delete(NOT_CHOSEN)
  totals.tests -= leftOut
  totals.skipped -= leftOut
  if (!totals.tests) {
    process.exitCode = 1
    yield '\nNo test has this name.\n'
  }
  if (skipped.size) yield '\nSkipped:\n'
  for (const [reason, count] of skipped) yield `${String(count).padStart(6)}  ${reason}\n`
  const slowest = [...seconds].sort(([, a], [, b]) => b - a).slice(0, SLOWEST)
  if (seconds.size > SLOWEST) {
    yield '\nSlowest files:\n'
    for (const [file, time] of slowest)
      yield `${time.toFixed(1).padStart(6)} s  ${sourceOf(file)}\n`
  }
  yield '\n'
  for (const [name, count] of Object.entries(totals)) yield `# ${name} ${count}\n`
  const { tests, pass, fail, cancelled, skipped: without } = totals
  yield `${tests} tests: ${pass} passed, ${fail + cancelled} failed, ${without} skipped\n`
}

function fileFailure({ failureType, exitCode, signal, cause }, running) {
  const during = running?.size ? ` during "${[...running].join('", "')}"` : ''
  if (failureType === 'testTimeoutFailure') return `ran out of time${during}: ${cause}`
  return `ended too early${during}: ${signal ? `signal ${signal}` : `exit code ${exitCode}`}`
}

/** An error with its stack and what caused it. Node puts the difference into the message. */
function describe(error) {
  if (!(error instanceof Error)) return typeof error === 'string' ? error : inspect(error)
  const { name, message, stack = '', cause = [], errors = [] } = error
  const whole = stack.includes(message) ? stack : `${name}: ${message}\n${stack}`
  const reasons = [cause, errors].flat().map(reason => `caused by ${describe(reason)}`)
  return [toSources(whole), ...reasons].join('\n')
}

/** A stack without Node's own calls, and with the places in the sources. */
function toSources(text) {
  return text
    .split('\n')
    .filter(line => !/^\s+at .*(\bnode:|<anonymous>\)?$)/.test(line))
    .join('\n')
    .replace(/((?:file:|\bdist)\/[^\s()]+\.js):(\d+):(\d+)/g, (_, path, line, column) => {
      const file = path.startsWith('file:') ? fileURLToPath(path) : join(ROOT, path)
      return sourceOf(file, Number(line), Number(column))
    })
}

const maps = new Map()

/** Of the sources in a built file, the one that it is named after. */
const ownSource = ({ sources }, file) =>
  sources.find(source => parse(source).name === parse(file).name) ?? sources.at(-1)

/** The source file from which a built one was made, from the project's folder, and the line in it. */
function sourceOf(file, line, column) {
  if (!maps.has(file)) {
    const map = existsSync(`${file}.map`) && JSON.parse(readFileSync(`${file}.map`, 'utf8'))
    maps.set(file, map && { map: new SourceMap(map), own: ownSource(map, file) })
  }
  const { map, own } = maps.get(file) || {}
  const { originalSource = own, originalLine = line - 1 } =
    (line && map?.findEntry(line - 1, column - 1)) || {}
  const source = originalSource ? join(dirname(file), originalSource) : file
  const path = relative(ROOT, source).split(sep).join('/')
  return line ? `${path}:${originalLine + 1}` : path
}
