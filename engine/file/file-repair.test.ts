// Damaged files take a change and lose nothing that could still be seen. As they come, they stay.
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { judge, needs } from '../../tests/judges'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { fullSave } from './full-save'
import { toBytes, toText } from './pdf-syntax'
import { SavedFile } from './saved-file'

const docs = await startDocuments()
after(() => docs.closeAll())

const page = (content: number) => `<</Type/Page/Parent 2 0 R/Contents ${content} 0 R>>`
const text = (words: string, entries = '') => stream(`BT /F 9 Tf 9 9 Td (${words}) Tj ET`, entries)
const FILE = fileOf([
  '<</Type/Catalog/Pages 2 0 R>>',
  '<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 200 200]/Resources<</Font<</F 5 0 R>>>>>>',
  page(6),
  page(7),
  '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
  text('First'),
  text('Last')
])
const plain = toText(FILE)
/** With object streams and a cross-reference stream. */
const packed = toText(fullSave(new SavedFile(FILE), { packed: true }))

const LINES = 'HTTP/1.1 200 OK\r\nContent-Type: application/pdf\r\n\r\n'
const cutIn = (file: string, mark: string, after = 0) => file.slice(0, file.indexOf(mark) + after)
const without = (file: string, mark: string) => file.replace(mark, '\0'.repeat(mark.length))
const deletion = `xref\n6 1\n0000000000 00001 f \ntrailer\n<</Size 8/Root 1 0 R/Prev ${plain.indexOf('xref')}>>`

const DAMAGES: [damage: string, file: string, words: string][] = [
  ["a server's lines in front", LINES + plain, 'First Last'],
  ["a server's lines in front of object streams", LINES + packed, 'First Last'],
  ['no cross-reference table', cutIn(plain, 'xref'), 'First Last'],
  ['an end in the last content stream', cutIn(plain, '(Last)', 9), 'First Last'],
  ['an end before the last content stream', cutIn(plain, '7 0 obj'), 'First'],
  ['no cross-reference stream', cutIn(packed, '/Type /XRef'), 'First Last'],
  [
    'a damaged row',
    plain.replace(/(\d{10} 00000) n(?= \n\d+ 00000 n \ntrailer)/, '$1$n'),
    'First Last'
  ],
  ['a stream that has lost its end', without(plain, 'endstream'), 'First Last'],
  ['an object stream of no type', packed.replace('/Type /ObjStm', '/TyPe /ObjStm'), 'First Last'],
  ['no header', without(plain, '%PDF-1.7'), 'First Last'],
  ['a lost object', without(plain, '7 0 obj'), 'First'],
  ['no catalog', without(plain, '1 0 obj\n<</Type/Catalog'), 'First Last'],
  [
    'no catalog and a wrong parent',
    without(plain, '1 0 obj\n<</Type/Catalog').replace('/Parent 2', '/Parent 9'),
    'First Last'
  ],
  ['a length that is its own stream', plain.replace('/Length 30', '/Length 6 0 R'), 'First Last'],
  [
    'a deleted object that is still used',
    `${plain}${deletion}\nstartxref\n${plain.length}\n%%EOF\n`,
    'First Last'
  ]
]

const tree = toText(
  fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 3/Kids[4 0 R 3 0 R]/MediaBox[0 0 99 99]>>',
    '<</Type/Pages/Parent 2 0 R/Count 2/Kids[5 0 R 6 0 R]>>',
    ...[2, 3, 3].map(parent => `<</Type/Page/Parent ${parent} 0 R>>`)
  ])
)
const LOST_NODES: [lost: string, file: string][] = [
  ['a node', without(tree, '3 0 obj')],
  ['the root', without(tree, '4 0 R 3 0 R')],
  ["the root's list", tree.replace('/Kids', '/Kads')]
]

for (const [lost, file] of LOST_NODES)
  test(`pages are found again when ${lost} of their tree is lost`, () => {
    docs.open('a', toBytes(file))
    const { pageCount } = docs.get('a').info()
    OPS.rotatePages(docs, 'a', [2], 1)
    assert.deepEqual([pageCount, docs.open('a', docs.get('a').save()).pages[2].rot], [3, 1])
  })

test('a page that stands in the place of the page tree stays when another is added', () => {
  const single = '<</Type/Page/MediaBox[0 0 99 99]/Rotate 90>>'
  docs.open('a', fileOf(['<</Type/Catalog/Pages 2 0 R>>', single]))
  OPS.insertBlank(docs, 'a', 0, 9, 9)
  const { pages } = docs.open('a', docs.get('a').save())
  assert.deepEqual(
    pages.map(({ rot }) => rot),
    [0, 1]
  )
})

test('a new object that takes the place of a missing one is saved', () => {
  const damaged = toBytes(plain.replace('/Pages 2 0 R>>', '/Pages 2 0 R/Outlines 8 0 R>>'))
  for (const incremental of [false, true]) {
    docs.open('a', damaged)
    OPS.setBookmarks(docs, 'a', [{ title: 'New' }])
    docs.open('a', docs.get('a').save({ incremental }))
    assert.equal(OPS.bookmarks(docs, 'a')[0]?.title, 'New')
  }
})

for (const [damage, file, words] of DAMAGES)
  test(`a file with ${damage} takes a change`, needs('qpdf', 'pdftotext'), () => {
    const bytes = toBytes(file)
    const { pageCount } = docs.open('a', bytes)
    // As in the program, where most files have been looked through by then.
    while (OPS.checkNextObjects(docs, 'a'));
    assert.deepEqual(docs.get('a').save(), bytes)
    OPS.rotatePages(docs, 'a', [pageCount - 1], 1)
    OPS.setMetadata(docs, 'a', { title: 'New' })
    for (const incremental of [false, true]) {
      const saved = docs.get('a').save({ incremental })
      // What the damaged file begins with stays in an incremental update.
      if (!incremental) judge('qpdf', '--check', saved)
      assert.equal(judge('pdftotext', saved, '-').trim().split(/\s+/).join(' '), words)
      const { pages, metadata } = docs.open('b', saved)
      assert.deepEqual([pages.length, pages.at(-1)!.rot, metadata.title], [pageCount, 1, 'New'])
    }
  })

for (const [damage, file, words] of DAMAGES)
  test(`the pages of a file with ${damage} can be taken over`, async () => {
    const bytes = toBytes(file)
    const { pageCount } = docs.open('a', bytes)
    assert.equal(OPS.sourceInfo(docs, bytes).pageCount, pageCount)
    const texts = () => {
      const { pages } = docs.open('b', docs.get('b').save())
      return OPS.extractText(docs, 'b', [...pages.keys()])
        .join(' ')
        .trim()
        .split(/\s+/)
        .join(' ')
    }
    docs.open('b', FILE)
    OPS.importPages(docs, 'b', bytes, 0)
    assert.equal(texts(), `${words} First Last`)
    OPS.combineAdd(docs, bytes, 'damaged', null)
    OPS.combineAdd(docs, FILE, 'sound', null)
    docs.open('b', OPS.combineFinish(docs, false))
    assert.equal(texts(), `${words} First Last`)
    docs.open(
      'b',
      fileOf([
        '<</Type/Catalog/Pages 2 0 R>>',
        '<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 200 200]>>',
        '<</Type/Page/Parent 2 0 R>>'
      ])
    )
    await OPS.overlayPdf(docs, 'b', [0], { data: bytes })
    assert.equal(texts(), 'First')
  })

test('a small file that lists its page a million times has one', () => {
  const ten = (num: number) => `${num} 0 R `.repeat(10)
  const node = (parent: number, kid: number, count: number) =>
    `<</Type/Pages/Parent ${parent} 0 R/Count ${count}/Kids[${ten(kid)}]>>`
  const tree = [3, 4, 5, 6, 7, 8].map((kid, i) => node(i + 1, kid, 10 ** (6 - i)))
  const page = '<</Type/Page/Parent 7 0 R/MediaBox[0 0 99 99]>>'
  const { pageCount } = docs.open('a', fileOf(['<</Type/Catalog/Pages 2 0 R>>', ...tree, page]))
  assert.equal(pageCount, 1)
  OPS.rotatePages(docs, 'a', [0], 1)
  assert.equal(docs.open('b', docs.get('a').save()).pages[0].rot, 1)
})
