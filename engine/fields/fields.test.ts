import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { PDFName, PDFString } from '@cantoo/pdf-lib'
import { makePdf } from '../../tests/pdf'
import { unlike } from '../../tests/pictures'
import { OPS } from '../ops'
import { openHost } from '../testing'
import type { FieldWidget, FormField } from '../types'

const host = await openHost()
after(() => host.closeAll())

/** Two pages of fields: "name" and "town" stand on both, "pay" has three buttons. */
const FORM = await makePdf([{}, {}], doc => {
  const form = doc.getForm()
  const [first, second] = doc.getPages()
  const at = (x: number, y: number, width = 100, height = 20) => ({ x, y, width, height })
  const name = form.createTextField('name')
  name.addToPage(first, at(50, 700))
  name.addToPage(second, at(50, 700))
  form.createCheckBox('news').addToPage(first, at(50, 660, 20))
  const pay = form.createRadioGroup('pay')
  pay.addOptionToPage('card', first, at(50, 620, 20))
  pay.addOptionToPage('cash', first, at(80, 620, 20))
  pay.addOptionToPage('bill', second, at(50, 620, 20))
  const town = form.createDropdown('town')
  town.addOptions(['Rome', 'Oslo', 'Bonn'])
  town.addToPage(first, at(50, 580))
  town.addToPage(second, at(50, 580))
  const days = form.createOptionList('days')
  days.addOptions(['Mon', 'Tue', 'Wed'])
  days.enableMultiselect()
  days.addToPage(first, at(50, 480, 100, 80))
})

const reopen = () => host.open('doc', host.save('doc'))
const storedIn = (name: string) =>
  OPS.fields(host, 'doc').find(w => w.field.name === name)!.field.value
const chosen = (name: string) =>
  OPS.fields(host, 'doc')
    .find(w => w.field.name === name)!
    .field.options!.flatMap(option => (option.isSelected ? [option.label] : []))
const pressed = () =>
  OPS.fields(host, 'doc').flatMap((w, i) =>
    w.field.name === 'pay' && w.exportValue === w.field.value ? [i] : []
  )

/** Dark pixels where a field stands. */
function ink(page: number, x: number, y: number, w = 100, h = 20): number {
  const rect = { x: x + 2, y: 792 - y - h + 2, w: w - 4, h: h - 4 }
  const { data } = OPS.render(host, 'doc', page, { scale: 1, rect })
  return data.filter(part => part < 128).length
}

test('fields are filled by name, wherever they stand', () => {
  host.open('doc', FORM)
  const values = { name: 'Zoë', news: 'yes', town: 'Oslo', days: 'Tue', other: 'x' }
  assert.equal(OPS.fillByName(host, 'doc', values), 6)
  reopen()
  assert.deepEqual([storedIn('name'), storedIn('news'), storedIn('town')], ['Zoë', 'Yes', 'Oslo'])
  assert.deepEqual(chosen('days'), ['Tue'])
  for (const [page, y] of [
    [0, 700],
    [1, 700],
    [0, 580],
    [1, 580]
  ])
    assert.ok(ink(page, 50, y) > 20, `page ${page + 1} at ${y}`)
})

const CHECKS: [unknown, string][] = [
  ['No', 'Off'],
  [false, 'Off'],
  [0, 'Off'],
  [null, 'Off'],
  ['x', 'Yes']
]
for (const [value, state] of CHECKS)
  test(`a check box filled with ${JSON.stringify(value)} is ${state}`, () => {
    host.open('doc', FORM)
    OPS.fillByName(host, 'doc', { news: 'yes' })
    assert.equal(OPS.fillByName(host, 'doc', { news: value as string }), 1)
    assert.equal(storedIn('news'), state)
  })

test('one radio button of a group is on, or none', () => {
  host.open('doc', FORM)
  const buttons = OPS.fields(host, 'doc').filter(w => w.field.name === 'pay')
  const set = (button: FieldWidget, checked: boolean) =>
    OPS.setField(host, 'doc', button.pageIndex, button.id, { kind: 'checked', checked })
  const place = (button: FieldWidget) =>
    OPS.fields(host, 'doc').findIndex(({ id }) => id === button.id)
  set(buttons[0], true)
  set(buttons[2], true)
  assert.deepEqual(pressed(), [place(buttons[2])])
  set(buttons[2], false)
  assert.deepEqual(pressed(), [])
  assert.equal(OPS.fillByName(host, 'doc', { pay: buttons[1].exportValue }), 1)
  assert.deepEqual(pressed(), [place(buttons[1])])
  assert.equal(OPS.fillByName(host, 'doc', { pay: 'nothing like it' }), 0)
})

test('a value that is set on one page shows on all', () => {
  host.open('doc', FORM)
  const [name] = OPS.pageFields(host, 'doc', 0)
  OPS.setField(host, 'doc', 0, name.id, { kind: 'text', text: 'Everywhere' })
  assert.ok(ink(1, 50, 700) > 20)
})

test('a cleared form is empty', () => {
  host.open('doc', FORM)
  OPS.fillByName(host, 'doc', { name: 'x', news: 'x', pay: '1', town: 'Bonn', days: 'Mon' })
  OPS.clearForm(host, 'doc')
  reopen()
  assert.deepEqual([storedIn('name'), storedIn('news'), storedIn('town')], ['', 'Off', ''])
  assert.deepEqual([chosen('days'), pressed()], [[], []])
  for (const page of [0, 1]) assert.deepEqual([ink(page, 50, 700), ink(page, 50, 580, 60)], [0, 0])
})

test('a text that is no option can be typed into a combo box, not into a list', () => {
  host.open('doc', FORM)
  assert.equal(OPS.fillByName(host, 'doc', { town: 'Elsewhere', days: 'Sunday' }), 2)
  assert.deepEqual([storedIn('town'), chosen('days')], ['Elsewhere', []])
})

const option = (label: string, isSelected = false) => ({ label, isSelected })
const NEW_FIELDS: [string, Partial<FormField>][] = [
  ['text', { type: 6, value: 'Bob', maxLen: 20 }],
  ['check box', { type: 2, value: '' }],
  ['radio button', { type: 3, value: '' }],
  ['combo box', { type: 4, value: '', options: [option('a'), option('b', true)] }],
  ['list', { type: 5, value: '', options: [option('a'), option('b')] }]
]

const newField = (field: Partial<FormField>, id = '') =>
  ({
    id,
    type: 20,
    pageIndex: 0,
    rect: { origin: { x: 50, y: 72 }, size: { width: 100, height: 20 } },
    fontFamily: 4,
    fontSize: 10.5,
    fontColor: '#ff0000',
    field: { flag: 0, name: 'new', value: '', ...field }
  }) as FieldWidget

for (const [kind, field] of NEW_FIELDS)
  test(`a new ${kind} is there after saving`, async () => {
    host.open('doc', await makePdf([{}]))
    const id = OPS.createField(host, 'doc', 0, newField(field))
    reopen()
    const [made] = OPS.fields(host, 'doc')
    assert.deepEqual([made.id, made.field.name, made.field.type], [id, 'new', field.type])
    assert.deepEqual(made.field.options ?? [], field.options ?? made.field.options ?? [])
    if (field.value) assert.equal(made.field.value, field.value)
    if (field.type === 6) {
      assert.equal(OPS.getAnnotString(host, 'doc', 0, id, 'DA'), '/Helv 10.5 Tf 1 0 0 rg')
      assert.ok(OPS.extractText(host, 'doc', [0]))
    }
  })

test('fields are moved, renamed, joined, shown differently, deleted and flattened', async () => {
  host.open('doc', await makePdf([{ rotate: 90 }]))
  for (const [id, type] of Object.entries({ a: 3, b: 3, number: 6, last: 6 }))
    OPS.createField(host, 'doc', 0, newField({ type, name: id }, id))
  const byId = (id: string) => OPS.pageFields(host, 'doc', 0).find(field => field.id === id)

  OPS.setWidgetRect(host, 'doc', 0, 'a', { x: 10, y: 20, w: 30, h: 40 })
  assert.deepEqual(byId('a')?.rect, { origin: { x: 10, y: 20 }, size: { width: 30, height: 40 } })
  OPS.renameField(host, 'doc', 0, 'a', 'choice')
  OPS.joinRadio(host, 'doc', 0, 'b', 0, 'a')
  assert.deepEqual([byId('a')?.field.name, byId('b')?.field.name], ['choice', 'choice'])
  assert.equal(OPS.setFieldExtras(host, 'doc', 0, 'b', { tooltip: 'Tip' }), 'split')
  assert.equal(OPS.setFieldExtras(host, 'doc', 0, 'b', { print: true }), true)
  assert.deepEqual(byId('b')?.flags, ['print'])

  assert.equal(OPS.setFieldShown(host, 'doc', 0, 'number', '1234.5', '1,234.50'), true)
  assert.equal(byId('number')?.field.value, '1234.5')
  OPS.deleteField(host, 'doc', 0, 'last')
  assert.throws(() => OPS.setField(host, 'doc', 0, 'last', { kind: 'text', text: '' }), {
    message: 'That form field is no longer on the page.'
  })
  OPS.flattenFields(host, 'doc')
  assert.deepEqual(OPS.fields(host, 'doc'), [])
  assert.deepEqual(OPS.extractText(host, 'doc', [0]), ['1,234.50'])
})

test('a field on a rotated page is read as the page is displayed', async () => {
  const draw = async (rotate: number) => {
    host.open('doc', await makePdf([{ rotate, size: [400, 400] }]))
    const id = OPS.createField(host, 'doc', 0, newField({ type: 6, value: 'First' }))
    OPS.setWidgetRect(host, 'doc', 0, id, { x: 30, y: 50, w: 120, h: 30 })
    OPS.setField(host, 'doc', 0, id, { kind: 'text', text: 'Second' })
    return OPS.render(host, 'doc', 0, { scale: 2 })
  }
  const upright = await draw(0)
  for (const rotate of [90, 180, 270]) assert.ok(unlike(upright, await draw(rotate)) < 0.02)
})

test('fields of other programs keep their look when only their rules change', () => {
  host.open('doc', FORM)
  const before = OPS.render(host, 'doc', 0, { scale: 2 })
  const locked = OPS.fields(host, 'doc').map(w => {
    const kind = w.field.type === 3 ? 3 << 14 : 0
    return { ...w, field: { ...w.field, flag: w.field.flag | kind | 1 } }
  })
  for (const field of locked) OPS.updateField(host, 'doc', field.pageIndex, field)
  assert.deepEqual(OPS.fields(host, 'doc'), locked)
  assert.equal(unlike(before, OPS.render(host, 'doc', 0, { scale: 2 })), 0)
})

test('options that are added leave the values of the others alone', async () => {
  const pdf = await makePdf([{}], doc => {
    const list = doc.getForm().createDropdown('size')
    list.addToPage(doc.getPage(0), { x: 50, y: 700, width: 100, height: 20 })
    const options = [['S-1', 'Small'].map(text => PDFString.of(text))]
    list.acroField.dict.set(PDFName.of('Opt'), doc.context.obj(options))
  })
  host.open('doc', pdf)
  const [size] = OPS.fields(host, 'doc')
  const options = [option('Small'), option('Größe 漢', true)]
  OPS.updateField(host, 'doc', 0, { ...size, field: { ...size.field, options } })
  assert.deepEqual(OPS.fields(host, 'doc')[0].field.options, options)
  OPS.fillByName(host, 'doc', { size: 'Small' })
  assert.equal(storedIn('size'), 'S-1')
})

const NAMES = ['person.name', 'person.nick', 'alias', 'other.name']
for (const name of NAMES)
  test(`a field of a group is renamed to ${name}`, async () => {
    const pdf = await makePdf([{}], doc => {
      for (const own of ['name', 'age']) {
        const field = doc.getForm().createTextField(`person.${own}`)
        field.addToPage(doc.getPage(0), { x: 50, y: 700, width: 100, height: 20 })
      }
    })
    host.open('doc', pdf)
    const [field] = OPS.fields(host, 'doc')
    OPS.setField(host, 'doc', 0, field.id, { kind: 'text', text: 'Ann' })
    OPS.renameField(host, 'doc', 0, field.id, name)
    reopen()
    const left = OPS.fields(host, 'doc').map(w => [w.field.name, w.field.value])
    assert.deepEqual(left, [
      [name, 'Ann'],
      ['person.age', '']
    ])
  })

test('signature fields are not made here', async () => {
  host.open('doc', await makePdf([{}]))
  assert.throws(() => OPS.createField(host, 'doc', 0, newField({ type: 7 })), {
    message: 'Vellumora cannot make that kind of field here.'
  })
})
