// What stands before the decimals where a document's language is spoken. Programs often state their own language
// in place of the text's, so the words count first.
import { signOfHead } from './heads'
import type { DecimalSign } from './printed-amounts'

/** Frequent words, also those of invoices, that are none in the languages of the other group. */
const POINT =
  /^(?:the|and|of|with|from|this|that|which|are|your|our|have|been|will|invoice|amount|price|quantity|description|balance|payment|weight|unit|year)$/
const COMMA = new RegExp(
  `^(?:${[
    'und|der|das|für|von|mit|ist|nicht|auf|den|dem|ein|eine|zum|zur|wird|rechnung|menge|betrag|summe|preis|stück|gewicht|gesamt',
    'et|les|des|du|pour|avec|une|est|sur|dans|par|facture|montant|quantité|prix|poids',
    'di|della|dei|che|gli|sono|nel|fattura|importo|quantità|prezzo|totale',
    'dos|das|em|não|uma|são|fatura|quantidade|preço',
    'het|een|van|voor|niet|zijn|factuur|bedrag|aantal|prijs|totaal|gewicht',
    'och|att|för|det|som|är|av|til|ikke|og|på|faktura|belopp|beløb|beløp|antal|antall|pris|vikt|vægt|vekt',
    'ja|lasku|summa|määrä|hinta|yhteensä|arve|kogus',
    'oraz|dla|nie|się|ilość|cena|kwota|razem|wartość|není|množství|částka|celkem|množstvo|spolu|ali|količina|cijena|iznos',
    'és|az|egy|számla|összeg|mennyiség|ár|și|pentru|cantitate|preț|ve|bir|için|tutar|miktar|fiyat'
  ].join('|')})$`
)
const WORD = /\p{L}+/gu
/** So many words are enough, and no more are looked at than the first ones. */
const [ENOUGH, MOST] = [3, 5000]
/** The other group may have some by chance. */
const MAJORITY = 4

/** How many words of each group there are, and how many in all. */
function countWords(texts: Iterable<string>) {
  const found = { '.': 0, ',': 0 }
  let words = 0
  for (const text of texts) {
    for (const [word] of text.toLowerCase().matchAll(WORD)) {
      words++
      const sign = signOfHead(word)
      if (sign) found[sign]++
      else if (POINT.test(word) || /[\p{Script=Han}\p{Script=Hangul}\p{Script=Thai}]/u.test(word))
        found['.']++
      else if (COMMA.test(word) || /[\p{Script=Cyrillic}\p{Script=Greek}]/u.test(word)) found[',']++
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
    const isEnglish = found['.'] > found[','] || !words
    const language = spoken ?? (isEnglish ? stated : undefined)
    return { language, mayBeEnglish: !found[','] }
  }
  if (!spoken || !stated || spoken === stated) return { language: spoken ?? stated }
  // Where a Swiss or a Mexican text is, its country counts.
  return { language: spoken === ',' ? stated : undefined }
}
