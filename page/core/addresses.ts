// The addresses of the program's own files, which nobody else spells, and those that users type.

/** The address of a file of the program ("bundle"), the user-data folder or the temporary folder. */
export function appUrl(host: 'bundle' | 'data' | 'temp', path: string): string {
  const steps = path.split(/[\\/]/).filter(Boolean)
  return `${globalThis.location?.origin ?? ''}/${host}/${steps.map(encodeURIComponent).join('/')}`
}

/** What was typed behind a proposed "https://": a whole address that is pasted there brings its own. */
export function typedAddress(text: string): string {
  return text.replace(/^https:\/\/(?=https?:\/\/|mailto:)/i, '')
}

/** The whole address of what somebody has typed as one, such as "www.example.com"; null for anything else. */
export function wholeAddress(text: string): string | null {
  const typed = typedAddress(text.trim())
  const mail = /^(?:https:\/\/|mailto:)?([^\s/:@]+@[^\s/:@]+\.[^\s/:@]+)$/i.exec(typed)
  if (mail) return `mailto:${mail[1]}`
  if (/^(?:https?:\/\/\S+\.\S+|mailto:[^\s@]+@[^\s@]+)$/i.test(typed)) return typed
  return /^[^\s/:@.]+(?:\.[^\s/:@.]+)*\.\p{L}{2,}(?:[:/?#]\S*)?$/u.test(typed)
    ? `https://${typed}`
    : null
}
