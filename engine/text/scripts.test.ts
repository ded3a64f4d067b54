// Text in other scripts: it is set, saved and read again, by the engine and by poppler.
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { judge, judgeBytes, needs } from '../../tests/judges'
import { makePdf } from '../../tests/pdf'
import type { TypesetSpec } from '../content/content-types'
import { OPS } from '../ops'
import { findFont, startDocuments, untagged } from '../testing'
import { faceNamed } from './fonts'
import { breakOpportunities } from './line-breaking'

const docs = await startDocuments()
after(() => docs.closeAll())

const BLOCK = { x: 50, y: 100, size: 20, font: 'Helvetica', embed: true }
const objects = () => OPS.objects(docs, 'doc', 0)
const pageText = () => OPS.extractText(docs, 'doc', [0])[0]

/** Sets text on an empty page, and opens the saved file. */
async function saved(spec: Partial<TypesetSpec>): Promise<Uint8Array> {
  // Opening under the same name gives each test a fresh page. The second opening makes later
  // checks read what the file holds, not what was left in memory.
  docs.open('doc', await makePdf([{}]))
  OPS.typeset(docs, 'doc', 0, { ...BLOCK, ...spec })
  const file = docs.get('doc').save()
  docs.open('doc', file)
  return file
}

const TEXTS = [
  'Zażółć gęślą jaźń',
  'שלום, עולם! (בדיקה) טובה.',
  'שָׁלוֹם עוֹלָם',
  'مرحبا بالعالم، السلام عليكم',
  'می‌خواهم مُحَمَّد',
  'हिन्दी क्षत्रिय किताब',
  '你好，世界。'
].map(text => text.normalize('NFC'))
for (const text of TEXTS)
  test(
    `"${text}" reads back from a few KB of subset fonts`,
    needs('pdftotext', 'pdffonts'),
    async () => {
      const file = await saved({ text })
      assert.equal(pageText(), text)
      // poppler puts the space behind a sign on the wrong side of its direction marks.
      const squeezed = (line: string) => line.replace(/[\s\u202a-\u202e]/g, '')
      // With the spaces gone from both sides, this compares letters and their order alone; the
      // exact comparison above covers the spaces.
      assert.equal(squeezed(judge('pdftotext', file, '-')), squeezed(text))
      // The first two lines are the table's heading. The three "yes" columns say that a font is
      // embedded, is a subset and has a ToUnicode map.
      for (const font of judge('pdffonts', file).trim().split('\n').slice(2))
        assert.match(font, /^[A-Z]{6}\+.* yes yes yes /)
      assert.ok(file.length < 16_000, `${file.length} bytes`)
    }
  )

const MIXED = [
  'هذا self test جميل 2024',
  'abc אבג דהו def',
  'abc (אבג דהו) def',
  'אבג hello big world, 12.5% דהו',
  'שלום (עולם) 123.',
  'אבג דהו(2) זחט'
]
for (const text of MIXED)
  for (const angle of [0, 90])
    test(`"${text}" at ${angle} degrees is copied and found in the order it is read`, async () => {
      await saved({ text, angle, y: 500 })
      assert.equal(pageText(), text)
      const { chars } = OPS.pageText(docs, 'doc', 0)
      assert.equal(chars.join(''), text)
      // The second and third words: "hello big" from the fourth text, which is then searched for
      // in capitals. `more` must stay undefined, so the phrase is found once.
      const phrase = text.split(' ').slice(1, 3).join(' ')
      const [{ start, count }, more] = OPS.search(docs, 'doc', 0, phrase.toUpperCase())
      assert.deepEqual([chars.slice(start, start + count).join(''), more], [phrase, undefined])
    })

const COLUMNS: [left: string, right: string][] = [
  ['14 april 1434', 'مرحبا بالعالم 25'],
  ['Date: 14 april', 'مرحبا'],
  ['(january)', '(يناير)'],
  ['שלום (עולם) 123', 'hello big world, 12.5%']
]
for (const [left, right] of COLUMNS)
  test(`"${left}" beside "${right}" is a column of its own`, async () => {
    docs.open('doc', await makePdf([{}]))
    for (const y of [100, 130, 160]) {
      OPS.typeset(docs, 'doc', 0, { ...BLOCK, y, text: left })
      OPS.typeset(docs, 'doc', 0, { ...BLOCK, y, x: 300, text: right })
    }
    docs.open('doc', docs.get('doc').save())
    // One hit per row makes three. If both columns were read as one line of mixed direction,
    // reordering could tear a phrase apart and lose hits.
    for (const column of [left, right])
      assert.equal(OPS.search(docs, 'doc', 0, column).length, 3, pageText())
  })

test('a match of Latin words in an Arabic line lies on those words', async () => {
  await saved({ text: MIXED[0] })
  const latin = objects().find(({ text }) => text?.includes('self'))!.box
  const [{ rects }] = OPS.search(docs, 'doc', 0, 'self test')
  // A match can have several rectangles, so their outer edges are compared with the box of the
  // Latin text.
  const [left, right] = [Math.min(...rects.map(r => r.x)), Math.max(...rects.map(r => r.x + r.w))]
  assert.ok(Math.abs(left - latin.x) < 1 && Math.abs(right - latin.x - latin.w) < 1)
  assert.deepEqual(OPS.search(docs, 'doc', 0, 'test self'), [])
})

test('Arabic letters join, also across a change of colour', () => {
  const face = faceNamed(docs.engine, 'NotoNaskhArabic-Regular.ttf')!
  const glyphs = (text: string, from: number, to: number) =>
    face.shape(text, from, to, true).map(({ glyphs }) => glyphs[0].id)
  // Glyphs come from left to right, so the last letter of the word is first in the list.
  const [last, middle, first] = glyphs('ههه', 0, 3)
  // This letter has four shapes: initial, medial, final and the unjoined one from `glyphOf`. A set
  // of four proves that no two fell together.
  assert.equal(new Set([first, middle, last, face.glyphOf('ه')]).size, 4)
  // A change of colour splits a word into ranges. The middle letter shaped alone must still see
  // its neighbours in the full text, or it would take its unjoined shape.
  assert.deepEqual(glyphs('ههه', 1, 2), [middle])
})

test('a letter is drawn with its marks', async () => {
  const inkHeight = async (text: string) => {
    await saved({ text, size: 100 })
    return objects()[0].box.h
  }
  assert.ok((await inkHeight('בָ')) > (await inkHeight('ב')) + 10)
})

test('right-to-left runs keep their colours and start at the right edge', async () => {
  await saved({ width: 300, runs: [{ text: 'אבג ' }, { text: 'דהו', color: '#ff0000' }] })
  const [left, right] = objects()
  assert.deepEqual([left.text, left.color, right.color], ['דהו', '#ff0000', '#000000'])
  // The block starts at x 50 and is 300 wide, so its right edge is at 350.
  assert.ok(Math.abs(right.box.x + right.box.w - 350) < 3)
})

test('without shaping, characters stand as they are typed', async () => {
  await saved({ runs: [{ text: 'אבג ' }, { text: 'דהו', color: '#ff0000' }], unshaped: true })
  // The black run was typed first and stays the first object; with shaping, the test before this
  // one finds the red run there.
  assert.equal(objects()[0].color, '#000000')
})

const BREAKS = ['你|好，|世|界。', 'ภาษา|ไทย|ง่าย', 'a |well-|known |path/to/it', '10\u00a0km |far']
for (const marked of BREAKS)
  test(`a line may break at ${marked}`, () => {
    const parts = marked.split('|')
    // Each end is the length of the text up to that bar: 2, 7, 13 and 23 for the third sample. The
    // end of the text counts too, and a break at a slash or a no-break space would fail the
    // comparison.
    const ends = parts.map((_, i) => parts.slice(0, i + 1).join('').length)
    assert.deepEqual(breakOpportunities(parts.join('')), new Set(ends))
  })

test(
  'Chinese wraps, and its CFF font is declared as such',
  needs('pdffonts', 'pdftoppm'),
  async () => {
    const file = await saved({ text: '这是一个很长的句子', width: 100 })
    // At size 20 a square character is 20 wide, so a width of 100 holds five of the nine.
    assert.deepEqual(pageText().split('\r\n'), ['这是一个很', '长的句子'])
    assert.match(judge('pdffonts', file), /CID Type 0C/)
    // Each CID must reach its own glyph: only the character for "one" is flat.
    await saved({ runs: [{ text: '是' }, { text: '一', color: '#ff0000' }] })
    // The second colour puts the characters in separate objects, so that each has its own height
    // to measure.
    const [tall, flat] = objects().map(({ box }) => box.h)
    assert.ok(tall > 15 && flat < 4, `${tall} ${flat}`)
  }
)

test(
  'a CFF font is declared as such in an encrypted file too',
  needs('qpdf', 'pdffonts'),
  async () => {
    const encrypt = ['--encrypt', '', 'owner', '256', '--', '-']
    docs.open('doc', judgeBytes('qpdf', await makePdf([{}]), ...encrypt))
    OPS.typeset(docs, 'doc', 0, { ...BLOCK, text: '中文' })
    const file = docs.get('doc').save()
    assert.match(judge('pdffonts', file), /CID Type 0C/)
    // Saving must keep the encryption, and the text must still be readable after it.
    assert.equal(docs.open('doc', file).encrypted, true)
    assert.equal(pageText(), '中文')
  }
)

test('a registered fallback serves only what the matching face lacks', async () => {
  OPS.registerFont(docs, 'Korean', findFont('cjk/NotoSansKR-Regular.otf')!)
  // Registering a font isn't enough to use it: the Korean letter still counts as missing until a
  // call names the font in `fallbacks`.
  assert.equal(OPS.missingCharacters(docs, 'ż한 ש'), '한')
  await saved({ text: 'ż한', font: 'Times-Bold', fallbacks: ['Korean'] })
  assert.deepEqual(
    objects().map(({ font }) => untagged(font)),
    ['Tinos-Bold', 'NotoSansKR-Regular']
  )
})

test('characters that no font has are named, and nothing is written', async () => {
  docs.open('doc', await makePdf([{}]))
  const failure = { code: 'no-glyph', message: /“ไ” \(U\+0E44\), “ท”/ }
  assert.throws(() => OPS.typeset(docs, 'doc', 0, { ...BLOCK, text: 'in ไทย' }), failure)
  const lines = [{ text: 'in ไทย', x: 50, y: 50 }]
  assert.throws(() => OPS.addText(docs, 'doc', 0, { ...BLOCK, lines }), failure)
  // The Latin letters before the Thai ones could have been set, but the page must stay empty: a
  // refused text leaves no part behind.
  assert.deepEqual(objects(), [])
})

test('later text in the same face embeds no second font', async () => {
  const { length } = await saved({ text: 'First' })
  OPS.typeset(docs, 'doc', 0, { ...BLOCK, y: 200, text: 'Second' })
  // A subset with Latin letters holds all the ASCII characters that the face has, so "Second"
  // needs no glyph that "First" didn't bring. The growth is little more than page content.
  assert.ok(docs.get('doc').save().length - length < 1500)
})
