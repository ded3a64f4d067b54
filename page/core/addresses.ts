// The addresses of the program's own files. Nobody else spells them.

/** The address of a file of the program ("bundle"), the user-data folder or the temporary folder. */
export function appUrl(host: 'bundle' | 'data' | 'temp', path: string): string {
  const steps = path.split(/[\\/]/).filter(Boolean)
  return `${globalThis.location?.origin ?? ''}/${host}/${steps.map(encodeURIComponent).join('/')}`
}
