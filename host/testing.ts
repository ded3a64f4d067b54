// A folder of its own for each test file that needs one: `userData` in it, and room for documents.
import { mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'

/** Makes the folder, which goes with the test file's process, and runs the host's code as in automation mode. */
export function testFolder(): string {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'vellumora-test-')))
  process.env.VELLUMORA_TEST = '1'
  process.env.VELLUMORA_USERDATA = join(folder, 'userData')
  // Programs that the tests have opened write into it until their own end.
  process.once('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }))
  return folder
}

/**
 * Puts a shell script in the place of a system program until the test ends; one named "powershell.exe"
 * also makes this Windows. Answers a function that gives the arguments of its last run.
 */
export function standIn(t: TestContext, program: string, script: string): () => string[] {
  const folder = mkdtempSync(join(tmpdir(), 'vellumora-tool-'))
  const { platform, env } = process
  const { PATH } = env
  t.after(() => {
    Object.defineProperty(process, 'platform', { value: platform })
    env.PATH = PATH
    rmSync(folder, { recursive: true })
  })
  if (program === 'powershell.exe') Object.defineProperty(process, 'platform', { value: 'win32' })
  env.PATH = `${folder}:${PATH}`
  const file = join(folder, program)
  writeFileSync(file, `#!/bin/sh\nprintf '%s\\0' "$@" > "$0.args"\n${script}`, { mode: 0o755 })
  return () => readFileSync(`${file}.args`, 'utf8').split('\0')
}

/** The options of a test that has a stand-in. */
export const ON_POSIX = { skip: process.platform === 'win32' && 'the stand-in is a shell script' }
