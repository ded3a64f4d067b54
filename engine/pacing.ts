// Long operations that report their progress and can be called off. They pause now and then, so that
// the worker takes the requests that have come in, "stopWork" among them.

import { codedError } from './layer'
import type { OpenDocument } from './open-document'
import type { PdfEngine } from './pdf-engine'

const PAUSE_EVERY_MS = 100

/** For each host, the documents whose running operation is to stop. */
const stopping = new WeakMap<PdfEngine, Set<string>>()

/** Makes the document's paced operation fail at its next pause. */
export function stopWork(doc: OpenDocument): void {
  stopping.get(doc.engine)?.add(doc.id)
}

/** Gives the function that an operation awaits between its steps. */
export function pacer(doc: OpenDocument, progress?: number) {
  const stopped = stopping.get(doc.engine) ?? new Set()
  stopping.set(doc.engine, stopped)
  stopped.delete(doc.id)
  let pausedAt = performance.now()
  return async (done: number, total: number): Promise<void> => {
    if (performance.now() - pausedAt < PAUSE_EVERY_MS) return
    if (progress) doc.engine.onProgress({ progress, done, total })
    await new Promise(resume => setTimeout(resume))
    if (stopped.delete(doc.id)) throw codedError('Cancelled.', 'cancelled')
    pausedAt = performance.now()
  }
}
