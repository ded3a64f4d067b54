// Words that tell a text's language, above all from the heads of tables. Those also tell which figures never have three
// decimals: people and things that are counted, and sums of money.

type Kind = 'whole' | 'paid' | 'others' | 'text'

/** By language and kind. What is `paid` for one of something may have more decimals than two; `text` is no head. */
const WORDS = `
en whole: inventory pieces pcs people persons visitors inhabitants population members employees
  headcount staff copies participants students pupils households vehicles orders customers votes
  sessions downloads revenue revenues sales costs balance profit loss income expense expenses budget
  salary salaries wage wages debit credit payment payments turnover earnings
en paid: price prices cost amount amounts pay fee fees charges tax taxes net gross rent value paid
  due
en others: stock quantity qty count units result weight length distance height width depth hours
  seconds rate average mean ratio factor index item items month week quarter year remarks rank
  country city
de whole: bestand bestände stück stk anzahl personen einwohner mitarbeiter besucher teilnehmer
  mitglieder auflage beschäftigte schüler kunden stimmen haushalte fahrzeuge bevölkerung umsatz
  umsätze kosten saldo ergebnis gewinn verlust erlös erlöse einnahmen ausgaben gehalt gehälter lohn
  löhne honorar soll haben budget zahlung guthaben aufwand
de paid: preis preise betrag beträge miete gebühr gebühren steuer netto brutto wert
de others: menge mengen gewicht länge höhe breite tiefe entfernung stunden sekunden kurs wechselkurs
  durchschnitt faktor fläche temperatur artikel bezeichnung nummer datum monat woche quartal jahr
  ort lagerort einheit bemerkung
fr whole: pièces effectif effectifs personnes habitants visiteurs membres population salariés élèves
  voix recettes dépenses résultat coûts solde débit crédit salaire salaires bénéfice budget charges
fr paid: montant montants prix coût affaires loyer valeur
fr others: stock quantité quantités qté poids longueur hauteur largeur heures taux cours moyenne
  surface désignation mois année lieu ville unité
it whole: giacenza giacenze pezzi persone abitanti dipendenti visitatori soci scorte ricavi costi
  utile saldo entrate uscite stipendio fatturato spese
it paid: costo importo importi prezzo prezzi affitto valore
it others: quantità qtà peso lunghezza altezza larghezza ore cambio media tasso articolo descrizione
  mese anno luogo città unità
es whole: existencias unidades uds piezas personas habitantes empleados visitantes población socios
  ingresos gastos resultado saldo cargo abono costes costos ventas sueldo salario beneficio
es paid: importe importes precio precios coste costo monto valor
es others: cantidad cant stock peso longitud altura anchura horas cambio media tasa artículo
  descripción fecha mes año ciudad
pt whole: estoque estoques peças pessoas habitantes funcionários visitantes população receitas
  despesas resultado saldo custos vendas salário lucro débito crédito
pt paid: preço preços valor custo montante
pt others: quantidade qtd qtde peso comprimento altura largura horas câmbio média taxa artigo
  descrição mês ano cidade
nl whole: voorraad stuks personen inwoners medewerkers bezoekers leden omzet kosten resultaat saldo
  loon winst inkomsten uitgaven af bij
nl paid: bedrag prijs huur
nl others: aantal gewicht lengte hoogte breedte uren koers gemiddelde afstand artikel omschrijving
  maand jaar plaats locatie eenheid datum
pl whole: stan sztuki szt osoby mieszkańcy pracownicy zapas przychody przychód koszty wynik saldo
  obciążenia uznania wynagrodzenie zysk
pl paid: koszt kwota cena wartość
pl others: ilość liczba waga długość wysokość szerokość godziny kurs średnia nazwa miesiąc rok
  miejsce miasto
cs whole: počet kusy ks obyvatel zásoba osob náklady výnosy zůstatek mzda tržby
cs paid: cena částka
cs others: množství hmotnost délka výška šířka hodiny kurz průměr název měsíc rok místo datum
nordic whole: lager personer invånare indbyggere innbyggere ansatte anställda stk varasto henkilöä
  asukkaat kpl kostnader omkostninger intäkter omsättning omsætning omsetning resultat lön løn lønn
  kustannukset tulot menot saldo palkka liikevaihto
nordic paid: pris belopp beløb beløp kostnad hinta
nordic others: antal antall vikt vægt vekt paino längd længde lengde timmar timer tunnit kurs pituus
  artikel måned månad dato enhed enhet sted kuukausi
en text: the and of with from this that which are your our have been will invoice description unit
es text: el los las del por para con una su y
de text: und der das für von mit ist nicht auf den dem ein eine zum zur wird rechnung summe gesamt
fr text: et les des du pour avec une est sur dans par facture
it text: di della dei che gli sono nel fattura totale
pt text: dos das em não uma são fatura
nl text: het een van voor niet zijn factuur totaal
nordic text: och att för det som är av til ikke og på faktura ja lasku summa yhteensä arve kogus
pl text: oraz dla nie się razem
more text: není celkem množstvo spolu ali količina cijena iznos és az egy számla összeg mennyiség ár
  și pentru cantitate preț ve bir için tutar miktar fiyat`

/** These languages write words together: "Lagerbestand", "Verkaufspreis". */
const JOINING = ['de', 'nl', 'nordic']

interface Head {
  /** It may be one in several. */
  languages: string[]
  kind: Kind
}

const HEADS = new Map<string, Head>()
for (const list of WORDS.trim().split(/\n(?! )/)) {
  const [language, kind, ...words] = list.match(/[^\s:]+/g) as [string, Kind, ...string[]]
  for (const word of words) {
    const known = HEADS.get(word)
    if (known) known.languages.push(language)
    else HEADS.set(word, { languages: [language], kind })
  }
}
const ENDS = [...HEADS].filter(
  ([word, { languages }]) => word.length > 4 && languages.some(one => JOINING.includes(one))
)

/** What is known of a word in small letters. */
export const headOf = (word: string): Head | undefined =>
  HEADS.get(word) ?? ENDS.find(([end]) => word.endsWith(end))?.[1]

/** A price for each of something may have three decimals, whatever it is paid in. */
export const isForEach = (head: string): boolean =>
  /\/ ?\p{L}|(?<!\p{L})(?:per|pro|je|par|por|au|al|za) \p{L}/iu.test(head)

const headsIn = (text: string) =>
  text
    .toLowerCase()
    .match(/\p{L}+/gu)
    ?.flatMap(word => headOf(word) ?? []) ?? []

/** What the figures below a head are, or those beside a name. */
export function kindOf(text: string): Kind | undefined {
  const kinds = headsIn(text).map(({ kind }) => kind)
  if (isForEach(text)) return kinds.length ? 'others' : undefined
  return (['whole', 'paid', 'others'] as const).find(kind => kinds.includes(kind))
}
