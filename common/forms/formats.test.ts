import assert from 'node:assert/strict'
import { test } from 'node:test'
import { datePatternOf, fmtDate, parseDate, printedPattern } from './dates'
import type { FieldFormat, FieldScripts } from './form-types'
import { editedValue, readInput, shownValue, toNumber, withoutBlanks } from './formats'

const NUMBERS: [string, number | null][] = [
  ['(1,234.50)', -1234.5],
  ['1.234,56', 1234.56],
  ['12,5', 12.5],
  ['1,234', 1234],
  ['1.234', 1.234],
  ['5-', -5],
  ['$-5', -5],
  ['.5', 0.5],
  [',5', 0.5],
  ['0,125', 0.125],
  ['1250,500', 1250.5],
  ['1,25,000.50', 125000.5],
  ['1,234,50', null],
  ['50.-', 50],
  ['1.250,– €', 1250],
  ['−1’250.50', -1250.5],
  ['10-20', null],
  ['-', null],
  ['1e5', null],
  ['Off', null]
]
for (const [text, number] of NUMBERS)
  test(`"${text}" is the number ${number}`, () => assert.equal(toNumber(text), number))

const money = (more = {}): FieldFormat => {
  return { kind: 'number', dec: 2, sep: 0, neg: 0, cur: '', pre: true, ...more }
}
const PERCENT: FieldFormat = { kind: 'percent', dec: 0, sep: 0 }
const PHONE: FieldFormat = { kind: 'special', n: 2 }
const TIME: FieldFormat = { kind: 'time', fmt: 'h:MM tt' }
const date = (fmt: string): FieldFormat => ({ kind: 'date', fmt })

const SHOWN: [FieldFormat, stored: string, shown: string][] = [
  [money({ sep: 2, cur: '€', pre: false }), '-1234.5', '-1.234,50€'],
  [money({ neg: 2, cur: '$' }), '-1234.5', '($1,234.50)'],
  [money({ sep: 4, dec: 0 }), '1234567.5', "1'234'568"],
  [money({ sep: 3 }), '1.005', '1,01'],
  [money({ dec: 5000 }), '1', '1.00000000000000000000'],
  [money(), 'none', 'none'],
  // As other programs store them.
  [money({ sep: 2, dec: 3 }), '1,250', '1,250'],
  [money({ sep: 2, cur: ' €', pre: false }), '1.250 €', '1.250,00 €'],
  [PERCENT, '19%', '19%'],
  [PERCENT, '1.5', '150%'],
  [PERCENT, '0.285', '29%'],
  [PHONE, '555', '(555'],
  [PHONE, '5550142', '555-0142'],
  [PHONE, '9075550142', '(907) 555-0142'],
  [PHONE, '+44 20 7946 0958', '+44 20 7946 0958']
]
for (const [format, stored, shown] of SHOWN)
  test(`${stored} shows as ${shown}`, () => assert.equal(shownValue(format, stored), shown))

const TYPED: [FieldScripts, typed: string, storedOrError: string][] = [
  [{}, ' as typed ', ' as typed '],
  [{ fmt: money() }, '  ', ''],
  [{ fmt: money() }, '0.0000001', '0.0000001'],
  [{ fmt: money() }, 'ten', 'Type a number.'],
  [{ fmt: money({ sep: 2 }) }, '1,234', '1.234'],
  [{ fmt: money({ sep: 2 }) }, '1.234', '1234'],
  [{ fmt: money({ sep: 2 }) }, '1.5', '1.5'],
  [{ fmt: money({ sep: 3 }) }, '1.250', '1250'],
  [{ fmt: money({ cur: ' kr' }) }, '12 kr', '12'],
  [{ fmt: PERCENT }, '15', '0.15'],
  [{ fmt: PERCENT }, '0.5', '0.5'],
  [{ fmt: PERCENT }, '150%', '1.5'],
  [{ fmt: TIME }, '12:15 am', '12:15 am'],
  [{ fmt: TIME }, '2p', '2:00 pm'],
  [{ fmt: TIME }, '13 pm', 'That is not a time of day.'],
  [{ fmt: TIME }, 'noon', 'Type a time, such as 2:30 pm.'],
  [{ fmt: PHONE }, '555 01', 'Type a phone number (10 or 7 digits).'],
  [{ fmt: date('dd.mm.yyyy') }, '2026-03-05', '05.03.2026'],
  [{ fmt: date('dd.mm.yyyy') }, '3/4/2026', '03.04.2026'],
  [{ fmt: date('yyyy-mm-dd') }, '5. 3. 2026', '2026-03-05'],
  [{ fmt: date('mm/dd/yyyy') }, '5/6/69', '05/06/2069'],
  [{ fmt: date('mm/dd/yyyy') }, '5/6/70', '05/06/1970'],
  [{ fmt: date('dddd, mmmm d, yyyy') }, 'March 5th, 2026', 'Thursday, March 5, 2026'],
  [{ fmt: date('mm/yy') }, '05-March-26', '03/26'],
  [{ fmt: date('mm/yyyy') }, '04/28', '04/2028'],
  [{ fmt: date('mmm-yy') }, '4.28', 'Apr-28'],
  [{ fmt: date('mmmm yyyy') }, 'Apr 28', 'April 2028'],
  [{ fmt: date('yyyy-mm') }, '04/28', '2028-04'],
  [{ fmt: date('yyyy-mm') }, '28/04', '2028-04'],
  [{ fmt: date('dd/mm') }, '29.2', '29/02'],
  [{ fmt: money(), range: { min: 1, max: 10 } }, '11', 'The value must be between 1.00 and 10.00.'],
  [{ fmt: PERCENT, range: { max: 0.5 } }, '60', 'The value must be at most 50%.'],
  [{ range: { min: 1 } }, '0', 'The value must be at least 1.'],
  [{ range: { min: 1 } }, 'none', 'none']
]
for (const [scripts, typed, result] of TYPED)
  test(`typing "${typed}" gives "${result}"`, () =>
    assert.deepEqual(Object.values(readInput(scripts, typed)), [result]))

test('what an editor starts with is read as the same value', () => {
  for (const fmt of [PERCENT, money(), money({ sep: 2 }), { ...PERCENT, sep: 3 }])
    for (const raw of ['1.5', '1.234', '-0.005', '1234567'])
      assert.deepEqual(readInput({ fmt }, editedValue(fmt, raw)), { raw })
})

test('every pattern reads what it has written, and no day that the calendar lacks', () => {
  const moment = new Date(2045, 2, 5, 14, 7)
  for (const pattern of ['mm/yy', 'yy-mm-dd', 'mmmm-yy', 'm/d/yy h:MM tt', 'ddd d.m.yyyy']) {
    const text = fmtDate(moment, pattern)
    assert.equal(fmtDate(parseDate(text, pattern)!, pattern), text)
  }
  assert.equal(parseDate('31/4/2026', 'dd/mm/yyyy'), null)
  assert.equal(parseDate('5 Foo 2026'), null)
})

const PATTERNS = {
  'en-US': 'mm/dd/yyyy',
  'en-GB': 'dd/mm/yyyy',
  de: 'dd.mm.yyyy',
  'fr-CA': 'yyyy-mm-dd'
}
for (const [locale, pattern] of Object.entries(PATTERNS))
  test(`dates in ${locale} are written ${pattern}`, () =>
    assert.equal(datePatternOf(locale), pattern))

const LABELS = {
  'Date of birth (DD/MM/YYYY)': 'dd/mm/yyyy',
  'Start (yyyy-mm-dd):': 'yyyy-mm-dd',
  'Valid until (MM/YY)': undefined,
  'dd/dd/yyyy': undefined
}
for (const [label, pattern] of Object.entries(LABELS))
  test(`the date pattern that "${label}" prints`, () =>
    assert.equal(printedPattern(label), pattern))

const FITTED: [typed: string, maxLen: number, isComb: boolean, fitted: string][] = [
  ['DE89 3704 0044 0532 0130 00', 22, true, 'DE89370400440532013000'],
  ['GB29 NWBK 6016 1331 9268 19', 22, false, 'GB29NWBK60161331926819'],
  ['12 34', 8, true, '12 34'],
  ['To be sent on', 10, false, 'To be sent on']
]
for (const [typed, maxLen, isComb, fitted] of FITTED)
  test(`"${typed}" in a field for ${maxLen} characters`, () =>
    assert.equal(withoutBlanks(typed, maxLen, isComb), fitted))
