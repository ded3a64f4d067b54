import assert from 'node:assert/strict'
import { test } from 'node:test'
import { amountsIn, type DecimalSign, decimalSignOf } from './amounts'
import { signOfLanguage } from './language-sign'

const TOLD: [texts: string[], sign: DecimalSign | undefined][] = [
  [['1.250,00 €', '1.200'], ','],
  [['Total: 1,234.50 USD'], '.'],
  [['1 234,50', '12.03.', '10.30'], ','],
  [['1’234.50'], '.'],
  [['₹ 1,00,000'], '.'],
  [['12,5 %'], ','],
  [['on 12.03 and 13.04, version 1.2.3, 3.1', '12.03.2024'], undefined],
  [['1.200', '1,200'], undefined],
  [['3.14', '1.250,00'], ','],
  [['1.001', '0.998'], '.'],
  [['1.001', '20.5'], '.'],
  [['1,001', '1,0875'], ','],
  [['a load of 2.5 kg'], '.'],
  [['2.5 mm', '1 305,816'], ','],
  [['2.5', 'see 20.5'], undefined]
]
test('a document tells what stands before its decimals', () => {
  for (const [texts, sign] of TOLD) assert.equal(decimalSignOf(texts), sign, texts.join(' '))
})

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
  ['123456789012345', '', 123_456_789_012_345, '0'],
  ...['1234567890123456', '1,234 567', '007', '12-3', '(5', '1.2.3', '12.03.2024', '5 kg', '-'].map(
    (text): [string, ''] => [text, '']
  ),
  ['12.03', ','],
  ['0221 555 0147', ','],
  ['+49 221 555 0147', ',']
]
test('printed amounts become numbers that show what was printed', () => {
  for (const [cell, sign, value, format] of CELLS)
    assert.deepEqual(
      amountsIn([[cell]], sign || undefined)(0, 0),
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
    [null, null, null, null, 12_345_678]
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
    ['4.153,83', '4.14291', '88.50'],
    [4153.83, null, 88.5]
  ],
  [
    ['45.00 Dr', '12.50 Cr'],
    [-45, 12.5]
  ],
  [
    ['9.50', '12.40', '1.250'],
    [9.5, 12.4, 1.25]
  ]
]
test('the cells of a column tell how to read each other', () => {
  for (const [cells, values] of COLUMNS) {
    const read = amountsIn(cells.map(cell => [cell]))
    assert.deepEqual(
      cells.map((_, row) => read(row, 0)?.value ?? null),
      values
    )
  }
})

const NAMING =
  'Telemóvel|Contacto|Telefone fixo|Handy|Puhelin|Телефон|手机|SIREN|N° SIREN :|ABN|NIPC|IČO|ИНН|P. IVA|Org.nr|Kundennummer'
test('numbers of phones and companies are no amounts, under their heading or beside it', () => {
  for (const name of NAMING.split('|')) {
    assert.equal(amountsIn([[name], ['732 829 320']])(1, 0), null, name)
    assert.equal(amountsIn([[name, '51 824 753 556']])(0, 1), null, name)
  }
  for (const name of ['Telefonkosten', 'Contacts', 'VAT', 'Umsatz'])
    assert.equal(amountsIn([[name], ['12 345']])(1, 0)?.value, 12_345, name)
})

const SPOKEN: [texts: string[], tag: string, sign: DecimalSign | undefined][] = [
  [['1.200'], 'de-DE', ','],
  [['1.200'], 'de-CH', '.'],
  [['1,200'], 'en-GB', '.'],
  [['1.200'], '', undefined],
  [['1.200'], 'no language', undefined],
  [['Menge und Preis der Ware'], '', ','],
  [['Menge und Preis der Ware'], 'en-US', ','],
  [['Menge und Preis der Ware'], 'de-CH', '.'],
  [['the price of the goods'], 'de-DE', undefined],
  [['Precio de la mercancía'], 'es', undefined],
  [['Precio de la mercancía'], 'es-MX', '.']
]
test('where no figure tells, the language does, unless it leaves doubt', () => {
  for (const [texts, tag, sign] of SPOKEN)
    assert.equal(signOfLanguage(texts, tag), sign, `${texts} in ${tag}`)
})

test('times are told by those beside them', () => {
  const read = amountsIn([
    ['08.45', '10.45', '12.50'],
    ['09.15', '11.15', '8.20']
  ])
  assert.deepEqual([read(0, 1), read(1, 1), read(1, 2)?.value], [null, null, 8.2])
})

test('each page of combined papers is read as its own country writes', () => {
  const read = amountsIn([['1.200', '9,50 €'], [], ['1.200', '$9.50']], ',')
  assert.deepEqual([read(0, 0)?.value, read(2, 0)?.value], [1200, 1.2])
})
