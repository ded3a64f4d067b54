/** A failure with the code that its caller acts on. */
export function codedError(message: string, code: string): Error {
  return Object.assign(new Error(message), { code })
}
