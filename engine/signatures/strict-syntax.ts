// The spelling that every reader understands in the same way (ISO 32000-1, 7.2 and 7.3), which is less than the
// standard allows. PDFium forgives much more, and so do other readers, but each in its own way: for one of them
// "6.0 0 R" is a reference and "/F1#00" a name of its own, for another nothing is there, or "/F1".
import { decodeName } from '../file/edited-file'

/** White space without the zero byte and the form feed, which not every reader knows as such. */
const BLANK = /[\t\n\r ]*/y
/** What ends a token. */
const END = '(?=[\\t\\n\\r ()<>[\\]/]|$)'
/** Escapes are for what can't stand in a name as it is. Control characters stand in none. */
const NAME =
  /\/(?:[!"$&'*-.0-;=?-Z\\^-z|~\x80-\xff]|#(?:2[0-9a-f]|3[a-f]|40|5[b-f]|60|7[b-e]|[89a-f][0-9a-f]))+/iy
/** Some signing programs say by it that they have no name. */
const NO_NAME = /\/(?=[\t\n\r \]>])/y

const token = (pattern: string) => new RegExp(`(?:${pattern})${END}`, 'y')
// Some prepress programs write a zero before the number.
const REFERENCE = token('0?[1-9]\\d{0,7}[\\t\\n\\r ]+\\d{1,5}[\\t\\n\\r ]+R')
const NUMBER = token('-?(?:\\d{1,10}|\\d{0,10}\\.\\d{1,60}|\\d{1,10}\\.)')
const KEYWORD = token('true|false|null')
const HEX_STRING = /<[0-9a-f\t\n\r ]*>/iy
/** Between its brackets. A return by itself is a line feed there, but not for every reader. */
const IN_STRING = /(?:[^()\\\r]+|\\(?:[nrtbf()\\]|[0-3][0-7]{2}|[0-7]{1,2}(?![0-7])|\r\n?|\n))*/y

/** Some readers cut a longer name off. */
const LONGEST_NAME = 127
/** With more arrays and dictionaries in each other, some readers give up the whole object. */
const DEEPEST = 24

/** Where the value ends that begins here, after any white space; -1 when it isn't spelt strictly. */
export function strictEnd(text: string, start: number): number {
  let at = start
  const take = (pattern: RegExp): string | undefined => {
    pattern.lastIndex = at
    const found = pattern.exec(text)?.[0]
    at += found?.length ?? 0
    return found
  }
  const name = () => {
    const found = take(NAME)
    return found && found.length <= LONGEST_NAME ? decodeName(found) : undefined
  }
  const literal = (): boolean => {
    let depth = 0
    do {
      depth += text[at] === '(' ? 1 : -1
      at++
      if (depth) take(IN_STRING)
    } while (depth > 0 && (text[at] === '(' || text[at] === ')'))
    return !depth
  }
  const value = (depth: number): boolean => {
    take(BLANK)
    const char = text[at]
    if (char === '/') return take(NO_NAME) !== undefined || !!name()
    if (char === '(') return literal()
    // Of an odd digit at the end, some readers make a byte.
    if (char === '<' && text[at + 1] !== '<')
      return (take(HEX_STRING) ?? '<').replace(/[\t\n\r ]+/g, '').length % 2 === 0
    if (char !== '[' && char !== '<')
      return [REFERENCE, NUMBER, KEYWORD].some(pattern => take(pattern) !== undefined)
    if (depth > DEEPEST) return false
    const end = char === '[' ? ']' : '>>'
    const keys = new Set<string>()
    for (at += end.length, take(BLANK); !text.startsWith(end, at); take(BLANK)) {
      if (end === '>>') {
        const key = name()
        if (!key || keys.has(key)) return false
        keys.add(key)
      }
      if (!value(depth + 1)) return false
    }
    at += end.length
    return true
  }
  return value(0) ? at : -1
}
