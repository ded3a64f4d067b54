/** For steps whose failure must not stop what comes after them, such as closing. */
export function attempt<T>(step: () => T): T | undefined {
  try {
    return step()
  } catch {
    return undefined
  }
}
