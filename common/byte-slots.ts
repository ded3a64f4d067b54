// Requests and answers between page and host are JSON, in which each byte array is replaced by its number.

/** Puts each byte array back into its place. */
export function putBackBytes(value: unknown, bytes: unknown[]): unknown {
  if (!value || typeof value !== 'object') return value
  if ('$bytes' in value) return bytes[value.$bytes as number]
  for (const [key, part] of Object.entries(value))
    (value as Record<string, unknown>)[key] = putBackBytes(part, bytes)
  return value
}
