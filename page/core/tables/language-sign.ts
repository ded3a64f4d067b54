// What stands before the decimals where a document's language is spoken. Programs often state their own language
// in place of the text's, so the words count first.
import { headOf } from './heads'
import type { DecimalSign } from './printed-amounts'

/** Spain writes commas, and Mexico points. */
type Group = DecimalSign | 'Spanish'

/** Frequent words, also those of invoices, beside the heads of tables. */
const FREQUENT: { group: Group; kw: string }[] = [
  {
    group: '.',
    kw: 'the and of with from this that which are your our have been will invoice description unit'
  },
  { group: 'Spanish', kw: 'el los las del por para con una su y' },
  {
    group: ',',
    kw:
      'und der das für von mit ist nicht auf den dem ein eine zum zur wird rechnung summe gesamt ' +
      'et les des du pour avec une est sur dans par facture di della dei che gli sono nel fattura totale ' +
      'dos das em não uma são fatura het een van voor niet zijn factuur totaal ' +
      'och att för det som är av til ikke og på faktura ja lasku summa yhteensä arve kogus ' +
      'oraz dla nie się razem není celkem množstvo spolu ali količina cijena iznos ' +
      'és az egy számla összeg mennyiség ár și pentru cantitate preț ve bir için tutar miktar fiyat'
  }
]
const GROUPS = FREQUENT.map(({ group, kw }) => [group, new Set(kw.split(' '))] as const)

const groupOfLanguage = (language: string): Group =>
  language === 'en' ? '.' : language === 'es' ? 'Spanish' : ','

/** Letters that neither English nor Spanish has. */
const FOREIGN = /[àâãäåæçèêëìîïòôõöøœùûßāăąćčďđēęěğīıķļłńņňőřśšșşťțůűźżž]/

/** The group that a word in small letters is of; undefined where several have it. */
function groupOf(word: string): Group | undefined {
  const own = new Set(GROUPS.flatMap(([group, words]) => (words.has(word) ? [group] : [])))
  for (const language of headOf(word)?.languages ?? []) own.add(groupOfLanguage(language))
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
