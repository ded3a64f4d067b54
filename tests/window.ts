// The real program for tests: the built host in automation mode, its page in the headless browser.
//
//   const program = await openProgram([pathOfAPdf])
//   await program.page.waitForSelector('canvas')
//   assert.equal(await program.page.title(), 'a.pdf - Vellumora')
//
// `page` is puppeteer's Page of the first window: click, type, take pictures, or `evaluate`, where
// `window.velm` is the bridge and `window.__vellumora` the application store. `nextPage()` waits for a
// window that opens later. The user-data folder is a new one unless `userData` names one, and the
// program ends with the test file, or earlier by `close()`.
//
// That fails if the program has reported an error: in the problem log, in the console of a page or a
// worker, or in the host's output (`print()`). A test that provokes one says so:
//
//   program.expectError(/ENOSPC/)
//
// VELLUMORA_SHOW=1 and a screen show what happens. The program must have been built: npm test and
// npm run build do that.
import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after } from 'node:test'
import { type Program, startProgram } from './program'

/** A frozen page fails the test that froze it, before the whole file runs out of time. */
const ANSWER_LIMIT_MS = 60_000

interface ProgramOptions {
  userData?: string
  env?: Record<string, string>
}

export async function openProgram(
  args: string[] = [],
  { userData, env = {} }: ProgramOptions = {}
): Promise<Program> {
  const folder = userData ?? mkdtempSync(join(tmpdir(), 'vellumora-test-'))
  const program = await startProgram(args, folder, env, ANSWER_LIMIT_MS)
  after(async () => {
    try {
      await program.close()
    } finally {
      // The browser's last processes may still be writing.
      if (!userData) await rm(folder, { recursive: true, force: true, maxRetries: 10 })
    }
  })
  return program
}
