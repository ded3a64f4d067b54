// What every group of the bench is given, and the arithmetic of its figures.
import { copyFileSync, existsSync, mkdtempSync, writeFileSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import { type Program, startProgram } from '../tests/program'
import { makeMixedPdf } from './file'

const MIXED_PAGES = 1000
/** A folder of real files, which is too large for the repository. */
const CORPUS = process.env.VELLUMORA_CORPUS

export interface Figure {
  name: string
  value: string
  /** The same work done by another tool, or a further figure. */
  beside?: string
}

export interface Bench {
  /** For the files of this run; removed at its end. */
  folder: string
  /** The file named on the command line, else 1000 mixed pages. */
  file(): Promise<string>
  /** Starts the program, opens a copy of `file` if there is one, and closes it after the work. */
  withProgram<T>(file: string | null, work: (program: Program) => Promise<T>): Promise<T>
}

export type Group = (bench: Bench) => Promise<Figure[]>

export function makeBench(folder: string, named?: string): Bench {
  const file = async () => {
    const mixed = join(folder, 'mixed.pdf')
    if (!named && !existsSync(mixed)) writeFileSync(mixed, await makeMixedPdf(MIXED_PAGES))
    return named ?? mixed
  }
  const withProgram: Bench['withProgram'] = async (path, work) => {
    // Whatever the work saves, somebody's own file stays as it is.
    const copy = path && join(mkdtempSync(join(folder, 'opened-')), basename(path))
    if (copy) copyFileSync(path, copy)
    const program = await startProgram(copy ? [copy] : [], mkdtempSync(join(folder, 'user-')))
    try {
      await program.page.waitForFunction('window.__vellumoraStarted')
      if (path) await program.page.waitForSelector('.page:not([data-blank])')
      return await work(program)
    } finally {
      await program.close()
    }
  }
  return { folder, file, withProgram }
}

/** The figures of a file of the corpus ("long/R-exts.pdf"), or a word that it isn't here. */
export async function withCorpus(
  name: string,
  measure: (path: string) => Promise<Figure[]>
): Promise<Figure[]> {
  const path = CORPUS && resolve(CORPUS, name)
  if (path && existsSync(path)) return measure(path)
  return [{ name, value: 'skipped', beside: 'not found; VELLUMORA_CORPUS names the corpus' }]
}

/** The program that a failure names, if it is only missing here. */
export function missingTool(failure: unknown): string | null {
  const { code, syscall = '', path } = failure as NodeJS.ErrnoException
  return (code === 'ENOENT' && syscall.startsWith('spawn') && path) || null
}

/** What another program takes for the same work, or that it isn't here. */
export function beside(measure: () => string): string {
  try {
    return measure()
  } catch (failure) {
    const tool = missingTool(failure)
    if (!tool) throw failure
    return `${tool} is not installed`
  }
}

export function percentile(values: number[], part: number): number {
  return values.toSorted((a, b) => a - b)[Math.floor(part * (values.length - 1))] ?? Number.NaN
}

export function median(values: number[]): number {
  return percentile(values, 0.5)
}

export function ms(value: number): string {
  return `${value < 10 ? value.toFixed(1) : Math.round(value)} ms`
}
