import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { FIELD, FREE_TEXT, WIDGET } from '../../common/annot-subtypes'
import { makePdf } from '../../tests/pdf'
import { OPS } from '../ops'
import { openHost } from '../testing'
import type { EngineRect, FieldWidget } from '../types'

const host = await openHost()
after(() => host.closeAll())

const TEXTS = [
  'Привет, мир',
  'Ελληνικά',
  'Tiếng Việt',
  'שלום עולם',
  'مرحبا بالعالم',
  '漢字かな',
  '“Zoë” – 5 €'
]

const rect: EngineRect = { origin: { x: 50, y: 50 }, size: { width: 200, height: 30 } }
const look = { rect, fontFamily: 4, fontSize: 12, fontColor: '#000000', strokeWidth: 1 }

const newField = (field: Partial<FieldWidget['field']>, id = 'field'): FieldWidget => ({
  ...look,
  id,
  pageIndex: 0,
  type: WIDGET,
  field: { flag: 0, name: id, value: '', type: FIELD.TEXT, ...field }
})

/** What a page of the saved file says when its annotations have become part of it. */
function shown(): string {
  host.open('saved', host.save('doc'))
  OPS.flattenPage(host, 'saved', 0)
  host.open('flat', host.save('saved'))
  return OPS.extractText(host, 'flat', [0])[0].normalize('NFKC')
}

for (const text of TEXTS)
  for (const rotate of [0, 90])
    test(`"${text}" is written into comments and fields of a page rotated by ${rotate}°`, async () => {
      host.open('doc', await makePdf([{ rotate }]))
      const box = { ...look, type: FREE_TEXT, contents: 'Text' }
      const id = OPS.createAnnot(host, 'doc', 0, { ...box, contents: text })
      assert.equal(OPS.annots(host, 'doc', 0)[0].contents, text)
      assert.equal(shown(), text)
      OPS.updateAnnot(host, 'doc', 0, { ...box, id, pageIndex: 0 })
      assert.equal(shown(), 'Text')

      host.open('doc', await makePdf([{ rotate }]))
      OPS.createField(host, 'doc', 0, newField({}))
      OPS.setField(host, 'doc', 0, 'field', { kind: 'text', text })
      assert.equal(OPS.fields(host, 'doc')[0].field.value, text)
      assert.equal(shown(), text)
    })

test('emoji stay in the values of fields, whole or not at all', async () => {
  host.open('doc', await makePdf([{}]))
  OPS.createField(host, 'doc', 0, newField({ maxLen: 4 }))
  for (const [text, value] of [
    ['¤😀é', '¤😀é'],
    ['abc😀', 'abc']
  ]) {
    OPS.setField(host, 'doc', 0, 'field', { kind: 'text', text })
    assert.equal(OPS.fields(host, 'doc')[0].field.value, value)
  }
})

test('choices in other scripts are written with the others', async () => {
  host.open('doc', await makePdf([{}]))
  const options = ['Раз', 'two', 'Три'].map((label, i) => ({ label, isSelected: i === 2 }))
  OPS.createField(host, 'doc', 0, newField({ type: FIELD.LIST, options }))
  assert.equal(shown().replace(/\s+/g, ' '), 'Раз two Три')
  host.open('doc', await makePdf([{}]))
  OPS.createField(host, 'doc', 0, newField({ type: FIELD.COMBO, options: options.slice(2) }))
  assert.equal(shown(), 'Три')
})

test('text is set in lines within its box', async () => {
  host.open('doc', await makePdf([{}]))
  const contents = `${'слово '.repeat(12)}\n\n${'ы'.repeat(60)}`
  const size = { width: 200, height: 200 }
  OPS.createAnnot(host, 'doc', 0, { ...look, type: FREE_TEXT, rect: { ...rect, size }, contents })
  const lines = shown().split(/\s*\n/)
  assert.ok(lines.length > 4, lines.join('|'))
  assert.equal(lines.join('').replace(/\s/g, ''), contents.replace(/\s/g, ''))
})
