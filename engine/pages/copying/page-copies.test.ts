import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { PDFDict, PDFDocument, PDFName, PDFString } from '@cantoo/pdf-lib'
import { LINK } from '../../../common/annot-subtypes'
import { judge, needs } from '../../../tests/judges'
import { makePdf } from '../../../tests/pdf'
import { toText } from '../../file/pdf-syntax'
import { OPS } from '../../ops'
import { startDocuments } from '../../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

/** Three pages: a filled field, a hidden layer, and links to pages two and three on the first. */
function form(answer: string): Promise<Uint8Array> {
  return makePdf([{ text: ['one'] }, { text: ['two'] }, { text: ['three'] }], doc => {
    const { context, catalog } = doc
    const [first, ...others] = doc.getPages()
    const field = doc.getForm().createTextField('Person.Name')
    field.setText(answer)
    field.addToPage(first)
    const names = others.flatMap((page, i) => [PDFString.of(`p${i}`), [page.ref, 'Fit']])
    catalog.set(PDFName.of('Names'), context.obj({ Dests: { Names: names as never } }))
    for (const i of [0, 1]) {
      const link = { Type: 'Annot', Subtype: 'Link', Rect: [0, i * 20, 9, i * 20 + 9] }
      const annot = context.obj({ ...link, A: { S: 'GoTo', D: PDFString.of(`p${i}`) } })
      first.node.addAnnot(context.register(annot))
    }
    const layer = context.register(context.obj({ Type: 'OCG', Name: PDFString.of('Secret') }))
    const properties = { OCGs: [layer], D: { OFF: [layer], Order: [layer] } }
    catalog.set(PDFName.of('OCProperties'), context.obj(properties))
    first.node.normalize()
    first.node.Resources()!.set(PDFName.of('Properties'), context.obj({ L: layer }))
    const content = '/OC /L BDC 0 0 200 200 re f EMC'
    first.node.addContentStream(context.register(context.stream(content)))
  })
}

/** Field names and values, where links lead, and whether anything is drawn in the corner. */
function seen(bytes = docs.get('a').save(), password = '') {
  docs.open('saved', bytes, password)
  const { pageCount } = docs.get('saved').info()
  const pages = Array.from({ length: pageCount }, (_, page) => page)
  const { data } = OPS.render(docs, 'saved', pageCount > 3 ? 3 : 0, {
    scale: 1,
    rect: { x: 100, y: 700, w: 1, h: 1 }
  })
  return {
    fields: OPS.fields(docs, 'saved').map(({ field }) => `${field.name}=${field.value}`),
    links: pages.flatMap(page =>
      OPS.annots(docs, 'saved', page).flatMap(({ type, target }) => {
        if (type !== LINK) return []
        return [target?.type === 'destination' ? target.destination.pageIndex : null]
      })
    ),
    corner: data[0]
  }
}

test('imported pages keep their field values, links and hidden layers', async () => {
  docs.open('a', await form('Ann'))
  OPS.importPages(docs, 'a', await form('Bob'), 3, [0, 2])
  assert.deepEqual(seen(), {
    fields: ['Person.Name=Ann', 'Person_2.Name=Bob'],
    // What one of the links leads to was not imported.
    links: [1, 2, null, 4],
    corner: 255
  })
})

test('copies of one form share their image XObjects, but not their field values', async () => {
  const file = await makePdf([{}], async doc => {
    const noise = Uint8Array.from({ length: 30_000 }, (_, i) => (i * 7919) >> 3)
    const size = { Width: 100, Height: 100, ColorSpace: 'DeviceRGB', BitsPerComponent: 8 }
    const picture = doc.context.stream(noise, { Type: 'XObject', Subtype: 'Image', ...size })
    const [page] = doc.getPages()
    page.node.normalize()
    page.node.setXObject(PDFName.of('P'), doc.context.register(picture))
    doc.getForm().createTextField('f').addToPage(page)
  })
  docs.open('a', await makePdf([{}]))
  for (let copy = 0; copy < 5; copy++) OPS.importPages(docs, 'a', file, copy)
  const bytes = docs.get('a').save()
  assert.ok(bytes.length < 80_000, String(bytes.length))
  assert.equal(new Set(seen(bytes).fields).size, 5)
})

test('so do duplicated and extracted pages', async () => {
  docs.open('a', await form('Ann'))
  const copy = OPS.extractPages(docs, 'a', [1, 0])
  assert.deepEqual(seen(copy), { fields: ['Person.Name=Ann'], links: [0, null], corner: 255 })
  OPS.duplicatePages(docs, 'a', [0, 0])
  assert.deepEqual(seen(), {
    fields: ['Person.Name=Ann', 'Person_2.Name=Ann', 'Person_3.Name=Ann'],
    links: [3, 4, 3, 4, 3, 4],
    corner: 255
  })
})

test('pages come into protected documents readable, and out of them unprotected', async () => {
  const file = await form('Ann')
  docs.open('a', file)
  OPS.encrypt(docs, 'a', 'user', 'owner', -1)
  docs.open('a', docs.get('a').save(), 'owner')
  OPS.importPages(docs, 'a', await form('Bob'), 0)
  OPS.duplicatePages(docs, 'a', [3])
  OPS.deletePages(docs, 'a', [1])
  const fields = ['Person_2.Name=Bob', 'Person.Name=Ann', 'Person_3.Name=Ann']
  const bytes = docs.get('a').save()
  assert.deepEqual(seen(bytes, 'user').fields, fields)
  assert.equal(
    OPS.extractText(docs, 'saved', [0, 2, 3]).join('').replace(/\s+/g, ' ').trim(),
    'oneoneone'
  )
  assert.deepEqual(seen(OPS.extractPages(docs, 'a', [2])).fields, ['Person.Name=Ann'])
  docs.open('b', await makePdf([{}]))
  for (const password of ['', 'wrong'])
    assert.throws(() => OPS.importPages(docs, 'b', bytes, 0, null, password), {
      message: 'That PDF is protected by a password.',
      code: 'password'
    })
  OPS.importPages(docs, 'b', bytes, 0, [2], 'user')
  assert.deepEqual(seen(docs.get('b').save()).fields, ['Person.Name=Ann'])
})

/** Two pages, each with an image that has alternate text in the structure tree. */
function tagged(...descriptions: string[]): Promise<Uint8Array> {
  return makePdf([{}, {}], doc => {
    const { context, catalog } = doc
    const pages = doc.getPages()
    for (const [i, { node }] of pages.entries())
      node.set(PDFName.of('StructParents'), context.obj(i))
    catalog.set(PDFName.of('MarkInfo'), context.obj({ Marked: true }))
    const [root, whole] = [context.nextRef(), context.nextRef()]
    const pictures = descriptions.map((text, i) => {
      const [S, Alt, Pg] = ['Figure', PDFString.of(text), pages[i].ref]
      return context.register(context.obj({ S, Alt, Pg, P: whole, K: 0, C: `Class${i}` }))
    })
    context.assign(whole, context.obj({ S: 'Document', P: root, K: pictures }))
    const ParentTree = { Nums: pictures.flatMap((picture, i) => [i, [picture]]) as never }
    const ClassMap = { Class0: { O: 'Layout' }, Class1: { O: 'Layout' } }
    context.assign(root, context.obj({ Type: 'StructTreeRoot', K: whole, ParentTree, ClassMap }))
    catalog.set(PDFName.of('StructTreeRoot'), root)
  })
}

test('structure elements go with their pages', async () => {
  docs.open('a', await tagged('A cat', 'A dog'))
  const described = (id: string, bytes: Uint8Array) =>
    docs
      .open(id, bytes)
      .pages.map((_, page) => OPS.structTree(docs, id, page)[0]?.children[0]?.alt ?? null)
  const extracted = OPS.extractPages(docs, 'a', [1])
  assert.deepEqual(described('b', extracted), ['A dog'])
  // Of the attribute classes, too, only those of its elements.
  const { catalog } = await PDFDocument.load(extracted)
  const tree = catalog.lookup(PDFName.of('StructTreeRoot'), PDFDict)
  assert.deepEqual(tree.lookup(PDFName.of('ClassMap'), PDFDict).keys().map(String), ['/Class1'])
  OPS.importPages(docs, 'a', await tagged('A cow', 'A pig'), 1, [1])
  OPS.duplicatePages(docs, 'a', [2])
  const changed = docs.get('a').save()
  assert.deepEqual(described('b', changed), ['A cat', 'A pig', 'A dog', 'A dog'])
  OPS.deletePages(docs, 'a', [0])
  const bytes = docs.get('a').save()
  assert.deepEqual(described('b', bytes), ['A pig', 'A dog', 'A dog'])
  assert.ok(!toText(bytes).includes('A cat'))
})

test('deleted pages take their fields with them', async () => {
  docs.open('a', await form('Ann'))
  OPS.deletePages(docs, 'a', [0])
  const bytes = docs.get('a').save()
  const doc = await PDFDocument.load(bytes)
  assert.deepEqual(doc.getForm().getFields(), [])
  assert.equal(seen(bytes).links.length, 0)
})

for (const useObjectStreams of [true, false])
  test(
    `a file of some pages is packed like the whole one: ${useObjectStreams}`,
    needs('qpdf'),
    async () => {
      const whole = await PDFDocument.create()
      for (let page = 0; page < 300; page++) whole.addPage([300, 400])
      const saved = await whole.save({ useObjectStreams })
      docs.open('a', saved)
      const pages = Array.from({ length: 299 }, (_, page) => page)
      const extracted = OPS.extractPages(docs, 'a', pages)
      assert.ok(extracted.length < saved.length * 1.2, `${extracted.length} beside ${saved.length}`)
      // Packing takes long when a document is split.
      assert.equal(toText(extracted).includes('/ObjStm'), useObjectStreams)
      judge('qpdf', '--check', extracted)
      assert.equal(docs.open('b', extracted).pageCount, 299)
    }
  )
