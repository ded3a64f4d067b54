// Text of any script in comments and form fields.
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { FIELD, FREE_TEXT } from '../../common/annot-subtypes'
import type { FieldChanges } from '../../common/forms/form-types'
import { makePdf } from '../../tests/pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { EngineRect } from '../types'

const docs = await startDocuments()
after(() => docs.closeAll())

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

const addField = (changes: FieldChanges, type = FIELD.TEXT) =>
  OPS.addFields(docs, 'doc', [
    { ...changes, name: 'field', type, page: 0, rect: { x: 50, y: 50, w: 200, h: 60 } }
  ])

/** What a page of the saved file says when its annotations have become part of it. */
function shown(): string {
  docs.open('saved', docs.get('doc').save())
  OPS.flattenAnnots(docs, 'saved', 0, OPS.annots(docs, 'saved', 0))
  docs.open('flat', docs.get('saved').save())
  return OPS.extractText(docs, 'flat', [0])[0].normalize('NFKC')
}

for (const text of TEXTS)
  for (const rotate of [0, 90])
    test(`"${text}" is written into comments and fields of a page rotated by ${rotate}°`, async () => {
      docs.open('doc', await makePdf([{ rotate }]))
      const box = { ...look, type: FREE_TEXT, contents: 'Text' }
      const id = OPS.createAnnot(docs, 'doc', 0, { ...box, contents: text })
      assert.equal(OPS.annots(docs, 'doc', 0)[0].contents, text)
      assert.equal(shown(), text)
      OPS.updateAnnot(docs, 'doc', 0, { ...box, id, pageIndex: 0 })
      assert.equal(shown(), 'Text')

      docs.open('doc', await makePdf([{ rotate }]))
      addField({ value: text })
      assert.equal(OPS.fields(docs, 'doc')[0].field.value, text)
      assert.equal(shown(), text)
    })

test('emoji stay in the values of fields', async () => {
  docs.open('doc', await makePdf([{}]))
  addField({ value: '¤😀é' })
  assert.equal(OPS.fields(docs, 'doc')[0].field.value, '¤😀é')
})

test('choices in other scripts are written with the others', async () => {
  docs.open('doc', await makePdf([{}]))
  const opts = ['Раз', 'two', 'Три'].map(label => ({ label, value: label }))
  addField({ look: { opts }, value: 'Три' }, FIELD.LIST)
  assert.equal(shown().replace(/\s+/g, ' '), 'Раз two Три')
  docs.open('doc', await makePdf([{}]))
  addField({ look: { opts }, value: 'Три' }, FIELD.COMBO)
  assert.equal(shown(), 'Три')
})

test('text is set in lines within its box', async () => {
  docs.open('doc', await makePdf([{}]))
  const contents = `${'слово '.repeat(12)}\n\n${'ы'.repeat(60)}`
  const size = { width: 200, height: 200 }
  OPS.createAnnot(docs, 'doc', 0, { ...look, type: FREE_TEXT, rect: { ...rect, size }, contents })
  const lines = shown().split(/\s*\n/)
  assert.ok(lines.length > 4, lines.join('|'))
  assert.equal(lines.join('').replace(/\s/g, ''), contents.replace(/\s/g, ''))
})
