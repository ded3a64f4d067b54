import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Doc } from '../../core/document/doc'
import { type LengthUnit, PX, UNIT_PT } from '../../core/util'
import { addGuide, clearGuides, hasGuides } from './guides'
import { rulerScale, rulerTicks } from './ruler-drawing'

const SCALES: [zoom: number, unit: LengthUnit, major: number, divisions: number][] = [
  [1, 'in', 1, 8],
  [1, 'cm', 2, 10],
  [1, 'mm', 20, 10],
  [1, 'pt', 50, 10],
  [0.25, 'in', 2, 5],
  [0.25, 'pt', 250, 10],
  [2, 'cm', 1, 10],
  [2, 'mm', 10, 10]
]
for (const [zoom, unit, major, divisions] of SCALES)
  test(`at ${zoom * 100}% a ruler in ${unit} has a label every ${major}`, () =>
    assert.deepEqual(rulerScale(unit, UNIT_PT[unit] * PX * zoom), { major, divisions }))

test('ticks count from the corner of the page, also to its left', () => {
  const ticks = rulerTicks(250, 100, 'in', 96)
  const labels = ticks.flatMap(({ at, label }) => (label ? [[label, at]] : []))
  assert.deepEqual(labels, [
    ['-1', 4.5],
    ['0', 100.5],
    ['1', 196.5]
  ])
  assert.equal(ticks.find(({ at }) => at === 148.5)?.length, 0.5)
})

test('a guide takes the place of one beside it', () => {
  const doc = { touch() {} } as unknown as Doc
  addGuide(doc, 'x', 100.004)
  addGuide(doc, 'y', 100.3)
  addGuide(doc, 'x', 100.6)
  addGuide(doc, 'x', 100.2)
  assert.deepEqual(doc.guides, { x: [100.2], y: [100.3] })
  addGuide(doc, 'x', 100.8)
  assert.deepEqual(doc.guides?.x, [100.2, 100.8])
  clearGuides(doc)
  assert.equal(hasGuides(doc), false)
})
