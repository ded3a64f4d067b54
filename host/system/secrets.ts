// Encryption that only this user of the computer can undo: by Windows' data protection, or with a key
// that lies in the desktop's keyring (the Secret Service).
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { ps, runTool, type ToolError } from './tools'

/** The keyring may first ask the user to unlock it. */
const ANSWER_MS = 2 * 60_000
const KEY_BYTES = 32
const IV_BYTES = 12
const TAG_BYTES = 16

const ITEM = ['application', 'com.tindlecraft.vellumora']

/** The keyring's key, once it was read. */
let known: Buffer | undefined
/** Two first secrets at once must not make two keys. */
let making: Promise<Buffer | null> | undefined

/** The key in the keyring; undefined when there is none yet, null when there is no keyring. */
async function keyringKey(): Promise<Buffer | undefined | null> {
  if (known) return known
  try {
    const stored = await runTool('secret-tool', ['lookup', ...ITEM], { timeoutMs: ANSWER_MS })
    const key = Buffer.from(String(stored).trim(), 'base64')
    if (key.length === KEY_BYTES) known = key
    return known
  } catch (failure) {
    // It also fails when it finds nothing, but then it has nothing to complain about.
    const { code, stderr } = failure as ToolError
    return code === 1 && !String(stderr).trim() ? undefined : null
  }
}

async function makeKey(): Promise<Buffer | null> {
  const found = await keyringKey()
  if (found !== undefined) return found
  const input = randomBytes(KEY_BYTES).toString('base64')
  const store = ['store', '--label', 'Vellumora', ...ITEM]
  // A keyring that stays locked keeps nothing.
  await runTool('secret-tool', store, { input, timeoutMs: ANSWER_MS }).catch(() => {})
  return (await keyringKey()) ?? null
}

const protect = (method: 'Protect' | 'Unprotect', bytes: Uint8Array) =>
  ps(
    `$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Security
$bytes = [Convert]::FromBase64String([Console]::In.ReadToEnd().Trim())
[Convert]::ToBase64String([Security.Cryptography.ProtectedData]::${method}($bytes, $null, 'CurrentUser'))`,
    ANSWER_MS,
    undefined,
    Buffer.from(bytes).toString('base64')
  ).then(output => Buffer.from(output.trim(), 'base64'))

export async function canEncrypt(): Promise<boolean> {
  if (process.platform === 'win32') return true
  return process.platform === 'linux' && (await keyringKey()) !== null
}

/** Null where the system has nothing to encrypt with. */
export async function encryptSecret(text: string): Promise<Buffer | null> {
  if (process.platform === 'win32') return protect('Protect', Buffer.from(text))
  if (process.platform !== 'linux') return null
  making ??= makeKey().finally(() => {
    making = undefined
  })
  const key = await making
  if (!key) return null
  const iv = randomBytes(IV_BYTES)
  const cipher = createCipheriv('aes-256-gcm', key, iv)
  const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return Buffer.concat([iv, cipher.getAuthTag(), sealed])
}

/** Fails when it wasn't encrypted for this user. */
export async function decryptSecret(bytes: Buffer): Promise<string> {
  if (process.platform === 'win32') return String(await protect('Unprotect', bytes))
  const key = await keyringKey()
  if (!key) throw new Error('The keyring has no key of Vellumora.')
  const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, IV_BYTES))
  decipher.setAuthTag(bytes.subarray(IV_BYTES, IV_BYTES + TAG_BYTES))
  const plain = decipher.update(bytes.subarray(IV_BYTES + TAG_BYTES))
  return String(Buffer.concat([plain, decipher.final()]))
}
