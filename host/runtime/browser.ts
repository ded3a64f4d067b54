// The browser that draws the windows: finding it and starting it. Whatever differs between systems and
// browsers stands here.
import { type ChildProcess, spawn } from 'node:child_process'
import { accessSync, constants, readFileSync, readlinkSync, rmSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { NAME } from './origin'
import { Pipe } from './pipe'

const COMMANDS = [
  'chromium',
  'google-chrome',
  'google-chrome-stable',
  'chromium-browser',
  'microsoft-edge',
  'microsoft-edge-stable',
  'brave-browser'
]

const env = process.env
const PLACES: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ['', homedir()].flatMap(home =>
    ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser'].map(
      name => `${home}/Applications/${name}.app/Contents/MacOS/${name}`
    )
  ),
  win32: [env['ProgramFiles(x86)'], env.ProgramFiles, env.LOCALAPPDATA].flatMap(folder =>
    folder
      ? ['Microsoft\\Edge', 'Google\\Chrome', 'Chromium'].map(name =>
          join(folder, name, 'Application', name.endsWith('Edge') ? 'msedge.exe' : 'chrome.exe')
        )
      : []
  )
}

/** The installed browser that the windows are drawn with, or null. */
export function findBrowser(): string | null {
  const onPath = (env.PATH ?? '')
    .split(delimiter)
    .flatMap(folder => COMMANDS.map(name => join(folder, name)))
  const found = [
    ...(process.platform === 'win32' ? [] : onPath),
    ...(PLACES[process.platform] ?? [])
  ]
    .filter(isProgram)
    // The order of names counts, not the order of folders.
    .sort((a, b) => rank(a) - rank(b))
  return found[0] ?? null
}

const rank = (path: string) =>
  (isSnap(path) ? 100 : 0) + COMMANDS.findIndex(n => path.endsWith(`/${n}`))

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}

/** Ubuntu's packages "chromium-browser" only hand over to a snap. */
function isSnap(path: string): boolean {
  if (process.platform !== 'linux') return false
  if (path.startsWith('/snap/')) return true
  return statSync(path).size < 10_000 && readFileSync(path, 'latin1').includes('/snap/bin/')
}

export interface BrowserOptions {
  /** The folder in which the browser keeps what belongs to the windows. */
  profile: string
  /** No window shows. */
  hidden: boolean
  /** A test's own driver may connect, by the port that the browser writes into its profile. */
  test: boolean
  /** The port of the page server. */
  port: number
}

export interface Browser {
  executable: string
  profile: string
  process: ChildProcess
  pipe: Pipe
}

/** Starts the browser without a window. */
export function startBrowser(options: BrowserOptions): Browser {
  const executable = findBrowser()
  if (!executable)
    throw new Error(
      'Vellumora draws its windows with Chromium, Chrome or Edge. Please install one.'
    )
  if (!options.hidden && !hasScreen())
    throw new Error('Vellumora needs a screen to open its window on, and there is none here.')
  // A snap may not look into hidden folders.
  const profile = isSnap(executable)
    ? join(homedir(), 'snap', 'chromium', 'common', 'vellumora')
    : options.profile
  freeProfile(profile)
  const child = spawn(executable, flags({ ...options, profile }), {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    // Ctrl+C in the terminal ends the host, and the host ends the browser.
    detached: process.platform !== 'win32'
  })
  const [, , , input, output] = child.stdio
  return {
    executable,
    profile,
    process: child,
    pipe: new Pipe(input as Writable, output as Readable)
  }
}

export function hasScreen(): boolean {
  return process.platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY)
}

/** The arguments with which the browser, once started, is asked for another app window. */
export const appWindowFlags = (profile: string, address: string) => [
  `--user-data-dir=${profile}`,
  `--app=${address}`,
  ...(isRoot() ? ['--no-sandbox'] : [])
]

const isRoot = () => process.getuid?.() === 0

function flags({ profile, hidden, test, port }: BrowserOptions): string[] {
  return [
    '--remote-debugging-pipe',
    ...(test ? ['--remote-debugging-port=0'] : []),
    `--user-data-dir=${profile}`,
    `--host-resolver-rules=MAP ${NAME}:80 127.0.0.1:${port}`,
    // The windows are the program's; the browser's own doings stay out of them.
    '--no-startup-window',
    '--no-first-run',
    '--no-default-browser-check',
    '--no-service-autorun',
    '--hide-crash-restore-bubble',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-sync',
    '--disable-features=Translate,MediaRouter,OptimizationHints,GlobalMediaControls',
    // Neither a page behind another window nor a hidden one may stop working.
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    '--disable-background-timer-throttling',
    '--password-store=basic',
    '--use-mock-keychain',
    ...(hidden ? ['--headless=new', '--screen-info={1920x1080}', '--mute-audio'] : []),
    // Asking for the kind of screen costs time.
    ...(process.platform === 'linux' && !hidden && !env.WAYLAND_DISPLAY
      ? ['--ozone-platform=x11']
      : []),
    // Chromium refuses to run as root with its sandbox; the other flag hides the warning about that.
    ...(isRoot() ? ['--no-sandbox', '--test-type'] : [])
  ]
}

/** Takes away the lock of a browser that was killed, or that ran under this computer's former name. */
function freeProfile(profile: string): void {
  if (process.platform === 'win32') return
  const lock = join(profile, 'SingletonLock')
  try {
    const pid = Number(readlinkSync(lock).split('-').at(-1))
    try {
      process.kill(pid, 0)
    } catch {
      rmSync(lock)
    }
  } catch {
    // No lock.
  }
}
