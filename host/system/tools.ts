// Runs the system's own programs: shell scripts on Windows, small tools elsewhere.
import { execFile, spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'

export interface ToolOptions {
  /** Written to the tool's standard input. */
  input?: string | Uint8Array
  timeoutMs?: number
  /** Ends the tool early. */
  signal?: AbortSignal
  /** Variables beside those of this process. */
  env?: Record<string, string>
  /** Hears the number of its process. */
  onStart?: (pid: number) => void
}

/** What a tool that fails gave: its exit code, or "ENOENT" when it isn't installed. */
export interface ToolError extends Error {
  code?: number | string
  stderr: Buffer
}

const MOST_OUTPUT = 16 * 1024 * 1024

/** Runs a tool to its end and gives what it printed. Its arguments are never read by a shell. */
export function runTool(
  command: string,
  args: string[],
  { input, timeoutMs = 0, signal, env, onStart }: ToolOptions = {}
): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const tool = execFile(
      command,
      args,
      {
        encoding: 'buffer',
        timeout: timeoutMs,
        signal,
        maxBuffer: MOST_OUTPUT,
        windowsHide: true,
        env: { ...process.env, ...env }
      },
      (error, stdout, stderr) =>
        error ? reject(Object.assign(error, { stderr })) : resolve(stdout)
    )
    if (tool.pid) onStart?.(tool.pid)
    // A tool may end without reading everything.
    tool.stdin?.on('error', () => {})
    tool.stdin?.end(input)
  })
}

/** Gives a tool its input. It may go on in the background, as the owners of a clipboard do. */
export function feedTool(
  command: string,
  args: string[],
  input: string | Uint8Array
): Promise<void> {
  return new Promise((resolve, reject) => {
    const tool = spawn(command, args, { stdio: ['pipe', 'ignore', 'ignore'], windowsHide: true })
    tool.on('error', reject)
    tool.on('exit', code =>
      code ? reject(new Error(`${command} ended with ${code}.`)) : resolve()
    )
    tool.stdin.on('error', () => {})
    tool.stdin.end(input)
  })
}

/** Starts a program that outlives this one. True once it runs on, or has ended well. */
export function startTool(command: string, args: string[], verbatim = false): Promise<boolean> {
  return new Promise(resolve => {
    const tool = spawn(command, args, {
      detached: true,
      stdio: 'ignore',
      windowsVerbatimArguments: verbatim
    })
    const settled = setTimeout(() => resolve(true), 1000)
    const answer = (good: boolean) => {
      clearTimeout(settled)
      resolve(good)
    }
    tool.on('error', () => answer(false))
    tool.on('exit', code => answer(code === 0))
    tool.unref()
  })
}

/** Runs a script of Windows' shell scripting and gives what it printed. */
export async function ps(
  script: string,
  timeoutMs = 3 * 60_000,
  signal?: AbortSignal,
  input?: string
): Promise<string> {
  const utf8 = '[Console]::OutputEncoding = [Text.Encoding]::UTF8\n'
  const args = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-Command']
  try {
    return String(
      await runTool('powershell.exe', [...args, utf8 + script], { timeoutMs, signal, input })
    )
  } catch (error) {
    const { stderr, message } = error as ToolError
    const lines = String(stderr ?? '')
      .trim()
      .split(/\r?\n/)
    throw new Error(lines.slice(-3).join(' ') || message)
  }
}

/** A text as a literal of such a script. PowerShell takes typographic single quotes for the plain one. */
export const psq = (text: string): string => `'${text.replace(/['\u2018-\u201b]/g, '$&$&')}'`

/** The fields of a process behind its name, which may hold anything, from its state on. */
const factsOf = (pid: number) =>
  readFileSync(`/proc/${pid}/stat`, 'utf8')
    .replace(/^.*\) /s, '')
    .split(' ')
const STATE = 0
const START_TIME = 19

/** Whether another process has this number. */
export function isRunning(pid: number): boolean {
  if (!pid || pid === process.pid) return false
  try {
    process.kill(pid, 0)
    // A killed process may keep its number until somebody has taken note of its end.
    return process.platform !== 'linux' || factsOf(pid)[STATE] !== 'Z'
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

/**
 * This process, in the names and locks that it leaves when it is killed. By then another may have its number, so
 * it says when it began, where the system tells that.
 */
export const OWN_MARK =
  process.platform === 'linux'
    ? `${process.pid}.${factsOf(process.pid)[START_TIME]}`
    : String(process.pid)

/** Whether another process has left this mark and still runs. */
export function isOwnerRunning(mark: string): boolean {
  const [pid, start] = mark.split('.')
  if (!isRunning(Number(pid))) return false
  try {
    return !start || factsOf(Number(pid))[START_TIME] === start
  } catch {
    // It has ended just now.
    return false
  }
}
