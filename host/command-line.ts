// What the words behind the program's name ask for: a job, an action of the window, or files.
import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import type { CliJob, UiAction } from './contract'

/** The job that the arguments ask for. Names are relative to the folder `cwd`. */
export function cliJob(args: string[], cwd: string): CliJob | null {
  const flag = args.findIndex(arg => /^--(print|convert|merge)$/i.test(arg))
  if (flag < 0) return null
  const kind = args[flag].slice(2).toLowerCase() as 'print' | 'convert' | 'merge'
  const rest = args.slice(flag + 1)
  const printerFlag = rest.findIndex(arg => /^--printer$/i.test(arg))
  const printer = printerFlag < 0 ? '' : (rest[printerFlag + 1] ?? '')
  const isPrinter = (i: number) => printerFlag >= 0 && (i === printerFlag || i === printerFlag + 1)
  // "*.pdf" may bring a file whose name looks like an option: it must not silently stay out.
  const isName = (arg: string) => !arg.startsWith('--') || existsSync(resolve(cwd, arg))
  const names = rest
    .filter((arg, i) => !isPrinter(i) && isName(arg))
    .map(name => resolve(cwd, name))

  if (kind === 'print' && names.length) return { kind, inputs: names, printer }
  if (kind === 'convert' && names.length === 2)
    return { kind, inputs: [names[0]], output: names[1] }
  if (kind === 'merge' && names.length > 1)
    return { kind, inputs: names.slice(1), output: names[0] }
  return { kind: 'bad', inputs: [], message: `Not enough file names for --${kind}.` }
}

export function uiAction(args: string[], cwd: string): UiAction | null {
  const has = (flag: string) => args.some(arg => arg.toLowerCase() === flag)
  if (has('--new')) return { action: 'new' }
  if (has('--combine')) return { action: 'combine', files: pdfArgs(args, cwd) }
  return null
}

/** The files to open among the arguments. The window says so when one is missing or of no use. */
export function pdfArgs(args: string[], cwd: string): string[] {
  return args.filter(arg => arg && !arg.startsWith('-')).map(name => resolve(cwd, name))
}
