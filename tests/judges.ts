// Programs that we didn't write, which judge the files that we do. judges.json lists each with its
// Debian package; npm test installs the missing ones where it may.
//
//   test('…', needs('pdftotext'), () => assert.match(judge('pdftotext', bytes, '-'), /word/))
import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import PACKAGES from './judges.json'

type Judge = keyof typeof PACKAGES

const isInstalled = (program: string) =>
  (process.env.PATH ?? '').split(delimiter).some(folder => existsSync(join(folder, program)))

/** A test's options: it is skipped where a judge is missing, except in CI, where it fails. */
export function needs(...judges: Judge[]): { skip: string | false } {
  const missing = process.env.CI ? undefined : judges.find(name => !isInstalled(name))
  return { skip: missing ? `${missing} is not installed (package ${PACKAGES[missing]})` : false }
}

/** What the judge writes to its output. Bytes among the arguments are handed over as files. */
export function judgeBytes(program: Judge, ...args: (string | Uint8Array)[]): Buffer {
  const folder = mkdtempSync(join(tmpdir(), 'vellumora-judge-'))
  try {
    const words = args.map((arg, at) => {
      if (typeof arg === 'string') return arg
      const file = join(folder, `${at}.pdf`)
      writeFileSync(file, arg)
      return file
    })
    return execFileSync(program, words, { maxBuffer: 2 ** 29, stdio: 'pipe' })
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

/** The same as text. It fails when the judge ends with a complaint. */
export function judge(program: Judge, ...args: (string | Uint8Array)[]): string {
  return judgeBytes(program, ...args).toString()
}
