// What stands before the decimals where a document's language is spoken. Programs often state their own language
// in place of the text's, so the words count first.
import { headOf } from './heads'
import type { DecimalSign } from './printed-amounts'

/** Spain writes commas, and Mexico points. */
type Group = DecimalSign | 'Spanish'

const groupOfLanguage = (language: string): Group =>
  language === 'en' ? '.' : language === 'es' ? 'Spanish' : ','

/** Letters that neither English nor Spanish has. */
const FOREIGN = /[àâãäåæçèêëìîïòôõöøœùûßāăąćčďđēęěğīıķļłńņňőřśšșşťțůűźżž]/

/** The group that a word in small letters is of; undefined where several have it. */
function groupOf(word: string): Group | undefined {
  const own = new Set(headOf(word)?.languages.map(groupOfLanguage))
  if (own.size) return own.size > 1 ? undefined : [...own][0]
  if (/[\p{Script=Han}\p{Script=Hangul}\p{Script=Thai}]/u.test(word)) return '.'
  return FOREIGN.test(word) || /[\p{Script=Cyrillic}\p{Script=Greek}]/u.test(word) ? ',' : undefined
}

const WORD = /\p{L}+/gu
/** So many words are enough, and no more are looked at than the first ones. */
const [ENOUGH, MOST] = [2, 5000]
/** The other group may have some by chance. */
const MAJORITY = 4

/** How many words of each group there are, and how many in all. */
function countWords(texts: Iterable<string>) {
  const found = { '.': 0, ',': 0, Spanish: 0 }
  let words = 0
  for (const text of texts) {
    for (const [word] of text.toLowerCase().matchAll(WORD)) {
      words++
      const group = groupOf(word)
      if (group) found[group]++
    }
    if (words > MOST) break
  }
  return { found, words }
}

/** By a language tag, such as "de-CH". */
function signOfTag(tag: string): DecimalSign | undefined {
  // Spanish is written with a comma in Spain, and with a point in Mexico.
  if (/^es$/i.test(tag)) return undefined
  try {
    if (!Intl.NumberFormat.supportedLocalesOf(tag).length) return undefined
  } catch {
    return undefined
  }
  const parts = new Intl.NumberFormat(tag).formatToParts(1.5)
  const sign = parts.find(({ type }) => type === 'decimal')?.value
  return sign === '.' || sign === ',' ? sign : undefined
}

interface Spoken {
  /** Undefined where the words and the tag leave doubt. */
  language?: DecimalSign
  /** English is stated, which many programs do by themselves, and no word contradicts it. */
  mayBeEnglish?: boolean
}

/** `tag` is the language that the document states. */
export function signOfLanguage(texts: Iterable<string>, tag = ''): Spoken {
  const stated = signOfTag(tag.trim().replaceAll('_', '-'))
  const { found, words } = countWords(texts)
  const [sign, other] = found['.'] > found[','] ? (['.', ','] as const) : ([',', '.'] as const)
  const spoken = found[sign] >= ENOUGH && found[sign] > MAJORITY * found[other] ? sign : undefined
  if (/^en/i.test(tag)) {
    const others = found[','] + found.Spanish
    const mayBeEnglish = !others || found['.'] > others
    return { language: spoken ?? (words ? undefined : stated), mayBeEnglish }
  }
  if (!spoken || !stated || spoken === stated) return { language: spoken ?? stated }
  // Where a Swiss or a Mexican text is, its country counts.
  return { language: spoken === ',' ? stated : undefined }
}
