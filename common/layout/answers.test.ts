import assert from 'node:assert/strict'
import { test } from 'node:test'
import { degrees, PDFString } from '@cantoo/pdf-lib'
import { OPS } from '../../engine/ops'
import { startDocuments } from '../../engine/testing'
import { type Decorate, type Placed, placedPdf, sourcesOf } from '../../tests/laid-out'
import { pageModel } from './page-model'

const PRINTED: Placed[] = [
  ['Name: ______________ Age:', 72, 100],
  ['Yes', 90, 130],
  ['No', 90, 160],
  ['Total', 72, 190],
  ['The end', 72, 400]
]

const fill: Decorate = (page, doc) => {
  const form = doc.getForm()
  const at = (x: number, base: number, width: number) => ({ x, y: 788 - base, width, height: 14 })
  const field = (name: string, value: string, place: Parameters<typeof at>, hidden = false) => {
    const made = form.createTextField(name)
    made.setText(value)
    made.addToPage(page, { ...at(...place), hidden })
    made.setFontSize(10)
    return made
  }
  field('name', 'Jane Catherine Doe', [104, 100, 76])
  field('pin', 'secret', [72, 250, 80]).enablePassword()
  field('internal', 'unseen', [72, 280, 80], true)
  const format = { S: 'JavaScript', JS: PDFString.of('AFNumber_Format(2,0,0,0,"$",true)') }
  const { dict } = field('total', '1200', [98, 190, 80]).acroField
  dict.set(doc.context.obj('AA'), doc.context.obj({ F: format }))
  form.createCheckBox('yes').addToPage(page, at(72, 130, 14))
  form.createCheckBox('no').addToPage(page, at(72, 160, 14))
  form.getCheckBox('yes').check()
  const typed = { Contents: PDFString.of('Typed note'), DA: PDFString.of('/Helv 10 Tf 0 g') }
  const note = doc.context.obj({ Subtype: 'FreeText', Rect: [72, 470, 200, 486], ...typed })
  page.node.addAnnot(doc.context.register(note))
}

const LINES = [
  'Name: Jane Catherine Doe Age:',
  '☒ Yes',
  '☐ No',
  'Total $1,200.00',
  'Typed note',
  'The end'
]

for (const turn of [0, 90])
  test(`answers stand beside their labels on a page turned by ${turn}°`, async () => {
    const [source] = await sourcesOf([PRINTED], (page, doc) => {
      fill(page, doc)
      page.setRotation(degrees(turn))
    })
    const texts = pageModel(source, 10).blocks.map(block => ('text' in block ? block.text : ''))
    assert.deepEqual(texts, LINES)
  })

test('flowing text has the answers in their places', async () => {
  const docs = await startDocuments()
  await OPS.open(docs, 'form', await placedPdf([PRINTED], fill))
  assert.deepEqual(OPS.textWithAnswers(docs, 'form', 0).split('\n'), LINES)
})

test('answers in neighbouring fields are apart, and small ones are no footnote marks', async () => {
  const [source] = await sourcesOf([[['Name', 72, 100, { size: 14 }]]], (page, doc) => {
    for (const [i, value] of ['Whitfield', '4711'].entries()) {
      const field = doc.getForm().createTextField(`f${i}`)
      field.addToPage(page, { x: 112 + 20 * i, y: 691.2, width: 20, height: 10, borderWidth: 0 })
      field.setFontSize(4)
      field.setText(value)
    }
  })
  const [block] = pageModel(source, 14).blocks
  assert.ok('runs' in block)
  assert.equal(block.text, 'Name Whitfield\t4711')
  assert.ok(block.runs.every(({ script }) => !script))
})

test('an answer longer than its field is kept whole, above what follows', async () => {
  const long = 'word '.repeat(400).trim()
  const [source] = await sourcesOf([[['Below', 72, 160]]], (page, doc) => {
    const field = doc.getForm().createTextField('notes')
    field.enableMultiline()
    field.addToPage(page, { x: 72, y: 660, width: 200, height: 40 })
    field.setFontSize(10)
    field.setText(long)
  })
  const texts = pageModel(source, 10).blocks.map(block => ('text' in block ? block.text : ''))
  assert.equal(texts.join(' '), `${long} Below`)
})
