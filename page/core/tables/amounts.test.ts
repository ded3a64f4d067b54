/*
 * Checks how printed amounts turn into numbers, first for a cell alone, then for whole columns,
 * tables and pages. The cases are data: one list pairs a cell with its value and number format,
 * one gives the values of a column, and one writes each expected number into the printed text
 * itself. A single table goes through `amountsIn`, which hands it to `amountsOnPages` as the only
 * page; the reader that comes back takes a row and a column, counted from zero, and returns null
 * for whatever stays text. The larger tables also pass through `notationOf`, so that their words
 * and a stated language have a say in the decimal sign. No test leaves anything behind for
 * another.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { amountsIn, amountsOnPages } from './amounts'
import { notationOf } from './decimal-signs'
import type { DecimalSign } from './printed-amounts'

/** A cell alone in its column, with the sign of its document. */
const CELLS: [cell: string, sign: DecimalSign | '', value?: number, format?: string][] = [
  ['1.200', ',', 1200, '#,##0'],
  ['1.200', ''],
  ['1.200', '.', 1.2, '#,##0.000'],
  ['0.125', ',', 0.125, '#,##0.000'],
  ['1,5', '', 1.5, '#,##0.0'],
  ['1.250,00 €', ',', 1250, '#,##0.00\\ "€"'],
  ['€ 1850.00', ',', 1850, '"€"\\ 0.00'],
  ['-980,50', ',', -980.5, '#,##0.00'],
  ['980,50-', ',', -980.5, '#,##0.00'],
  ['−$5', '.', -5, '"$"#,##0'],
  ['(1,200.50)', '.', -1200.5, '#,##0.00;(#,##0.00)'],
  ['CHF 1’234.50', '.', 1234.5, '"CHF"\\ #,##0.00'],
  ['1\u202f234\u00a0567,5', ',', 1_234_567.5, '#,##0.0'],
  ['₹1,00,000.00', '.', 100_000, '"₹"#,##0.00'],
  ['1.020,00 S', ',', -1020, '#,##0.00\\ "H";#,##0.00\\ "S"'],
  ['1,020.00 DR', '.', -1020, '#,##0.00\\ "CR";#,##0.00\\ "DR"'],
  ['12.50 Cr', '.'],
  ['£1,020.00 (DR)', '.', -1020, '"£"#,##0.00\\ "(CR)";"£"#,##0.00\\ "(DR)"'],
  ['1,204.11 OD', '.', -1204.11, '#,##0.00;#,##0.00\\ "OD"'],
  ['850,00 -', ',', -850, '#,##0.00'],
  ['5.4 L', '.', 5.4, '#,##0.0\\ "L"'],
  ['ca. 1.200', ',', 1200, '"ca."\\ #,##0'],
  ['1,200 (est.)', '.', 1200, '#,##0\\ "(est.)"'],
  ['24,90 € TTC', ',', 24.9, '#,##0.00\\ "€"\\ "TTC"'],
  ['1 200:-', ',', 1200, '#,##0'],
  ['500/-', '.', 500],
  ['14,808円', '.', 14_808, '#,##0"円"'],
  ['KWD 1.250', '', 1.25, '"KWD"\\ #,##0.000'],
  ['25,- €', ',', 25, '#,##0\\ "€"'],
  ['12%', '', 0.12, '0%'],
  ['0,7 %', '', 0.007, '0.0\\ %'],
  ['+3,5', ',', 3.5, '+#,##0.0;-#,##0.0'],
  ['.5', '', 0.5, '#,##0.0'],
  ['2024', '', 2024],
  ['(7,193.10) EUR', '.', -7193.1, '#,##0.00\\ "EUR";(#,##0.00)\\ "EUR"'],
  ['€ (86’817)', '.', -86_817, '"€"\\ #,##0;"€"\\ (#,##0)'],
  ['(12,5 %)', ',', -0.125, '0.0\\ %;(0.0\\ %)'],
  ['1.234,50- €', ',', -1234.5, '#,##0.00\\ "€"'],
  ['1,200*', '.', 1200, '#,##0"*"'],
  ['1.200,50¹)', ',', 1200.5, '#,##0.00"¹)"'],
  ['1,234₁', '.', 1234, '#,##0"₁"'],
  ['(7,193)²', '.', -7193, '#,##0"²";(#,##0)"²"'],
  ...[
    '4006381333931',
    '10³',
    '1.2 (m)',
    'from 8.30',
    '12 A',
    '(1)',
    '2013–',
    '12,5 ‰',
    '1234567890123456',
    '1,234 567',
    '007',
    '12-3',
    '50+',
    '(5',
    '1.2.3',
    '12.03.2024',
    '5 kg',
    '-'
  ].map((text): [string, ''] => [text, '']),
  ['12.03', ','],
  ['0221 555 0147', ','],
  ['+49 221 555 0147', ',']
]
// The table has one row and one column, so nothing beside the cell can help. "1.200" is 1200 where
// a comma is sure to stand before decimals and 1.2 where a point does; with neither, `amountOf`
// finds it ambiguous and returns null. The format follows the print: "€ 1850.00" gets "0.00"
// because its thousands were not grouped, while "1,5" gets "#,##0.0", as amounts below 1000 can't
// show whether they would be. Length counts as well: 13 bare digits are over the 11 that a plain
// whole number may have.
test('printed amounts become numbers that show what was printed', () => {
  // An entry without a value expects null. One with a value but no format, such as 2024, expects
  // an object that has no `format` key at all: the strict `deepEqual` tells a missing key from one
  // that is undefined, which is why the format is spread in only where there is one.
  for (const [cell, sign, value, format] of CELLS)
    assert.deepEqual(
      amountsIn([[cell]], { sure: sign || undefined })(0, 0),
      value === undefined ? null : { value, ...(format && { format }) },
      `${cell} where ${sign || 'nothing'} is before decimals`
    )
})

/** The cells of a column, and the values that they get. */
const COLUMNS: [cells: string[], values: (number | null)[]][] = [
  [
    ['kg', '1.200', '2.75'],
    [null, 1.2, 2.75]
  ],
  [
    ['1', '1.1', '1.2'],
    [null, null, null]
  ],
  [
    ['1.1', '1.2', '2.1'],
    [null, null, null]
  ],
  [
    ['3.9', '3.10', '3.11'],
    [null, null, null]
  ],
  [
    ['1.1', '1.25', '2.1'],
    [1.1, 1.25, 2.1]
  ],
  [
    ['Rooms of 2024', 'Costs', 'Room', '1.204', '2.10'],
    [null, null, null, null, null]
  ],
  [
    ['01.2025', '12.2024'],
    [null, null]
  ],
  [
    ['01069', '50667'],
    [null, null]
  ],
  [
    ['Tel.', '912 345 678', '12345678', '', '12345678'],
    [null, null, null, null, null]
  ],
  [
    ['+351 912 345 678', '912 345 679'],
    [null, null]
  ],
  [
    ['45.00', '12.50 CR', '0.80'],
    [45, -12.5, 0.8]
  ],
  [
    ['Balance', '12,345.00 Cr', '1,020.50 Cr'],
    [null, 12345, 1020.5]
  ],
  [
    ['$45.00', '$12.50 CR', '$1,080.20'],
    [45, -12.5, 1080.2]
  ],
  [
    ['£1,204.11 DR', '£12.50 CR'],
    [-1204.11, 12.5]
  ],
  [
    ['Saldo', 'R$ 1.234,56 D', 'R$ 12,50 C'],
    [null, -1234.56, 12.5]
  ],
  [
    ['Balance', '45.00', '12.50 D'],
    [null, 45, -12.5]
  ],
  [
    ['850,00 C', '12,50 D'],
    [850, -12.5]
  ],
  [
    ['Artikel', '100.234', '100.235'],
    [null, null, null]
  ],
  [
    ['Order', '100234', '100235'],
    [null, null, null]
  ],
  [
    ['Betrag', '45.50', '12.03.24', '13.20'],
    [null, 45.5, null, 13.2]
  ],
  [
    ['Saldo', '5.191,57 D', '322,07 D'],
    [null, -5191.57, -322.07]
  ],
  [
    ['Solde au 31/12', '850,00 (C)', '12,50 (D)'],
    [null, 850, -12.5]
  ],
  [
    ['850,00 K', '12,50 D'],
    [850, -12.5]
  ],
  [
    ['Balance', '$12.50K', '$3.25K'],
    [null, null, null]
  ],
  [
    ['322.07 D', '12.50 D'],
    [null, null]
  ],
  [
    ['3.99 A', '4.10 C', '12.50 D'],
    [3.99, 4.1, 12.5]
  ],
  [
    ['1’850.00 H', '12.50 S'],
    [1850, -12.5]
  ],
  [
    ['Saldo', '199.42 S'],
    [null, -199.42]
  ],
  [
    ['3.99 Z', '12.50 S'],
    [null, null]
  ],
  [
    ['139', '2.05 -', '0.35'],
    [null, null, null]
  ],
  [
    ['18,600.', '412.', '(45.)'],
    [18_600, 412, -45]
  ],
  [
    ['412.', '413.'],
    [null, null]
  ],
  [
    ['Change', '(0.5)', '1.4', '(2.1)'],
    [null, -0.5, 1.4, -2.1]
  ],
  [
    ['3,081.40', '2.66855', '1,204.10', '88.50', '17.25'],
    [null, null, null, null, null]
  ],
  [
    ['1.70', '1.80', '1.8214', '1.90', '2.00', '2.50'],
    [1.7, 1.8, 1.8214, 1.9, 2, 2.5]
  ],
  [
    ['4.153,83', '4.14291', '88.50'],
    [null, null, null]
  ],
  [
    ['45.00 Dr', '12.50 Cr'],
    [-45, 12.5]
  ],
  [
    ['€2⁴⁹', '€13¹⁰', '0⁹⁹ €'],
    [2.49, 13.1, 0.99]
  ],
  [
    ['€318¹²', '€90', '€1,204'],
    [318, 90, 1204]
  ],
  [
    ['2€⁴⁹', '13€¹⁰'],
    [2.49, 13.1]
  ],
  [
    ['2⁴⁹', '13¹⁰'],
    [null, null]
  ],
  [
    ['€318¹²', 'in all'],
    [null, null]
  ],
  [
    ['9.50', '12.40', '1.250'],
    [9.5, 12.4, 1.25]
  ]
]
// No notation is passed, so the cells and their heading are all the evidence. The letters behind
// amounts show how much hangs on the company they keep: "12,50 D" is -12.5 beside "850,00 C",
// since C and D together are credits and debits, but 12.5 beside "3.99 A" and "4.10 C", where the
// letters are tax rates. With D as the only letter and no heading of a balance, the column stays
// text.
test('the cells of a column tell how to read each other', () => {
  // A single cell can cost the whole column its numbers. Four of the five amounts around "2.66855"
  // have two decimals, which is just enough for `hasLostSign` (at least 4, and 80 percent), so its
  // five decimals count as a lost sign and all five cells are null. "1.8214", with four decimals,
  // does no such harm. Raised digits are cents only if each price has them: "€318¹²" is 318 beside
  // "€90", where they are a note.
  for (const [cells, values] of COLUMNS) {
    // Each cell becomes a row of its own, so the index in `cells` is the row to ask for, and the
    // column is 0.
    const read = amountsIn(cells.map(cell => [cell]))
    // Text gives null here too, whereas an amount of zero would stay 0, because `??` replaces only
    // null and undefined. Formats are not compared.
    assert.deepEqual(
      cells.map((_, row) => read(row, 0)?.value ?? null),
      values
    )
  }
})

/**
 * The bar parts the names, so none may contain one. Some carry signs of their own, as "N° SIREN :"
 * and "P. IVA" do, and have to be recognised with them.
 */
const NAMING =
  'Telemóvel|Contacto|Telefone fixo|Handy|Puhelin|Телефон|手机|SIREN|N° SIREN :|ABN|NIPC|IČO|ИНН|P. IVA|Org.nr|Kundennummer'
// The two positions take different ways through `readColumn`. A name above the number is a head of
// its column, which `hasCodes` is given; a name to the left is found by `namesSomething`, which
// walks from the number to the nearest filled cell of its row.
test('numbers of phones and companies are no amounts, under their heading or beside it', () => {
  for (const name of NAMING.split('|')) {
    // Three groups of three digits have the very shape of an amount with blanks between its
    // thousands, so the name has to make the difference.
    assert.equal(amountsIn([[name], ['732 829 320']])(1, 0), null, name)
    assert.equal(amountsIn([[name, '51 824 753 556']])(0, 1), null, name)
  }
  // The counterpart: "Telefonkosten" begins with a word for phones and "Contacts" differs from
  // "Contacto" in one letter, yet the figures below them are amounts. Matching names too loosely
  // would break this loop while the one above still passed.
  for (const name of ['Telefonkosten', 'Contacts', 'VAT', 'Umsatz'])
    assert.equal(amountsIn([[name], ['12 345']])(1, 0)?.value, 12_345, name)
})

// Each of the six cells could be a time of day with a point in it, even 12.50 and 8.20, so the
// looks of a single cell settle nothing.
test('times are told by those beside them', () => {
  const read = amountsIn([
    ['08.45', '10.45', '12.50'],
    ['09.15', '11.15', '8.20']
  ])
  // The middle column is text in both rows, while the last one still counts as numbers, although
  // it stands right beside the times.
  assert.deepEqual([read(0, 1), read(1, 1), read(1, 2)?.value], [null, null, 8.2])
})

// The comma is passed as sure for the whole document, and still "$9.50" makes its own page read
// "1.200" as 1.2. On the first page, "9,50 €" agrees with the comma, and the same text is 1200.
test('each page of combined papers is read as its own country writes', () => {
  // The levels are pages, tables, rows and cells: two pages here, each with one table of one row.
  const pages = [[[['1.200', '9,50 €']]], [[['1.200', '$9.50']]]]
  // There is one reader for each page, in the order of the pages, and each counts its rows from
  // zero.
  const values = amountsOnPages(pages, { sure: ',' }).map(read => read(0, 0)?.value)
  assert.deepEqual(values, [1200, 1.2])
})

// The last page has only "1.200" and "1.300", which could be read either way. It has to take its
// sign from the costs, where "1.234,50" puts the comma before decimals, and gives 1200; the
// prices, which stand between the two pages of costs, would make it 1.2.
test('a page without heads goes on with the table of the page before, also where that began earlier', () => {
  const costs = [['Kosten'], ['1.234,50'], ['2.250,00']]
  const prices = [['Price'], ['1,234.50'], ['2,250.00']]
  const values = amountsOnPages([[costs], [prices], [costs], [[['1.200'], ['1.300']]]])
  // The column goes on from an earlier page, but the row doesn't: values are stored under the page
  // and row where they were printed, so the first cell of the fourth page is row 0 of reader 3.
  assert.equal(values[3]!(0, 0)?.value, 1200)
})

/** Each cell as it is printed; behind its last "=" stands its number, and all others stay text. */
const TABLES: [what: string, lang: string, rows: string][] = [
  [
    'pieces are whole, whatever language a program states',
    'en',
    `Artikel | Lagerort | Bestand
     Telefon | Halle 1 | 12.500=12500
     Schrauben | Hof | 131.207=131207`
  ],
  [
    'money has two decimals or none',
    'en',
    `Mese | Ricavi
     Giugno | 131.200=131200
     Luglio | 98.455=98455`
  ],
  [
    'twelve pieces may be printed with three decimals',
    'de',
    `Artikel | Menge | Preis | Betrag
     Holz | 12,000=12 | 9,50=9.5 | 114,00=114
     Lack | 1,500=1.5 | 1.008,00=1008 | 1.512,00=1512`
  ],
  [
    'beside 850, 1.200 has no decimals',
    '',
    `Nord | 850=850
     Süd | 1.200=1200`
  ],
  [
    'where nothing tells, the whole column stays as printed',
    'en',
    `Posten | Abc
     Holz | 12
     Stein | 1.251`
  ],
  [
    'a column goes on over blanks, totals and pages',
    'de',
    `Datum | Soll | Haben
     01.05.2026 | 1.250=1250 |
     02.05.2026 | | 12.500=12500
     Summe | 1.250=1250 | 12.500=12500

     03.05.2026 | 980=980 | 1.001=1001`
  ],
  [
    'negative amounts are no half of a column',
    'de',
    `Monat | Ergebnis
     Mai | 1.250,00 EUR=1250
     Juni | (71.070,44) EUR=-71070.44
     Juli | −5 EUR=-5`
  ],
  [
    'days and times in a German timesheet, and its hours',
    'de',
    `Tag | Beginn | Ende | Stunden
     12.05 | 8.00 | 16.30 | 8,50=8.5
     13.05 | 7.45 | 12.15 | 4,50=4.5`
  ],
  [
    'hours and their minutes',
    'en',
    `Name | Hours
     Kim | 7.45
     Lee | 8.30`
  ],
  [
    'grades',
    'de',
    `Fach | Note
     Mathe | 2-
     Kunst | 1
     Sport | 3+`
  ],
  [
    'grades above their average',
    'de',
    `Name | Mathe | Schnitt
     Kim | 2- | 2,1=2.1
     Lee | 1 | 1,7=1.7
     Schnitt | 1,8 | 1,9=1.9`
  ],
  [
    'numbers that name something',
    'de',
    `Kundennummer | PLZ | Telefon | Umsatz
     10045 | 01069 | 0221 5550147 | 12.500=12500
     10046 | 50667 | +49 171 5550147 | 900=900`
  ],
  [
    'runs of less than a minute',
    'en',
    `Name | Heat | Age
     Ada | 1:02.45 | 14=14
     Cy | 58.40 | 13=13`
  ],
  [
    'a timetable above a table makes no text of its figures',
    'en',
    `Stop | Line 1 | Line 2
     Hull | 06:29 | 07:29
     York | 06:33 | 07:33
     Sample | Weight | Length
     Alfa | 12.5=12.5 | 8.25=8.25
     Beta | 11.8=11.8 | 9.75=9.75`
  ],
  [
    'parts of a first item, and invoices of a year',
    'en',
    `Pos. | Invoice no. | Price
     1.1 | 2026.118 | 12.50=12.5
     1.3 | 2026.119 | 14.80=14.8`
  ],
  [
    'seconds may have points in Germany, too',
    'de',
    `Fahrer | Rundenzeit
     Kim | 83.456
     Lee | 84.012`
  ],
  [
    'sections over blanks',
    'en',
    `1.9 | Security
     | Notes
     1.10 | Access`
  ],
  [
    'a cell that was taken for two leaves no half of a column',
    'en',
    `Place | Votes
     Leeds | 62617
     York | 62617 62125
     Hull | 59895`
  ],
  [
    'what stands below a table changes none of its columns',
    'de',
    `Kundennummer | 10045
     Pos | Artikel | Menge | Preis | Gesamt
     1=1 | Lampe | 2=2 | 1.250,00=1250 | 2.500,00=2500
     | | | Netto | 2.500,00=2500
     Lieferzeit | | | | 14 Tage`
  ],
  [
    'each row of a list is something else',
    'de',
    `EAN | 4006381333931
     Menge | 12=12
     Fax | 912 345 678
     Preis | 12,50 €=12.5`
  ],
  [
    'where heads are years, the rows tell what is paid',
    'en',
    `| 2025=2025 | 2026=2026
     Umsatz | 1.234=1234 | 1.305=1305
     Kosten | 1.101=1101 | 1.207=1207`
  ],
  [
    'the title tells what is counted',
    'en',
    `Lagerbestand Mai 2026
     Artikel | Halle 1 | Halle 2
     Holz | 1.234=1234 | 1.305=1305`
  ],
  [
    'millions and others',
    'de',
    `Posten | Wert
     Umsatz | 1,2 Mio. €
     Kosten | 850.000 €`
  ],
  [
    'errors stand in brackets below their figures',
    'en',
    `Variable | (1)
     Age | 0.35
     | (0.12)
     Income | 1.20
     | (0.30)`
  ],
  [
    'the letters of tax rates are no debits beside a balance either',
    'en',
    `Item | Price | Balance
     Milk | 9.84 D=9.84 | 9.84=9.84
     Soap | 26.49 B=26.49 | 36.33=36.33
     Bread | 8.08 A=8.08 | 44.41=44.41`
  ],
  [
    'nobody prints three decimals beside none, whatever language a text is in',
    'de',
    `Name | Stand
     Bolt | 51,673
     Nut | 66
     Washer | 86`
  ],
  [
    'a loss between the headings of a statement is a number',
    'en',
    `Revenue | Amount
     Sales | 120.00=120
     Costs |
     Rent | (45.00)=-45
     Other |
     Interest | 2.50=2.5`
  ],
  [
    'pairs in brackets name the columns of a matrix',
    'en',
    `(1,1) | (1,2)
     0=0 | 2=2
     3=3 | 0=0`
  ],
  [
    'numbers in brackets beside equations are theirs',
    'en',
    `The sum is
     S = (1 − a)/(1 − b) + c | (2)
     T = (1 − a)/(1 − b) + P | (3)
     where a is any of | 10=10
     E = m c² | (1.4) | 337=337
     (21)
     and so on | | 339=339`
  ],
  [
    'numbers in brackets at the left are clauses',
    'en',
    `3=3 | Designated realms
     (1) | In this Act, the term has this meaning
     (2) | Other terms have theirs`
  ],
  [
    'a column may have a single one',
    'en',
    `Variable | (1) | (2)
     Age | 0.35 | 0.41
     | (0.12) | (0.15)
     Cases | 6,583 | 5,935`
  ],
  [
    'a loss may have no name',
    'en',
    `Result | 2025=2025 | 2024=2024
     Turnover | 100=100 | 90=90
     Costs | 130=130 | 125=125
     | (30)=-30 | (35)=-35`
  ],
  [
    'fares beside times',
    'en',
    `Train | Departs | Arrives | Fare
     IC 12 | 9.45 | 11.10 | 12.50=12.5
     IC 14 | 10.45 | 12.10 | 14.80=14.8`
  ],
  [
    'a head may begin with a number',
    'en',
    `Subject | 1st half | 2. Hj.
     English | 3=3 | 2=2
     Music | 4=4 | 5=5`
  ],
  [
    'the sum of a row tells what parts its thousands',
    '',
    `Lamps | 541=541 | 850=850 | 1.028=1028 | 2.419=2419
     Chairs | 678=678 | 849=849 | 1.153=1153 | 2.680=2680`
  ],
  [
    'one misread figure makes no decimals of all others',
    '',
    `Article | Price | Amount
     Bolts | 20,496 | 89,270=89270
     Glue | 33,667 | 95,535=95535
     Lamp | 57,8109 | 91,561=91561
     Paint | 86,926 | 2,194=2194
     Shelf | 59,917 | 53,676=53676`
  ],
  [
    'prices and measurements have three decimals as their language writes them',
    '',
    `Les barres ont été mesurées au laboratoire, avec une lampe.
     Barre | Litres | Prix au litre | Valeur
     Barre 1 | 30,966=30.966 | 3,094 €=3.094 | 1,134=1.134
     Barre 2 | 55,370=55.37 | 5,018 €=5.018 | 7,205=7.205`
  ],
  [
    'no word turns a figure against the language',
    '',
    `The values in this table were measured with sodium light.
     Material | Value | Stock
     Water | 1.333=1.333 | 2.417=2.417
     Glass | 1.517=1.517 | 3.104=3.104`
  ],
  [
    'where a head and the language conflict, the column stays as printed',
    'en',
    `These are the revenues of our shops, which have been audited.
     Town | Employees | Revenue
     Delft | 1.234 | 2.451
     Assen | 2.310 | 4.118`
  ],
  [
    'the next table may have fewer columns',
    'fr',
    `| 2025=2025 | 2024=2024 | 2023=2023
     Ventes | 12 504=12504 | 11 980=11980 | (2 100)=-2100
     Loyers | 870=870 | 1 020=1020 | (990)=-990
     Carburant | | Prix au litre | Prix au kg
     Gazole | | 1,659=1.659 | 2,104=2.104
     GPL | | 0,999=0.999 | 1,850=1.85`
  ],
  [
    'points in brackets, with no figure around them, are no loss',
    'en',
    `4. Why should a driver leave a larger gap? | (5)
     Refer to friction.
     Points | 19=19`
  ],
  [
    'the price of an option, which the total leaves out, is no loss',
    'de',
    `Leistung | EP | GP
     Gerüst | 9,80 €=9.8 | 842,80 €=842.8
     Anstrich | 14,60 €=14.6 | 1.255,60 €=1255.6
     Fensterläden | 48,00 €=48 | (288,00 €)
     Summe | | 2.098,40 €=2098.4`
  ],
  [
    'costs in brackets stand above the income, whose total leaves them out',
    'en',
    `Insurance | (39.09)=-39.09 | 10.71=10.71
     Postage | (4.36)=-4.36 | 9.90=9.9
     Total cost | (43.45)=-43.45 | 20.61=20.61
     Sales | 1,021.84=1021.84 | 33.25=33.25
     Interest | 241.82=241.82 | 1.30=1.3
     Total income | 1,263.66=1263.66 | 34.55=34.55`
  ],
  [
    'codes say nothing of the decimals beside them',
    'nl',
    `Plaats | Inwoners | Code
     Assen | 37.307=37307 | 561.02
     Breda | 13.252=13252 | 204.11`
  ],
  [
    'a stroke for no euros is no minus',
    'de',
    `Artikel | Preis | Änderung
     Milch | -,99 €=0.99 | -,12=-0.12
     Brot | 2,49 €=2.49 | ,05=0.05`
  ],
  [
    'where English is stated and no word contradicts it, commas part the thousands',
    'en',
    `Region | Q1 | Q2
     North | 12,345=12345 | 13,001=13001
     South | 9,870=9870 | 10,250=10250`
  ],
  [
    'lines of a form are no quantities',
    'en',
    `1=1 | Rents received | 18,600=18600
     2=2 | Insurance | 412=412
     a | Advertising | 5a`
  ],
  [
    'a loss stays one where small figures, or none, add up by chance',
    'en',
    `Region | Staff | Change
     North | 1=1 | 0=0
     South | 2=2 | 0=0
     East | (15)=-15 | (120)=-120
     West | 3=3 | 0=0`
  ],
  [
    'days may be the head of a column, and letters of notes stand behind its figures',
    'en',
    `Account | 30 days | 60 days
     Ackroyd | 400.00=400 | 3,019.99ᵃ=3019.99
     Bellwood | 88.20-=-88.2 | 12.00=12`
  ],
  [
    'phones below a title alone',
    'es',
    `Teléfonos útiles
     Ayuntamiento | 975 110 220
     Médico | 975 110 335`
  ],
  [
    'a room and a run in minutes where commas stand before decimals',
    'sv',
    `Kontor | Km/h | Tid
     2.10 | 15,5=15.5 | 38.41
     1.12 | 14,8=14.8 | 39.02`
  ],
  [
    'an amount whose minus got into the cell before it is no number',
    'en',
    `Coffee | 2.5%-£ | 613.49
     Paint | -£12.00=-12 | 9.75`
  ],
  [
    'an amount that was torn on a scan is no number, nor are its cents',
    'en',
    `Copper pipe | 3481=3481 | 71,669. | 40
     Flexible hose | 2764=2764 | 10,839. | 88`
  ]
]
// Each table gets a test of its own, so a failure names the rule that broke and the other tables
// still run. The loops inside single tests above end at their first failing entry.
for (const [what, lang, rows] of TABLES)
  test(what, () => {
    // Trimming takes away the indentation of the template strings and the blanks around the bars.
    // A bar at the start of a line leaves an empty first cell, which keeps the other cells in
    // their columns; a blank line becomes a row without cells.
    const cells = rows
      .split('\n')
      .map(row => (row.trim() ? row.split('|').map(cell => cell.trim()) : []))
    // The expected number is cut off before anything is read, so "(71.070,44) EUR=-71070.44" goes
    // in as "(71.070,44) EUR". Only digits, points and hyphens up to the end of the cell count as
    // an expectation, which leaves equations such as "E = m c²" whole.
    const table = cells.map(row => row.map(cell => cell.replace(/=[-.\d]+$/, '')))
    // `notationOf` gets the stripped cells, or the expected numbers would serve as evidence for
    // themselves. The language is only what is stated, and may be at odds with the words: the
    // first table says "en", but its "12.500" under "Bestand" must become 12500.
    const read = amountsIn(table, notationOf([table.flat()], lang))
    // Writes the values that were found back behind their texts, in the notation of the cases.
    // Comparing that with the original catches a wrong value, an amount that was missed and a text
    // that was taken for a number alike.
    const copy = table.map((row, i) =>
      row.map((text, column) => {
        // An amount is an object, so this test for truth holds for zero as well, and "0" comes out
        // as "0=0".
        const amount = read(i, column)
        // The value is printed as JavaScript writes numbers, without trailing zeros, so a case has
        // to say "55,370=55.37" and not "55.370".
        return amount ? `${text}=${amount.value}` : text
      })
    )
    assert.deepEqual(copy, cells)
  })

// Both tables have two columns and stand on the same page. If they shared their columns, the
// turnover and the phone number would be judged together, and one would decide about the other.
test('another table on the page has columns of its own', () => {
  const sales = [
    ['Ort', 'Umsatz'],
    ['Köln', '1.200']
  ]
  const phones = [
    ['Name', 'Telefon'],
    ['Kim', '2215550147']
  ]
  // The rows of a page count on from table to table: the sales are rows 0 and 1, the phones rows 2
  // and 3. One page gives one reader.
  const [read] = amountsOnPages([[sales, phones]], { language: ',' })
  // Nothing in the column tells what the point in "1.200" means; the language, with its comma
  // before decimals, does.
  assert.equal(read!(1, 1)?.value, 1200)
  // Ten digits are within the 11 that `amountOf` accepts for a plain whole number, so length alone
  // would not keep this one out.
  assert.equal(read!(3, 1), null)
})

// "15 232.69" is 15 pieces at 232.69 each, which makes the 3,490.35 beside it. Read as one amount
// it would be 15232.69. `WITH_BLANK` matches the first text and `PARTED` the second, and where
// both occur in a table, `readColumn` gives up the column with the blank.
test('a count beside its price is no number where the totals part their thousands by a comma', () => {
  const rows = [
    ['Oak shelf', '15 232.69', '3,490.35'],
    ['Desk lamp', '9.71', '135.94']
  ]
  const read = amountsIn(rows)
  assert.equal(read(0, 1), null)
  // The totals have no blank between digits, so the doubt about their neighbours doesn't reach
  // them.
  assert.equal(read(0, 2)?.value, 3490.35)
})

// The proof comes from another column: in "14,613 124 €" a comma already parts the thousands, so
// the blank must part two cells. That casts doubt on "34 433 €" and "46 178 €", which would pass
// for amounts by themselves.
test('two cells that were read as one are no number where another row shows that a blank parts them', () => {
  const rows = [
    ['Desk lamp', '', '34 433 €'],
    ['Wood glue', '14,613 124 €', ''],
    ['Hex bolt', '', '46 178 €']
  ]
  const read = amountsIn(rows)
  assert.deepEqual([read(0, 2), read(2, 2)], [null, null])
  // The same cell without the row that gave the proof: the blank parts thousands again.
  assert.equal(amountsIn([rows[0]!, rows[2]!])(0, 2)?.value, 34433)
  // "235 -553" is the other pattern that proves it, a minus after the blank, and here it stands in
  // the same column as the cell it casts doubt on.
  assert.equal(amountsIn([rows[0]!, ['Wall bracket', '', '235 -553']])(0, 2), null)
})
