/*
 * Checks when a scanned page is reported as showing words that its invisible text layer lacks.
 * Pixel functions draw rows of letters, and scanOf turns them and the recognized words into a PDF
 * of one page. SCANS pairs each such file with the expected answer, and the loop at the end makes
 * a test of each pair. All tests share one set of documents, which is closed after the last.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

/** A scan of 200 by 100 points, with two pixels for each. */
const [WIDTH, HEIGHT] = [400, 200]

type IsInk = (x: number, y: number) => boolean

/** Small letters of 10 by 12 pixels in cells of 12, each third one taller. */
const line =
  (left: number, top: number, count: number): IsInk =>
  (x, y) => {
    // Left of the line, the column is negative and so passes column < 10; only nth >= 0 rules
    // these pixels out. With left = 20, x = 19 gives -1 for both.
    const [nth, column, row] = [Math.floor((x - left) / 12), (x - left) % 12, y - top]
    const head = nth % 3 ? 0 : -6
    const isIn = nth >= 0 && nth < count && column < 10 && row >= head && row < 12
    return isIn && (column < 3 || column > 6 || row === 6)
  }

const onItsSide =
  (drawn: IsInk): IsInk =>
  (x, y) =>
    drawn(y, x)
const dots: IsInk = (x, y) => x > 40 && x < 160 && y > 120 && y < 130 && x % 20 < 10

/** In Courier, a character is as wide as a cell of the line. `text` is what recognition read. */
function scanOf(shown: IsInk[], text: [words: string, x: number, y: number][]): Uint8Array {
  const pixels = Array.from({ length: WIDTH * HEIGHT }, (_, i) =>
    shown.some(isInk => isInk(i % WIDTH, Math.floor(i / WIDTH))) ? '10' : 'f0'
  )
  const size = `/Width ${WIDTH}/Height ${HEIGHT}/ColorSpace/DeviceGray/BitsPerComponent 8`
  const layer = text.map(([words, x, y]) => `1 0 0 1 ${x} ${y} Tm (${words}) Tj`).join(' ')
  return fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Resources<</XObject<</I 5 0 R>>/Font<</F 6 0 R>>>>>>',
    stream(`q 200 0 0 100 0 0 cm /I Do Q BT 3 Tr /F 10 Tf ${layer} ET`),
    stream(`${pixels.join('')}>`, `/Subtype/Image${size}/Filter/ASCIIHexDecode`),
    '<</Type/Font/Subtype/Type1/BaseFont/Courier>>'
  ])
}

const words = line(20, 40, 24)
/**
 * This lies right on the ink: x = 10 points is pixel 20, where the line begins, and y = 74 is (100
 * - 74) * 2 = 52 pixels from the top, where its letters end.
 */
const read: [string, number, number] = ['Hanna hannah hannah Hanna', 10, 74]

/**
 * Spaces account for no ink, so the lone h, the 19th character, covers one cell and leaves those
 * around it unread. Where nothing was read there is no text layer, and the answer is false
 * whatever the ink shows.
 */
const SCANS: [what: string, file: Uint8Array, isUnread: boolean][] = [
  ['all words were read', scanOf([words], [read]), false],
  [
    'the layer lies half a line too low',
    scanOf([words], [['Hanna hannah hannah Hanna', 10, 69]]),
    false
  ],
  ['a word was passed over', scanOf([words], [['Hanna hannah', 10, 74]]), true],
  ['a word was read as its last letter', scanOf([words], [['Hanna hannah      h', 10, 74]]), true],
  ['text on its side was passed over', scanOf([words, onItsSide(line(80, 300, 8))], [read]), true],
  ['there are three letters of a logo', scanOf([words, line(20, 120, 3)], [read]), false],
  ['there is a row of dots', scanOf([words, dots], [read]), false],
  ['nothing was read', scanOf([words], []), false]
]

for (const [what, file, isUnread] of SCANS)
  test(`a scan on which ${what} ${isUnread ? 'shows words that no search finds' : 'has no words beside its text'}`, () => {
    docs.open('doc', file)
    assert.equal(OPS.hasUnreadWords(docs, 'doc', 0), isUnread)
  })
