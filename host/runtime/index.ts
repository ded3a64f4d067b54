// The runtime: the browser that draws the windows and the server that their pages talk to. The rest of
// the host sees windows, pages and messages only.
import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { CDPEvents } from 'puppeteer-core'
import { appWindowFlags, type Browser, startBrowser } from './browser'
import { ORIGIN } from './origin'
import { APP_ID } from './pages'
import type { Session } from './pipe'
import { type Answer, PageServer } from './server'
import { View, type ViewEvents } from './view'

export type { Answer }

export interface RuntimeOptions {
  /** The folder for what belongs to the browser's windows. Without one, it goes with this run. */
  profile?: string
  /** No window shows: command-line jobs and automation. */
  hidden: boolean
  /** Automation: a driver may connect, and the pages' warnings are echoed. */
  test: boolean
  answer: Answer
}

interface Runtime {
  options: RuntimeOptions
  server: PageServer
  browser: Browser
  /** Steers the browser as a whole. */
  steer: Session
  version: string
  /** Whether the browser knows the program as an installed app; a hidden one needn't. */
  installed: Promise<boolean>
  /** Whoever waits for the page at an address to appear. */
  expected: Map<string, (targetId: string) => void>
}

const PAGE = `${ORIGIN}/bundle/index.html?window=`
const MANIFEST_ID = `${ORIGIN}/${APP_ID}`

let starting: Promise<Runtime> | undefined
/** The code with which the host is ending; it ends together with its browser. */
let exitCode: number | undefined

/** Starts the browser at once and comes back without waiting for it: the first window does that. */
export function startRuntime(options: RuntimeOptions): void {
  starting = start(options)
  starting.catch(error => {
    console.error(error.message)
    process.exit(1)
  })
}

function running(): Promise<Runtime> {
  if (!starting) throw new Error('The runtime has not been started.')
  return starting
}

async function start(options: RuntimeOptions): Promise<Runtime> {
  const server = new PageServer(options.answer)
  const port = await server.listen()
  const profile = options.profile ?? mkdtempSync(join(tmpdir(), 'vellumora-cli-'))
  if (!options.profile)
    process.on('exit', () => rmSync(profile, { recursive: true, force: true, maxRetries: 3 }))
  for (let attempt = 1; ; attempt++) {
    const browser = startBrowser({ ...options, profile, port })
    const steer = browser.pipe.session()
    try {
      const expected: Runtime['expected'] = new Map()
      const prepared = Promise.all([letIn(steer, server.key), watchPages(steer, expected)])
      const installed = options.hidden ? Promise.resolve(false) : install(steer, browser, prepared)
      // A window that opened before the browser has the key would be turned away.
      const [{ product }] = await Promise.all([steer.send('Browser.getVersion'), prepared])
      browser.process.on('exit', () => process.exit(exitCode ?? 1))
      const version = product.replace(/^.*\//, '')
      return { options, server, browser, steer, version, installed, expected }
    } catch {
      // The browser of a run that was killed may need a moment to end and to let go of the profile.
      if (attempt === 10)
        throw new Error('Vellumora could not start the browser that draws its windows.')
      await wait(300)
    }
  }
}

/** Gives the browser the key to the page server, and the program's pages their rights. */
async function letIn(steer: Session, key: string): Promise<void> {
  const cookie = { name: 'key', value: key, url: ORIGIN, httpOnly: true }
  await Promise.all([
    steer.send('Storage.setCookies', { cookies: [{ ...cookie, sameSite: 'Strict' }] }),
    // Pasting in the program needs no permission of the user's.
    steer.send('Browser.setPermission', {
      origin: ORIGIN,
      permission: { name: 'clipboard-read' },
      setting: 'granted'
    })
  ])
}

/** Makes the program an app of the browser's, with a name and an icon of its own. */
async function install(steer: Session, browser: Browser, prepared: Promise<unknown>) {
  const manifestId = MANIFEST_ID
  try {
    if (await steer.send('PWA.getOsAppState', { manifestId }).catch(() => null)) return true
    await prepared
    await steer.send('PWA.install', { manifestId, installUrlOrBundleUrl: `${ORIGIN}/install` })
    // Otherwise it opens as a tab.
    await steer.send('PWA.changeAppUserSettings', { manifestId, displayMode: 'standalone' })
    await mendLaunchers(browser.profile)
    return true
  } catch {
    return false
  }
}

/**
 * The browser puts launchers of its own into the system's menu and on the desktop. They would open the
 * page without the host: the one in the menu shall start the program, and the other goes.
 */
async function mendLaunchers(profile: string): Promise<void> {
  if (process.platform !== 'linux') return
  const menu = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'applications')
  const { userFolders } = await import('../system')
  for (const name of await readdir(menu)) {
    const launcher = join(menu, name)
    const text = name.endsWith('.desktop') ? await readFile(launcher, 'utf8') : ''
    if (!text.includes(`--user-data-dir=${profile}`)) continue
    const command = [process.execPath, process.argv[1]].map(part => JSON.stringify(part)).join(' ')
    await writeFile(
      launcher,
      text.replace(/^Exec=.*$/m, () => `Exec=${command}`)
    )
    await rm(join(userFolders().desktop, name), { force: true })
  }
}

/** Hands each new page to whoever expects it, and closes those that nobody does. */
async function watchPages(steer: Session, expected: Runtime['expected']): Promise<void> {
  const known = new Set<string>()
  const look = ({ targetInfo }: CDPEvents['Target.targetCreated' | 'Target.targetInfoChanged']) => {
    const { targetId, type, url } = targetInfo
    if (type !== 'page' || known.has(targetId)) return
    const take = expected.get(url)
    if (take) {
      known.add(targetId)
      expected.delete(url)
      take(targetId)
    } else if (/^https?:/.test(url) && !url.startsWith(PAGE) && !url.endsWith('/install'))
      void steer.send('Target.closeTarget', { targetId }).catch(() => {})
  }
  steer.on('Target.targetCreated', look)
  steer.on('Target.targetInfoChanged', look)
  await steer.send('Target.setDiscoverTargets', { discover: true })
}

/** Opens a window with a page of its own; the page knows itself by the window's number. */
export async function openView(
  window: number,
  events: ViewEvents,
  size?: { width: number; height: number }
): Promise<View> {
  const { options, browser, steer, installed, expected } = await running()
  const url = PAGE + window
  const opened = new Promise<string>(resolve => expected.set(url, resolve))
  if (options.hidden) await steer.send('Target.createTarget', { url, newWindow: true, ...size })
  else if (await installed) await steer.send('PWA.launch', { manifestId: MANIFEST_ID, url })
  else spawn(browser.executable, appWindowFlags(browser.profile, url), { stdio: 'ignore' }).unref()

  const targetId = await opened
  const { sessionId } = await steer.send('Target.attachToTarget', { targetId, flatten: true })
  const page = browser.pipe.session(sessionId)
  // The browser asks before closing only a page that somebody has used. This counts as use.
  const use = () => void page.send('Runtime.evaluate', { expression: '0', userGesture: true })
  page.on('Page.loadEventFired', use)
  const view = new View(steer, page, targetId, events)
  await Promise.all([page.send('Page.enable'), page.send('Inspector.enable')])
  use()
  if (options.test) await echoConsole(page)
  return view
}

/** Writes the page's warnings and errors to the host's output, for whoever drives the program. */
async function echoConsole(page: Session): Promise<void> {
  const echo = (text: string) => console.log('[console]', text)
  page.on('Runtime.consoleAPICalled', ({ type, args }) => {
    if (type === 'warning' || type === 'error' || type === 'assert')
      echo(args.map(arg => arg.description ?? String(arg.value)).join(' '))
  })
  page.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text } }) =>
    echo(exception?.description ?? text)
  )
  page.on('Log.entryAdded', ({ entry }) => {
    if (entry.level === 'warning' || entry.level === 'error')
      echo(`${entry.text} ${entry.url ?? ''}`)
  })
  await Promise.all([page.send('Runtime.enable'), page.send('Log.enable')])
}

/** Tells a window's page something. */
export async function tell(window: number, message: string, value: unknown): Promise<void> {
  const { server } = await running()
  server.send(window, message, value)
}

/** The version of the engine that draws the pages. */
export async function webEngineVersion(): Promise<string> {
  return (await running()).version
}

/** Ends the windows, then the host. The windows that close thereby ask for it again. */
export async function quit(code = 0): Promise<void> {
  if (exitCode !== undefined) return
  exitCode = code
  if (starting) {
    const { steer, browser } = await running()
    void steer.send('Browser.close').catch(() => {})
    // Its exit ends the host.
    await wait(3000)
    browser.process.kill('SIGKILL')
  }
  process.exit(code)
}
