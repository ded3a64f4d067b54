// Engine operations that pace themselves (engine/pacing.ts), run as part of a job.
import { calledOffBy, type Job, reporterOf } from '../job'
import type { Doc } from './doc'
import type { OpArgs, OpName, OpResult } from './engine-client'

/** Shows the operation's progress in the job, whose Cancel stops it. */
export function engineJob<Name extends OpName>(
  { engine, id }: Doc,
  job: Job,
  op: Name,
  ...args: OpArgs<Name>
): Promise<OpResult<Name>> {
  // An engine that can't be told to stop has failed the operation too.
  const stop = () => engine.call('stopWork', id).catch(() => {})
  return calledOffBy(job, stop, () => engine.withProgress(op, reporterOf(job), ...args))
}
