/*
 * Checks listing, adding, renaming and removing named destinations through OPS, on small PDF files
 * written out by hand. Before each test the shared file is opened as document 'a'; tests that need
 * another name tree open their own file under the same id. Results are read back in two ways: from
 * the lists that OPS returns, and from the saved bytes, searched as text or given to pdfinfo and
 * qpdf. The last tests run one add and delete sequence over several damaged trees.
 */
import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { judge, needs } from '../../tests/judges'
import { fileOf } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()

/** A name tree of two leaves, a destination of PDF 1.1, and links and bookmarks that use them. */
const FILE = fileOf([
  '<</Type/Catalog/Pages 2 0 R/Dests 12 0 R/Names<</Dests 5 0 R>>/Outlines 8 0 R/OpenAction<</S/GoTo/D(b)>>>>',
  '<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 200 300]>>',
  '<</Type/Page/Parent 2 0 R/Annots[10 0 R 11 0 R 13 0 R]>>',
  '<</Type/Page/Parent 2 0 R>>',
  '<</Kids[6 0 R 7 0 R]>>',
  '<</Limits[(a)(b)]/Names[(a)[3 0 R/FitR 1 2 3 4](b)<</D[4 0 R/XYZ 5 250 2]>>]>>',
  '<</Limits[(m)(m)]/Names[(m)[4 0 R/FitH 90]]>>',
  '<</First 9 0 R/Last 9 0 R/Count 1>>',
  '<</Title(x)/Parent 8 0 R/Dest(b)>>',
  '<</Type/Annot/Subtype/Link/Rect[0 0 9 9]/Dest<62>>>',
  '<</Type/Annot/Subtype/Link/Rect[0 0 9 9]/A<</S/GoToR/F(other.pdf)/D(b)>>>>',
  '<</old[3 0 R/Fit]>>',
  '<</Type/Annot/Subtype/Link/Rect[0 0 9 9]/A<</S/GoTo/D/old>>>>'
])

// Each test starts from a copy of its own, so nothing done to that buffer can change FILE, which a
// later test takes apart again.
beforeEach(() => docs.open('a', FILE.slice()))
const names = () => OPS.namedDests(docs, 'a').map(({ name }) => name)
const saved = () => OPS.save(docs, 'a')

// The four cover different kinds: FitR 1 2 3 4 has its left edge first and its top last, so x is 1
// and y is 4; FitH has only a top; Fit has neither. The one called b is wrapped in a dictionary
// with a D entry.
test('places are listed with their page and corner', () => {
  assert.deepEqual(OPS.namedDests(docs, 'a'), [
    { name: 'a', page: 0, x: 1, y: 4 },
    { name: 'b', page: 1, x: 5, y: 250 },
    { name: 'm', page: 1, x: null, y: 90 },
    { name: 'old', page: 0, x: null, y: null }
  ])
})

test(
  'a new place leaves the others as they are, and other readers find it',
  needs('pdfinfo'),
  () => {
    // The names fall in different spots of the tree: c between the limits of the two leaves, A
    // before the first key because capitals have lower bytes, zz after the last key, and Ä outside
    // ASCII.
    for (const name of ['c', 'Ä', 'A', 'zz'])
      OPS.addNamedDest(docs, 'a', name, { page: 0, x: null, y: 77 })
    const list = judge('pdfinfo', '-dests', saved())
    for (const line of [
      /1 \[ XYZ null +77 null +\] "c"/,
      /1 \[ XYZ null +77 null +\] "Ä"/,
      /1 \[ FitR .*"a"/,
      /2 \[ XYZ +5 +250 2.00 .*"b"/
    ])
      assert.match(list, line)
    // This name stands in the catalog's old Dests dictionary and not in the name tree, so a name
    // has to be free in both.
    assert.throws(
      () => OPS.addNamedDest(docs, 'a', 'old', { page: 0, x: null, y: 1 }),
      /already a named place called old/
    )
  }
)

test(
  'the keys stay in the order of their bytes, also in a tree that had none',
  needs('qpdf'),
  () => {
    // The keys are out of order and the root has no leaves, so an insertion that trusted the order
    // would put the new key in the wrong spot.
    const tree = '<</Names[(m)[4 0 R/Fit](b)[4 0 R/Fit](a)[3 0 R/Fit]]>>'
    // Splitting at the start and end marks of the objects leaves the bodies at the odd indexes,
    // with the header and the gaps at the even ones. Latin-1 turns each byte into one character.
    const objects = new TextDecoder('latin1').decode(FILE).split(/\d+ 0 obj\n|\nendobj\n/)
    const bodies = objects.filter((_, i) => i % 2)
    // Index 4 is the fifth body, object 5, which is the root of the name tree.
    docs.open('a', fileOf(bodies.with(4, tree)))
    OPS.addNamedDest(docs, 'a', 'é', { page: 0, x: null, y: 77 })
    OPS.addNamedDest(docs, 'a', 'c', { page: 0, x: null, y: 77 })
    const json = JSON.parse(judge('qpdf', '--json=2', '--json-key=qpdf', saved())).qpdf[1]
    const root = json['obj:5 0 R'].value
    const keys = root['/Names'].filter((item: unknown) => typeof item === 'string')
    // qpdf puts u: before text strings. é comes last because its bytes are higher than those of
    // any ASCII letter.
    assert.deepEqual(keys, ['u:a', 'u:b', 'u:c', 'u:m', 'u:é'])
  }
)

test('a new name reaches links, bookmarks and the opening view, not links to other files', () => {
  OPS.renameNamedDest(docs, 'a', 'b', 'q')
  // This one moves from the old dictionary, where its key is the name /old, into the tree, where
  // keys are strings. The link that says /D/old has to change its kind of value too.
  OPS.renameNamedDest(docs, 'a', 'old', 'new')
  assert.deepEqual(names(), ['a', 'm', 'new', 'q'])
  const text = new TextDecoder('latin1').decode(saved())
  // The new name is counted in its hexadecimal form, <71>. The one /D(b) that remains belongs to
  // the GoToR link, whose b is a place in other.pdf.
  const [q, b] = [/<71>/g, /\/D ?(?:\(b\)|<62>)/g].map(name => text.match(name)?.length)
  // The key, its node's limit, the bookmark, the link and the opening view.
  assert.deepEqual([q, b], [5, 1])
  // One entry for each link on the first page: the renamed b still leads to page index 1, the link
  // to another file has no page here, and the renamed old leads to index 0.
  const led = OPS.annots(docs, 'a', 0).map(({ target }) => JSON.stringify(target) ?? '')
  assert.deepEqual(
    led.map(target => /"pageIndex":(\d)/.exec(target)?.[1]),
    ['1', undefined, '0']
  )
  assert.throws(() => OPS.renameNamedDest(docs, 'a', 'q', 'm'), /already/)
})

test('removing the last places removes their tree', () => {
  // Removing m first empties a whole leaf while the other still has keys; old is the one that
  // lives outside the tree.
  for (const name of ['m', 'a', 'b', 'old']) OPS.removeNamedDest(docs, 'a', name)
  assert.deepEqual(names(), [])
  assert.doesNotMatch(new TextDecoder('latin1').decode(saved()), /\/Names ?<<[^>]*\/Dests/)
})

/**
 * The first node becomes object 5 and the leaves follow from 6, so 5 0 R among the Kids of the
 * first case is the root itself. The wrong limits (a)(a) cover neither b nor d.
 */
const DAMAGED: [name: string, root: string, ...leaves: string[]][] = [
  ['goes in circles', '<</Kids[5 0 R 6 0 R]>>', '<</Names[(b)[4 0 R/Fit](d)[4 0 R/Fit]]>>'],
  [
    'states wrong limits',
    '<</Kids[6 0 R 7 0 R]>>',
    '<</Names[(b)[4 0 R/Fit]]/Limits[(a)(a)]>>',
    '<</Names[(d)[4 0 R/Fit]]/Limits[(a)(a)]>>'
  ],
  ['has a name twice', '<</Names[(b)[3 0 R/Fit](b)[4 0 R/Fit](d)[4 0 R/Fit]]>>']
]

for (const [name, ...nodes] of DAMAGED)
  test(`a place can be added and deleted in a name tree that ${name}`, () => {
    const pages = ['<</Type/Page/Parent 2 0 R>>', '<</Type/Page/Parent 2 0 R>>']
    const catalog = '<</Type/Catalog/Pages 2 0 R/Names<</Dests 5 0 R>>>>'
    const tree = '<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 200 300]>>'
    docs.open('a', fileOf([catalog, tree, ...pages, ...nodes]))
    OPS.addNamedDest(docs, 'a', 'c', { page: 0, x: null, y: 1 })
    assert.deepEqual(names(), ['b', 'c', 'd'])
    // Where b is there twice, both have to go, or the second would turn up in the list again.
    OPS.removeNamedDest(docs, 'a', 'b')
    assert.deepEqual(names(), ['c', 'd'])
  })
