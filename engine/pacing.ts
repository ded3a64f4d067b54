// Long operations that report their progress and can be called off. They pause now and then, so that
// the worker takes the requests that have come in, "stopWork" among them.

import { codedError } from './coded-error'
import type { OpenDocument } from './open-document'

const PAUSE_EVERY_MS = 100

/** The documents whose running operation is to stop. */
const stopping = new WeakSet<OpenDocument>()

/** Makes the document's paced operation fail at its next pause. */
export function stopWork(doc: OpenDocument): void {
  stopping.add(doc)
}

/** Gives the function that an operation awaits between its steps. */
export function pacer(doc: OpenDocument, progress?: number) {
  stopping.delete(doc)
  let pausedAt = performance.now()
  return async (done: number, total: number): Promise<void> => {
    if (performance.now() - pausedAt < PAUSE_EVERY_MS) return
    if (progress) doc.engine.onProgress({ progress, done, total })
    await new Promise(resume => setTimeout(resume))
    if (stopping.delete(doc)) throw codedError('Cancelled.', 'cancelled')
    pausedAt = performance.now()
  }
}
