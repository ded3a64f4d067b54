// The text of an attached file, as far as searching its bytes tells what is in it.
import { toText } from '../file/pdf-syntax'

const BYTE_ORDERS = new Map([
  ['\xff\xfe', 'utf-16le'],
  ['\xfe\xff', 'utf-16be']
])

const isBinary = (text: string) => /[^\P{Cc}\s]/u.test(text)

/** What hides its words in plain characters: PDF, PostScript, RTF, parts of a mail, and Base64 data anywhere. */
const ENCODED =
  /^(?:%PDF-|%!PS|\{\\rtf)|^Content-Transfer-Encoding:\s*quoted-printable|[a-z\d+/]{240}|(?:[a-z\d+/]{60,}\r?\n){4}/im

/** As UTF-8; null for a file that may say more than a search of it would find. */
export function attachedText(data: Uint8Array): Uint8Array | null {
  const encoding = BYTE_ORDERS.get(toText(data.subarray(0, 2))) ?? 'utf-8'
  let text: string
  try {
    text = new TextDecoder(encoding, { fatal: true }).decode(data)
  } catch {
    return null
  }
  if (isBinary(text) || ENCODED.test(text)) return null
  return encoding === 'utf-8' ? data : new TextEncoder().encode(text)
}
