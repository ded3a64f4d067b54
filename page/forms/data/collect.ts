// The answers of many filled-in forms as one table.
import { type Engine, withEngine } from '../../core/document/engine-client'
import type { Job } from '../../core/job'
import type { Table } from '../../core/tables/csv'
import { basename } from '../../core/util'
import { velm } from '../../core/velm'
import { isExported, mayTakeAnswers } from './answers'

interface Collected {
  /** "File" and the names of the fields, then a row for each form. */
  rows: Table
  /** The files that have no fields or can't be read. */
  skipped: string[]
}

const ID = 'collect'

async function answersIn(engine: Engine, path: string): Promise<Map<string, string>> {
  const info = await engine.call('open', ID, await velm.readFile(path))
  try {
    const fields = mayTakeAnswers(info) ? await engine.call('fieldAnswers', ID) : []
    return new Map(fields.filter(isExported).map(({ name, text }) => [name, text]))
  } finally {
    await engine.call('close', ID)
  }
}

export async function collectData(paths: string[], job: Job): Promise<Collected> {
  const forms: [path: string, answers: Map<string, string>][] = []
  const skipped: string[] = []
  let done = 0
  // A file that ends its engine costs only its own row.
  while (done < paths.length)
    await withEngine(async engine => {
      do {
        job.step(done, paths.length)
        const path = paths[done++]
        const answers = await answersIn(engine, path).catch(() => null)
        if (answers?.size) forms.push([path, answers])
        else skipped.push(path)
      } while (done < paths.length && !engine.dead)
    })
  const names = [...new Set(forms.flatMap(([, answers]) => [...answers.keys()]))]
  const rows = forms.map(([path, answers]) => [
    basename(path),
    ...names.map(name => answers.get(name) ?? '')
  ])
  return { rows: [['File', ...names], ...rows], skipped }
}
