/*
 * Checks how the structure tree is listed and changed, on a small handwritten PDF. Each test opens
 * that file afresh under the same name, reads parts or figures, and in the later tests feeds their
 * refs and moves back into changeStructure before reading again.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { judgeBytes, needs } from '../../tests/judges'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()

const WORDS = ['Title', 'See ', 'this', 'One', 'Two', 'Next', 'Art']
/**
 * The MCID is the word's index in WORDS, so the K entries of FILE refer to these positions.
 * Baselines fall by 20: Title is at 170 on a page 200 high, Two at 90.
 */
const shown = WORDS.map(
  (word, mcid) => `/X <</MCID ${mcid}>> BDC 1 0 0 1 10 ${170 - 20 * mcid} Tm (${word}) Tj EMC`
)
const page = (contents: string) =>
  `<</Type/Page/Parent 2 0 R/Contents ${contents}/Resources<</Font<</F 5 0 R>>>>>>`

/** Two pages with the same content. Some elements lie within others, and one goes on over both pages. */
const FILE = fileOf([
  '<</Type/Catalog/Pages 2 0 R/StructTreeRoot 7 0 R/MarkInfo<</Marked true>>>>',
  '<</Type/Pages/Count 2/Kids[3 0 R 6 0 R]/MediaBox[0 0 200 200]>>',
  page('4 0 R'),
  stream(`BT /F 12 Tf ${shown.join(' ')} ET`),
  '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
  page('4 0 R'),
  '<</Type/StructTreeRoot/K 8 0 R/RoleMap<</Top/Head/Head/H1>>>>',
  `<</S/Document/Pg 3 0 R/K[
    <</S/Top/K 0>>
    <</S/P/K[1 <</S/Link/K 2>>]>>
    9 0 R
    <</S/P/K[5 <</Type/MCR/Pg 6 0 R/MCID 5>> <</S/Link/K<</S/Figure/Pg 6 0 R/Alt(Badge)>>>>]>>
    <</S/Figure/Pg 6 0 R/K 6/Alt(A \\(red\\) dot)>>
    8 0 R
  ]>>`,
  '<</S/L/K[<</S/LI/K[<</S/LBody/K 3>>]>> 10 0 R]>>',
  '<</S/LI/K<</S/LBody/K 4>>>>'
])

const partsOn = (number: number) =>
  OPS.pageParts(docs, 'a', number)!.map(({ s, text, alt }) => `${s} ${alt || text}`)

// Top reaches H1 through two role mappings, and the link's text joins its paragraph. Next has
// content on both pages, so it is listed twice. The root element also names itself as a kid, which
// must not repeat the list.
test('a page lists its parts in reading order', () => {
  docs.open('a', FILE)
  const first = ['H1 Title', 'P See this', 'LBody One', 'LBody Two', 'P Next']
  assert.deepEqual(partsOn(0), first)
  assert.deepEqual(partsOn(1), ['P Next', 'Figure Badge', 'Figure A (red) dot'])
  const [title] = OPS.pageParts(docs, 'a', 0)!
  assert.equal(title.earlier, null)
  assert.ok(title.box!.y < 40 && title.box!.h < 20)
  docs.open(
    'a',
    fileOf(['<</Type/Catalog/Pages 2 0 R>>', '<</Type/Pages/Count 1/Kids[3 0 R]>>', page('[]')])
  )
  assert.equal(OPS.pageParts(docs, 'a', 0), null)
})

// Parts are looked up again before each change, because the ref of an element without its own
// object contains its index among its siblings, which a move alters. Moving Two carries its whole
// list item, by -1. The ref 99 0 R is not in the tree, so that change is skipped while the move
// still happens. A blank description removes the entry.
test('parts change their kind and description, and move past what the page shows', () => {
  docs.open('a', FILE)
  const part = (text: string) => OPS.pageParts(docs, 'a', 0)!.find(one => one.text === text)!
  OPS.changeStructure(docs, 'a', [{ ref: part('See this').ref, s: 'H2' }], [part('Two').earlier!])
  const changed = ['H1 Title', 'H2 See this', 'LBody Two', 'LBody One', 'P Next']
  assert.deepEqual(partsOn(0), changed)
  OPS.changeStructure(docs, 'a', [{ ref: '99 0 R', s: 'P' }], [part('Title').later!])
  assert.deepEqual(partsOn(0).slice(0, 2), ['H2 See this', 'H1 Title'])
  const [badge, picture] = OPS.figures(docs, 'a')
  assert.deepEqual([badge.alt, picture.page, picture.alt], ['Badge', 1, 'A (red) dot'])
  OPS.changeStructure(docs, 'a', [{ ref: picture.ref, alt: ' Zoë’s dot ' }], [])
  assert.equal(OPS.figures(docs, 'a')[1].alt, 'Zoë’s dot')
  OPS.changeStructure(docs, 'a', [{ ref: picture.ref, alt: ' ' }], [])
  assert.equal(OPS.figures(docs, 'a')[1].alt, '')
})

// The new description is read from the saved bytes, opened with the same password, so both reading
// and writing of strings are covered.
test('descriptions in an encrypted file are readable, and stay so', needs('qpdf'), () => {
  const options = ['--encrypt', 'u', 'o', '128', '--use-aes=y', '--']
  docs.open('a', new Uint8Array(judgeBytes('qpdf', ...options, FILE, '-')), 'u')
  const [, { ref, alt }] = OPS.figures(docs, 'a')
  assert.equal(alt, 'A (red) dot')
  OPS.changeStructure(docs, 'a', [{ ref, alt: 'Blue' }], [])
  docs.open('b', docs.get('a').save(), 'u')
  assert.equal(OPS.figures(docs, 'b')[1].alt, 'Blue')
})
