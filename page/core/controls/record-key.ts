const numbers = new WeakMap<object, number>()
let last = 0

/** A number of its own for each record, so that a component starts afresh for a new one. */
export function recordKey(record: object): number {
  const number = numbers.get(record) ?? ++last
  numbers.set(record, number)
  return number
}
