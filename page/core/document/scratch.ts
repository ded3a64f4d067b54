// Work on a file in an engine of its own. The open document stays as it is and can be drawn meanwhile, and
// Cancel ends the work at once.

import { type Job, reporterOf } from '../job'
import type { Doc } from './doc'
import { type Engine, withEngine } from './engine-client'

export interface Scratch {
  engine: Engine
  id: string
  /** For operations that report their progress. */
  report(done: number, total: number): void
}

/** The document as it is now, after the changes that are under way. */
export const currentBytes = (doc: Doc): Promise<Uint8Array> => doc.inTurn(() => doc.saveBytes())

/** The bytes move to the engine. */
export function withScratch<Result>(
  bytes: Uint8Array,
  password: string | undefined,
  job: Job,
  work: (scratch: Scratch) => Promise<Result>
): Promise<Result> {
  return withEngine(async engine => {
    const id = 'scratch'
    await engine.callT('open', [bytes.buffer as ArrayBuffer], id, bytes, password)
    return work({ engine, id, report: reporterOf(job) })
  }, job.signal)
}
