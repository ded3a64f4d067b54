// The page's side of the export worker.
import { appUrl } from '../../core/addresses'
import type { WriterOptions } from './kinds'
import type { Page, TaskReply, TaskRequest, Tasks } from './tasks'

/** One worker for one export. Whoever makes it also closes it, which ends its work at once. */
export class Converter {
  readonly #worker = new Worker(appUrl('bundle', 'export.js'), { type: 'module' })
  readonly #stopped: Promise<never>

  constructor(signal: AbortSignal) {
    this.#stopped = new Promise((_, reject) => {
      this.#worker.onerror = () => reject(new Error('The conversion stopped unexpectedly.'))
      signal.addEventListener('abort', () => reject(signal.reason))
    })
    // It matters only while a task is waited for.
    this.#stopped.catch(() => {})
  }

  /** Hands over a page for the next task. */
  add(page: Page, moved: Transferable[] = []): void {
    this.#worker.postMessage({ page } satisfies TaskRequest, moved)
  }

  run<Task extends keyof Tasks>(
    task: Task,
    options: WriterOptions
  ): Promise<ReturnType<Tasks[Task]>> {
    const answer = new Promise<ReturnType<Tasks[Task]>>((resolve, reject) => {
      this.#worker.onmessage = ({ data }: MessageEvent<TaskReply>) =>
        'error' in data
          ? reject(new Error(data.error))
          : resolve(data.result as ReturnType<Tasks[Task]>)
    })
    this.#worker.postMessage({ task, options } satisfies TaskRequest)
    return Promise.race([answer, this.#stopped])
  }

  close(): void {
    this.#worker.terminate()
  }
}
