// The real program for tests: the built host in automation mode, its page in the headless browser.
//
//   const program = await openProgram([pathOfAPdf])
//   await program.page.waitForSelector('canvas')
//   assert.equal(await program.page.title(), 'a.pdf - Vellumora')
//
// `page` is puppeteer's Page of the first window: click, type, take pictures, or `evaluate`, where
// `window.velm` is the bridge and `window.__vellumora` the application store. `nextPage()` waits for a
// window that opens later. `print()` gives what the program has written so far, the pages'
// warnings and errors among it, each behind "[console]". The user-data folder is a new one unless
// `userData` names one, and the program ends with the test file, or earlier by `close()`.
// VELLUMORA_SHOW=1 and a screen show what happens. The program must have been built: npm test and
// npm run build do that.
import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import puppeteer, { type Browser, type Page } from 'puppeteer-core'

const PAGE = 'http://vellumora.localhost/bundle/index.html?window='

export interface Program {
  page: Page
  nextPage(): Promise<Page>
  host: ChildProcess
  browser: Browser
  userData: string
  print(): string
  close(): Promise<void>
}

export interface ProgramOptions {
  userData?: string
  env?: Record<string, string>
}

export async function openProgram(
  args: string[] = [],
  { userData = newFolder(), env = {} }: ProgramOptions = {}
): Promise<Program> {
  const portFile = join(userData, 'browser', 'DevToolsActivePort')
  rmSync(portFile, { force: true })
  const host = spawn(process.execPath, ['dist/host/main.js', ...args], {
    env: { ...process.env, VELLUMORA_TEST: '1', VELLUMORA_USERDATA: userData, ...env }
  })
  let printed = ''
  for (const stream of [host.stdout, host.stderr])
    stream.setEncoding('utf8').on('data', text => {
      printed += text
    })
  const ended = new Promise<void>(resolve => host.once('exit', () => resolve()))

  const connect = async (): Promise<Browser> => {
    while (host.exitCode === null && host.signalCode === null) {
      const [port, path] = existsSync(portFile) ? readFileSync(portFile, 'utf8').split('\n') : []
      if (path)
        return puppeteer.connect({
          browserWSEndpoint: `ws://127.0.0.1:${port}${path}`,
          defaultViewport: null,
          // Otherwise every file that a page sends to the host travels through here, too.
          networkEnabled: false
        })
      await wait(20)
    }
    throw new Error(`The program ended before its window opened.\n${printed}`)
  }
  const browser = await connect()
  const seen = new Set<unknown>()
  const nextPage = async () => {
    const target = await browser.waitForTarget(
      found => found.url().startsWith(PAGE) && !seen.has(found)
    )
    seen.add(target)
    const page = await target.page()
    if (!page) throw new Error('The window has closed again.')
    return page
  }
  const close = async () => {
    await browser.disconnect().catch(() => {})
    host.kill()
    await ended
  }
  after(close)
  return { page: await nextPage(), nextPage, host, browser, userData, print: () => printed, close }
}

/** A folder that goes with the tests. */
function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'vellumora-test-'))
  after(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  return folder
}
