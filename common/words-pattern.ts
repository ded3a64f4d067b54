// The regular expressions that find typed words, in any script, and those that users write themselves.

export interface WordOptions {
  matchCase: boolean
  wholeWords: boolean
}

/** Scripts in which nothing parts a word from the next, or from its endings. */
export const UNSPACED =
  '[\\p{scx=Han}\\p{scx=Hiragana}\\p{scx=Katakana}\\p{sc=Hangul}\\p{sc=Thai}\\p{sc=Lao}\\p{sc=Khmer}\\p{sc=Myanmar}]'

const IS_UNSPACED = new RegExp(UNSPACED, 'u')

/** `\w` and `\b` know only ASCII: to them "José" ends after the "s". */
const WORD_CHARACTER = `(?!${UNSPACED})[\\p{L}\\p{M}\\p{Nd}_]`

/** What people type one way and typesetters set another. */
const LOOK_ALIKES = ["['’ʼ]", '["“”]', '[\\-‐‑‒–−]'].map(set => new RegExp(set, 'u'))

function characterSource(char: string): string {
  if (char === ' ') return '\\s+'
  const alike = LOOK_ALIKES.find(set => set.test(char))
  if (alike) return alike.source
  // A text may hold an accented letter as one character, or as the letter and its accent.
  const parts = char.normalize('NFD')
  return parts === char ? char.replace(/[\\^$.*+?()[\]{}|]/, '\\$&') : `(?:${char}|${parts})`
}

/** Any run of white space stands for any other. The expression isn't global. */
export function wordsPattern(words: string, { matchCase, wholeWords }: WordOptions): RegExp {
  const chars = [...words.normalize('NFC').trim().replace(/\s+/g, ' ')]
  const isBounded = (edge = '') => wholeWords && !IS_UNSPACED.test(edge)
  const before = isBounded(chars[0]) ? `(?<!${WORD_CHARACTER})` : ''
  const after = isBounded(chars.at(-1)) ? `(?!${WORD_CHARACTER})` : ''
  // Some layout programs put a blank behind each ligature: "Offi ce".
  const body = chars
    .map(characterSource)
    .join('')
    .replace(/f[fil]+(?=\p{L})/giu, '$& ?')
  return new RegExp(before + body + after, matchCase ? 'u' : 'iu')
}

/** An expression that matches only where no word goes on before or behind. */
export const asWholeWord = (source: string) =>
  `(?<!${WORD_CHARACTER})(?:${source})(?!${WORD_CHARACTER})`

/** Unicode mode knows \p{…}, but refuses needless escapes such as "\-", which people often write. */
export function customExpression(source: string, flags = ''): RegExp | null {
  for (const mode of ['u', ''])
    try {
      return new RegExp(source, flags + mode)
    } catch {
      // The other mode may take it.
    }
  return null
}
