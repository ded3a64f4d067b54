// Files encrypted for certificates, as opening and saving meet them. The work loads when it is needed.

import { withEngine } from '../../core/document/engine-client'
import type { CertLock } from '../../core/document/protection'
import type * as hooks from '../../core/files/hooks'
import type { AnswerTo } from '../../core/hook'

/** How much of a file's end, and of its start, is searched for its encryption dictionary. */
const SEARCHED_BYTES = 400_000

export function isCertLocked(bytes: Uint8Array): boolean {
  const latin1 = new TextDecoder('latin1')
  return [bytes.subarray(-SEARCHED_BYTES), bytes.subarray(0, SEARCHED_BYTES)].some(part =>
    /\/Filter\s*\/Adobe\.PubSec\b/.test(latin1.decode(part))
  )
}

export const openForMe: AnswerTo<typeof hooks.openForMe> = async (...args) =>
  (await import('./opening')).openForMe(...args)

/** The PDF encrypted for the lock's recipients. */
export function lockForCerts(
  bytes: Uint8Array,
  { seed, envelopes, signedFile }: CertLock,
  incremental: boolean
): Promise<Uint8Array> {
  return withEngine(engine =>
    signedFile && incremental
      ? engine.call('appendForRecipients', signedFile, seed, bytes)
      : engine.call('encryptForRecipients', bytes, seed, envelopes)
  )
}
