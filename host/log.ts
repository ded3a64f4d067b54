// The problem log: one line an entry, kept small. It never leaves the computer.
import { appendFileSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Handlers } from './handlers'
import { openPath } from './system/system'
import { userFolder } from './this-run'

const FULL = 1_048_576
const KEPT = 524_288
const LONGEST_ENTRY = 4000
const LAST_PART = 60_000

const logFile = () => join(userFolder('logs'), 'vellumora.log')

/** Writes an entry. It never fails: what it tells of matters more than the telling. */
export function logLine(kind: string, text: unknown): void {
  try {
    const file = logFile()
    trim(file)
    const entry = String(text).replace(/\r?\n/g, '\n    ').slice(0, LONGEST_ENTRY)
    appendFileSync(file, `${new Date().toISOString()} [${kind}] ${entry}\n`)
  } catch {
    // Without a log the program still works.
  }
}

/** Keeps the last part of a log that has grown too long, from a whole line on. */
function trim(file: string): void {
  const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0
  if (size <= FULL) return
  const kept = readFileSync(file, 'utf8').slice(-KEPT)
  writeFileSync(file, kept.slice(kept.indexOf('\n') + 1))
}

export const logHandlers = {
  log(kind, text) {
    logLine(kind, text)
    return true
  },
  logRead() {
    try {
      return readFileSync(logFile(), 'utf8').slice(-LAST_PART)
    } catch {
      return ''
    }
  },
  logFolder: () => openPath(userFolder('logs')),
  logClear() {
    try {
      writeFileSync(logFile(), '')
    } catch {
      // It stays as it is.
    }
    return true
  }
} satisfies Partial<Handlers>
