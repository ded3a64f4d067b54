// The bridge to the host as the page sees it, and the addresses of the program's own files.
import type { Bridge } from '../../host/contract'

/** The address of a file of the program ("bundle"), the user-data folder or the temporary folder. */
export function appUrl(host: 'bundle' | 'data' | 'temp', path: string): string {
  const steps = path.split(/[\\/]/).filter(Boolean)
  return `/${host}/${steps.map(encodeURIComponent).join('/')}`
}

export const velm = {} as Bridge
