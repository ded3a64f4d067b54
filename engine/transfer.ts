// Which parts of an answer move to the page instead of being copied.

const MAX_DEPTH = 3
const MAX_ITEMS = 2000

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
