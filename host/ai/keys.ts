// The user's keys for AI services. Each belongs to one server, is encrypted for this user, and never
// leaves the host but in requests to that server. Where nothing can encrypt, a key lives only in memory.
import type { AiKeyState, AiProvider } from '../contract'
import { readJSON, writeJSON } from '../files/stores'
import { canEncrypt, decryptSecret, encryptSecret } from '../system/secrets'
import { userPath } from '../this-run'

/** Both are Base64. Keys are no longer written plain, but still read. */
type StoredKey = { enc: string } | { plain: string }

/** A header can't carry anything else, and its failure would quote the key. */
const KEY = /^[\x21-\x7e]+$/

/** Keys that nothing could encrypt, by slot. */
const held = new Map<string, string>()

const file = () => userPath('ai-keys.json')
const readKeys = () => readJSON<Record<string, StoredKey>>(file(), {})

const slotOf = (provider: AiProvider, base: string) =>
  `${provider}|${base.trim().replace(/\/+$/, '').toLowerCase()}`

/** The key saved for a server, or "". */
export async function getKey(provider: AiProvider, base: string): Promise<string> {
  const slot = slotOf(provider, base)
  const stored = readKeys()[slot]
  const key = held.get(slot) ?? (stored ? await decoded(stored) : '')
  return KEY.test(key) ? key : ''
}

async function decoded(stored: StoredKey): Promise<string> {
  try {
    if ('plain' in stored) return String(Buffer.from(stored.plain, 'base64'))
    return await decryptSecret(Buffer.from(stored.enc, 'base64'))
  } catch {
    // It was encrypted for another user or on another computer, or is no key at all.
    return ''
  }
}

export async function setKey(
  provider: AiProvider,
  base: string,
  typed: string
): Promise<AiKeyState> {
  const key = typed.trim()
  if (key && !KEY.test(key))
    throw new Error('That is not a key: it has characters that no key has. Copy it again.')
  const encrypted = key ? await encryptSecret(key) : null
  const slot = slotOf(provider, base)
  const keys = readKeys()
  if (encrypted) keys[slot] = { enc: encrypted.toString('base64') }
  else delete keys[slot]
  if (key && !encrypted) held.set(slot, key)
  else held.delete(slot)
  writeJSON(file(), keys, 0)
  return keyState(provider, base)
}

export async function keyState(provider: AiProvider, base: string): Promise<AiKeyState> {
  const slot = slotOf(provider, base)
  const stored = readKeys()[slot]
  return {
    saved: !!stored || held.has(slot),
    encrypted: !!stored && 'enc' in stored,
    canEncrypt: await canEncrypt()
  }
}
