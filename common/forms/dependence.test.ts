import assert from 'node:assert/strict'
import { test } from 'node:test'
import { circleThrough, inOrderOfDependence } from './dependence'
import type { Calculation } from './form-types'

const FORM = new Map<string, Calculation>([
  ['Total', { expr: 'Net + Tax' }],
  ['Tax', { expr: 'Net * 0.19' }],
  ['Net', { op: 'SUM', fields: ['Rows'] }],
  ['Rows.1', { expr: 'Price' }],
  ['Hen', { expr: 'Egg' }],
  ['Egg', { expr: 'Chick' }],
  ['Chick', { expr: 'Hen' }]
])
const names = new Set([...FORM.keys(), 'Rows.2', 'Price'])
const calcOf = (name: string) => FORM.get(name)

test('calculated fields come after those that they use', () => {
  assert.deepEqual(inOrderOfDependence(['Total', 'Net', 'Tax'], calcOf, names), [
    'Rows.1',
    'Net',
    'Tax',
    'Total'
  ])
  const right = ['Rows.1', 'Hen', 'Net', 'Tax', 'Total']
  assert.deepEqual(
    inOrderOfDependence(right, calcOf, names).filter(one => right.includes(one)),
    right
  )
})

test('a circle is named from the field at hand, and found only where there is one', () => {
  assert.deepEqual(circleThrough('Egg', calcOf, names), ['Egg', 'Chick', 'Hen'])
  assert.deepEqual(circleThrough('Total', calcOf, names), [])
})
