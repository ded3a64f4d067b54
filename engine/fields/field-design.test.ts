// Designing a form that another program made: what the user didn't ask to change stays.
import assert from 'node:assert/strict'
import { after, beforeEach, test } from 'node:test'
import type { FieldChanges } from '../../common/forms/form-types'
import { fileOf, stream } from '../../tests/raw-pdf'
import { readableFile } from '../file/document-edit'
import { Ref } from '../file/pdf-syntax'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { dictAt, textOf } from './field-tree'

const docs = await startDocuments()
after(() => docs.closeAll())

const widget = (id: string, entries: string) =>
  `<</Subtype/Widget/F 4/NM(${id})/Rect[20 20 40 40]${entries}>>`
const radio = (id: string, parent: number, state: number) =>
  widget(id, `/Parent ${parent} 0 R/AS/Off/AP<</N<</${state} 5 0 R/Off 5 0 R>>>>`)
const refs = (...nums: number[]) => `[${nums.map(num => `${num} 0 R`).join(' ')}]`

const FORM = fileOf([
  `<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields${refs(6, 9, 11, 12, 13, 16)}/DA(/Helv 0 Tf 0 g)>>>>`,
  `<</Type/Pages/Kids${refs(3, 4)}/Count 2/MediaBox[0 0 200 200]>>`,
  `<</Type/Page/Parent 2 0 R/Annots${refs(7, 8, 10, 11, 12, 14, 15, 16)}>>`,
  '<</Type/Page/Parent 2 0 R>>',
  stream('1 0 0 rg 0 0 20 20 re f', '/Subtype/Form/BBox[0 0 20 20]'),
  `<</FT/Btn/Ff 49152/T(size)/Opt[(Small)(Large)]/Kids${refs(7, 8)}>>`,
  radio('small', 6, 0),
  radio('large', 6, 1),
  `<</FT/Btn/Ff 49152/T(other)/Opt[(Huge)]/Kids${refs(10)}>>`,
  radio('huge', 9, 0),
  widget('logo', '/FT/Btn/Ff 65536/T(logo)/AP<</N 5 0 R>>'),
  widget('signed', '/FT/Sig/T(signed)/V<</Contents<00>>>'),
  `<</FT/Tx/T(row)/MaxLen 4/DV(none)/Kids${refs(14, 15)}>>`,
  widget('a', '/Parent 13 0 R/T(a)'),
  widget('b', '/Parent 13 0 R/T(b)'),
  widget(
    'unsigned',
    '/FT/Sig/T(unsigned)/Lock<</Action/Include/Fields[(row.a)]>>/A<</S/Named/N/Print/Next[<</S/Hide/T(row.a)>>]>>'
  )
])
beforeEach(() => void docs.open('doc', FORM))

const BOX = { x: 100, y: 0, w: 60, h: 60 }
const place = (id: string) => OPS.setWidgetRects(docs, 'doc', 0, new Map([[id, BOX]]))
const change = (name: string, changes: FieldChanges) =>
  OPS.changeFields(docs, 'doc', new Map([[name, changes]]))

test('a radio group keeps one export value for each button', () => {
  OPS.copyWidgets(docs, 'doc', 0, ['large'], [1])
  change('other', { name: 'size' })
  const file = readableFile(docs.get('doc'))
  assert.deepEqual(
    file.list(dictAt(file, 6).get('Opt')).map(value => textOf(file, value)),
    ['Small', 'Large', 'Large', 'Huge']
  )
})

for (const id of ['logo', 'small'])
  test(`resizing keeps the artwork of "${id}"`, () => {
    place(id)
    const { data } = OPS.render(docs, 'doc', 0, { scale: 1, rect: BOX, annots: true })
    assert.deepEqual([...data.subarray(4 * (30 * 60 + 30)).subarray(0, 3)], [255, 0, 0])
  })

test('a signed field is neither moved nor renamed', () => {
  assert.throws(() => place('signed'), /is signed/)
  assert.throws(() => change('signed', { name: 'forged' }), /is signed/)
  place('unsigned')
})

test('an inherited limit and default can be taken from one field alone', () => {
  change('row.a', { maxLen: 0, look: { dv: '' } })
  const { fields } = OPS.formLogic(docs, 'doc')
  const rules = OPS.pageFields(docs, 'doc', 0)
    .filter(({ field }) => field.name.startsWith('row'))
    .map(({ field }) => [field.maxLen ?? 0, fields.get(field.name)!.look.dv])
  assert.deepEqual(rules, [
    [0, ''],
    [4, 'none']
  ])
})

test('a signature lock and chained actions follow a renamed field', () => {
  change('row.a', { name: 'amount' })
  const file = readableFile(docs.get('doc'))
  const signature = file.dict(new Ref(16))
  const [next] = file.items(file.dict(signature.get('A')).get('Next'))
  const targets = [file.dict(signature.get('Lock')).get('Fields'), file.dict(next).get('T')]
  assert.deepEqual(
    targets.map(target => textOf(file, file.items(target)[0])),
    ['amount', 'amount']
  )
})
