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

/** By the words; null where there are none. */
function spokenIn(texts: Iterable<string>): DecimalSign | undefined | null {
  const found = { '.': 0, ',': 0, Spanish: 0, 'not English': 0 }
  let words = 0
  for (const text of texts) {
    for (const [word] of text.toLowerCase().matchAll(/\p{L}+/gu)) {
      words++
      const group = groupOf(word)
      if (group) found[group]++
    }
    if (words > MOST) break
  }
  if (!words) return null
  if (found['.'] > MAJORITY * (found[','] + found.Spanish + found['not English'])) return '.'
  return found[','] > Math.max(found.Spanish, MAJORITY * found['.']) ? ',' : undefined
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

/** Undefined where the words and the language that the document states leave doubt. */
export function signOfLanguage(texts: Iterable<string>, tag = ''): DecimalSign | undefined {
  const stated = signOfTag(tag.trim().replaceAll('_', '-'))
  const spoken = spokenIn(texts)
  // Many programs state English by themselves.
  if (spoken === null || (!spoken && !/^en/i.test(tag))) return stated
  // Where a Swiss or a Mexican text is, its country counts.
  const isElsewhere = !!stated && stated !== spoken && !/^en/i.test(tag)
  return isElsewhere ? (spoken === ',' ? stated : undefined) : spoken
}
