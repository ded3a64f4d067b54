// Starts the built program in automation mode and takes hold of its windows.
import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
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

/** Whoever starts a program also closes it. */
export async function startProgram(
  args: string[],
  userData: string,
  env: Record<string, string> = {},
  answerLimitMs?: number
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
  const close = async () => {
    await browser.disconnect().catch(() => {})
    host.kill()
    await ended
  }
  return { page: await nextPage(), nextPage, host, browser, userData, print: () => printed, close }
}
