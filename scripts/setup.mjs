// What the program needs before it can run on a fresh machine: its packages, the build, a browser.
import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const ROOT = join(dirname(fileURLToPath(import.meta.url)), '..')

/** Sets up whatever is missing or out of date. */
export async function setUp() {
  installPackages()
  if (isBuildOld()) await (await import('./build.mjs')).buildAll()
  const { findBrowser } = await import('../dist/host/browser.js')
  if (!findBrowser()) installBrowser(findBrowser)
}

function fail(sentence) {
  console.error(sentence)
  process.exit(1)
}

/** Installs the packages when they are missing or older than the lock file. */
export function installPackages() {
  const lock = join(ROOT, 'package-lock.json')
  const installed = join(ROOT, 'node_modules', '.package-lock.json')
  if (existsSync(installed) && statSync(installed).mtimeMs >= statSync(lock).mtimeMs) return
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm'
  const { status } = spawnSync(npm, ['ci', '--no-audit', '--no-fund'], {
    cwd: ROOT,
    stdio: ['ignore', 'ignore', 'inherit'],
    shell: process.platform === 'win32'
  })
  if (status !== 0)
    fail('Vellumora could not install the packages it is made of. See the messages above.')
}

const SOURCES = ['engine', 'fonts', 'host', 'page', 'scripts', 'package-lock.json']

/** Whether a source is newer than the build, or there is none. */
function isBuildOld() {
  // The last file that a build writes.
  const built = statSync(join(ROOT, 'dist', 'built'), { throwIfNoEntry: false })
  const isNewer = path => {
    const facts = statSync(path)
    // A folder is newer when a file in it has come or gone.
    if (facts.mtimeMs > built.mtimeMs) return !path.includes('.test.')
    return facts.isDirectory() && readdirSync(path).some(name => isNewer(join(path, name)))
  }
  return !built || SOURCES.some(name => isNewer(join(ROOT, name)))
}

/** Debian and Ubuntu install the browser by themselves; elsewhere the user does. */
function installBrowser(findBrowser) {
  const isRoot = process.getuid?.() === 0
  const run = (command, ...args) =>
    spawnSync(isRoot ? command : 'sudo', isRoot ? args : ['-n', command, ...args], {
      stdio: 'ignore',
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
    }).status === 0
  if (process.platform === 'linux' && run('apt-get', '--version')) {
    console.error('Installing Chromium, which draws the windows …')
    run('apt-get', 'update')
    for (const name of ['chromium', 'chromium-browser'])
      if (run('apt-get', 'install', '-y', name) && findBrowser()) return
  }
  fail('Vellumora draws its windows with Chromium, Chrome or Edge. Please install one of them.')
}
