/*
 * Lays recognised words over pages through OPS, then reads them back by extraction, search,
 * rendering and object lists, mostly after saving and reopening. The documents lie in one shared
 * set, where a test puts a new one under the id it uses. The glyphless font is module state: the
 * first test needs it unset before setting it, and the tests on corrections and tables rely on an
 * earlier one having set it, so their order matters.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { after, test } from 'node:test'
import { makePdf } from '../../tests/pdf'
import { makePng } from '../../tests/picture-files'
import { withPage } from '../content/page-edit'
import { OPS } from '../ops'
import { findFont, startDocuments, untagged } from '../testing'
import { dropHiddenText, setGlyphlessFont } from './text-layer'

const docs = await startDocuments()
after(() => docs.closeAll())

/**
 * The page is turned and its crop box starts off the origin, so that mistakes in converting
 * coordinates show. The picture covers the crop box exactly.
 */
const SCAN = await makePdf([{ rotate: 90, crop: [50, 60, 400, 300] }], async doc => {
  const picture = await doc.embedPng(makePng(20, 20, () => [250, 250, 250]))
  doc.getPage(0).drawImage(picture, { x: 50, y: 60, width: 400, height: 300 })
})
const reopen = () => docs.open('doc', docs.get('doc').save())
const text = () => OPS.extractText(docs, 'doc', [0])[0].trim()
/**
 * Without a baseline, baselineIn derives one from this box: for x 50 it starts at (50, 108), is 40
 * long and has size 9.
 */
const word = (text: string, x: number) => ({ text, x, y: 100, w: 40, h: 10 })

test('words are laid over a scan once there is a font for them', () => {
  docs.open('doc', SCAN)
  assert.throws(() => OPS.addOcrText(docs, 'doc', 0, [word('a', 50)]), {
    message: 'The text-layer font is missing.'
  })
  setGlyphlessFont(readFileSync('fonts/GlyphLess.ttf'))
  assert.deepEqual(OPS.needsOcr(docs, 'doc', 0), { chars: 0, images: 1 })
  const before = OPS.render(docs, 'doc', 0, { scale: 1 })
  // Two of these four can be laid: the blank is empty once its whitespace is stripped, and the box
  // without height is dropped.
  const words = [
    word('Ωμ', 50),
    word(' ', 100),
    { ...word('flat', 100), h: 0 },
    { ...word('שלום', 50), y: 130 }
  ]
  assert.equal(OPS.addOcrText(docs, 'doc', 0, words), 2)
  reopen()
  assert.deepEqual(text().split(/\s+/), ['Ωμ', 'שלום'])
  assert.deepEqual(OPS.render(docs, 'doc', 0, { scale: 1 }).data, before.data)
  // The word is stretched by 40 / (2 × 0.5 × 9), about 4.44, so that its two half-em glyphs fill
  // the 40 points of the box.
  const [{ rects }] = OPS.search(docs, 'doc', 0, 'Ωμ', 0)
  const { x, y, w, h } = rects[0]
  assert.ok(Math.abs(x - 50) < 1 && Math.abs(w - 40) < 4, `${x} ${w}`)
  assert.ok(y > 97 && y + h < 113, `${y} ${h}`)
})

test('an address that recognition parted where there is no blank is one word', () => {
  setGlyphlessFont(readFileSync('fonts/GlyphLess.ttf'))
  for (const angle of [0, 90]) {
    docs.open('doc', SCAN)
    const at = (x: number) =>
      angle ? { x: 100, y: 240 - x, w: 10, h: 40, angle } : { x, y: 100, w: 40, h: 10 }
    // At either angle the gap before the "@" is 1 point at size 9, or 0.11 em, and the one before
    // "Leeds" is 3 points, or 0.33 em. Only the second lies between plain words and sets the
    // measure: gaps under 0.45 × 0.33 = 0.15 em join, so the first word is stretched by 1 point to
    // meet its rest.
    const words = [
      { text: 'ann.lee', ...at(50) },
      { text: '@post.example', ...at(91) },
      { text: 'Leeds', ...at(134) }
    ]
    OPS.addOcrText(docs, 'doc', 0, words)
    reopen()
    assert.deepEqual(text().split(/\s+/), ['ann.lee@post.example', 'Leeds'])
  }
})

test('a word is corrected where it stands', async () => {
  docs.open('doc', await makePdf([{ text: ['A printed word'] }]))
  // Neither the place nor the height tells PDFium the order of these.
  const three = { ...word('three', 20), y: 90 }
  OPS.addOcrText(docs, 'doc', 0, [word('one', 50), word('tow', 100), three])
  const replace = (x: number, from: string, to: string) =>
    OPS.replaceWord(docs, 'doc', 0, word('', x), from, to)
  // Place and old text must both match: nothing stands at 300, and the word at 100 isn't "one".
  assert.deepEqual([replace(300, 'tow', 'two'), replace(100, 'one', 'two')], [0, 0])
  const placeOf = (text: string) => {
    const { base, size } = OPS.objects(docs, 'doc', 0).find(object => object.text?.trim() === text)!
    return [...base!, size!].map(Math.round)
  }
  const before = placeOf('tow')
  // The box of a doubtful word holds its ink, and says nothing of its line.
  assert.equal(
    OPS.replaceWord(docs, 'doc', 0, { ...word('', 101), w: 38, y: 102, h: 5 }, 'tow', 'two'),
    1
  )
  // A line derived from the small box would have size 4.5 instead of 9.
  assert.deepEqual(placeOf('two'), before)
  const printed = { x: 72, y: 62, w: 60, h: 12 }
  assert.equal(OPS.replaceWord(docs, 'doc', 0, printed, 'printed', 'painted'), 1)
  reopen()
  assert.equal(text().replace(/\s+/g, ' '), 'A painted word one two three')
  // The corrected word is still one hidden object, while "painted" is as visible as the word it
  // replaced.
  assert.equal(dropHiddenText(docs.get('doc'), 0), 3)
  assert.equal(text(), 'A painted word')
})

test('a word that is set in another font keeps its place in the reading order', async () => {
  docs.open('doc', await makePdf([{ text: ['A printed word', 'The next line'] }]))
  OPS.registerFont(docs, 'Hebrew', findFont('NotoSansHebrew-Regular.ttf')!)
  const printed = { x: 72, y: 62, w: 60, h: 12 }
  assert.equal(OPS.replaceWord(docs, 'doc', 0, printed, 'printed', 'שלום'), 1)
  reopen()
  // The Hebrew word needs an object of its own. Were it appended to the page, it would come last
  // here and be read after the second line.
  assert.equal(OPS.objects(docs, 'doc', 0).at(-1)!.text?.trim(), 'The next line')
  assert.doesNotMatch(text(), /printed/)
})

test('a word that its font cannot write is set in another', async () => {
  docs.open('doc', await makePdf([{}]))
  OPS.registerFont(docs, 'Hebrew', findFont('NotoSansHebrew-Regular.ttf')!)
  const line = { text: 'שלום עולם', x: 50, y: 100 }
  OPS.addText(docs, 'doc', 0, { font: 'Hebrew', size: 12, color: '#ff0000', lines: [line] })
  const rect = OPS.objects(docs, 'doc', 0)[0].box
  const replace = (to: string) => OPS.replaceWord(docs, 'doc', 0, rect, 'שלום', to)
  // The failed attempt must leave the old word in place, since the next call has to find it.
  assert.throws(() => replace('ไทย'), { code: 'no-glyph' })
  assert.equal(replace('world'), 1)
  reopen()
  assert.deepEqual(
    OPS.objects(docs, 'doc', 0)
      .map(({ text, font, color }) => [text, untagged(font), color])
      .sort(),
    [
      ['world', 'Helvetica', '#ff0000'],
      ['עולם', 'NotoSansHebrew', '#ff0000']
    ]
  )
})

test('there is a space between words, and none between the cells of a table', async () => {
  docs.open('cells', await makePdf([{}]))
  const line = (y: number, words: [text: string, x: number, length: number][]) =>
    words.map(([text, x, length]) => {
      const baseline = { x, y, angle: 0, length, size: 10 }
      return { text, x, y: y - 7, w: length, h: 7, baseline }
    })
  // At size 10 the gaps between words are 0.3 em and those beside the cell "12" are 0.7 em. A
  // space may be up to 1.7 × 0.3 = 0.51 em wide, so the cells get none.
  const words = [
    ...line(50, [
      ['Oak', 50, 16],
      ['shelf', 69, 21],
      ['12', 97, 10],
      ['pcs', 114, 15]
    ]),
    ...line(70, [
      ['Desk', 50, 20],
      ['lamp', 73, 20]
    ])
  ]
  OPS.addOcrText(docs, 'cells', 0, words)
  const doc = docs.get('cells')
  const { m } = doc.engine
  const written = withPage(doc, 0, ctx => {
    const textPage = ctx.getTextPage()
    // PDFium generates spaces and breaks where words stand apart; leaving those out shows which
    // characters were really written.
    return Array.from({ length: m.FPDFText_CountChars(textPage) }, (_, i) =>
      m.FPDFText_IsGenerated(textPage, i) === 1
        ? ''
        : String.fromCharCode(m.FPDFText_GetUnicode(textPage, i))
    ).join('')
  })
  assert.equal(written, 'Oak shelf12pcsDesk lamp')
  assert.equal(OPS.extractText(docs, 'cells', [0])[0].trim().split(/\s+/).length, 6)
})
