// Failures that a mistake in the program has caused, and not a file, the disk or the user.

/** A web request without a connection fails with one of these, too. */
const IS_CONNECTION = /fetch/

export function isFault(failure: unknown): failure is Error {
  return (
    (failure instanceof TypeError ||
      failure instanceof ReferenceError ||
      failure instanceof RangeError) &&
    !IS_CONNECTION.test(failure.message)
  )
}

/** For whoever takes a failure and goes on: the console still shows a mistake, and so do the tests. */
export function noteFault(failure: unknown): void {
  if (isFault(failure)) console.error(failure.stack)
}
