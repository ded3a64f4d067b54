// The answers of many filled-in forms as one table.
import { type Engine, withEngine } from '../../core/document/engine-client'
import type { Job } from '../../core/job'
import type { CellReader } from '../../core/tables/amounts'
import type { Table } from '../../core/tables/csv'
import { basename } from '../../core/util'
import { velm } from '../../core/velm'
import { isExported, mayTakeAnswers } from './answers'

interface Collected {
  /** "File" and the names of the fields, then a row for each form. */
  rows: Table
  /** The cells that are numbers to their forms. All others stay as they were typed. */
  numberAt: CellReader
  /** The files that have no fields or can't be read. */
  skipped: string[]
}

const ID = 'collect'

interface Answers {
  texts: Map<string, string>
  numbers: Map<string, number>
}

async function answersIn(engine: Engine, path: string): Promise<Answers> {
  const info = await engine.call('open', ID, await velm.readFile(path))
  try {
    const fields = mayTakeAnswers(info) ? await engine.call('fieldAnswers', ID) : []
    const texts = new Map(fields.filter(isExported).map(({ name, text }) => [name, text]))
    return { texts, numbers: await engine.call('answeredNumbers', ID) }
  } finally {
    await engine.call('close', ID)
  }
}

export async function collectData(paths: string[], job: Job): Promise<Collected> {
  const forms: (Answers & { path: string })[] = []
  const skipped: string[] = []
  let done = 0
  // A file that ends its engine costs only its own row.
  while (done < paths.length)
    await withEngine(async engine => {
      do {
        job.step(done, paths.length)
        const path = paths[done++]
        const answers = await answersIn(engine, path).catch(() => null)
        if (answers?.texts.size) forms.push({ path, ...answers })
        else skipped.push(path)
      } while (done < paths.length && !engine.dead)
    })
  const names = [...new Set(forms.flatMap(({ texts }) => [...texts.keys()]))]
  const rows = forms.map(({ path, texts }) => [
    basename(path),
    ...names.map(name => texts.get(name) ?? '')
  ])
  const numberAt: CellReader = (row, column) => {
    const value = forms[row - 1]?.numbers.get(names[column - 1] ?? '')
    return value === undefined ? null : { value }
  }
  return { rows: [['File', ...names], ...rows], numberAt, skipped }
}
