import assert from 'node:assert/strict'
import { after, beforeEach, test } from 'node:test'
import { fileOf } from '../../../tests/raw-pdf'
import { textOf } from '../../fields/field-tree'
import { readableFile } from '../../file/document-edit'
import type { PdfValue } from '../../file/pdf-syntax'
import { OPS } from '../../ops'
import { startDocuments } from '../../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

const script = (text: string) => `<</S/JavaScript/JS(${text})>>`
const widget = (entries: string) => `<</Subtype/Widget/F 4/Rect[20 20 80 40]/FT/Tx${entries}>>`
const page = (...annots: number[]) =>
  `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Annots[${annots.map(num => `${num} 0 R`).join(' ')}]>>`

/** An order on two pages: the sum of the second adds amounts of both. */
const ORDER = fileOf([
  '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R 6 0 R 7 0 R 10 0 R]/DA(/Helv 0 Tf 0 g)>>>>',
  '<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2>>',
  page(5, 6, 8),
  page(9, 10),
  widget('/T(St\\374ck)'),
  widget(`/T(net)/AA<</C ${script('/** BVCALC St\\374ck * 5 EVCALC **/')}>>`),
  '<</T(amount)/Kids[8 0 R 9 0 R]>>',
  widget('/Parent 7 0 R/T(a)/V(1)'),
  widget('/Parent 7 0 R/T(b)/V(2)'),
  widget(`/T(sum)/AA<</C ${script("AFSimple_Calculate('SUM', ['net', 'amount'])")}>>`)
])

const fill = (name: string, value: string) =>
  Object.fromEntries(OPS.fillFields(docs, 'doc', new Map([[name, value]])).after)

beforeEach(() => {
  docs.open('doc', ORDER)
  fill('Stück', '1')
})

test('each copy of a form calculates with its own fields, a copy of a copy too', () => {
  OPS.duplicatePages(docs, 'doc', [0, 1])
  OPS.duplicatePages(docs, 'doc', [1, 3])
  docs.open('doc', docs.get('doc').save())
  assert.deepEqual(fill('Stück', '2'), { Stück: '2', net: '10', sum: '13' })
  assert.deepEqual(fill('Stück_2', '3'), { Stück_2: '3', net_2: '15', sum_2: '18' })
  assert.deepEqual(fill('Stück_2_2', '4'), { Stück_2_2: '4', net_2_2: '20', sum_2_2: '23' })
})

test('a copied page goes on adding what stands on pages that were not copied', () => {
  OPS.duplicatePages(docs, 'doc', [1])
  assert.deepEqual(fill('Stück', '2'), { Stück: '2', net: '10', sum: '13', sum_2: '13' })
  assert.deepEqual(fill('amount_2.b', '20'), { 'amount_2.b': '20', sum_2: '31' })
})

test('a total whose fields are deleted with their page, or stay behind in another file, keeps its value', () => {
  docs.open('rest', docs.get('doc').save())
  OPS.deletePages(docs, 'rest', [0])
  const rest = docs.get('rest').save()
  const part = OPS.extractPages(docs, 'doc', [1])
  OPS.combineAdd(docs, docs.get('doc').save(), 'order', [1])
  const combined = OPS.combineFinish(docs, false)
  OPS.importPages(docs, 'doc', docs.get('doc').save(), 2, [1])
  assert.deepEqual(fill('Stück', '10'), { Stück: '10', net: '50', sum: '53' })
  for (const file of [part, combined, rest]) {
    docs.open('doc', file)
    assert.deepEqual(fill('amount.b', '7'), { 'amount.b': '7' })
    assert.deepEqual(fill('sum', '13'), { sum: '13' })
  }
})

test('the buttons, links, locks and page scripts of a copy mean its own fields', () => {
  const action = (entries: string) => `<<${entries}>>`
  const reset = action('/S/ResetForm/Fields[(a)4 0 R]')
  const form = fileOf([
    '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R 5 0 R 6 0 R]>>>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Annots[4 0 R 5 0 R 6 0 R 7 0 R]/AA<</O${script('getField\\("a"\\)')}>>>>`,
    '<</Subtype/Widget/Rect[20 20 80 40]/FT/Tx/T(a)>>',
    `<</Subtype/Widget/Rect[20 50 80 70]/FT/Btn/Ff 65536/T(b)/A<</S/Hide/T(a)/Next 8 0 R>>>>`,
    '<</Subtype/Widget/Rect[20 80 80 99]/FT/Sig/T(c)/Lock<</Action/Include/Fields[(a)]>>>>',
    `<</Subtype/Link/Rect[0 0 9 9]/A${reset}>>`,
    reset
  ])
  docs.open('doc', form)
  OPS.duplicatePages(docs, 'doc', [0])
  const file = readableFile(docs.get('doc'))
  const [, copy] = file.list(file.dict(file.catalog.get('Pages')).get('Kids'))
  const [field, button, signature, link] = file.list(file.dict(copy).get('Annots'))
  const at = (value: PdfValue, ...path: string[]) =>
    path.reduce<PdfValue | undefined>((above, key) => file.dict(above).get(key), value)
  const named = [
    at(button, 'A', 'T'),
    at(file.items(at(button, 'A', 'Next'))[0], 'Fields'),
    at(signature, 'Lock', 'Fields'),
    at(link, 'A', 'Fields')
  ]
  assert.deepEqual(
    named.map(value => textOf(file, file.items(value)[0])),
    Array(4).fill('a_2')
  )
  assert.deepEqual(file.list(named[1])[1], field)
  assert.equal(textOf(file, at(copy, 'AA', 'O', 'JS')), 'getField("a_2")')
})

test('fields that only their page leads to keep their values apart from those of a copy', () => {
  const form = fileOf([
    '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[]>>>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    page(4),
    widget('/T(a)')
  ])
  const copies = [
    () => OPS.duplicatePages(docs, 'doc', [0]),
    () => OPS.importPages(docs, 'doc', form, 1)
  ]
  for (const copy of copies) {
    docs.open('doc', form)
    copy()
    assert.deepEqual(fill('a', '1'), { a: '1' })
    assert.deepEqual(fill('a_2', '2'), { a_2: '2' })
  }
  for (let i = 0; i < 2; i++) OPS.combineAdd(docs, form, 'form', null)
  docs.open('doc', OPS.combineFinish(docs, false))
  assert.deepEqual(fill('a_2', '2'), { a_2: '2' })
})
