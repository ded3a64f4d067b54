// The encodings of TeX's fonts. Its bitmap fonts don't name their glyphs, so nothing in a file tells them but the codes.

import { STROKE } from './glyph-names'

const LIGATURES = ['ff', 'fi', 'fl', 'ffi', 'ffl']
const from = (first: number, chars: Iterable<string>) =>
  Array.from(chars, (char, i): [number, string] => [first + i, char])

/** T1, named after Cork, from 128 on. */
const CORK =
  'ĂĄĆČĎĚĘĞĹĽŁŃŇŊŐŔŘŚŠŞŤŢŰŮŸŹŽŻĲİđ§ăąćčďěęğĺľłńňŋőŕřśšşťţűůÿźžżĳ¡¿£ÀÁÂÃÄÅÆÇÈÉÊËÌÍÎÏÐÑÒÓÔÕÖŒØÙÚÛÜÝÞẞàáâãäåæçèéêëìíîïðñòóôõöœøùúûüýþß'
/** T2A, of which Russian, Ukrainian and Belarusian have their letters. */
const CYRILLIC =
  'ҐҒЂЋҺҖҘЉЇҚҠҜӔҢҤЅӨҪЎҮҰҲЏҸҶЄӘЊЁ№¤§ґғђћһҗҙљїқҡҝӕңҥѕөҫўүұҳџҹҷєәњё„«»АБВГДЕЖЗИЙКЛМНОПРСТУФХЦЧШЩЪЫЬЭЮЯабвгдежзийклмнопрстуфхцчшщъыьэюя'

/** LGR, in which Greek letters have the codes of the Latin ones that sound alike; blanks stand for what is no letter. */
const GREEK = [
  [0x41, 'ΑΒ ΔΕΦΓΗΙΘΚΛΜΝΟΠΧΡΣΤΥ ΩΞΨΖ'],
  [0x61, 'αβςδεφγηιθκλμνοπχρστυ ωξψζ'],
  [
    0x80,
    'ὰἁἀἃᾲᾁᾀᾃάἅἄἂᾴᾅᾄᾂᾶἇἆϝᾷᾇᾆ ὴἡἠ ῂᾑᾐ ήἥἤἣῄᾕᾔᾓῆἧἦἢῇᾗᾖᾒὼὡὠὣῲᾡᾠᾣώὥὤὢῴᾥᾤᾢῶὧὦϜῷᾧᾦ ὶἱἰἳὺὑὐὓίἵἴἲύὕὔὒῖἷἶΪῦὗὖΫὲἑἐἓὸὁὀὃέἕἔἒόὅὄὂϊῒΐῗϋῢΰῧᾳῃῳῥ'
  ]
] as const

/** What T1 and T2A have below that; the codes of ASCII are its characters. */
const SHARED = [
  ...from(0x00, '`´ˆ˜¨˝˚ˇ˘¯˙¸˛‚‹›“”„«»–—'),
  ...from(0x19, 'ıȷ'),
  ...from(0x1b, LIGATURES)
] as const

const T1 = new Map([...SHARED, ...from(0x80, CORK)])
const T2A = new Map([...SHARED, ...from(0x80, CYRILLIC)])
/** OT1, the oldest, has no codes above 127. What it has in the place of ASCII signs, its typewriter fonts don't have. */
const OT1 = new Map([
  ...from(0x0b, LIGATURES),
  ...from(0x10, 'ıȷ`´ˇ˘¯˚¸ßæœøÆŒØ'),
  [0x20, STROKE] as const,
  [0x7f, '¨'] as const
])
export const LGR: ReadonlyMap<number, string> = new Map([
  ...GREEK.flatMap(([first, chars]) => from(first, chars)).filter(([, char]) => char !== ' '),
  [0x3b, '·'],
  [0x3f, ';']
])
const [FIRST_LIGATURE, LAST_LIGATURE] = ['\x0b', '\x0f']
/** Where no letter tells whether it is OT1 or T1: the ligatures of English texts, and what only OT1 has often. */
const EITHER = new Map([...OT1, ...from(0x1b, LIGATURES)])

/** What the fonts of signs, TS1, have otherwise than Latin-1. They come without letters. */
export const TEX_SIGNS: ReadonlyMap<number, string> = new Map([
  ...from(0x84, '†‡'),
  [0x88, '•'],
  [0x97, '™'],
  [0xbf, '€'],
  [0xd6, '×'],
  [0xf6, '÷']
])

const HIGH = '[\\x80-\\xff]'
const CYRILLIC_WORD = new RegExp(`^${HIGH}{2,}$`)
const LATIN_WORD = new RegExp(`[a-z]${HIGH}|${HIGH}[a-z]`, 'i')

/** More than every third letter of Russian and its relatives is one of these. In other encodings, they are any. */
const COMMON = 'оеаинтрс'
const LEAST_COMMON = 0.4

function isRussian(words: string[]): boolean {
  const text = Array.from(words.join(''), char => T2A.get(char.charCodeAt(0)) ?? '').join('')
  const letters = text.toLowerCase().match(/\p{sc=Cyrillic}/gu) ?? []
  return letters.filter(letter => COMMON.includes(letter)).length > LEAST_COMMON * letters.length
}

/** In LGR, a "c" is the sigma that ends a word, and the vowels with accents are capitals in T1. */
const FINAL_SIGMA = /[a-z\x80-\xff]{2}c$/
const OTHER_SIGMA = /[a-z\x80-\xff]{2}s$/
const CAPITAL_INSIDE = /[a-z][\x80-\x9c\xc0-\xde]/
/** Fewer words with that end may be any. */
const LEAST_SIGMAS = 2

/** Whether the words of one font are Greek; undefined where nothing tells. */
export function isGreek(words: string[]): boolean | undefined {
  const count = (kind: RegExp) => words.filter(word => kind.test(word)).length
  const [final, other, inside] = [FINAL_SIGMA, OTHER_SIGMA, CAPITAL_INSIDE].map(count)
  if (other > final) return false
  return inside || final >= LEAST_SIGMAS ? true : undefined
}

/** The letters by code, told by how words use the codes. ASCII codes are left out. Null where they can't be told. */
export function texLetters(words: string[]): ReadonlyMap<number, string> | null {
  const count = (kind: RegExp) => words.filter(word => kind.test(word)).length
  const [cyrillic, latin] = [count(CYRILLIC_WORD), count(LATIN_WORD)]
  if (cyrillic > latin) return isRussian(words) ? T2A : null
  if (latin) return T1
  const hasLigature = (word: string) =>
    Array.from(word).some(char => char >= FIRST_LIGATURE && char <= LAST_LIGATURE)
  return words.some(hasLigature) ? OT1 : EITHER
}
