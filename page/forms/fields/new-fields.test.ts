import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import type { Calculation } from '../../../common/forms/form-types'
import type { FieldWidget } from '../../../engine/types'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { app } from '../../core/app'
import { Doc } from '../../core/document/doc'
import { fromE } from '../../core/util'
import { commitText } from '../fill/answers'
import { tabOrder } from '../fill/widgets'
import { readLogic } from '../logic/form-logic'
import { fillFields, valuesByName } from '../logic/values'
import { changeFields } from './field-settings'
import { createField, deleteFields, duplicateField, fieldGrid } from './new-fields'

startPage()

const doc = new Doc()
after(() => doc.dispose())
const start = async () => doc.reload(await doc.open(await makePdf([{ size: [300, 300] }])))
const widgets = async () => (await doc.annots(0)) as FieldWidget[]
const names = async () => (await widgets()).map(({ field }) => field.name)
const RECT = { x: 10, y: 10, w: 100, h: 20 }

test('new fields take the lowest free name, and radio buttons in a row are one group', async () => {
  await start()
  const first = await createField(doc, 0, 'text', RECT)
  for (const kind of ['text', 'radio', 'radio', 'image'] as const)
    await createField(doc, 0, kind, RECT)
  await deleteFields(doc, 0, [first!])
  await createField(doc, 0, 'text', RECT)
  await duplicateField(doc, 0, (await widgets())[1])
  assert.deepEqual(await names(), ['Text2', 'Group1', 'Group1', 'Picture1', 'Text1', 'Group2'])
})

test('totals go on without a deleted field, and a formula that names it is told', async () => {
  await start()
  for (const name of ['a', 'b', 'sum', 'twice']) await createField(doc, 0, 'text', RECT, { name })
  const calc = (calc: Calculation) => ({ scripts: { calc } })
  const totals = new Map([
    ['sum', calc({ op: 'SUM', fields: ['a', 'b'] })],
    ['twice', calc({ expr: 'sum + b' })]
  ])
  await changeFields(doc, 'Change field', totals)
  await fillFields(doc, new Map([...'ab'].map((name, i) => [name, String(i + 1)])))
  const all = () => valuesByName(doc).then(values => [...values.values()].join(' '))
  assert.equal(await all(), '1 2 3 5')
  await deleteFields(doc, 0, [(await widgets())[1].id])
  assert.equal(await all(), '1 1 1')
  assert.deepEqual((await readLogic(doc)).fields.get('sum')!.calc, { op: 'SUM', fields: ['a'] })
  assert.match(app.toasts.at(-1)!.text, /formula of twice still names b/)
  await doc.undo()
  assert.equal(await all(), '1 2 3 5')
})

test('a date field checks its answers, and goes with its format in one undo', async () => {
  await start()
  await createField(doc, 0, 'date', RECT)
  await assert.rejects(commitText(doc, 'Date1', 'soon'), /Type a date/)
  await commitText(doc, 'Date1', '5 Mar 2026')
  assert.equal((await valuesByName(doc)).get('Date1'), '03/05/2026')
  await doc.undo()
  assert.equal((await valuesByName(doc)).get('Date1'), '')
  await doc.undo()
  assert.equal((await readLogic(doc)).fields.size, 0)
})

test('a grid skips taken names and the edge of the page, and is tabbed by rows or columns', async () => {
  await start()
  await createField(doc, 0, 'text', RECT, { name: 'Qty_4' })
  assert.equal(
    await fieldGrid(doc, 0, (await widgets())[0], { rows: 3, cols: 3, gapX: 6, gapY: 6 }),
    5
  )
  const all = await widgets()
  assert.deepEqual(fromE(all[5].rect), { x: 116, y: 62, w: 100, h: 20 })
  // A little higher is still the same row.
  all[1].rect.origin.y -= 3
  const order = (tabs: string) =>
    tabOrder(all.toReversed(), tabs)
      .map(w => w.field.name[4])
      .join('')
  assert.deepEqual(['R', 'C', 'S'].map(order), ['412356', '425136', '653214'])
})
