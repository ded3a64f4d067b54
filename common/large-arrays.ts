// Chromium refuses an array of 2 GB in a message between a page and its worker, so what is too large for one
// goes there part by part.

/** Tests send small arrays so. */
export const MESSAGE = { mostBytes: 2 ** 30, partBytes: 2 ** 24 }

/** A window on a buffer would take all of that along. */
export const isTooLarge = (bytes: ArrayBufferLike | ArrayBufferView): boolean =>
  (ArrayBuffer.isView(bytes) ? bytes.buffer : bytes).byteLength > MESSAGE.mostBytes

/** Stands in a message for an array that the engine has got in parts, or keeps to be taken so. */
export interface ArrayInParts {
  arrayInParts: number
  size: number
}

export const isInParts = (value: object): value is ArrayInParts => 'arrayInParts' in value

const MAX_DEPTH = 3
const MAX_ITEMS = 2000

/** The value with others in the place of some of its parts; the value itself when `other` knows none. */
export function exchange(
  value: unknown,
  other: (part: object) => unknown,
  depth = MAX_DEPTH
): unknown {
  if (typeof value !== 'object' || value === null) return value
  const exchanged = other(value)
  if (exchanged !== undefined) return exchanged
  if (!depth || ArrayBuffer.isView(value)) return value
  const inside = (part: unknown) => exchange(part, other, depth - 1)
  if (Array.isArray(value)) {
    const found = value.slice(0, MAX_ITEMS).map(inside)
    return found.some((part, i) => part !== value[i])
      ? [...found, ...value.slice(MAX_ITEMS)]
      : value
  }
  if (value instanceof Map) {
    const found = Array.from(value, ([key, part]) => [key, inside(part)] as const)
    return found.some(([key, part]) => part !== value.get(key)) ? new Map(found) : value
  }
  // Others are no records, and travel as they are.
  if (Object.getPrototypeOf(value) !== Object.prototype) return value
  const found = Object.entries(value).map(([key, part]) => [key, part, inside(part)] as const)
  return found.some(([, part, now]) => part !== now)
    ? Object.fromEntries(found.map(([key, , now]) => [key, now]))
    : value
}
