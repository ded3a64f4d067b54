// What stands before the decimals where a document's language is spoken. Programs often state their own language
// in place of the text's, so the words count first.
import { type Group, headOf } from './heads'
import type { DecimalSign } from './printed-amounts'

/** Letters that neither English nor Spanish has. */
const FOREIGN = /[àâãäåæçèêëìîïòôõöøœùûüßāăąćčďđēęěğīıķļłńņňőřśšșşťțůűźżž]/

/** The group that a word in small letters is of; undefined where several have it. */
function groupOf(word: string): Group | 'not English' | undefined {
  const groups = headOf(word)?.groups
  if (groups) return groups.size > 1 ? undefined : [...groups][0]
  if (/[\p{Script=Han}\p{Script=Hangul}\p{Script=Thai}]/u.test(word)) return '.'
  if (FOREIGN.test(word) || /[\p{Script=Cyrillic}\p{Script=Greek}]/u.test(word)) return ','
  return /[áéíóúñ]/.test(word) ? 'not English' : undefined
}

/** No more words are looked at than the first ones. */
const MOST = 5000
/** The other groups may have some by chance. */
const MAJORITY = 4

/** How many words of each group there are, and how many in all. */
function countWords(texts: Iterable<string>) {
  const counts = { '.': 0, ',': 0, Spanish: 0, 'not English': 0, all: 0 }
  for (const text of texts) {
    for (const [word] of text.toLowerCase().matchAll(/\p{L}+/gu)) {
      counts.all++
      const group = groupOf(word)
      if (group) counts[group]++
    }
    if (counts.all > MOST) break
  }
  return counts
}

/** By a language tag, such as "de-CH". */
function signOfTag(tag: string): DecimalSign | undefined {
  // Spanish is written with a comma in Spain, and with a point in Mexico.
  if (/^es$/i.test(tag)) return undefined
  try {
    const [known] = Intl.NumberFormat.supportedLocalesOf(tag)
    const [sign] = /[.,]/.exec(known ? (1.5).toLocaleString(known) : '') ?? []
    return sign as DecimalSign | undefined
  } catch {
    return undefined
  }
}

/** What a document's words and the language that it states tell. */
export interface Spoken {
  /** Undefined where they leave doubt. */
  language?: DecimalSign
  /** English is stated, which many programs do by themselves, and no word contradicts it. */
  mayBeEnglish?: boolean
}

/** `tag` is the language that the document states. */
export function signOfLanguage(texts: Iterable<string>, tag = ''): Spoken {
  const stated = signOfTag(tag.trim().replaceAll('_', '-'))
  const counts = countWords(texts)
  if (!counts.all) return { language: stated }
  const others = counts[','] + counts.Spanish + counts['not English']
  const isForeign = counts[','] > Math.max(counts.Spanish, MAJORITY * counts['.'])
  const spoken = counts['.'] > MAJORITY * others ? '.' : isForeign ? ',' : undefined
  if (/^en/i.test(tag)) return { language: spoken, mayBeEnglish: !others }
  // Where a Swiss or a Mexican text is, its country counts.
  if (!spoken || !stated || spoken === stated) return { language: spoken ?? stated }
  return { language: spoken === ',' ? stated : undefined }
}
