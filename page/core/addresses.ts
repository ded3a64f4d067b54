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
