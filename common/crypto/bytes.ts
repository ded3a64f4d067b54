// Bytes as the cryptographic formats spell them: hexadecimal, Base64 and PEM.

export type Bytes = Uint8Array<ArrayBuffer>

const BLOCK = 2 ** 14
const blocks = [0, 1].map(() => new Uint32Array(BLOCK / 4))
const [blockA, blockB] = blocks.map(({ buffer }) => new Uint8Array(buffer))

export function equal(a: Uint8Array, b: Uint8Array): boolean {
  if (a.length !== b.length) return false
  let at = 0
  // Four bytes at a time, which the two may have at unlike offsets.
  for (; at + BLOCK <= a.length; at += BLOCK) {
    blockA.set(a.subarray(at, at + BLOCK))
    blockB.set(b.subarray(at, at + BLOCK))
    const [wordsA, wordsB] = blocks
    for (let i = 0; i < wordsA.length; i++) if (wordsA[i] !== wordsB[i]) return false
  }
  for (; at < a.length; at++) if (a[at] !== b[at]) return false
  return true
}

export const randomBytes = (count: number): Bytes => crypto.getRandomValues(new Uint8Array(count))

/** In lower case. */
export const toHex = (bytes: Uint8Array): string =>
  Array.from(bytes, byte => byte.toString(16).padStart(2, '0')).join('')

export function fromHex(hex: string): Bytes {
  const pairs = (hex.length % 2 ? `0${hex}` : hex).match(/../g) ?? []
  return Uint8Array.from(pairs, pair => Number.parseInt(pair, 16))
}

const utf8 = new TextDecoder()

/** Beyond this length the decoder is quicker than passing the bytes as arguments. */
const SHORT_TEXT = 2048

/** One character a byte. */
export function toLatin1(bytes: Uint8Array): string {
  if (bytes.length <= SHORT_TEXT) return Reflect.apply(String.fromCharCode, null, bytes)
  // Most content streams are ASCII, which is decoded ten times as fast.
  const ascii = utf8.decode(bytes)
  if (ascii.length === bytes.length && !ascii.includes('\ufffd')) return ascii
  // The browser's UTF-16 decoder takes four times as long, and its strings twice the room.
  const parts: string[] = []
  for (let at = 0; at < bytes.length; at += SHORT_TEXT)
    parts.push(toLatin1(bytes.subarray(at, at + SHORT_TEXT)))
  return parts.join('')
}

export function fromLatin1(text: string): Bytes {
  const bytes = new Uint8Array(text.length)
  for (let i = 0; i < text.length; i++) bytes[i] = text.charCodeAt(i)
  return bytes
}

/** Newer runtimes have a much faster way of their own. */
export const toBase64 = (bytes: Uint8Array): string =>
  (bytes as { toBase64?(): string }).toBase64?.() ?? btoa(toLatin1(bytes))

export const fromBase64 = (text: string): Bytes => fromLatin1(atob(text))

/** RFC 7468. */
export function toPem(kind: string, der: Uint8Array): string {
  const lines = toBase64(der).replace(/.{1,64}/g, '$&\n')
  return `-----BEGIN ${kind}-----\n${lines}-----END ${kind}-----\n`
}

/** The first block of this kind; null when the text has none. */
export function fromPem(kind: string, text: string): Bytes | null {
  const block = new RegExp(`-----BEGIN ${kind}-----([^-]*)-----END`).exec(text)
  return block && fromBase64(block[1])
}
