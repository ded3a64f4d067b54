// Tables that are looked up by names out of files.

/** A plain object would also answer to "constructor" and "toString", which a file may have as names. */
export const byName = <Value>(rows: Record<string, Value>): ReadonlyMap<string, Value> =>
  new Map(Object.entries(rows))
