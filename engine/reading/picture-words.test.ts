/*
 * Draws pictures pixel by pixel, puts each on a page that also has real text, and checks whether
 * the page is reported as having words in a picture. Rows of letters count in dark or light ink; a
 * few letters, mere specks, or words that invisible text already covers don't.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

const [WIDTH, HEIGHT] = [240, 60]

type Tone = (x: number, y: number) => number

/** Letters of 8 by 12 pixels, 11 apart, that all look like an H. */
const lettersOf =
  (count: number, ink: number, paper: number): Tone =>
  (x, y) => {
    // The first letter begins at x = 10, and 11 pixels later the next. Of 19, the last ends at
    // 216, within the width of 240.
    const [nth, column, row] = [Math.floor((x - 10) / 11), (x - 10) % 11, y - 20]
    const isIn = nth >= 0 && nth < count && column < 8 && row >= 0 && row < 12
    return isIn && (column < 2 || column > 5 || row === 6) ? ink : paper
  }

/** Specks of any size and place. */
const photo: Tone = (x, y) =>
  128 + 100 * Math.sin(x * 0.7 + 3 * Math.sin(y * 0.4)) * Math.cos(y * 0.9 + x * 0.13)

/** A page with a line of text, and a picture of 120 by 30 points with something over it. */
function pageWith(tone: Tone, over = ''): Uint8Array {
  // Row by row from the top, two hex digits for each pixel; without the padding, a tone below 16
  // would shift all that follow.
  const pixels = Array.from({ length: WIDTH * HEIGHT }, (_, i) =>
    Math.round(tone(i % WIDTH, Math.floor(i / WIDTH)))
      .toString(16)
      .padStart(2, '0')
  )
  const size = `/Width ${WIDTH}/Height ${HEIGHT}/ColorSpace/DeviceGray/BitsPerComponent 8`
  const image = stream(`${pixels.join('')}>`, `/Subtype/Image${size}/Filter/ASCIIHexDecode`)
  return fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Contents 4 0 R/Resources<</XObject<</I 5 0 R>>/Font<</F 6 0 R>>>>>>',
    stream(`q 120 0 0 30 20 150 cm /I Do Q BT /F 10 Tf 20 100 Td (Dear customer) Tj ET ${over}`),
    image,
    '<</Type/Font/Subtype/Type1/BaseFont/Courier>>'
  ])
}

/**
 * Nineteen letters pass the least number for a row, ten, and five don't. In the last case, render
 * mode 3 draws invisible text over the picture.
 */
const CASES: [string, Uint8Array, boolean][] = [
  ['a letterhead', pageWith(lettersOf(19, 20, 240)), true],
  ['white words on a dark ground', pageWith(lettersOf(19, 250, 60)), true],
  ['a logo', pageWith(lettersOf(5, 20, 240)), false],
  ['a photo', pageWith(photo), false],
  [
    'words that were recognized',
    pageWith(lettersOf(19, 20, 240), 'BT 3 Tr /F 10 Tf 25 164 Td (HHHHHHHHHHHHHHHHHHH) Tj ET'),
    false
  ]
]

for (const [what, file, hasWords] of CASES)
  test(`a picture of ${what} ${hasWords ? 'has words that no search finds' : 'has nothing to search'}`, () => {
    docs.open('doc', file)
    assert.deepEqual(OPS.pagesWithPictureWords(docs, 'doc', [0]), hasWords ? [0] : [])
  })
