// A worker that lives for one job. Its script answers with `serveTasks` (task-server.ts).
import { appUrl } from './addresses'
import type { Job } from './job'
import type { TaskReply, TaskRequest, TaskTable } from './task-server'

/** One task at a time. The buffers in `transfer` move to the worker. */
export type Ask<Tasks extends TaskTable> = <Task extends keyof Tasks & string>(
  task: Task,
  args: Parameters<Tasks[Task]>,
  transfer?: Transferable[]
) => Promise<Awaited<ReturnType<Tasks[Task]>>>

/** Tests put their own here. */
export const taskWorkers = {
  start: (script: string): Worker => new Worker(appUrl('bundle', script), { type: 'module' })
}

/** Cancel ends the worker in the middle of a task. `crashed` is what the user reads if it dies. */
export async function withWorker<Tasks extends TaskTable, Result>(
  { script, crashed }: { script: string; crashed: string },
  { signal }: Job,
  work: (ask: Ask<Tasks>) => Promise<Result>
): Promise<Result> {
  signal.throwIfAborted()
  const worker = taskWorkers.start(script)
  let stop = () => {}
  const stopped = new Promise<never>((_, reject) => {
    worker.onerror = () => reject(new Error(crashed))
    stop = () => reject(signal.reason)
    signal.addEventListener('abort', stop)
  })
  const ask: Ask<Tasks> = (task, args, transfer = []) =>
    new Promise((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<TaskReply>) =>
        'error' in data ? reject(new Error(data.error)) : resolve(data.result as never)
      worker.postMessage({ task, args } satisfies TaskRequest, transfer)
    })
  try {
    return await Promise.race([work(ask), stopped])
  } finally {
    signal.removeEventListener('abort', stop)
    worker.terminate()
  }
}
