import assert from 'node:assert/strict'
import { test } from 'node:test'
import { decimalSignOf } from './decimal-signs'
import { signOfLanguage } from './language-sign'
import type { DecimalSign } from './printed-amounts'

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

const SPOKEN: [texts: string[], tag: string, sign: DecimalSign | undefined][] = [
  [['1.200'], 'de-DE', ','],
  [['1.200'], 'de-CH', '.'],
  [['1,200'], 'en-GB', '.'],
  [['1.200'], '', undefined],
  [['1.200'], 'no language', undefined],
  [['Menge und Preis der Ware'], '', ','],
  [['Menge und Preis der Ware'], 'en-US', ','],
  [['Menge und Preis der Ware'], 'de-CH', '.'],
  [['Tuote ja hinta'], 'en-US', ','],
  [['Termék, Átlag'], 'en-US', undefined],
  [['the price of the goods'], 'de-DE', undefined],
  [['Precio de la mercancía'], 'es', undefined],
  [['Precio de la mercancía'], 'es-MX', '.']
]
test('where no figure tells, the language does, unless it leaves doubt', () => {
  for (const [texts, tag, sign] of SPOKEN)
    assert.equal(signOfLanguage(texts, tag).language, sign, `${texts} in ${tag}`)
})
