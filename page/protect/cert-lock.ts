// Files encrypted for certificates: recognising them. Opening one isn't built yet.
import { app } from '../core/app'
import type { CertLock } from '../core/document/doc'

/** How much of a file's end, and of its start, is searched for its encryption dictionary. */
const SEARCHED_BYTES = 400_000

export function isCertLocked(bytes: Uint8Array): boolean {
  const latin1 = new TextDecoder('latin1')
  return [bytes.subarray(-SEARCHED_BYTES), bytes.subarray(0, SEARCHED_BYTES)].some(part =>
    /\/Filter\s*\/Adobe\.PubSec\b/.test(latin1.decode(part))
  )
}

/** The plain PDF and its envelope; null when it can't be opened, after telling the user why. */
export async function openForMe(
  _bytes: Uint8Array,
  name: string
): Promise<{ bytes: Uint8Array; lock: CertLock } | null> {
  app.toast(
    `Vellumora cannot open ${name}: it is encrypted for certificates, which is not supported yet.`,
    'error'
  )
  return null
}

/** The PDF encrypted again for the envelope's recipients. */
export async function lockForCerts(_bytes: Uint8Array, _lock: CertLock): Promise<Uint8Array> {
  throw new Error('Vellumora cannot encrypt for certificates yet.')
}
