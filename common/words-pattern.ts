// What matches words that somebody typed: the one rule for the find bar, the search pane, a folder's files, Find &
// replace and Find & redact. It is a regular expression, so that it runs on any text and a match lies where it was
// found. The same word may be stored in many ways: composed or not, with ligatures, soft hyphens, curly quotes, or
// divided by a line's end.

import { groupBy } from './group-by'

export interface WordOptions {
  matchCase: boolean
  wholeWords: boolean
  /** For texts without line ends, or for very many words: the expression gets much shorter. */
  inLine?: boolean
}

/** Scripts in which nothing parts a word from the next, or from its endings. */
export const UNSPACED =
  '[\\p{scx=Han}\\p{scx=Hiragana}\\p{scx=Katakana}\\p{sc=Hangul}\\p{sc=Thai}\\p{sc=Lao}\\p{sc=Khmer}\\p{sc=Myanmar}]'

const IS_UNSPACED = new RegExp(UNSPACED, 'u')

const IS_EAST_ASIAN = /[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{sc=Hangul}]/u

const IS_IDEOGRAPH = /[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}]/u

/** `\w` and `\b` know only ASCII: to them "José" ends after the "s". */
const WORD_CHARACTER = `(?!${UNSPACED})[\\p{L}\\p{M}\\p{Nd}_]`
const IS_OF_WORD = new RegExp(WORD_CHARACTER, 'u')

/**
 * What people type one way and typesetters set another. Fonts draw some letters of Arabic and Persian with one glyph,
 * and files tell either.
 */
const LOOK_ALIKES = [
  "['‘’‛ʼ＇]",
  '["“”„‟＂]',
  '[\\-‐‑‒–−－\\ufffe]',
  '[يىیﻱ-ﻴﻯﻰﯨﯩﯼ-ﯿ]',
  '[كکﻙ-ﻜﮎ-ﮑ]',
  '[هہھەﻩ-ﻬﮦ-ﮭ]'
].map(set => new RegExp(set, 'u'))
const [APOSTROPHE, , HYPHEN] = LOOK_ALIKES

/** A text with the first of each such set for the others, and each letter in one piece with its accents. */
export const withoutLookAlikes = (text: string) =>
  LOOK_ALIKES.reduce(
    (plain, set) => plain.replace(new RegExp(set, 'gu'), /[^[\\]/u.exec(set.source)![0]),
    text.normalize('NFC')
  )

/**
 * Ligatures, Arabic presentation forms, full-width forms, and characters that stand for ideographs. Some programs tell
 * Roman numerals in place of the letters that look like them: "Kashiⅾa".
 */
export const PRESENTATION_FORMS =
  /[\uf900-\ufdff\ufe70-\ufefc\uff01-\uff9f\u2e80-\u2fdf\u2160-\u217f]/g

export const plainForm = (form: string) => form.normalize('NFKC')

/** A text in plain letters. */
export const withPlainForms = (text: string) => text.replace(PRESENTATION_FORMS, plainForm)

/** Vowel signs that are mostly left out, and what stretches a word or tells its direction. */
const ARABIC_SIGNS = '\\u0640\\u064b-\\u0652\\u0670\\u200c-\\u200f'
const HEBREW_SIGNS = '\\u0591-\\u05bd\\u05bf\\u05c1\\u05c2\\u05c4\\u05c5\\u05c7\\u200c-\\u200f'
/** They say nothing: a soft hyphen, spaces without a width, joiners. */
const SILENT = '\\u00ad\\u200b\\u2060'
/** In scripts whose letters stack or have no spaces between words, these tell shapes and line ends alone. */
const JOINERS = '\\u00ad\\u200b-\\u200f\\u2060'
const HAS_JOINERS = /[\u0900-\u109f\u1780-\u18af\ua980-\ua9df]/
const NEEDLESS = new RegExp(`[${ARABIC_SIGNS}${HEBREW_SIGNS}${SILENT}]`, 'gu')

/** A line may end here without a sign of it. */
const LINE_END = '(?:[ \\t]*[\\r\\n]\\s*)?'
/** U+FFFE stands for a hyphen that the engine has found at a line's end. */
const DIVIDED = `(?:[${SILENT}\\ufffe]\\s*|[-‐][ \\t]*[\\r\\n]\\s*)?`

/** The Thai and Lao vowel "am", its two halves, and the tone marks that may stand between them. */
const AM = [
  ['\u0e33', '\u0e4d', '\u0e32', '\u0e48\u0e49\u0e4a\u0e4b'],
  ['\u0eb3', '\u0ecd', '\u0eb2', '\u0ec8\u0ec9\u0eca\u0ecb']
] as const

/** Many files have the halves in place of the vowel. */
const withWholeVowels = (text: string) =>
  AM.reduce(
    (text, [am, ring, aa, tones]) =>
      text.replace(new RegExp(`${ring}([${tones}]?)${aa}`, 'g'), `$1${am}`),
    text
  )

interface Forms {
  /** The characters that stand for one letter. */
  letters: Map<string, string>
  /** The sources of what else may stand for several letters, mostly one character. */
  ligatures: Map<string, string>
  /** The Greek letters that differ only in their accents. */
  greek: Map<string, string>
}

const add = (map: Map<string, string>, key: string, char: string) =>
  map.set(key, (map.get(key) ?? '') + char)

function readForms(): Forms {
  const forms: Forms = { letters: new Map(), ligatures: new Map(), greek: new Map() }
  const eachOf = (ranges: [from: number, to: number][], visit: (char: string) => void) => {
    for (const [from, to] of ranges)
      for (let code = from; code <= to; code++) visit(String.fromCharCode(code))
  }
  const presented: [number, number][] = [
    [0xf900, 0xfdff],
    [0xfe70, 0xfefc],
    [0xff01, 0xff9f],
    [0x2e80, 0x2fdf]
  ]
  eachOf(presented, char => {
    const plain = plainForm(char)
    if (plain === char || /[\s\p{M}]/u.test(plain)) return
    if (plain.length === 1) add(forms.letters, plain, char)
    // Texts use no others of the Arabic ligatures.
    else if (char < '\ufb07' || char > '\ufef4') add(forms.ligatures, plain, char)
  })
  eachOf([[0x2160, 0x217f]], char => {
    if (plainForm(char).length === 1) add(forms.letters, plainForm(char), char)
  })
  // Normalizing never composes these letters with a dot, but keyboards and files do.
  eachOf([[0x958, 0xfb9]], char => {
    const plain = char.normalize('NFC')
    if (plain !== char) add(forms.ligatures, plain, char)
  })
  for (const [plain, chars] of forms.ligatures) forms.ligatures.set(plain, `[${chars}]`)
  // Raised and lowered digits, as in a chemical formula.
  for (const char of '⁰¹²³⁴⁵⁶⁷⁸⁹₀₁₂₃₄₅₆₇₈₉') add(forms.letters, plainForm(char), char)
  for (const [am, ring, aa, tones] of AM)
    for (const tone of tones) forms.ligatures.set(tone + am, ring + tone + aa)
  const greek: [number, number][] = [
    [0x386, 0x3ce],
    [0x1f00, 0x1ffc]
  ]
  eachOf(greek, char => {
    if (/\p{L}/u.test(char)) add(forms.greek, bareGreek(char), char)
  })
  return forms
}

const bareGreek = (char: string) => char.normalize('NFD')[0]!.toLowerCase().replace('ς', 'σ')

let known: Forms | undefined
const forms = () => (known ??= readForms())

const LONGEST_LIGATURE = 4

function letterSource(char: string, matchCase: boolean): string {
  if (!matchCase && /[iIıİ]/.test(char)) return '[iıİｉ]\\u0307?'
  // In capitals there is none.
  if (!matchCase && /[ßẞ]/.test(char)) return '(?:ß|ss)'
  const vowel = AM.find(([am]) => am === char)
  if (vowel) return `(?:${char}|${vowel[1]}${vowel[2]})`
  const greek = matchCase ? undefined : forms().greek.get(bareGreek(char))
  if (greek) return `[${greek}][\\u0300-\\u0345]*`
  const alike = LOOK_ALIKES.find(set => set.test(char))
  if (alike) return alike.source
  const others = forms().letters.get(char) ?? ''
  const escaped = char.replace(/[\\^$.*+?()[\]{}|/-]/, '\\$&')
  if (others) return `[${escaped}${others}]`
  // A text may hold an accented letter as one character, or as the letter and its accents.
  const parts = char.normalize('NFD')
  if (parts === char) return escaped
  const half = parts.length > 2 ? `|${parts.slice(0, 2).normalize('NFC')}${parts.slice(2)}` : ''
  return `(?:${char}|${parts}${half})`
}

/** What may stand between two characters of a word. */
function jointSource(before: string, after: string): string {
  if (HYPHEN!.test(before) || /[@/_.]/.test(before) || /[@.]/.test(after)) return LINE_END
  // In a line that runs down, some programs turn an apostrophe, which then reads as a line of its own.
  if (APOSTROPHE!.test(before + after)) return DIVIDED + LINE_END
  const areUnspaced = [before, after].map(char => IS_UNSPACED.test(char))
  if (areUnspaced[0] && areUnspaced[1]) return LINE_END
  // Typesetters put a little room between ideographs and Latin letters or digits.
  if (IS_EAST_ASIAN.test(before) !== IS_EAST_ASIAN.test(after)) return '\\s*'
  return DIVIDED
}

function signsAfter(char: string): string {
  if (/\p{Script=Arabic}/u.test(char)) return `[${ARABIC_SIGNS}]*`
  if (HAS_JOINERS.test(char)) return `[${JOINERS}]*`
  return /\p{Script=Hebrew}/u.test(char) ? `[${HEBREW_SIGNS}]*` : ''
}

/** All ways to write a few letters, with ligatures and without: "ffi" may be an "ff" and an "i". */
function spellings(chars: string[], options: WordOptions): string[] {
  if (!chars.length) return ['']
  return chars.flatMap((_, i) => {
    const rest = chars.slice(i + 1)
    const ligature = forms().ligatures.get(chars.slice(0, i + 1).join(''))
    if (i && !ligature) return []
    const own = i ? ligature! : letterSource(chars[0]!, options.matchCase)
    const joint = rest.length && !options.inLine ? jointSource(chars[i]!, rest[0]!) : ''
    return spellings(rest, options).map(other => own + signsAfter(chars[i]!) + joint + other)
  })
}

/** The characters one by one, but those of a ligature together. */
function partsOf(chars: string[]): string[][] {
  const parts: string[][] = []
  for (let at = 0; at < chars.length; at += parts.at(-1)!.length) {
    let length = LONGEST_LIGATURE
    while (length > 1 && !forms().ligatures.has(chars.slice(at, at + length).join(''))) length--
    parts.push(chars.slice(at, at + length))
  }
  return parts
}

/** An account number, or one of a card or a phone: people write it with blanks or without, wherever they like. */
const LONG_FIGURE = /(?<![\p{L}\p{N}])\+?(?:[a-z]{2}(?=\d))?\d(?:[ -]?[a-z\d])+(?![\p{L}\p{N}])/giu
const LEAST_DIGITS = 9
const MOST_LETTERS = 8
const GROUP_END = `(?:[ \\t\\u00a0\\u2000-\\u200a\\u202f\\u2010-\\u2013\\ufffe-]|\\s*[\\r\\n]\\s*)?`

/** The words with the long figures among them without their blanks and hyphens, and which characters are of these. */
function longFigures(typed: string): { typed: string; isOfOne: boolean[] } {
  const isOfOne: boolean[] = []
  let [plain, done] = ['', 0]
  const add = (text: string, is: boolean) => {
    plain += text
    for (const _ of text) isOfOne.push(is)
  }
  for (const { 0: figure, index } of typed.matchAll(LONG_FIGURE)) {
    const bare = figure.replace(/[ -]/g, '')
    const digits = bare.replace(/\D/g, '').length
    if (digits < LEAST_DIGITS || bare.length - digits > MOST_LETTERS) continue
    add(typed.slice(done, index), false)
    add(bare, true)
    done = index + figure.length
  }
  add(typed.slice(done), false)
  return { typed: plain, isOfOne }
}

/** The source of each character, or of those of a ligature together. */
function sourcesOf(chars: string[], isOfFigure: boolean[], options: WordOptions): string[] {
  const parts = partsOf(chars)
  // Nobody reads anything else into an address, so a line may end anywhere in it.
  const isOfAddress = chars
    .join('')
    .split(' ')
    .flatMap(word => Array<boolean>([...word].length + 1).fill(/\S@\S/.test(word)))
  let at = 0
  return parts.map((part, i) => {
    at += part.length
    if (part[0] === ' ') {
      // Ideographs that are set wide have room between them, which reads as spaces or as none.
      const isWide = [parts[i - 1]?.at(-1), parts[i + 1]?.[0]].every(char =>
        IS_IDEOGRAPH.test(char ?? '')
      )
      return isWide ? '\\s*' : '[\\s\\u200b]+'
    }
    const ways = spellings(part, options)
    const own = ways.length > 1 ? `(?:${ways.join('|')})` : ways[0]!
    const next = parts[i + 1]?.[0]
    if (!next || next === ' ') return own
    if (isOfFigure[at - 1] && isOfFigure[at]) return own + GROUP_END
    // Some layout programs put a blank behind each ligature: "Offi ce".
    const blank = /^f./i.test(part.join('')) && /\p{L}/u.test(next) ? ' ?' : ''
    if (options.inLine) return own + blank
    return own + blank + jointSource(part.at(-1)!, next) + (isOfAddress[at] ? LINE_END : '')
  })
}

/** The sources of what matches these words, one after the other. */
function wordSources(words: string, options: WordOptions): string[] {
  const plain = withWholeVowels(withPlainForms(words).normalize('NFC'))
  const spaced = plain.trim().replace(/\s+/g, ' ')
  const { typed, isOfOne } = longFigures(spaced.replace(NEEDLESS, '') || spaced)
  const chars = [...typed]
  const { wholeWords } = options
  // A sign such as "£" is no word, and stands beside one.
  const isBounded = (edge = '') => wholeWords && IS_OF_WORD.test(edge)
  const before = isBounded(chars[0])
    ? `(?<!${WORD_CHARACTER}(?:[\\u00ad\\u200c\\u200d\\ufffe]\\s*)?)`
    : ''
  const after = isBounded(chars.at(-1))
    ? `(?!(?:[\\u00ad\\u200c\\u200d\\ufffe]\\s*)?${WORD_CHARACTER})`
    : ''
  // A letter with an accent is another letter.
  const whole = /[a-z]$/i.test(typed) ? '(?![\\u0300-\\u036f])' : ''
  return [before, ...sourcesOf(chars, isOfOne, options), whole + after].filter(Boolean)
}

/** Any run of white space stands for any other. The expression isn't global. */
export const wordsPattern = (words: string, options: WordOptions): RegExp =>
  new RegExp(wordSources(words, options).join(''), options.matchCase ? 'u' : 'iu')

/** The source of an expression for any of these texts, in whatever case. Of two that match, the longer one counts. */
export function anySource(texts: string[]): string {
  const options = { matchCase: false, wholeWords: false, inLine: true }
  // Ligatures are known by their small letters.
  const small = (text: string) => text.replace(/[A-Z]/g, letter => letter.toLowerCase())
  const sorted = texts.toSorted((a, b) => a.length - b.length)
  return joinedSource(sorted.map(text => wordSources(small(text), options)))
}

/**
 * Words that begin alike share that: thousands would take minutes if each were compared with every place of a text. They
 * come by length, and the ways with the shortest ones are tried last: "Griff" begins otherwise than "Griffin", by its
 * ligature, and would leave the rest of it.
 */
function joinedSource(words: string[][], at = 0): string {
  const keyAt = (sources: string[], i: number) => sources[i]?.toLowerCase()
  const ways = Array.from(groupBy(words, sources => keyAt(sources, at)).values(), group => {
    const [first] = group as [string[]]
    if (group.length === 1) return first.slice(at).join('')
    let end = at
    while (end < first.length && group.every(word => keyAt(word, end) === keyAt(first, end))) end++
    return end > at ? first.slice(at, end).join('') + joinedSource(group, end) : ''
  })
  return ways.length > 1 ? `(?:${ways.reverse().join('|')})` : (ways[0] ?? '')
}

/** As `wordsPattern`, but blanks at the ends count too. */
export function typedPattern(typed: string, options: WordOptions): RegExp {
  const [, before, words, after] = /^(\s*)(.*?)(\s*)$/su.exec(typed)!
  if (!words) return new RegExp(typed.replace(/\s/g, '\\s'), 'u')
  const { source, flags } = wordsPattern(words, options)
  return new RegExp(`${before && '\\s+'}${source}${after && '\\s+'}`, flags)
}

/** The letters and digits alone. Words that match a text are in it so, too: this is quick to look at first. */
export const bareLetters = (text: string) =>
  text
    .normalize('NFKD')
    .replace(/[^\p{L}\p{N}]|\u0640/gu, '')
    .toLowerCase()
    .replace(/ı/g, 'i')
    .replace(/ß/g, 'ss')
    .replace(/[يى]/g, 'ی')
    .replace(/ك/g, 'ک')
    .replace(/[ہھە]/g, 'ه')
    .replace(/ς/g, 'σ')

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
