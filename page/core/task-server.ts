// The worker's side of `withWorker` (task-worker.ts).

import { noteFault } from '../../common/faults'

export type TaskTable = Record<string, (...args: never[]) => unknown>
export type TaskRequest = { task: string; args: unknown[] }
export type TaskReply = { result: unknown } | { error: string }

/** Answers the page's requests. A result of bytes moves to the page. */
export function serveTasks(tasks: TaskTable): void {
  addEventListener('message', async ({ data: { task, args } }: MessageEvent<TaskRequest>) => {
    try {
      const result = await tasks[task](...(args as never[]))
      const transfer = result instanceof Uint8Array ? [result.buffer] : []
      postMessage({ result } satisfies TaskReply, { transfer })
    } catch (failure) {
      noteFault(failure)
      const error = failure instanceof Error ? failure.message : String(failure)
      postMessage({ error } satisfies TaskReply)
    }
  })
}
