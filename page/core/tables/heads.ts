// Words that tell a text's language, above all from the heads of tables. Those also tell which figures never have three
// decimals: people and things that are counted, and sums of money.

/** By what stands before the decimals: Spain writes commas, and Mexico points. */
export type Group = '.' | ',' | 'Spanish'

/** Words with letters that no English or Spanish word has tell it by them. In `joined` languages, longer words end in these. */
const KEYWORDS = `
. counted: inventory pieces pcs people persons visitors inhabitants population members employees
  headcount staff copies participants students pupils households vehicles orders customers votes
  sessions downloads revenue revenues sales costs balance profit loss income expense expenses
  budget salary salaries wage wages debit credit payment payments turnover earnings
.: price prices cost amount amounts pay fee fees charges tax taxes net gross rent value paid due
  stock quantity qty count units result weight length distance height width depth hours seconds
  rate average mean ratio factor index item items month week quarter year remarks rank country city
  the and of with from this that which are your our have been will invoice description unit
joined counted: bestand bestände stück stk anzahl personen einwohner mitarbeiter besucher
  teilnehmer mitglieder auflage beschäftigte schüler kunden stimmen haushalte fahrzeuge bevölkerung
  umsatz umsätze kosten saldo ergebnis gewinn verlust erlös erlöse einnahmen ausgaben gehalt
  gehälter lohn löhne honorar soll haben budget zahlung guthaben aufwand voorraad stuks inwoners
  medewerkers bezoekers leden omzet resultaat loon winst inkomsten uitgaven af bij lager personer
  invånare indbyggere innbyggere ansatte anställda varasto henkilöä asukkaat kpl kostnader
  omkostninger intäkter omsättning omsætning omsetning resultat lön løn lønn kustannukset tulot
  menot palkka liikevaihto
joined: preis preise betrag miete steuer netto brutto wert menge mengen gewicht breite tiefe
  entfernung stunden sekunden kurs wechselkurs durchschnitt faktor temperatur artikel bezeichnung
  nummer datum monat woche quartal jahr ort lagerort einheit bemerkung bedrag prijs huur aantal
  lengte hoogte breedte uren koers gemiddelde afstand omschrijving maand jaar plaats locatie
  eenheid pris belopp kostnad hinta antal antall vikt vekt paino lengde timmar timer tunnit pituus
  dato enhed enhet sted kuukausi und der das von mit ist nicht auf den dem ein eine zum zur wird
  rechnung summe gesamt het een van voor niet zijn factuur totaal och att det som av til ikke og
  faktura ja lasku summa arve kogus
, counted: pièces effectif effectifs personnes habitants visiteurs membres population salariés
  élèves voix recettes dépenses résultat coûts solde débit crédit salaire salaires bénéfice budget
  charges giacenza giacenze pezzi persone abitanti dipendenti visitatori soci scorte ricavi costi
  utile saldo entrate uscite stipendio fatturato spese estoque estoques peças pessoas habitantes
  funcionários visitantes população receitas despesas resultado custos vendas salário lucro débito
  crédito stan sztuki szt osoby mieszkańcy pracownicy zapas przychody przychód koszty wynik
  obciążenia uznania wynagrodzenie zysk počet kusy ks obyvatel zásoba osob náklady výnosy zůstatek
  mzda tržby
,: montant montants prix affaires loyer valeur stock quantité quantités qté poids longueur hauteur
  largeur heures taux cours moyenne surface désignation mois année lieu ville unité costo importo
  importi prezzo prezzi affitto valore peso lunghezza altezza larghezza ore cambio media tasso
  articolo descrizione mese anno luogo valor custo montante quantidade qtd qtde comprimento altura
  largura horas média taxa artigo ano cidade koszt kwota cena liczba waga godziny kurs nazwa rok
  miejsce miasto hmotnost délka hodiny kurz název místo datum et les des du pour avec une est sur
  dans par facture di della dei che gli sono nel fattura totale dos das em uma fatura oraz dla nie
  razem není celkem spolu ali cijena iznos és az egy számla mennyiség ár pentru cantitate ve bir
  tutar miktar fiyat
Spanish counted: existencias unidades uds piezas personas habitantes empleados visitantes población
  socios ingresos gastos resultado saldo cargo abono costes costos ventas sueldo salario
  beneficio importe importes precio precios coste costo monto
Spanish: valor cantidad cant stock peso longitud
  altura anchura horas cambio media tasa artículo descripción fecha mes año ciudad el los las del
  por para con una su y`

interface Head {
  groups: Set<Group>
  isCounted: boolean
  /** Longer words may end in it. */
  isEnd: boolean
}

const HEADS = new Map<string, Head>()
for (const list of KEYWORDS.trim().split(/\n(?! )/)) {
  const [language, ...words] = list.replace(' counted', '').match(/[^\s:]+/g)!
  const isEnd = language === 'joined'
  for (const word of words) {
    const known = HEADS.get(word) ?? { groups: new Set(), isCounted: false, isEnd: false }
    known.groups.add(isEnd ? ',' : (language as Group))
    known.isCounted ||= list.includes(' counted')
    known.isEnd ||= isEnd
    HEADS.set(word, known)
  }
}

const LONGEST_WORD = 50

/** What is known of a word in small letters, or of its end. */
export function headOf(word: string, isRest = false): Head | undefined {
  const known = HEADS.get(word)
  if (known && (known.isEnd || !isRest)) return known
  return word.length > 5 && word.length < LONGEST_WORD ? headOf(word.slice(1), true) : undefined
}

/** A price for each of something may have three decimals, whatever it is paid in. */
export const isForEach = (head: string): boolean =>
  /\/ ?\p{L}|(?<!\p{L})(?:per|pro|je|par|por|au|al|za) \p{L}/iu.test(head)

/** What an account holds, or owes. */
export const isBalance = (head: string): boolean =>
  /balance|kontostand|sald[oi]|сальдо|solde(?!\p{L})/iu.test(head)

const headsIn = (text: string) =>
  text
    .toLowerCase()
    .match(/\p{L}+/gu)
    ?.flatMap(word => headOf(word) ?? []) ?? []

/** Whether the figures below a head, or beside a name, are whole or have two decimals. */
export const isCounted = (text: string): boolean =>
  !isForEach(text) && headsIn(text).some(({ isCounted }) => isCounted)
