// The folder in which the browser keeps what belongs to the windows. One run at a time has it.
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmdirSync,
  rmSync,
  statSync,
  writeFileSync
} from 'node:fs'
import { dirname, join } from 'node:path'
import { addressedFile } from '../addresses'
import { hasRoom, isPrivate, removeAtExit, runFolder } from '../run-folders'
import { isOwnerRunning, isRunning, OWN_MARK } from '../system/tools'

/** What people type belongs to their documents: the browser neither offers to keep it nor looks it up. */
const PREFERENCES = {
  credentials_enable_service: false,
  profile: { password_manager_leak_detection: false },
  autofill: { profile_enabled: false, credit_card_enabled: false }
}

/**
 * Gives this run the folder. When it wants none, another run has it, or nothing can be written there, it
 * gets a new one in `parent` that goes with it.
 */
export function takeProfile(wanted?: string, parent?: string): string {
  const isFree = wanted && !isOwnerRunning(readMark(join(wanted, OWNER)))
  if (isFree && hasRoom(wanted)) {
    claim(wanted)
    return wanted
  }
  const own = runFolder('cli', parent)
  removeAtExit(own)
  prepare(own)
  return own
}

/** The file that tells which run has the folder. */
const OWNER = 'host.pid'

function claim(profile: string): void {
  const owner = join(profile, OWNER)
  writeFileSync(owner, OWN_MARK)
  removeAtExit(owner)
  endLeftBrowser(profile)
  prepare(profile)
}

function prepare(profile: string): void {
  const preferences = join(profile, 'Default', 'Preferences')
  if (existsSync(preferences)) return
  mkdirSync(dirname(preferences), { recursive: true, mode: 0o700 })
  writeFileSync(preferences, JSON.stringify(PREFERENCES))
}

function readMark(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}

/** Ends the browser of a run that was killed, and takes away its lock or that of a former computer. */
function endLeftBrowser(profile: string): void {
  if (process.platform === 'win32') return
  const lock = join(profile, 'SingletonLock')
  let pid = 0
  try {
    pid = Number(readlinkSync(lock).split('-').at(-1))
  } catch {
    return
  }
  // By now, the number may be another program's.
  if (isRunning(pid) && commandOf(pid).includes(`--user-data-dir=${profile}`)) {
    process.kill(pid, 'SIGKILL')
    // Until it is gone, it keeps its files to itself.
    const pause = new Int32Array(new SharedArrayBuffer(4))
    for (let waited = 0; isRunning(pid) && waited < 1000; waited += 10)
      Atomics.wait(pause, 0, 0, 10)
  }
  rmSync(lock, { force: true })
  removeSocket(profile)
}

/** Removes the folder that a killed browser has left among the system's temporary ones. */
export function removeSocket(profile: string): void {
  try {
    const folder = dirname(readlinkSync(join(profile, 'SingletonSocket')))
    // By now, another user may have put a folder or a link of that name there.
    if (lstatSync(folder).isSymbolicLink() || !isPrivate(folder)) return
    for (const name of ['SingletonSocket', 'SingletonCookie'])
      rmSync(join(folder, name), { force: true })
    rmdirSync(folder)
  } catch {
    // It has removed it itself.
  }
}

function commandOf(pid: number): string {
  try {
    if (process.platform === 'linux') return readFileSync(`/proc/${pid}/cmdline`, 'utf8')
    return execFileSync('ps', ['-ww', '-o', 'args=', '-p', String(pid)], { encoding: 'utf8' })
  } catch {
    return ''
  }
}

/** Whether an earlier version has installed the program in the browser, as a web app. */
export function hasInstalledApp(profile: string): boolean {
  const apps = join(profile, 'Default', 'Web Applications', 'Manifest Resources')
  return existsSync(apps) && readdirSync(apps).length > 0
}

/** The browser's cache for this build of the program: it never needs to ask whether files are new. */
export function cacheFolder(profile: string): string {
  const page = addressedFile('bundle', 'index.html')
  return join(profile, `cache-${page && Math.round(statSync(page).mtimeMs)}`)
}

/** Removes the caches of former builds. */
export function removeOldCaches(profile: string): void {
  const current = cacheFolder(profile)
  for (const name of readdirSync(profile)) {
    const folder = join(profile, name)
    if (name.startsWith('cache-') && folder !== current) rmSync(folder, { recursive: true })
  }
}
