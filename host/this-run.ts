// What this run of the program is: automated or not, and where the user's data lives. Read once.
import { mkdirSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'

interface ThisRun {
  /** Automation mode: several copies side by side, and no dialog that waits for somebody. */
  test: boolean
  /** Windows are shown. */
  show: boolean
  /** A copy for users, with an executable of its own, not a run from the sources. */
  packaged: boolean
  /** The user's data lies beside the executable. */
  portable: boolean
  userData: string
}

let run: ThisRun | undefined

export function thisRun(): ThisRun {
  run ??= readRun(process.env, process.execPath)
  return run
}

function readRun(env: NodeJS.ProcessEnv, executable: string): ThisRun {
  const test = Boolean(env.VELLUMORA_TEST)
  // From the sources, the executable is Node's own.
  const packaged = !/^node/i.test(basename(executable))
  const beside = join(dirname(executable), 'data')
  const portable = !test && packaged && isFolder(beside)
  const userData =
    (test && env.VELLUMORA_USERDATA && resolve(env.VELLUMORA_USERDATA)) ||
    (portable ? beside : join(appData(env), 'Tindlecraft', 'Vellumora'))
  return { test, show: !test || Boolean(env.VELLUMORA_SHOW), packaged, portable, userData }
}

/** A path in the user-data folder. */
export function userPath(...parts: string[]): string {
  return join(thisRun().userData, ...parts)
}

/** A folder in the user-data folder, made when it is missing. Only its owner may look inside. */
export function userFolder(...parts: string[]): string {
  const folder = userPath(...parts)
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
  } catch (cause) {
    const reason = 'The disk may be full or read-only, or that place belong to somebody else.'
    throw new Error(`Vellumora could not make its folder ${folder}. ${reason}`, { cause })
  }
  return folder
}

export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}

function appData(env: NodeJS.ProcessEnv): string {
  if (process.platform === 'win32') return env.APPDATA || join(homedir(), 'AppData', 'Roaming')
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  return env.XDG_CONFIG_HOME || join(homedir(), '.config')
}
