// Long work that the user can watch and call off.
import { app } from './app'
import { cancelled } from './errors'

export interface Job {
  /** Shows how far the work is, and fails quietly once Cancel was pressed. Call it between steps. */
  step(done: number, total: number): void
  signal: AbortSignal
}

/**
 * Runs the work behind the busy box, with a Cancel button. Cancelling fails the work with a quiet error,
 * so a `change` inside it leaves the document as it was. Work that is part of another job goes on in that.
 */
export function runJob<Result>(
  label: string,
  work: (job: Job) => Promise<Result>,
  outer?: Job
): Promise<Result> {
  if (outer) return work(outer)
  const control = new AbortController()
  const { signal } = control
  return app.working(
    label,
    progress =>
      work({
        signal,
        step(done, total) {
          signal.throwIfAborted()
          progress(done, total)
        }
      }),
    () => control.abort(cancelled())
  )
}

const SIDE_TASK_AFTER_MS = 1000

/**
 * Runs work that the user needn't wait for. If it takes a while, a notice shows it, with a Cancel button.
 * Cancelling fails it at once, even when what it waits for never answers.
 */
export async function runBeside<Result>(
  label: string,
  work: (signal: AbortSignal) => Promise<Result>,
  control = new AbortController()
): Promise<Result> {
  const { signal } = control
  const task = { label, cancel: () => control.abort(cancelled()) }
  const timer = setTimeout(() => {
    app.sideTasks = [...app.sideTasks, task]
    app.notify()
  }, SIDE_TASK_AFTER_MS)
  const stopped = new Promise<never>((_, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason))
  })
  try {
    return await Promise.race([work(signal), stopped])
  } finally {
    clearTimeout(timer)
    app.sideTasks = app.sideTasks.filter(other => other !== task)
    app.notify()
  }
}

/** Starts work that nobody waits for, such as a menu's or a closed dialog's, and shows its failure. */
export async function attempt(work: () => unknown, prefix?: string): Promise<void> {
  try {
    await work()
  } catch (failure) {
    app.error(failure, prefix)
  }
}

/** For progress that arrives as messages, where `step` would throw at nobody. */
export const reporterOf = (job: Job | undefined) => (done: number, total: number) => {
  if (!job?.signal.aborted) job?.step(done, total)
}

/** Runs work that happens elsewhere. The job's Cancel calls `stop`, which has to make that work end. */
export async function calledOffBy<Result>(
  job: Job | undefined,
  stop: () => unknown,
  work: () => Promise<Result>
): Promise<Result> {
  job?.signal.throwIfAborted()
  job?.signal.addEventListener('abort', stop)
  try {
    return await work()
  } finally {
    job?.signal.removeEventListener('abort', stop)
    job?.signal.throwIfAborted()
  }
}

/** The same for work that only makes something: whoever calls it off doesn't wait for its end. */
export function droppedBy<Result>(
  job: Job | undefined,
  stop: () => unknown,
  work: () => Promise<Result>
): Promise<Result> {
  const dropped = new Promise<never>((_, reject) => {
    job?.signal.addEventListener('abort', () => reject(job.signal.reason))
  })
  return Promise.race([calledOffBy(job, stop, work), dropped])
}
