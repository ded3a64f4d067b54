// Large buffers between page and worker: which parts of an answer move instead of being copied, and how
// memory is given back.
import { isTooLarge } from '../common/large-arrays'
import type { PdfEngine } from './pdf-engine'
import type { EngineReply } from './types'

/** Smaller buffers are left to the browser. */
const LARGE = 2 ** 20

/** Frees a buffer that nobody needs any more: sent to nobody, it ends at once, not minutes later. */
export function release(buffer: ArrayBufferLike): void {
  if (!(buffer instanceof ArrayBuffer) || buffer.byteLength < LARGE) return
  // No message takes it.
  if (isTooLarge(buffer)) return void buffer.transfer?.(0)
  const { port1, port2 } = new MessageChannel()
  port1.postMessage(null, [buffer])
  port1.close()
  port2.close()
}

const MAX_DEPTH = 3
const MAX_ITEMS = 2000

/** What an operation has answered, as it is sent to the page. */
export function replyOf(
  { largeArrays }: PdfEngine,
  id: number,
  r: unknown
): { reply: EngineReply; transfer: Transferable[] } {
  const kept = largeArrays.keepLarge(r)
  const reply: EngineReply =
    kept === r ? { id, ok: true, r } : { id, ok: true, r: kept, isInParts: true }
  return { reply, transfer: collectTransferables(kept) }
}

/** Bitmaps and whole buffers in a result, at most three levels down; each once. */
export function collectTransferables(result: unknown): Transferable[] {
  const found = new Set<Transferable>()
  const walk = (value: unknown, depth: number): void => {
    if (typeof value !== 'object' || value === null || value instanceof Date) return
    if (value instanceof ArrayBuffer) found.add(value)
    else if (typeof ImageBitmap !== 'undefined' && value instanceof ImageBitmap) found.add(value)
    else if (ArrayBuffer.isView(value)) {
      const { buffer, byteOffset, byteLength } = value
      // A window on a part of a buffer is copied: its owner still needs the rest.
      if (buffer instanceof ArrayBuffer && !byteOffset && byteLength === buffer.byteLength)
        found.add(buffer)
    } else if (depth < MAX_DEPTH) {
      const children = Array.isArray(value) ? value.slice(0, MAX_ITEMS) : Object.values(value)
      for (const child of children) walk(child, depth + 1)
    }
  }
  walk(result, 0)
  return [...found]
}
