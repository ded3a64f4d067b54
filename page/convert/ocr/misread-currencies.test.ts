/*
 * Checks how misread currencies are mended from the rest of the page. The first test relies on
 * codes and signs found beside amounts anywhere on it, the second on the currencies that stand in
 * the same column.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { withCurrencies } from './misread-currencies'
import type { OcrResult } from './ocr-result'

/**
 * "ELIR" is compared as "EUR", since "LI" counts as "U". "BOX" differs from each known code in
 * more than one letter, and "ELR" has no amount beside it, so both stay.
 */
const LINES: [read: string, kept: string][] = [
  ['February 57,108.29 EIR 18,820.82 EUR', 'February 57,108.29 EUR 18,820.82 EUR'],
  ['March EUF 12.50', 'March EUR 12.50'],
  ['April ELIR 12.50', 'April EUR 12.50'],
  ['12 BOX 99.50 USD', '12 BOX 99.50 USD'],
  ['The ELR and 12', 'The ELR and 12'],
  ['May 239.58 €', 'May 239.58 €'],
  ['June 902.82 &£', 'June 902.82 €'],
  ['Nuts & 12 bolts', 'Nuts & 12 bolts']
]

test('a code that no currency has is that of the amounts beside it', () => {
  const rect = { x: 0, y: 0, w: 9, h: 9 }
  const lines = LINES.map(([text]) => ({
    ...{ ...rect, text, base: 9, size: 9, baseline: [rect, rect] as [typeof rect, typeof rect] },
    words: text.split(' ').map((text, i) => ({ ...rect, x: 100 * i, text, conf: 90, angle: 0 }))
  }))
  const result: OcrResult = {
    words: lines.flatMap(({ words }) => words),
    lines,
    text: '',
    unread: 0
  }
  assert.deepEqual(
    withCurrencies(result).lines.map(({ text }) => text),
    LINES.map(([, kept]) => kept)
  )
})

test('a currency is that of the amounts above and below it', () => {
  // "GHEE." is too unlike "CHF" for a comparison of letters; the three "CHF" aligned with it
  // decide. "Net" and "net" stand in that column too, but are words read with confidence 91.
  // "ABCD" has no amount beside it.
  const texts = [
    'Net',
    '5.10 CHF',
    '9.25 GHEE.',
    '1.75 CHF',
    '3.50 net',
    '8.00 @HE',
    'Ref. ABCD',
    '2.25 CHF'
  ]
  const lines = texts.map((text, row) => {
    const place = { x: 0, y: 12 * row, w: 20, h: 9 }
    const words = text.split(' ').map((text, i) => ({
      ...place,
      x: text === 'Net' ? 30 : 30 * i,
      text,
      conf: /net/i.test(text) ? 91 : 40,
      angle: 0
    }))
    return {
      ...place,
      text,
      base: 9,
      size: 9,
      baseline: [place, place] as [typeof place, typeof place],
      words
    }
  })
  const kept = withCurrencies({
    words: lines.flatMap(({ words }) => words),
    lines,
    text: '',
    unread: 0
  })
  assert.deepEqual(
    kept.lines.map(({ text }) => text),
    texts.with(2, '9.25 CHF').with(5, '8.00 CHF')
  )
})
