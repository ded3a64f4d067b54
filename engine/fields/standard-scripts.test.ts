/*
 * Checks that form scripts are understood from their text alone and that stored formulas are
 * computed without running them. Tables pair each script or formula with the expected outcome, and
 * a loop turns every row into a test of its own. Writing is checked by reading the written scripts
 * back.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ButtonAction, Calculation, FieldScripts } from '../../common/forms/form-types'
import { toNumber } from '../../common/forms/formats'
import { calculate } from '../../common/forms/formulas'
import { parseButtonScript, parseScripts, scriptsFor } from './standard-scripts'

/**
 * The same text is passed as format, validation and calculation script, so each row also shows
 * that the two other parsers ignore a call that isn't theirs. A range with both limits off still
 * counts as understood, hence `{ range: {} }` and not `js`.
 */
const READ: [script: string, meaning: object][] = [
  [
    'AFNumber_Format(2,2,0,1,"\\u20ac",false )',
    { fmt: { kind: 'number', dec: 2, sep: 2, neg: 0, cur: '€', pre: false } }
  ],
  ['AFPercent_Format(1, 0, true);', { fmt: { kind: 'percent', dec: 1, sep: 0 } }],
  ['AFDate_Format(99);', { fmt: { kind: 'date', fmt: 'mm/dd/yyyy' } }],
  ['AFTime_Format(1);', { fmt: { kind: 'time', fmt: 'h:MM tt' } }],
  ['AFRange_Validate(false, 0, false, 0);', { range: {} }],
  ['/** BVCALC N\\.1 - B EVCALC **/event.value=1', { calc: { expr: 'N\\.1 - B' } }],
  ['AFNumber_Keystroke(2, 0, 0, 0, "", true);', { js: true }]
]
for (const [script, meaning] of READ)
  test(`reads ${script}`, () => assert.deepEqual(parseScripts('', script, script, script), meaning))

test('what is written is read again', () => {
  const all: FieldScripts[] = [
    { fmt: { kind: 'number', dec: 2, sep: 1, neg: 2, cur: '"$', pre: true }, range: { min: -1.5 } },
    { fmt: { kind: 'date', fmt: 'd mmm yyyy' }, calc: { expr: '(Unit\\ price + 1) * 2' } },
    { fmt: { kind: 'special', n: 3 }, calc: { op: 'AVG', fields: ['a (net)', 'b"c'] } }
  ]
  // Quotes, brackets and an escaped space are in the samples because they would end a literal or
  // split a name if the escaping failed.
  for (const scripts of all) assert.deepEqual(parseScripts(...scriptsFor(scripts)), scripts)
})

test('a formula cannot break out of its comment', () => {
  const [, , , script] = scriptsFor({ calc: { expr: 'A */ evil() /*' } })
  assert.equal(script.indexOf('*/'), script.indexOf('\n') - 2)
})

const BUTTONS: [string, ButtonAction | undefined][] = [
  ['this.print ();', { kind: 'print' }],
  ['reprint();', undefined],
  ['this.resetForm();', { kind: 'reset' }],
  ['this.resetForm(["a", "b"]);', { kind: 'reset', fields: ['a', 'b'] }],
  ['this.resetForm(some);', undefined],
  ['this.submitForm("mailto:a@b.c?subject=x")', { kind: 'email', to: 'a@b.c' }],
  ['this.mailDoc({cTo: "a@b.c"})', { kind: 'email', to: 'a@b.c' }]
]
for (const [script, action] of BUTTONS)
  test(`a button's ${script}`, () => assert.deepEqual(parseButtonScript(script), action))

const VALUES = new Map(
  Object.entries({ A: '10', B: '', C: 'abc', 'Line 1': '3', 'row.1': '1', 'row.2': '2' })
)
/**
 * Blank and non-numeric fields don't lower an average: AVG of 10, "" and "abc" is 10. "row" adds
 * up row.1 and row.2. The long formula is 10 - 4 + 3 * 2 / 4 = 7.5. Dividing by a blank gives 0,
 * while a malformed formula gives null.
 */
const RESULTS: [Calculation, number | null][] = [
  [{ op: 'SUM', fields: ['A', 'B', 'C', 'gone'] }, 10],
  [{ op: 'AVG', fields: ['A', 'B', 'C'] }, 10],
  [{ op: 'PRD', fields: ['A', 'B'] }, 0],
  [{ op: 'MIN', fields: ['B'] }, 0],
  [{ op: 'SUM', fields: ['row'] }, 3],
  [{ expr: 'A - 4 - -Line\\ 1 * (1 + 1) / 4' }, 7.5],
  [{ expr: 'A / B' }, 0],
  [{ expr: '(A + 2' }, null],
  [{ expr: 'Line 1' }, null],
  [{ expr: 'A +' }, null],
  [{ expr: '' }, null]
]
for (const [calc, result] of RESULTS)
  test(`${JSON.stringify(calc)} is ${result}`, () => {
    const numberOf = (name: string) => toNumber(VALUES.get(name))
    assert.equal(calculate(calc, new Set(VALUES.keys()), numberOf), result)
  })
