// Everyday tables made by chance, whose figures are known: none may be wrong, and no column half text.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { amountsOnPages } from './amounts'
import { notationOf } from './decimal-signs'

const PAPERS = 600

/** The same numbers for the same seed (mulberry32). */
function chance(seed: number) {
  // Both functions that are returned draw from this one state, so a draw added or moved anywhere
  // changes all that follows for the same seed.
  let state = Math.imul(seed, 2_654_435_761)
  const below = (n: number) => {
    state = (state + 0x6d2b79f5) | 0
    let t = Math.imul(state ^ (state >>> 15), state | 1)
    t ^= t + Math.imul(t ^ (t >>> 7), t | 61)
    // `>>> 0` makes the number unsigned; a negative one would leave a negative remainder. The
    // result is from 0 to n - 1.
    return ((t ^ (t >>> 14)) >>> 0) % n
  }
  return { below, of: <T>(list: readonly T[]) => list[below(list.length)]! }
}

const LANGUAGES = [
  { lang: 'en', group: ',', sign: '.', heads: 'Item|Stock|Price|Hours|Weight|Phone|Start|Balance' },
  {
    lang: 'de',
    group: '.',
    sign: ',',
    heads: 'Artikel|Bestand|Preis|Stunden|Gewicht|Telefon|Beginn|Saldo'
  },
  {
    lang: 'de-CH',
    group: '’',
    sign: '.',
    heads: 'Artikel|Bestand|Preis|Stunden|Gewicht|Telefon|Beginn|Saldo'
  },
  {
    lang: 'fr',
    group: '\u202f',
    sign: ',',
    heads: 'Désignation|Stock|Prix|Heures|Poids|Téléphone|Début|Solde'
  },
  {
    lang: 'es',
    group: '.',
    sign: ',',
    heads: 'Artículo|Existencias|Precio|Horas|Peso|Teléfono|Inicio|Saldo'
  }
]
/** Names that hold others: "no" in "Torino", "tel" in "Telefon". */
const ITEMS = ['Milano', 'Torino', 'Giugno', 'Telefon', 'Mobile', 'Madrid', 'Stirling', 'Kimono']

interface Known {
  text: string
  /** None for a text. */
  value?: number
}

function paper(seed: number) {
  const { below, of } = chance(seed)
  const { lang, group, sign, heads } = of(LANGUAGES)
  const isWhole = !below(3)
  const [unit, minus] = [of(['', '', ' €', ' CHF']), of(['-', '\u2212', '()', 'behind'])]
  const amount = (value: number, decimals: number, own = ''): Known => {
    const [whole, rest] = Math.abs(value).toFixed(decimals).split('.')
    // A group sign goes wherever a multiple of three digits follows: 1234567 becomes "1.234.567"
    // in German. `\B` keeps it from standing before the first digit.
    const digits = whole!.replace(/\B(?=(\d{3})+$)/g, group) + (rest ? sign + rest : '')
    // Only the two odd styles are keys here. A plain or a typographic minus finds none and is put
    // in front.
    const signed = { '()': `(${digits})`, behind: `${digits}-` }[minus] ?? minus + digits
    // The value comes from the rounded text, so it is what the paper shows. `toFixed` also turns
    // -0 into "0", which the strict comparison would tell from 0.
    return { text: (value < 0 ? signed : digits) + own, value: Number(value.toFixed(decimals)) }
  }
  const money = (value: number) => amount(isWhole ? value : value / 100, isWhole ? 0 : 2, unit)
  const two = (n: number) => String(n).padStart(2, '0')
  // In the order of `heads`, as one index picks both. The phone has no value, so reading it as an
  // amount fails the test.
  const kinds: (() => Known)[] = [
    () => ({ text: of(ITEMS) }),
    () => amount(below(3) ? 1000 + below(40_000) : below(900), 0),
    () => money(100 + below(900_000)),
    () => amount((1 + below(36)) / 4, 2),
    () => amount((1 + below(90_000)) / 1000, 3),
    () => ({ text: `0${200 + below(700)} ${5_550_000 + below(9999)}` }),
    () => ({ text: `${two(6 + below(12))}:${two(below(60))}` }),
    () => (below(4) ? money(below(900_000) * of([1, -1])) : { text: '' })
  ]
  // Where no other figure has decimals, nobody could tell those of weights.
  const columns = [0, ...[1, 2, 3, 4, 5, 6, 7].filter(i => below(2) && (i !== 4 || !isWhole))]
  // Weights such as "1,234" look like thousands, so a column of money with two decimals must be
  // there to tell the sign. It may come last, since heads and cells are both looked up by index.
  if (columns.includes(4) && !columns.includes(2)) columns.push(2)
  const head = columns.map((i): Known => ({ text: heads.split('|')[i]! }))
  const rows = Array.from({ length: 3 + below(20) }, () => columns.map(i => kinds[i]!()))
  // From 1 to all rows: the first page has at least one, and the second may be left with none, or
  // with a head alone.
  const cut = 1 + below(rows.length)
  const next = [...(below(2) ? [head] : []), ...rows.slice(cut)]
  // The stated language is right in at least half of the draws, and otherwise missing or English,
  // whatever the words are.
  return { lang: of([lang, lang, '', 'en']), pages: [[head, ...rows.slice(0, cut)], next] }
}

test(`the figures of ${PAPERS} tables`, () => {
  for (let seed = 0; seed < PAPERS; seed++) {
    const { lang, pages } = paper(seed)
    const tables = pages.map(rows => rows.map(row => row.map(({ text }) => text)))
    const told = notationOf(
      tables.map(rows => rows.flat()),
      lang
    )
    const readers = amountsOnPages(
      tables.map(rows => [rows]),
      told
    )
    // Figures are compared with their texts, and `undefined` stands for no amount, so a missed
    // figure fails as much as an invented one.
    const read = pages.map((rows, page) =>
      rows.map((row, i) => row.map(({ text }, k) => [text, readers[page]!(i, k)?.value]))
    )
    const known = pages.map(rows => rows.map(row => row.map(({ text, value }) => [text, value])))
    // The seed in the message is enough to make the same table again.
    assert.deepEqual(read, known, `table ${seed}, marked as "${lang}"`)
  }
})
