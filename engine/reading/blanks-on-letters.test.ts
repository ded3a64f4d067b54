/*
 * Each test writes a one-page PDF by hand, with blanks as text objects of their own among the
 * words, and compares what OPS.pageText reads with the line as it looks. The cases differ in when
 * the blanks are drawn and how far they reach.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

/** Pieces of a line, each a text object with its place. */
const lineOf = (...pieces: [x: number, text: string][]) =>
  pieces.map(([x, text]) => `1 0 0 1 ${x} 0 Tm [${text}] TJ`)

/**
 * Places follow Helvetica's widths at size 10: "ann" is 16.68 wide and ends at 39.48, just before
 * "@" at 39.5, so the address reads as one word. "now" begins about 2.2 behind "x.org" and stays
 * apart.
 */
const MAIL = lineOf(
  [0, '(Mail )'],
  [22.8, '(ann)'],
  [39.5, '(@)'],
  [49.6, '(x.org)'],
  [74, '(now)']
)
/** From the beginning of a word to its last letter. */
const UNDER = lineOf([22.7, '( ) -1110 ( )'], [39.4, '( ) -450 ( )'], [49.5, '( ) -1660 ( )'])

/**
 * The last case is the counterpart: its blank reaches from 20, where "New" ends, to 22.78, so
 * "York" at 22 covers less than a third of it and the space must stay.
 */
const LINES: [what: string, content: string[], text: string][] = [
  [
    'before each word',
    [MAIL[0], UNDER[0], MAIL[1], UNDER[1], MAIL[2], UNDER[2], MAIL[3], MAIL[4]],
    'Mail ann@x.org now'
  ],
  [
    'behind each word',
    [MAIL[0], MAIL[1], UNDER[0], MAIL[2], UNDER[1], MAIL[3], UNDER[2], MAIL[4]],
    'Mail ann@x.org now'
  ],
  ['behind the line', [...MAIL, ...UNDER], 'Mail ann@x.org now'],
  ['before the line', [...UNDER, ...MAIL], 'Mail ann@x.org now'],
  [
    'as many as fit',
    [MAIL[0], ...lineOf([22.8, '(                  )']), ...MAIL.slice(1)],
    'Mail ann@x.org now'
  ],
  [
    'as many as fit, behind',
    [...MAIL.slice(0, 4), ...lineOf([22.8, '(                  )']), MAIL[4]],
    'Mail ann@x.org now'
  ],
  ['two words', lineOf([0, '(New York)'], [0, '( ) -3500 ( )'], [43, '(, 1)']), 'New York, 1'],
  [
    'words of their own',
    lineOf([0, '(New)'], [0, '( ) -1200 ( )'], [23, '(York)'], [23, '( ) -1400 ( )']),
    'New York'
  ],
  ['a blank of its own', lineOf([0, '(New)'], [20, '( )'], [22, '(York)']), 'New York']
]
// With the quarter turn the line runs up the page, so covering and starting edges are measured on
// the other axis.
for (const [what, content, text] of LINES)
  for (const turn of ['1 0 0 1 50 100', '0 1 -1 0 100 20'])
    test(`blanks on top of letters: ${what}, ${turn[0] === '1' ? 'level' : 'on its side'}`, () => {
      const font = '/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>'
      const file = fileOf([
        '<</Type/Catalog/Pages 2 0 R>>',
        '<</Type/Pages/Count 1/Kids[3 0 R]>>',
        `<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Contents 4 0 R${font}>>`,
        stream(`${turn} cm BT /F 10 Tf ${content.join(' ')} ET`)
      ])
      docs.open('doc', file)
      assert.equal(OPS.pageText(docs, 'doc', 0).chars.join(''), text)
    })
