// The signs of Wingdings, Symbol and their like, which few computers have, as those of Unicode.
import { codePoint } from 'dingbat-to-unicode'

/** Symbol fonts have their signs from U+F000 on as well. */
const SYMBOLS_FROM = 0xf000

export function symbolText(text: string, font: string): string {
  const signs = Array.from(text, letter => {
    const code = letter.codePointAt(0)!
    const isSymbol = code >= SYMBOLS_FROM && code < SYMBOLS_FROM + 256
    const known = codePoint(font, isSymbol ? code - SYMBOLS_FROM : code)?.string
    return known ?? (isSymbol ? '•' : letter)
  })
  return signs.join('')
}
