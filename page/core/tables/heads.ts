// What the head of a column says of its figures: pieces and people are whole, and money has two decimals or none.

export type Kind = 'counted' | 'paid' | 'measured'

/** By language. */
const WORDS: Record<string, Record<Kind | 'others', string>> = {
  en: {
    counted:
      'stock inventory pieces pcs quantity qty count units people persons visitors inhabitants population members employees headcount staff copies participants students pupils households vehicles orders customers votes sessions downloads',
    paid: 'revenue revenues sales price prices cost costs amount amounts balance profit loss result income expense expenses budget salary salaries wage wages pay fee fees charges tax taxes net gross debit credit payment payments rent turnover earnings value paid due',
    measured:
      'weight length distance height width depth hours seconds rate average mean ratio factor index',
    others: 'item items month week quarter year remarks rank country city'
  },
  de: {
    counted:
      'bestand bestände menge mengen stück stk anzahl personen einwohner mitarbeiter besucher teilnehmer mitglieder auflage beschäftigte schüler kunden stimmen haushalte fahrzeuge bevölkerung',
    paid: 'umsatz umsätze preis preise kosten betrag beträge saldo ergebnis gewinn verlust erlös erlöse einnahmen ausgaben gehalt gehälter lohn löhne honorar miete gebühr gebühren steuer netto brutto soll haben budget zahlung guthaben wert aufwand',
    measured:
      'gewicht länge höhe breite tiefe entfernung stunden sekunden kurs wechselkurs durchschnitt faktor fläche temperatur',
    others:
      'artikel bezeichnung nummer datum monat woche quartal jahr ort lagerort einheit bemerkung'
  },
  fr: {
    counted:
      'stock quantité quantités qté pièces effectif effectifs personnes habitants visiteurs membres population salariés élèves voix',
    paid: 'recettes dépenses résultat montant montants prix coût coûts solde débit crédit affaires salaire salaires loyer bénéfice budget charges valeur',
    measured: 'poids longueur hauteur largeur heures taux cours moyenne surface',
    others: 'désignation mois année lieu ville unité'
  },
  it: {
    counted:
      'giacenza giacenze quantità qtà pezzi persone abitanti dipendenti visitatori soci scorte',
    paid: 'ricavi costi costo utile importo importi prezzo prezzi saldo entrate uscite stipendio fatturato spese affitto valore',
    measured: 'peso lunghezza altezza larghezza ore cambio media tasso',
    others: 'articolo descrizione mese anno luogo città unità'
  },
  es: {
    counted:
      'existencias cantidad cant unidades uds piezas personas habitantes empleados visitantes stock población socios',
    paid: 'ingresos gastos resultado importe importes precio precios saldo cargo abono coste costes costo costos ventas sueldo salario beneficio monto valor',
    measured: 'peso longitud altura anchura horas cambio media tasa',
    others: 'artículo descripción fecha mes año ciudad'
  },
  pt: {
    counted:
      'estoque estoques quantidade qtd qtde peças pessoas habitantes funcionários visitantes população',
    paid: 'receitas despesas resultado preço preços valor saldo custo custos vendas salário lucro montante débito crédito',
    measured: 'peso comprimento altura largura horas câmbio média taxa',
    others: 'artigo descrição mês ano cidade'
  },
  nl: {
    counted: 'voorraad aantal stuks personen inwoners medewerkers bezoekers leden',
    paid: 'omzet kosten resultaat bedrag prijs saldo loon winst huur inkomsten uitgaven af bij',
    measured: 'gewicht lengte hoogte breedte uren koers gemiddelde afstand',
    others: 'artikel omschrijving maand jaar plaats locatie eenheid datum'
  },
  pl: {
    counted: 'stan ilość sztuki szt osoby mieszkańcy pracownicy liczba zapas',
    paid: 'przychody przychód koszty koszt wynik kwota cena saldo obciążenia uznania wartość wynagrodzenie zysk',
    measured: 'waga długość wysokość szerokość godziny kurs średnia',
    others: 'nazwa miesiąc rok miejsce miasto'
  },
  cs: {
    counted: 'množství počet kusy ks obyvatel zásoba osob',
    paid: 'cena částka náklady výnosy zůstatek mzda tržby',
    measured: 'hmotnost délka výška šířka hodiny kurz průměr',
    others: 'název měsíc rok místo datum'
  },
  nordic: {
    counted:
      'antal antall lager personer invånare indbyggere innbyggere ansatte anställda stk varasto henkilöä asukkaat kpl',
    paid: 'pris belopp beløb beløp kostnad kostnader omkostninger intäkter omsättning omsætning omsetning resultat lön løn lønn hinta kustannukset tulot menot saldo palkka liikevaihto',
    measured: 'vikt vægt vekt paino längd længde lengde timmar timer tunnit kurs pituus',
    others: 'artikel måned månad dato enhed enhet sted kuukausi'
  }
}

const UNITS = new Set('kg g t km m mm cm l ml hl ha kwh mwh lbs lb oz h min'.split(' '))
/** "€/l", "price per kWh" and "Preis je Liter" have them, too. */
const FOR_A_MEASURE =
  /(?:\/|(?<!\p{L})(?:per|pro|je|par|por|al|za)) ?(?:l|lit(?:er|re|ro)s?|gal(?:lon)?|k?wh|mwh|m[23²³]|kg|min|km)(?!\p{L})/iu

/** These languages write words together: "Lagerbestand", "Verkaufspreis". */
const JOINING = ['de', 'nl', 'nordic']

function matcher(kind: Kind): (word: string) => boolean {
  const words = Object.entries(WORDS).flatMap(([language, kinds]) =>
    kinds[kind]
      .split(' ')
      .map(word => ({ word, isEnd: word.length > 4 && JOINING.includes(language) }))
  )
  const whole = new Set(words.map(({ word }) => word))
  const ends = words.filter(({ isEnd }) => isEnd)
  return text => whole.has(text) || ends.some(({ word }) => text.endsWith(word))
}
const [isCounted, isPaid, isMeasured] = (['counted', 'paid', 'measured'] as const).map(matcher)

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
  if (FOR_A_MEASURE.test(head) || words.some(word => UNITS.has(word) || isMeasured!(word)))
    return 'measured'
  return words.some(isPaid!) ? 'paid' : words.some(isCounted!) ? 'counted' : undefined
}

/** The heads of a language. */
export const headsIn = (language: string): string[] =>
  Object.values(WORDS[language]!).flatMap(words => words.split(' '))
