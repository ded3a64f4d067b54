// What a signed object says to any reader. Of a key that stands twice in a dictionary, some take the first value, and
// others the last.
import { decodeName } from '../file/edited-file'
import { tokens } from '../file/pdf-syntax'

interface SignedWords {
  /** The numbers in all references, also in those behind a doubled key. */
  named: Set<number>
  /** Some key has two values, or something is a reference for some readers alone. */
  isAmbiguous: boolean
}

/** An array, or a dictionary with its values so far. */
interface Level {
  values?: Map<string, string>
  key?: string
  valueAt: number
  hasValue: boolean
}

const BLANK = '\0\t\n\f\r %'
const REFERENCE = /^\d{1,9} \d{1,5} R$/
const AFTER_VALUE = ['endobj', 'stream', 'startxref']

/** Reads a value, up to what follows it in a file. */
export function readWords(text: string): SignedWords {
  const words: SignedWords = { named: new Set(), isAmbiguous: false }
  // A stray bracket may close more than was opened, and some readers go on behind it.
  const levels: Level[] = [{ values: new Map(), valueAt: 0, hasValue: false }]
  let [at, number, generation] = [0, '', '']
  for (const token of tokens(text)) {
    const start = at
    at += token.length
    if (BLANK.includes(token[0])) continue
    if (AFTER_VALUE.includes(token)) break
    if (/^\d*R$/.test(token)) {
      words.named.add(Number(number))
      // "5 0R" is a reference for some readers, too, and "5 )0 R" for others.
      words.isAmbiguous ||= !REFERENCE.test(`${number} ${generation} ${token}`)
    }
    number = generation
    generation = token
    const level = levels.at(-1)!
    const { values, key } = level
    const isEnd = token === '>>' || token === ']'
    // A name that follows its key is the value.
    const isKey = values && token[0] === '/' && (level.hasValue || key === undefined)
    if (values && key !== undefined && (isKey || isEnd)) {
      const value = text.slice(level.valueAt, start)
      const other = values.get(key)
      if (other === undefined) values.set(key, value)
      else words.isAmbiguous ||= other.trim() !== value.trim()
    }
    level.hasValue = !isKey
    if (isKey) {
      level.key = token.includes('#') ? decodeName(token) : token
      level.valueAt = at
    }
    if (isEnd && levels.length > 1) levels.pop()
    else if (token === '<<' || token === '[')
      levels.push({ values: token === '<<' ? new Map() : undefined, valueAt: at, hasValue: false })
  }
  // Some readers go on behind an "endobj" that comes too early.
  words.isAmbiguous ||= levels.length > 1
  return words
}
