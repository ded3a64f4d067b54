// What the head of a column says of its figures: pieces and people are whole, and money has two decimals or none.

/** By language: what is counted, what is paid, what is measured, and other heads. */
const WORDS = {
  en: [
    'stock inventory pieces pcs quantity qty count units people persons visitors inhabitants population members employees headcount staff copies participants students pupils households vehicles orders customers votes sessions downloads',
    'revenue revenues sales price prices cost costs amount amounts balance profit loss result income expense expenses budget salary salaries wage wages pay fee fees charges tax taxes net gross debit credit payment payments rent turnover earnings value paid due',
    'weight length distance height width depth hours seconds rate average mean ratio factor index',
    'item items month week quarter year remarks rank country city'
  ],
  de: [
    'bestand bestände menge mengen stück stk anzahl personen einwohner mitarbeiter besucher teilnehmer mitglieder auflage beschäftigte schüler kunden stimmen haushalte fahrzeuge bevölkerung',
    'umsatz umsätze preis preise kosten betrag beträge saldo ergebnis gewinn verlust erlös erlöse einnahmen ausgaben gehalt gehälter lohn löhne honorar miete gebühr gebühren steuer netto brutto soll haben budget zahlung guthaben wert aufwand',
    'gewicht länge höhe breite tiefe entfernung stunden sekunden kurs wechselkurs durchschnitt faktor fläche temperatur',
    'artikel bezeichnung nummer datum monat woche quartal jahr ort lagerort einheit bemerkung'
  ],
  fr: [
    'stock quantité quantités qté pièces effectif effectifs personnes habitants visiteurs membres population salariés élèves voix',
    'recettes dépenses résultat montant montants prix coût coûts solde débit crédit affaires salaire salaires loyer bénéfice budget charges valeur',
    'poids longueur hauteur largeur heures taux cours moyenne surface',
    'désignation mois année lieu ville unité'
  ],
  it: [
    'giacenza giacenze quantità qtà pezzi persone abitanti dipendenti visitatori soci scorte',
    'ricavi costi costo utile importo importi prezzo prezzi saldo entrate uscite stipendio fatturato spese affitto valore',
    'peso lunghezza altezza larghezza ore cambio media tasso',
    'articolo descrizione mese anno luogo città unità'
  ],
  es: [
    'existencias cantidad cant unidades uds piezas personas habitantes empleados visitantes stock población socios',
    'ingresos gastos resultado importe importes precio precios saldo cargo abono coste costes costo costos ventas sueldo salario beneficio monto valor',
    'peso longitud altura anchura horas cambio media tasa',
    'artículo descripción fecha mes año ciudad'
  ],
  pt: [
    'estoque estoques quantidade qtd qtde peças pessoas habitantes funcionários visitantes população',
    'receitas despesas resultado preço preços valor saldo custo custos vendas salário lucro montante débito crédito',
    'peso comprimento altura largura horas câmbio média taxa',
    'artigo descrição mês ano cidade'
  ],
  nl: [
    'voorraad aantal stuks personen inwoners medewerkers bezoekers leden',
    'omzet kosten resultaat bedrag prijs saldo loon winst huur inkomsten uitgaven af bij',
    'gewicht lengte hoogte breedte uren koers gemiddelde afstand',
    'artikel omschrijving maand jaar plaats locatie eenheid datum'
  ],
  pl: [
    'stan ilość sztuki szt osoby mieszkańcy pracownicy liczba zapas',
    'przychody przychód koszty koszt wynik kwota cena saldo obciążenia uznania wartość wynagrodzenie zysk',
    'waga długość wysokość szerokość godziny kurs średnia',
    'nazwa miesiąc rok miejsce miasto'
  ],
  cs: [
    'množství počet kusy ks obyvatel zásoba osob',
    'cena částka náklady výnosy zůstatek mzda tržby',
    'hmotnost délka výška šířka hodiny kurz průměr',
    'název měsíc rok místo datum'
  ],
  nordic: [
    'antal antall lager personer invånare indbyggere innbyggere ansatte anställda stk varasto henkilöä asukkaat kpl',
    'pris belopp beløb beløp kostnad kostnader omkostninger intäkter omsättning omsætning omsetning resultat lön løn lønn hinta kustannukset tulot menot saldo palkka liikevaihto',
    'vikt vægt vekt paino längd længde lengde timmar timer tunnit kurs pituus',
    'artikel måned månad dato enhed enhet sted kuukausi'
  ]
} satisfies Record<string, [counted: string, paid: string, measured: string, others: string]>

const UNITS = new Set('kg g t km m mm cm l ml hl ha kwh mwh lbs lb oz h min'.split(' '))
/** "€/l", "price per kWh" and "Preis je Liter" have them, too. */
const FOR_A_MEASURE =
  /(?:\/|(?<!\p{L})(?:per|pro|je|par|por|al|za)) ?(?:l|lit(?:er|re|ro)s?|gal(?:lon)?|k?wh|mwh|m[23²³]|kg|min|km)(?!\p{L})/iu

const split = (words: string) => words.split(' ')
/** These languages write words together: "Lagerbestand", "Verkaufspreis". */
const JOINING = [WORDS.de, WORDS.nl, WORDS.nordic]

function matcher(i: 0 | 1 | 2): (word: string) => boolean {
  const whole = new Set(Object.values(WORDS).flatMap(words => split(words[i])))
  const ends = JOINING.flatMap(words => split(words[i])).filter(word => word.length > 4)
  return word => whole.has(word) || ends.some(end => word.endsWith(end))
}
const [isCounted, isPaid, isMeasured] = [matcher(0), matcher(1), matcher(2)]

export type Kind = 'counted' | 'paid' | 'measured'

export const isUnit = (cell: string) => UNITS.has(cell.toLowerCase())

/** What the figures below a head are; undefined where it doesn't tell. */
export function kindOf(head: string): Kind | undefined {
  // "T€" and "$m" are no tons and metres.
  const words =
    head
      .toLowerCase()
      .replace(/[tmk]?\p{Sc}[tmk]?/gu, '')
      .match(/\p{L}+/gu) ?? []
  // Those may have three decimals.
  if (FOR_A_MEASURE.test(head) || words.some(word => UNITS.has(word) || isMeasured(word)))
    return 'measured'
  return words.some(isPaid) ? 'paid' : words.some(isCounted) ? 'counted' : undefined
}

/** In these languages commas stand before decimals. Spanish is written with a comma in Spain, and with a point in Mexico. */
const WITH_COMMA = ['de', 'fr', 'it', 'pt', 'nl', 'pl', 'cs', 'nordic'] as const

const [ENGLISH, SPANISH] = [WORDS.en, WORDS.es].map(words => new Set(words.flatMap(split)))
const COMMA_WORDS = new Set(WITH_COMMA.flatMap(language => WORDS[language].flatMap(split)))

/** Whether a word stands above the columns of a language that writes commas before decimals, or points. */
export function signOfHead(word: string): ',' | '.' | undefined {
  if (SPANISH!.has(word) || ENGLISH!.has(word) === COMMA_WORDS.has(word)) return undefined
  return ENGLISH!.has(word) ? '.' : ','
}
