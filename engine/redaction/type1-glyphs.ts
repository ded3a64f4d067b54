// Takes glyphs out of Type 1 font programs (Adobe Type 1 Font Format). Spaces take their place, so that the lengths of the
// program's parts stay as the file states them.
import { toBytes, toText } from '../file/pdf-syntax'

/** The keys of the encrypted part, and of the charstrings in it. */
export const EEXEC = 55_665
export const CHARSTRING = 4330
const [MULTIPLIER, INCREMENT] = [52_845, 22_719]
/** How many random bytes a charstring begins with, unless the program says otherwise. */
const RANDOM_BYTES = 4
/** The charstring operator that puts an accent on another glyph, which it names by a code. */
const SEAC = '\x0c\x06'

function decrypted(cipher: string, key: number): string {
  const plain = new Uint8Array(cipher.length)
  for (let i = 0; i < cipher.length; i++) {
    const byte = cipher.charCodeAt(i)
    plain[i] = byte ^ (key >> 8)
    key = ((byte + key) * MULTIPLIER + INCREMENT) & 0xffff
  }
  return toText(plain)
}

export function encrypted(plain: string, key: number): string {
  const cipher = new Uint8Array(plain.length)
  for (let i = 0; i < plain.length; i++) {
    const byte = plain.charCodeAt(i) ^ (key >> 8)
    cipher[i] = byte
    key = ((byte + key) * MULTIPLIER + INCREMENT) & 0xffff
  }
  return toText(cipher)
}

interface Glyph {
  name: string
  start: number
  end: number
  charstring: string
}

/** Those of the decrypted part. */
function glyphsIn(plain: string): Glyph[] {
  const glyphs: Glyph[] = []
  const first = /\/CharStrings[^/]*/.exec(plain)
  const entry = /\/(\S+)\s+(\d+)\s+\S+ /y
  const end = /\s*(?:noaccess\s+)?(?:\|-|ND|def)\s*/y
  entry.lastIndex = first ? first.index + first[0].length : plain.length
  for (let match = entry.exec(plain); match; match = entry.exec(plain)) {
    const from = entry.lastIndex
    end.lastIndex = from + Number(match[2])
    if (!end.test(plain)) return []
    const charstring = plain.slice(from, from + Number(match[2]))
    glyphs.push({ name: match[1], start: match.index, end: end.lastIndex, charstring })
    entry.lastIndex = end.lastIndex
  }
  return glyphs
}

/**
 * The program with only these glyphs; null where it lacks one of them, or where it can't be told which ones it needs.
 * `lengths` are those of its clear and its encrypted part.
 */
export function type1With(
  program: Uint8Array,
  lengths: [clear: number, encrypted: number],
  names: Set<string>
): Uint8Array | null {
  const text = toText(program)
  const [clearEnd, end] = [lengths[0], lengths[0] + lengths[1]]
  const clear = text.slice(0, clearEnd)
  if (!/eexec\s+$/.test(clear)) return null
  let plain = decrypted(text.slice(clearEnd, end), EEXEC)
  const glyphs = glyphsIn(plain)
  const kept = glyphs.filter(({ name }) => names.has(name))
  const random = Number(/\/lenIV\s+(\d+)/.exec(plain)?.[1] ?? RANDOM_BYTES)
  const combines = ({ charstring }: Glyph) =>
    decrypted(charstring, CHARSTRING).slice(random).includes(SEAC)
  if (kept.length !== names.size || kept.some(combines)) return null
  for (const { name, start, end } of glyphs)
    if (name !== '.notdef' && !names.has(name))
      plain = plain.slice(0, start) + ' '.repeat(end - start) + plain.slice(end)
  const encoding = clear.replace(/dup\s+\d+\s*\/(\S+)\s+put/g, (entry, name) =>
    names.has(name) ? entry : ' '.repeat(entry.length)
  )
  return toBytes(encoding + encrypted(plain, EEXEC) + text.slice(end))
}
