import assert from 'node:assert/strict'
import { test } from 'node:test'
import { evaluate } from '../../../../common/forms/formulas'
import { readFormula, typedFormula } from './typed-formulas'

/** With their values. */
const FIELDS = new Map([
  ['Price', 10],
  ['Unit price', 20],
  ['Tax-rate', 3],
  ['Tax', 100],
  ['Amount (net)', 5],
  ['2nd "payment"', 7],
  ['Prix, HT', 8],
  ['7', 1000]
])
const names = [...FIELDS.keys()]

const RESULTS: [typed: string, result: number][] = [
  ['Unit price × Price', 200],
  ['Unit\\ price * 2', 40],
  ['Tax-rate + Tax', 103],
  ['= unit price + price', 30],
  ['Amount (net) ÷ 2 − 2nd "payment"', -4.5],
  ['Price · 1,5', 15],
  ['Prix, HT + 1.234,50', 1242.5],
  ['1,234,567 - 7', 1234560],
  ['-(Price)', -10]
]

for (const [typed, result] of RESULTS)
  test(`"${typed}" is ${result}, also when it is typed again`, () => {
    const { expr, problem, unknown } = readFormula(typed, names)
    assert.deepEqual([problem, unknown], ['', []])
    assert.equal(
      evaluate(expr, name => FIELDS.get(name)!),
      result
    )
    assert.equal(readFormula(typedFormula(expr, names), names).expr, expr)
  })

const BROKEN: [typed: string, where: RegExp][] = [
  ['Price ×', /after "×"/],
  ['* Price', /before "\*"/],
  ['Price Tax', /between "Price" and "Tax"/],
  ['(Price + 2', /closing bracket is missing/],
  ['Price)', /closing bracket too many/],
  // Thousands, or three decimals?
  ['Price * 1,234', /1,234/]
]

for (const [typed, where] of BROKEN)
  test(`"${typed}" is no formula, and it says where`, () =>
    assert.match(readFormula(typed, names).problem, where))

test('words that no field is called are one name', () =>
  assert.deepEqual(readFormula('Net price * Prices', names).unknown, ['Net price', 'Prices']))
