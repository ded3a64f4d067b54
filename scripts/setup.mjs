// What the program needs before it can run on a fresh machine: its packages, the build, a browser.

import { spawnSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync
} from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { ROOT } from './root.mjs'
import { installSystemPackages, isInstalled } from './system-packages.mjs'

/** Sets up whatever is missing or out of date. */
export async function setUp({ hasWindow = true } = {}) {
  await installPackages()
  await alone(isBuildOld, () => {
    console.error('Getting Vellumora ready …')
    // This process goes on as the program, and would keep the 1.2 GB that building takes.
    const build = spawnSync(process.execPath, [join(ROOT, 'scripts', 'build.mjs')], {
      stdio: ERRORS_ONLY
    })
    if (build.status !== 0) fail('Vellumora could not be built. See the messages above.')
  })
  const { findBrowser } = await import('../dist/host/browser.js')
  if (!findBrowser()) installBrowser(findBrowser)
  if (process.platform === 'linux' && hasWindow) installDesktopTools()
}

function fail(sentence) {
  console.error(sentence)
  process.exit(1)
}

/** Does what is needed, unless another start is at it: then that one's work is waited for. */
async function alone(isNeeded, work) {
  const lock = join(ROOT, 'dist', 'setting-up')
  while (isNeeded()) {
    try {
      mkdirSync(dirname(lock), { recursive: true })
      writeFileSync(lock, String(process.pid), { flag: 'wx' })
    } catch (error) {
      if (error.code !== 'EEXIST') throw error
      if (!isRunning(lock)) rmSync(lock, { force: true })
      await wait(200)
      continue
    }
    try {
      return await work()
    } finally {
      rmSync(lock, { force: true })
    }
  }
}

/** Whether the process that wrote the lock may still run. */
function isRunning(lock) {
  try {
    const pid = Number(readFileSync(lock, 'utf8'))
    if (pid) process.kill(pid, 0)
    return true
  } catch (error) {
    return error.code !== 'ESRCH'
  }
}

const ERRORS_ONLY = ['ignore', 'ignore', 'inherit']
const QUIET = ['--no-audit', '--no-fund', '--no-update-notifier']

/** Installs the packages when they are missing or older than the lock file. */
export async function installPackages() {
  const lock = join(ROOT, 'package-lock.json')
  const installed = join(ROOT, 'node_modules', '.package-lock.json')
  const isOld = () => !existsSync(installed) || statSync(installed).mtimeMs < statSync(lock).mtimeMs
  await alone(isOld, () => {
    console.error('Installing the packages that Vellumora is made of …')
    // An update changes only the packages that differ. Broken off, it has left no list of what is there,
    // so the next start begins anew.
    const command = existsSync(installed) ? ['install', '--no-save'] : ['ci']
    rmSync(installed, { force: true })
    const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm'
    const { status } = spawnSync(npm, [...command, ...QUIET], {
      cwd: ROOT,
      stdio: ERRORS_ONLY,
      shell: process.platform === 'win32'
    })
    if (status !== 0)
      fail('Vellumora could not install the packages it is made of. See the messages above.')
  })
}

const SOURCES = ['common', 'engine', 'fonts', 'host', 'page', 'scripts', 'package-lock.json']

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
  for (const name of ['chromium', 'chromium-browser'])
    if (installSystemPackages([name], 'to draw the windows') && findBrowser()) return
  fail('Vellumora draws its windows with Chromium, Chrome or Edge. Please install one of them.')
}

/**
 * The file dialog, the clipboard, and what keeps strangers' office files from the user's own. Without them the
 * program still starts, and says what it lacks.
 */
function installDesktopTools() {
  const missing = []
  if (!isInstalled('zenity') && !isInstalled('kdialog')) missing.push('zenity')
  if (!isInstalled('xclip')) missing.push('xclip')
  if (!isInstalled('bwrap')) missing.push('bubblewrap')
  if (process.env.WAYLAND_DISPLAY && !isInstalled('wl-copy')) missing.push('wl-clipboard')
  // Tried once: a start without the right or the network must not be slow every time.
  const tried = join(ROOT, 'dist', 'desktop-tools-tried')
  if (!missing.length || existsSync(tried)) return
  const purpose = 'for the file dialog, the clipboard and office files'
  if (installSystemPackages(missing, purpose)) return
  try {
    writeFileSync(tried, '')
  } catch {
    // A full disk keeps nobody from starting.
  }
  console.error(`Please install ${purpose}: ${missing.join(', ')}`)
}
