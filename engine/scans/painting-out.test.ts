import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { judge, needs } from '../../tests/judges'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { openHost } from '../testing'
import { setGlyphlessFont } from '../text/text-layer'
import type { Rect } from '../types'

setGlyphlessFont(readFileSync('fonts/GlyphLess.ttf'))

const SIDE = 120
/** Two blots of ink, one point apart, on an image that has a pixel for each point of its page. */
const FIRST = { x: 20, y: 20, w: 40, h: 20 }
const SECOND = { x: 61, y: 20, w: 30, h: 20 }
const isInk = (at: number) => {
  const [column, row] = [at % SIDE, Math.floor(at / SIDE)]
  return [FIRST, SECOND].some(
    ({ x, y, w, h }) => column >= x && column < x + w && row >= y && row < y + h
  )
}

function image(samples: string, entries: string, side = SIDE): string {
  return stream(
    `${samples}>`,
    `/Subtype/Image/Width ${side}/Height ${side}/Filter/ASCIIHexDecode${entries}`
  )
}
const GRAY = '/ColorSpace/DeviceGray/BitsPerComponent 8'
const blots = (ink: string, paper: string) =>
  Array.from({ length: SIDE * SIDE }, (_, at) => (isInk(at) ? ink : paper)).join('')
const asBits = (digits: string) =>
  digits.replace(/..../g, four => Number.parseInt(four, 2).toString(16))

/** Two pages that show the same XObject, object 6. */
function pdf(xobjects: string[], matrix = '120 0 0 120 0 0'): Uint8Array {
  const page =
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 120 120]/Contents 5 0 R/Resources<</XObject<</X 6 0 R>>>>>>'
  return fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2>>',
    page,
    page,
    stream(`q ${matrix} cm /X Do Q`),
    ...xobjects
  ])
}

const scan = image(blots('00', 'e0'), GRAY)
const inForm = stream('/I Do', '/Subtype/Form/BBox[0 0 1 1]/Resources<</XObject<</I 7 0 R>>>>')
const quarterTurned = ({ x, y, w, h }: Rect) => ({ x: SIDE - y - h, y: x, w: h, h: w })

const CASES: [string, Uint8Array, paper: number, place?: (box: Rect) => Rect][] = [
  ['a grey scan', pdf([scan]), 0xe0],
  ['light words on dark', pdf([image(blots('ff', '20'), GRAY)]), 0x20],
  ['a turned scan', pdf([scan], '0 -120 120 0 0 120'), 0xe0, quarterTurned],
  ['a scan in a form XObject', pdf([inForm, scan]), 0xe0],
  ['a stencil mask', pdf([image(asBits(blots('0', '1')), '/ImageMask true')]), 0xff],
  [
    'the ink layer of a layered scan',
    pdf([image('00'.repeat(4), `${GRAY}/SMask 7 0 R`, 2), image(blots('ff', '00'), GRAY)]),
    0xff
  ]
]

for (const [name, bytes, paper, place = (box: Rect) => box] of CASES)
  test(`${name} loses one word, on one page`, async () => {
    const host = await openHost()
    host.open('doc', bytes)
    const grays = (page: number, box: Rect) => {
      const { data } = OPS.render(host, 'doc', page, { scale: 1, rect: place(box) })
      return [...new Set(data.filter((_, at) => at % 4 === 0))]
    }
    const ink = grays(0, FIRST)
    const offPage = { ...FIRST, x: 500 }
    const words = [place(FIRST), offPage]
    const { pictures, inks } = await OPS.paintOut(host, 'doc', 0, words, [place(SECOND)])
    assert.deepEqual(inks, [[ink[0], ink[0], ink[0]], null])
    OPS.putRecognized(host, 'doc', [{ page: 0, hasHidden: false, text: [], pictures }])
    assert.deepEqual([grays(0, FIRST), grays(0, SECOND), grays(1, FIRST)], [[paper], ink, ink])
  })

test(
  'typed and invisible text stand in reading order, with all their glyphs',
  needs('pdftotext'),
  async () => {
    const host = await openHost()
    host.open('doc', pdf([scan]))
    OPS.addOcrText(host, 'doc', 0, [{ ...FIRST, text: 'earlier' }])
    const typeface = { font: 'Helvetica', embed: true }
    assert.deepEqual(OPS.canType(host, typeface, ['Жук', '\u{13000}']), [true, false])
    const run = { y: 80, width: 25, size: 10, angle: 0, color: '#000000' }
    const text = [
      { ...run, x: 5, text: 'one' },
      { x: 40, y: 72, w: 25, h: 10, text: 'two' },
      { ...run, x: 75, text: '“Жук”' }
    ]
    const { hasHidden } = OPS.pageWriting(host, 'doc', 0)
    OPS.putRecognized(host, 'doc', [{ page: 0, hasHidden, text, typeface }])
    const read = judge('pdftotext', '-raw', OPS.save(host, 'doc', {}), '-')
    assert.deepEqual(read.trim().split(/\s+/), ['one', 'two', '“Жук”'])
    assert.equal(
      OPS.pageWriting(host, 'doc', 0)
        .shown.map(char => char.text)
        .join(''),
      'one“Жук”'
    )
  }
)
