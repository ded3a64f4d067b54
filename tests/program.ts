// Starts the built program in automation mode and takes hold of its windows.
import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import puppeteer, { type Browser, type Page } from 'puppeteer-core'
import { Errors } from './errors'

const SERVED = 'http://vellumora.localhost/'
const PAGE = `${SERVED}bundle/index.html?window=`

export interface Program {
  page: Page
  nextPage(): Promise<Page>
  host: ChildProcess
  browser: Browser
  userData: string
  print(): string
  /** The test provokes an error of this kind: at least one must come before the program closes. */
  expectError(kind: RegExp): void
  /** Fails if the program has reported an error that nobody expected. */
  close(): Promise<void>
}

/** Advice of the browser's, for tests that look at a canvas again and again. */
const ADVICE = /willReadFrequently/

/** The entries of the console's echo or of the problem log; a stack belongs to the line above it. */
const entriesOf = (text: string) =>
  text
    // The reporter finds the source's lines by the built files.
    .replaceAll(SERVED, 'dist/')
    .split(/\n(?!\s|$)/)
    .map(entry => entry.trimEnd())
    .filter(entry => entry && !ADVICE.test(entry))

/** Whoever starts a program also closes it. */
export async function startProgram(
  args: string[],
  userData: string,
  env: Record<string, string> = {},
  answerLimitMs?: number
): Promise<Program> {
  const log = join(userData, 'logs', 'vellumora.log')
  const readLog = () => (existsSync(log) ? readFileSync(log, 'utf8') : '')
  const earlier = readLog()
  const errors = new Errors()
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
  const ended = new Promise<void>(resolve =>
    host.once('close', () => {
      // Now: the next program with this user-data folder goes on with the log.
      errors.add(...entriesOf(printed), ...entriesOf(readLog().replace(earlier, '')))
      resolve()
    })
  )

  const connect = async (): Promise<Browser> => {
    while (host.exitCode === null && host.signalCode === null) {
      const [port, path] = existsSync(portFile) ? readFileSync(portFile, 'utf8').split('\n') : []
      if (path)
        return puppeteer.connect({
          browserWSEndpoint: `ws://127.0.0.1:${port}${path}`,
          defaultViewport: null,
          protocolTimeout: answerLimitMs,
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
    if (answerLimitMs) page.setDefaultTimeout(answerLimitMs)
    // Until all its scripts have run, the window may still be on its way to the page.
    await page.waitForFunction(() => '__vellumora' in window)
    return page
  }
  const end = async () => {
    await browser.disconnect().catch(() => {})
    host.kill()
    await ended
  }
  let ending: Promise<void> | undefined
  return {
    page: await nextPage(),
    nextPage,
    host,
    browser,
    userData,
    print: () => printed,
    expectError: kind => errors.expect(kind),
    async close() {
      ending ??= end()
      await ending
      errors.check()
    }
  }
}
