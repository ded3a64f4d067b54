// The browser that draws the windows: finding it and starting it. Whatever differs between systems and
// browsers stands here.
import { type ChildProcess, spawn } from 'node:child_process'
import { accessSync, constants, readFileSync, rmSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { runFolder } from '../run-folders'
import { WINDOW_CLASS } from '../system/desktop-entry'
import { NAME } from './origin'
import { Pipe } from './pipe'
import { cacheFolder, removeSocket, takeProfile } from './profile'
import type { Place } from './view'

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

interface BrowserOptions {
  /** The folder for what belongs to the browser's windows. Without one, it goes with this run. */
  profile?: string
  /** No window shows. */
  hidden: boolean
  /** A test's own driver may connect, by the port that the browser writes into its profile. */
  test: boolean
  /** The port of the page server. */
  port: number
  /** The address of the window that opens with the browser, and where it goes. */
  address: string
  place: Partial<Place>
}

export interface Browser {
  executable: string
  profile: string
  pipe: Pipe
  /** Settled with what the browser has said when it has ended. */
  ended: Promise<string>
  kill(): void
}

export const NO_SCREEN = 'Vellumora needs a screen to open its window on, and there is none here.'

/** Starts the browser with its first window. */
export function startBrowser(options: BrowserOptions): Browser {
  const executable = findBrowser()
  if (!executable)
    throw new Error(
      'Vellumora draws its windows with Chromium, Chrome or Edge. Please install one.'
    )
  if (!options.hidden && !hasScreen()) throw new Error(NO_SCREEN)
  // A snap may look neither into hidden folders nor into that for temporary files.
  const home = join(homedir(), 'snap', 'chromium', 'common')
  const [wanted, parent] = isSnap(executable)
    ? [options.profile && join(home, 'vellumora'), home]
    : [options.profile]
  const profile = takeProfile(wanted, parent)
  const child = spawn(executable, flags(options, profile), {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // Ctrl+C in the terminal ends the host, and the host ends the browser.
    detached: process.platform !== 'win32'
  })
  // In a test nothing is worth waiting for, nor when the profile goes next.
  const signal = options.test || profile !== wanted ? 'SIGKILL' : 'SIGTERM'
  process.prependListener('exit', () => {
    kill(child, signal)
    if (signal === 'SIGKILL') removeSocket(profile)
  })
  const [, , errors, input, output] = child.stdio
  let said = ''
  errors?.on('data', text => {
    said = (said + text).slice(-2000)
  })
  return {
    executable,
    profile,
    pipe: new Pipe(input as Writable, output as Readable),
    ended: new Promise(resolve => child.on('close', () => resolve(said)).on('error', resolve)),
    kill: () => kill(child, 'SIGKILL')
  }
}

export type Headless = Pick<Browser, 'pipe' | 'ended' | 'kill'>

/** Starts another browser, without windows, whose profile goes when it ends. */
export function startHeadless(more: string[]): Headless {
  const executable = findBrowser()
  if (!executable) throw new Error('This needs Chromium, Chrome or Edge. Please install one.')
  const parent = isSnap(executable) ? join(homedir(), 'snap', 'chromium', 'common') : undefined
  const profile = runFolder('print', parent)
  const args = [
    '--headless=new',
    '--remote-debugging-pipe',
    `--user-data-dir=${profile}`,
    '--no-first-run',
    '--no-startup-window',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-extensions',
    '--mute-audio',
    '--password-store=basic',
    '--use-mock-keychain',
    ...(isRoot() ? ['--no-sandbox'] : []),
    ...more
  ]
  const child = spawn(executable, args, {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    detached: process.platform !== 'win32'
  })
  const end = () => {
    process.off('exit', end)
    kill(child, 'SIGKILL')
    removeSocket(profile)
    try {
      rmSync(profile, { recursive: true, force: true, maxRetries: 3 })
    } catch {
      // Windows still holds a file; it lies among the temporary ones.
    }
  }
  process.on('exit', end)
  const [, , , input, output] = child.stdio
  const ended = new Promise<string>(resolve => child.on('close', resolve).on('error', resolve))
  void ended.then(end)
  return { pipe: new Pipe(input as Writable, output as Readable), ended, kill: end }
}

/** Ends the browser with all its processes. */
function kill({ pid }: ChildProcess, signal: NodeJS.Signals): void {
  if (!pid) return
  try {
    process.kill(process.platform === 'win32' ? pid : -pid, signal)
  } catch {
    // It has ended.
  }
}

function hasScreen(): boolean {
  return process.platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY)
}

/** The arguments with which the browser, once started, is asked for another app window. */
export const appWindowFlags = (profile: string, address: string) => [
  `--user-data-dir=${profile}`,
  `--app=${address}`,
  '--test-type',
  ...(isRoot() ? ['--no-sandbox'] : [])
]

const isRoot = () => process.getuid?.() === 0

/** Features of the browser's that the program has no use for, and that cost time or memory. */
const UNUSED = [
  'Translate',
  'MediaRouter',
  'OptimizationHints',
  'GlobalMediaControls',
  'BackgroundResourceFetch',
  // Pages for an address bar that no window has. Their process took 43 MB.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup'
]

const NEEDED = [
  // All it serves is the loopback server: a process of its own would take 15 MB.
  'NetworkServiceInProcess2',
  // Keeps some memory that was freed. Compiling scripts asks for it again at once, which took a sixth of the
  // time that long jobs take.
  'PartitionAllocLargeEmptySlotSpanRing'
]

function flags(options: BrowserOptions, profile: string): string[] {
  const { hidden, test, port, address, place } = options
  const { x, y, width, height } = place
  return [
    '--remote-debugging-pipe',
    ...(test ? ['--remote-debugging-port=0'] : []),
    `--user-data-dir=${profile}`,
    `--disk-cache-dir=${cacheFolder(profile)}`,
    // The pages need no other host: the program makes their web requests itself. The browser's own
    // ones, such as for updates and dictionaries, would go out unasked.
    `--host-resolver-rules=MAP ${NAME}:80 127.0.0.1:${port},MAP * ~NOTFOUND`,
    '--no-proxy-server',
    // The windows are the program's; the browser's own doings stay out of them.
    '--no-first-run',
    '--no-default-browser-check',
    '--no-service-autorun',
    '--hide-crash-restore-bubble',
    // No task manager or settings by their keys, and no word on how to leave full screen.
    '--force-app-mode',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-sync',
    `--disable-features=${UNUSED.join()}`,
    `--enable-features=${NEEDED.join()}`,
    // The compiled PDF engine is kept for the next start; otherwise the browser waits in vain for a
    // quiet moment to do it. Whoever drives the program may have memory released at once.
    `--js-flags=--wasm-caching-hard-threshold=150000${test ? ' --expose-gc' : ''}`,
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
    // Otherwise the window warns of the rules for the host's name.
    '--test-type',
    // Chromium refuses to run as root with its sandbox.
    ...(isRoot() ? ['--no-sandbox'] : []),
    ...(width ? [`--window-size=${width},${height}`] : []),
    ...(x === undefined ? [] : [`--window-position=${x},${y}`]),
    // An app window has nothing of the browser's around the page. Taskbars know it by its class.
    ...(hidden ? [address] : [`--app=${address}`, `--class=${WINDOW_CLASS}`])
  ]
}
