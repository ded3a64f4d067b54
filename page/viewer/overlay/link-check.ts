// Whether the words of a link name another host than the one it leads to.

/** The host that a text names, without "www.", or "". */
export function shownHost(text: string): string {
  const named = /(?:https?:\/\/)?((?:[\p{L}\p{N}-]+\.)+[\p{L}]{2,})(?![\p{L}\p{N}-])/iu.exec(text)
  return bare(named?.[1] ?? '')
}

export function linkMismatch(words: string, address: string): boolean {
  const named = shownHost(words)
  // Both through the same reader, so that accented names compare equal.
  const shown = named && bare(hostOf(`http://${named}`))
  const real = bare(hostOf(address))
  if (!shown || !real || shown === real) return false
  return !shown.endsWith(`.${real}`) && !real.endsWith(`.${shown}`)
}

/** As the browser reads it: without line breaks, for example, which could hide the end of a host's name. */
export function asOpened(address: string): string {
  return URL.canParse(address) ? new URL(address).href : address
}

/** The host that a web address really leads to, whatever stands before an "@"; else "". */
export function hostOf(address: string): string {
  return /^https?:/i.test(address) && URL.canParse(address) ? new URL(address).hostname : ''
}

function bare(host: string): string {
  return host.toLowerCase().replace(/^www\./, '')
}
