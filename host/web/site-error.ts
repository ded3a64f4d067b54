// What a web site's refusal means for whoever wants a page or a file from it.

export const needsLogin = (status: number) => status === 401 || status === 407

/** Null for the status of an answer that can be used. */
export function siteError(status: number): Error | null {
  if (needsLogin(status))
    return new Error(
      'That address asks for a login, which Vellumora cannot give. Open it in your browser, and save it as a PDF there.'
    )
  return status >= 400 ? new Error(`The web site answered with an error (${status}).`) : null
}
