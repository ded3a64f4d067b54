// The runtime: the browser that draws the windows and the server that their pages talk to. The rest of
// the host sees windows, pages and messages only.
import { spawn } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import { appWindowFlags, type Browser, NO_SCREEN, startBrowser } from './browser'
import { ORIGIN } from './origin'
import type { Session } from './pipe'
import { hasInstalledApp, removeOldCaches } from './profile'
import { type Answer, PageServer } from './server'
import { type Place, View, type ViewEvents } from './view'

export type { Answer }

export interface RuntimeOptions {
  /** The folder for what belongs to the browser's windows. Without one, it goes with this run. */
  profile?: string
  /** No window shows: command-line jobs and automation. */
  hidden: boolean
  /** Automation: a driver may connect, and the pages' warnings are echoed. */
  test: boolean
  answer: Answer
  /** The window that opens together with the browser: that is much faster than one after the other. */
  first: { window: number; place: Partial<Place> }
}

interface Runtime {
  options: RuntimeOptions
  server: PageServer
  browser: Browser
  /** Steers the browser as a whole. */
  steer: Session
  version: string
  pages: Pages
}

const PAGE = `${ORIGIN}/bundle/index.html?window=`

let starting: Promise<Runtime> | undefined
/** The code with which the host is ending; it ends together with its browser. */
let exitCode: number | undefined

const LONGEST_START_MS = 30_000

/** Starts the browser and comes back at once: what else there is to do fits into the time it takes. */
export async function startRuntime(options: RuntimeOptions): Promise<void> {
  const server = new PageServer(options.answer)
  starting = start(options, server, await server.listen())
  starting.catch(async error => (await import('../failed-start')).endFailedStart(error))
  server.prepare()
}

function running(): Promise<Runtime> {
  if (!starting) throw new Error('The runtime has not been started.')
  return starting
}

async function start(options: RuntimeOptions, server: PageServer, port: number): Promise<Runtime> {
  const address = PAGE + options.first.window
  for (let attempt = 1; ; attempt++) {
    const browser = startBrowser({ ...options, ...options.first, port, address })
    const steer = browser.pipe.session()
    server.opened = giveKey(steer, server.key)
    const pages = new Pages(steer)
    const [version] = await Promise.race([
      Promise.all([browserVersion(steer), server.opened, pages.at(address), pages.watch()]),
      browser.ended.then(() => []),
      wait(LONGEST_START_MS, [], { ref: false })
    ]).catch(() => [])
    if (version) {
      browser.ended.then(() => process.exit(exitCode ?? 1))
      return { options, server, browser, steer, version, pages }
    }
    browser.kill()
    if (/\$DISPLAY/.test(await browser.ended)) throw new Error(NO_SCREEN)
    if (attempt === 3)
      throw new Error('Vellumora could not start the browser that draws its windows.')
  }
}

async function browserVersion(steer: Session): Promise<string> {
  const { product } = await steer.send('Browser.getVersion')
  return product.replace(/^.*\//, '')
}

/** Gives the browser the key to the page server, and the program's pages their rights. */
async function giveKey(steer: Session, key: string): Promise<void> {
  const cookie = { name: 'key', value: key, url: ORIGIN, httpOnly: true }
  await Promise.all([
    steer.send('Storage.setCookies', { cookies: [{ ...cookie, sameSite: 'Strict' }] }),
    // Pasting, recording after a press on "Record", and a look at where the screens are need no further
    // permission of the user's. Where the browser sees that otherwise, it asks.
    ...['clipboard-read', 'microphone', 'window-management'].map(name =>
      steer
        .send('Browser.setPermission', { origin: ORIGIN, permission: { name }, setting: 'granted' })
        .catch(() => {})
    )
  ])
}

/** What can wait until the first window has shown its first page. */
async function settle({ options, steer, browser }: Runtime): Promise<void> {
  await wait(5000)
  removeOldCaches(browser.profile)
  // With the app, the browser removes the launchers that it had put into the system's menu.
  if (!options.hidden && hasInstalledApp(browser.profile))
    await steer.send('PWA.uninstall', { manifestId: `${ORIGIN}/vellumora` }).catch(() => {})
}

/** The program's pages by their addresses. Whatever else the browser opens is closed. */
class Pages {
  #steer: Session
  #there = new Map<string, string>()
  #awaited = new Map<string, (targetId: string) => void>()

  constructor(steer: Session) {
    this.#steer = steer
  }

  /** The page at an address, once it is there. */
  async at(url: string): Promise<string> {
    return this.#there.get(url) ?? new Promise(resolve => this.#awaited.set(url, resolve))
  }

  async watch(): Promise<void> {
    const look = ({ targetInfo: { targetId, type, url } }: Protocol.Target.TargetCreatedEvent) => {
      if (type !== 'page') return
      const known = this.#there.get(url)
      if (url.startsWith(PAGE) && (!known || known === targetId)) {
        this.#there.set(url, targetId)
        this.#awaited.get(url)?.(targetId)
      } else if (/^https?:/.test(url))
        void this.#steer.send('Target.closeTarget', { targetId }).catch(() => {})
    }
    this.#steer.on('Target.targetCreated', look)
    this.#steer.on('Target.targetInfoChanged', look)
    await this.#steer.send('Target.setDiscoverTargets', { discover: true })
  }
}

/** Opens a window with a page of its own; the page knows itself by the window's number. */
export async function openView(window: number, events: ViewEvents): Promise<View> {
  const runtime = await running()
  const { options, browser, steer, pages } = runtime
  const url = PAGE + window
  if (window === options.first.window) void settle(runtime)
  else if (options.hidden) await steer.send('Target.createTarget', { url, newWindow: true })
  else spawn(browser.executable, appWindowFlags(browser.profile, url), { stdio: 'ignore' }).unref()

  const targetId = await pages.at(url)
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

/** Writes the warnings and errors of a page and its workers to the host's output, for whoever drives it. */
async function echoConsole(page: Session): Promise<void> {
  const echo = (text: string, trace?: Protocol.Runtime.StackTrace) => {
    // An error's own text has its stack already.
    const calls = /\n\s+at /.test(text) ? [] : (trace?.callFrames ?? [])
    const places = calls.map(
      ({ functionName, url, lineNumber, columnNumber }) =>
        `\n    at ${functionName || 'a function'} (${url}:${lineNumber + 1}:${columnNumber + 1})`
    )
    console.log('[console]', text + places.join(''))
  }
  page.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    if (type === 'warning' || type === 'error' || type === 'assert')
      echo(args.map(arg => arg.description ?? String(arg.value)).join(' '), stackTrace)
  })
  page.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text, stackTrace } }) =>
    echo(exception?.description ?? text, stackTrace)
  )
  page.on('Log.entryAdded', ({ entry }) => {
    if (entry.level === 'warning' || entry.level === 'error')
      echo(`${entry.text} ${entry.url ?? ''}`, entry.stackTrace)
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
    browser.kill()
  }
  process.exit(code)
}
