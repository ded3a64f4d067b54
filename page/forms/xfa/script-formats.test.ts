import assert from 'node:assert/strict'
import { test } from 'node:test'
import { shownValue } from '../../../common/forms/formats'
import { shownAnswer, type XfaFormat } from '../../../common/forms/xfa/values'
import { scriptFormat } from './script-formats'

const names = (count: number) => Array.from({ length: count }, (_, i) => `Name ${i}`)
const GERMAN = {
  decimal: ',',
  grouping: '.',
  currency: '€',
  isoCurrency: 'EUR',
  months: [names(12), names(12)],
  days: [names(7), names(7)],
  meridiem: ['AM', 'PM'],
  patterns: { 'date.medium': 'DD.MM.YYYY' }
} satisfies XfaFormat['locale']

const PICTURES: [picture: string | undefined, hasFormat: boolean][] = [
  ['num{z,zz9.99 $}', true],
  ["'Total:' zz9.9", true],
  ['z,zz9', true],
  // Nothing in a form script keeps as many decimals as were typed, or groups as in India.
  [undefined, false],
  ['num{zz9.8888}', false],
  ['num{z,zz,zz9}', false],
  ['num{zz9%}', false],
  ['num{(zz9.99)}', false]
]

for (const [shown, hasFormat] of PICTURES)
  test(`a normal copy ${hasFormat ? 'shows numbers as' : 'has text for'} ${shown}`, () => {
    const format = { kind: 'number', locale: GERMAN, shown } satisfies XfaFormat
    const own = scriptFormat(format)
    assert.equal(!!own, hasFormat)
    if (own) assert.equal(shownValue(own, '1234.5'), shownAnswer(format, '1234.5'))
  })

test('a date keeps its order', () => {
  assert.deepEqual(scriptFormat({ kind: 'date', locale: GERMAN }), {
    kind: 'date',
    fmt: 'dd.mm.yyyy'
  })
  const named = { kind: 'date', locale: GERMAN, shown: 'D. MMMM YYYY' } satisfies XfaFormat
  assert.equal(scriptFormat(named), undefined)
})
