import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { PDFDocument } from '@cantoo/pdf-lib'
import { FIELD } from '../../common/annot-subtypes'
import type { ButtonAction, FieldChanges } from '../../common/forms/form-types'
import { makePng } from '../../tests/picture-files'
import { fileOf } from '../../tests/raw-pdf'
import { readableFile } from '../file/document-edit'
import { Ref, toText, writeValue } from '../file/pdf-syntax'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

const script = (text: string) => `<</S/JavaScript/JS(${text})>>`
const MONEY = `/F ${script('AFNumber_Format(2, 0, 0, 0, "$", true);')}`
const widget = (row: number, entries: string) =>
  `<</Subtype/Widget/F 4/Rect[20 ${180 - 25 * row} 180 ${200 - 25 * row}]${entries}>>`

/** The total comes before the net amount in the tree, but after it in the calculation order. */
const INVOICE = fileOf([
  '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R 5 0 R 6 0 R 7 0 R 8 0 R]/CO[5 0 R 4 0 R]/DA(/Helv 0 Tf 0 g)/NeedAppearances true>>>>',
  '<</Type/Pages/Kids[3 0 R]/Count 1>>',
  '<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Annots[4 0 R 5 0 R 6 0 R 7 0 R 8 0 R]>>',
  widget(0, `/FT/Tx/T(total)/Ff 1/AA<<${MONEY}/C ${script('/** BVCALC net + 0.2 EVCALC **/')}>>`),
  widget(
    1,
    `/FT/Tx/T(net)/AA<</C ${script('AFSimple_Calculate("PRD", new Array ("qty", "price"));')}>>`
  ),
  widget(2, `/FT/Tx/T(qty)/AA<</V ${script('mine();')}/Fo ${script('mine();')}>>`),
  widget(3, '/FT/Tx/T(price)/Ff 1/V(0.1)'),
  widget(4, '/FT/Btn/Ff 65536/T(reset)/A<</S/ResetForm/Fields[(qty)]/Flags 1>>')
])

const fill = (name: string, value: string) => OPS.fillFields(docs, 'doc', new Map([[name, value]]))
const change = (name: string, changes: FieldChanges) =>
  OPS.changeFields(docs, 'doc', new Map([[name, changes]]))
const values = () => OPS.fieldAnswers(docs, 'doc').map(({ text }) => text)
const logicOf = (name: string) => OPS.formLogic(docs, 'doc').fields.get(name)!

for (const password of ['', 'secret'])
  test(`sums follow and show in their format${password && ', also in an encrypted form'}`, async () => {
    const pdf = await PDFDocument.load(INVOICE)
    if (password) pdf.encrypt({ userPassword: password, ownerPassword: password })
    docs.open('doc', await pdf.save({ updateFieldAppearances: false }), password)
    const { after } = fill('qty', '12341')
    assert.deepEqual(Object.fromEntries(after), { qty: '12341', net: '1234.1', total: '1234.3' })
    docs.open('doc', docs.get('doc').save(), password)
    OPS.flattenFields(docs, 'doc')
    assert.deepEqual(OPS.extractText(docs, 'doc', [0])[0].split(/\s+/), [
      '$1,234.30',
      '1234.1',
      '12341',
      '0.1'
    ])
  })

test('the same answer again changes nothing', () => {
  docs.open('doc', INVOICE)
  assert.equal(fill('price', '0.1').after.size, 0)
  assert.deepEqual(docs.get('doc').save(), INVOICE)
})

test('a total is right in whatever order the fields were set up, here and in other readers', () => {
  docs.open('doc', INVOICE)
  OPS.setCalculationOrder(docs, 'doc', ['total', 'net'])
  fill('qty', '10')
  assert.deepEqual(values().slice(0, 2), ['1.2', '1'])
  // The amount before discount comes last.
  change('price', { scripts: { calc: { expr: 'qty / 10' } } })
  assert.deepEqual(OPS.formLogic(docs, 'doc').co, ['price', 'net', 'total'])
  assert.deepEqual(values(), ['10.2', '10', '10', '1', ''])
})

test('a total reads its fields as their numbers are written', () => {
  docs.open('doc', INVOICE)
  const fmt = { kind: 'number', dec: 2, sep: 2, neg: 0, cur: ' €', pre: false } as const
  change('net', { scripts: { fmt, calc: { op: 'SUM', fields: ['qty'] } } })
  // Typed into a field without a format.
  assert.equal(fill('qty', '1.250').after.get('net'), '1250')
  change('qty', { scripts: { fmt } })
  assert.deepEqual(values().slice(1, 3), ['1250', '1250'])
  // Stored by a program that keeps what was typed.
  assert.equal(fill('qty', '1,250').after.get('net'), '1.25')
})

test('a form whose order is wrong is filled in rightly, keeps its order, and loses it when it is combined', () => {
  const text = Buffer.from(INVOICE)
    .toString('latin1')
    .replace('/CO[5 0 R 4 0 R]', '/CO[4 0 R 5 0 R]')
  const wrong = Buffer.from(text, 'latin1')
  docs.open('doc', wrong)
  fill('qty', '10')
  assert.deepEqual(values().slice(0, 2), ['1.2', '1'])
  assert.deepEqual(OPS.formLogic(docs, 'doc').co, ['total', 'net'])
  OPS.combineAdd(docs, wrong, 'a.pdf', null)
  docs.open('doc', OPS.combineFinish(docs, false))
  assert.deepEqual(OPS.formLogic(docs, 'doc').co, ['net', 'total'])
})

test('clearing keeps what a reset button excludes, and what nobody could type again', () => {
  docs.open('doc', INVOICE)
  fill('qty', '10')
  assert.deepEqual(logicOf('reset').action, { kind: 'reset', fields: ['qty'], exclude: true })
  OPS.clearForm(docs, 'doc', { fields: ['qty'], exclude: true })
  assert.deepEqual(values(), ['', '', '10', '0.1', ''])
  change('qty', { look: { dv: '1' } })
  OPS.clearForm(docs, 'doc', { fields: ['qty'], resets: true })
  assert.deepEqual(values(), ['0.3', '0.1', '1', '0.1', ''])
  OPS.clearForm(docs, 'doc')
  assert.deepEqual(values(), ['', '', '', '0.1', ''])
})

test('calculations and buttons follow a renamed field', () => {
  docs.open('doc', INVOICE)
  change('qty', { name: 'order.count' })
  change('net', { name: 'net - VAT' })
  assert.equal(fill('order.count', '10').after.get('total'), '1.2')
  assert.deepEqual(logicOf('reset').action, {
    kind: 'reset',
    fields: ['order.count'],
    exclude: true
  })
})

const ELSEWHERE: [action: string, file: string][] = [
  ['/S/GoToR/F(b.pdf)/D[0/Fit]', 'b.pdf'],
  ['/S/GoToR/F<</Type/Filespec/F(b.pdf)/UF(ä.pdf)>>/D[0/Fit]', 'ä.pdf'],
  ['/S/GoToE/T<</R/C/N(c.pdf)>>', 'c.pdf']
]
for (const [action, file] of ELSEWHERE)
  test(`a button that leads into another file names it: ${action}`, () => {
    const text = Buffer.from(INVOICE).toString('latin1')
    const reset = '/S/ResetForm/Fields[(qty)]/Flags 1'
    docs.open('doc', Buffer.from(text.replace(reset, action), 'latin1'))
    assert.deepEqual([logicOf('reset').otherFile, logicOf('reset').action], [file, undefined])
  })

test('scripts that are not known stay when others are written', () => {
  docs.open('doc', INVOICE)
  const triggers = () => writeValue(readableFile(docs.get('doc')).dict(new Ref(6)).get('AA')!)
  const own = triggers()
  const scripts = { fmt: { kind: 'percent', dec: 0, sep: 0 }, calc: { expr: 'price * 2' } } as const
  change('qty', { scripts, look: { borderS: 'D' } })
  assert.deepEqual([OPS.formLogic(docs, 'doc').co, values()[2]], [['qty', 'net', 'total'], '0.2'])
  change('qty', { scripts: {} })
  assert.deepEqual([OPS.formLogic(docs, 'doc').co, triggers()], [['net', 'total'], own])
})

test('every action and setting is read as it was written', () => {
  docs.open('doc', INVOICE)
  const actions: ButtonAction[] = [
    { kind: 'print' },
    { kind: 'url', url: 'https://example.org/(a)' },
    { kind: 'page', page: 0 },
    { kind: 'email', to: 'a@example.org' },
    { kind: 'show', fields: ['qty'], hide: false },
    { kind: 'image' }
  ]
  for (const action of actions) {
    change('reset', { action })
    assert.deepEqual(logicOf('reset').action, action)
  }
  const look = {
    ...({ align: 2, font: 'Times', size: 9, color: '#112233', fill: '#ffeecc' } as const),
    ...({ border: '#000080', borderW: 2, borderS: 'U', hidden: 'hidden-print', rot: 90 } as const)
  }
  change('qty', { look })
  assert.deepEqual(logicOf('qty').look, { ...look, check: '', caption: '', dv: '' })
})

test('a picture fills its field as far as its proportions allow, until the form is cleared', () => {
  docs.open('doc', INVOICE)
  const rect = { x: 0, y: 150, w: 100, h: 50 }
  const action = { kind: 'image' } as const
  const photo = { name: 'photo', type: FIELD.BUTTON, page: 0, rect, action }
  const [id] = OPS.addFields(docs, 'doc', [photo])
  assert.deepEqual(OPS.filledPictures(docs, 'doc'), [])
  OPS.putFieldPicture(docs, 'doc', 0, id, {
    data: makePng(4, 4, () => [255, 0, 0, 255]),
    mime: 'image/png'
  })
  const greens = () => {
    const { data } = OPS.render(docs, 'doc', 0, { scale: 1, rect })
    return [10, 50, 90].map(x => data[4 * (25 * 100 + x) + 1])
  }
  const state = () => {
    const isInFile = /\/Subtype ?\/Image/.test(toText(docs.get('doc').save()))
    return [greens(), OPS.filledPictures(docs, 'doc'), isInFile]
  }
  assert.deepEqual(state(), [[255, 0, 255], ['photo'], true])
  OPS.clearForm(docs, 'doc')
  assert.deepEqual(state(), [[255, 255, 255], [], false])
})
