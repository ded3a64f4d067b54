// Long operations that report their progress and can be called off. They pause now and then, so that
// the worker takes the requests that have come in, "stopWork" among them.
import type { EngineHost } from './host'
import { codedError } from './layer'

const PAUSE_EVERY_MS = 100

/** For each host, the documents whose running operation is to stop. */
const stopping = new WeakMap<EngineHost, Set<string>>()

/** Makes the document's paced operation fail at its next pause. */
export function stopWork(host: EngineHost, id: string): void {
  stopping.get(host)?.add(id)
}

/** Gives the function that an operation awaits between its steps. */
export function pacer(host: EngineHost, id: string, progress?: number) {
  const stopped = stopping.get(host) ?? new Set()
  stopping.set(host, stopped)
  stopped.delete(id)
  let pausedAt = performance.now()
  return async (done: number, total: number): Promise<void> => {
    if (performance.now() - pausedAt < PAUSE_EVERY_MS) return
    if (progress) host.onProgress({ progress, done, total })
    await new Promise(resume => setTimeout(resume))
    if (stopped.delete(id)) throw codedError('Cancelled.', 'cancelled')
    pausedAt = performance.now()
  }
}
