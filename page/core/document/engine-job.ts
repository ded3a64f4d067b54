// Engine operations that pace themselves (engine/pacing.ts), run as part of a job.
import type { Job } from '../job'
import type { Doc } from './doc'
import type { OpArgs, OpName, OpResult } from './engine-client'

/** Shows the operation's progress in the job, whose Cancel stops it. */
export async function engineJob<Name extends OpName>(
  { engine, id }: Doc,
  { signal, step }: Job,
  op: Name,
  ...args: OpArgs<Name>
): Promise<OpResult<Name>> {
  signal.throwIfAborted()
  // An engine that can't be told to stop has failed the operation too.
  const stop = () => engine.call('stopWork', id).catch(() => {})
  signal.addEventListener('abort', stop)
  try {
    const report = (done: number, total: number) => signal.aborted || step(done, total)
    return await engine.withProgress(op, report, ...args)
  } finally {
    signal.removeEventListener('abort', stop)
    signal.throwIfAborted()
  }
}
