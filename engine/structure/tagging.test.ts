/*
 * Runs OPS.tagDocument on small PDFs written by hand and checks the outcome from outside:
 * poppler's pdfinfo lists the structure and qpdf checks or decrypts the file. Some tests also
 * compare the engine's own rendering before and after, which must not change by a pixel. The
 * layout blocks are given as plain boxes, placed so that a text's baseline falls inside the one
 * meant for it. The tests share one set of documents and the id 'a', so each opens its own file
 * first and none may run alongside another.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { judge, judgeBytes, needs } from '../../tests/judges'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { TagBlock } from './structure-types'

const docs = await startDocuments()

const FONT = '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>'

/** One page of 200 by 200 points with this content; `others` are numbered from 6. */
const pageOf = (content: string, entries = '', others: string[] = []) =>
  fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 200 200]>>',
    `<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F 5 0 R>>/Properties<</L 6 0 R>>>>${entries}>>`,
    stream(content),
    FONT,
    '<</Type/OCG/Name(Layer)>>',
    ...others
  ])

const block = (tag: TagBlock['tag'], x: number, y: number, w: number, h: number): TagBlock => ({
  tag,
  x,
  y,
  w,
  h
})

/** The structure as poppler reads it, a line for each element or text. */
const structureOf = (bytes: Uint8Array) =>
  judge('pdfinfo', '-struct-text', bytes)
    .split('\n')
    .map(line => line.trim().replace(/ \((block|inline)\)$/, ''))
    .filter(Boolean)

const rendering = () => OPS.render(docs, 'a', 0, { scale: 2 }).data

const HEADING = block('H1', 10, 10, 100, 20)
/**
 * Blocks count y from the top, content streams from the bottom. On a page 200 points high this box
 * covers 120 to 160 in the stream, so baselines 145 and 130 fall in it, while 175 falls in
 * HEADING.
 */
const TEXT = block('P', 10, 40, 100, 40)
/**
 * The structure is what pdfinfo should list below Document. A block that gets no text leaves no
 * element, so H1 is missing from most cases; text outside both blocks, such as the one at baseline
 * 45, gets a P of its own.
 */
const CASES: [name: string, content: string, structure: string[]][] = [
  [
    'a text object that holds two paragraphs',
    'BT /F 12 Tf 10 175 Td (Top) Tj 0 -30 Td (one ) Tj (two) Tj ET BT /F 12 Tf 10 130 Td (three) Tj ET',
    ['H1', '"Top"', 'P', '"one two"', '"three"']
  ],
  [
    'text that the next line operators position',
    'BT /F 12 Tf 14 TL 10 175 Td (Top) Tj 0 -16 Td (one) \' 2 1 (two) " ET',
    ['H1', '"Top"', 'P', '"onetwo"']
  ],
  [
    'text in a layer, with a rule',
    '/OC /L BDC q 0 0 1 rg BT /F 12 Tf 10 145 Td (seen) Tj ET 10 140 m 90 140 l S Q EMC',
    ['P', '"seen"']
  ],
  [
    'old tags, of which only the replacement text stays',
    '/P <</MCID 0>> BDC /Span <</MCID 1/ActualText(x)>> BDC BT /F 12 Tf 10 145 Td (y) Tj ET EMC EMC',
    ['P', '"y"']
  ],
  [
    'text that was edited before',
    'BT /F 12 Tf 10 145 Td /Span <</TCVellumora (line a 0 0)>> BDC (one ) Tj EMC (two) Tj ET',
    ['P', '"one two"']
  ],
  [
    'artifacts, and text at the foot of a q that never ends',
    '/Artifact BMC BT /F 12 Tf 10 175 Td (Head) Tj ET EMC q q 1 0 0 rg BT /F 12 Tf 10 145 Td (on) Tj ET',
    ['P', '"on"']
  ],
  [
    'text that the layout analysis did not find, and blanks',
    'BT /F 12 Tf 10 145 Td (known) Tj 0 -100 Td (new) Tj 0 -20 Td ( ) Tj ET',
    ['P', '"known"', 'P', '"new"']
  ]
]

for (const [name, content, structure] of CASES)
  test(`${name}: tagged, and drawn as before`, needs('pdfinfo', 'qpdf'), async () => {
    docs.open('a', pageOf(content))
    const before = rendering()
    await OPS.tagDocument(docs, 'a', [[HEADING, TEXT]])
    assert.deepEqual(rendering(), before)
    const bytes = docs.get('a').save()
    assert.deepEqual(structureOf(bytes), ['Document', ...structure])
    judge('qpdf', '--check', bytes)
    // Tagging again makes the same of it.
    docs.open('a', bytes)
    await OPS.tagDocument(docs, 'a', [[HEADING, TEXT]])
    assert.deepEqual(structureOf(docs.get('a').save()), ['Document', ...structure])
  })

test(
  'a table row that is one operation gets a cell for each of its texts',
  needs('pdfinfo'),
  async () => {
    // Numbers in TJ are thousandths of the font size, and negative ones move right: -3000 at 12
    // points is a gap of 36, so "two" starts near x 66, in the second cell. The -20 is only 0.24
    // points and keeps "!" with "two"; -2000 and -1000 add up to 36 again.
    docs.open('a', pageOf('BT /F 12 Tf 10 145 Td [(one)-3000(two)-20(!)-2000 -1000(3)] TJ ET'))
    const before = rendering()
    const cells = [10, 60, 120].map((x, i) => ({
      ...{ x, y: 40, w: 50, h: 20, rowSpan: 1 },
      heading: i === 0,
      colSpan: i + 1
    }))
    await OPS.tagDocument(docs, 'a', [[{ ...block('Table', 10, 40, 170, 20), rows: [cells] }]])
    assert.deepEqual(rendering(), before)
    assert.deepEqual(structureOf(docs.get('a').save()), [
      ...['Document', 'Table', 'TR', 'TH:', '/Scope /Column', '"one"'],
      ...['TD:', '/ColSpan 2', '"two!"', 'TD:', '/ColSpan 3', '"3"']
    ])
  }
)

/**
 * These become objects 7, 8 and 9. None of the old keys may survive: 0 would name the page's own
 * entry in the new parent tree, and 7 no entry at all.
 */
const ANNOTS = [
  '<</Type/Annot/Subtype/Link/Rect[38 140 60 160]/StructParent 0>>',
  '<</Type/Annot/Subtype/Widget/FT/Tx/T(f)/Rect[120 140 190 160]/StructParent 7>>',
  '<</Type/Annot/Subtype/Square/Rect[0 0 9 9]/StructParent 0>>'
]

test('links and fields take their place in the text', needs('pdfinfo'), async () => {
  // The texts start at x 10, 38 and 60, so the link's rectangle from 38 to 60 covers just "this".
  const content = 'BT /F 12 Tf 10 145 Td (See ) Tj 28 0 Td (this) Tj 22 0 Td ( now) Tj ET'
  docs.open('a', pageOf(content, '/Annots[7 0 R 8 0 R 9 0 R]', ANNOTS))
  // Nothing lies in the LBody block, so no list is expected. The field is to the right of TEXT and
  // gets a P of its own.
  const blocks = [TEXT, block('LBody', 10, 90, 100, 20)]
  await OPS.tagDocument(docs, 'a', [blocks])
  const bytes = docs.get('a').save()
  assert.deepEqual(structureOf(bytes), [
    ...['Document', 'P', '"See "', 'Link', '"this"', 'Object 7 0', '" now"'],
    ...['P', 'Form', 'Object 8 0']
  ])
  const text = new TextDecoder('latin1').decode(bytes)
  // With one page, key 0 is the page's and the link and the field go on with 1 and 2; the square
  // is left without a key.
  assert.deepEqual(text.match(/\/StructParents? \d+/g)?.sort(), [
    ...['/StructParent 1', '/StructParent 2', '/StructParents 0']
  ])
})

test('a signed or encrypted file stays one', needs('qpdf', 'pdfinfo'), async () => {
  const plain = pageOf('BT /F 12 Tf 10 145 Td (one) Tj ET')
  const options = ['--encrypt', 'u', 'o', '256', '--']
  const locked = new Uint8Array(judgeBytes('qpdf', ...options, plain, '-'))
  docs.open('a', locked, 'u')
  await OPS.tagDocument(docs, 'a', [[TEXT]])
  const bytes = docs.get('a').save({ incremental: true })
  // An incremental save only appends. A signature covers bytes of the file as it was, so these
  // must still stand unchanged at the start.
  assert.deepEqual(bytes.subarray(0, locked.length), locked)
  const open = new Uint8Array(judgeBytes('qpdf', '--password=u', '--decrypt', bytes, '-'))
  assert.deepEqual(structureOf(open), ['Document', 'P', '"one"'])
})
