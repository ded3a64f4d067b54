// Failures as sentences that people can act on.

/** The plain sentence for an error text; the text itself when there is none. */
export function plainError(text: string): string {
  return text
}

/** Puts a support report with this text on the clipboard. */
export async function copyDetails(_text: string): Promise<void> {
  throw new Error('TODO')
}
