/*
 * Sets blocks of text with OPS.typeset and checks the line widths and counts it reports, the
 * objects it puts on the page and the codes in the saved file. Many expected numbers can be
 * counted by hand, as Courier has one width for all glyphs. The tests share the document set and
 * the two fonts registered at the top, and start from a new PDF under the id 'doc'.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { unzlibSync } from 'fflate'
import { makePdf } from '../../tests/pdf'
import type { TypesetSpec } from '../content/content-types'
import { Ref } from '../file/pdf-syntax'
import { SavedFile } from '../file/saved-file'
import { OPS } from '../ops'
import { findFont, startDocuments, untagged } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())
OPS.registerFont(docs, 'Noto', findFont('NotoSans-Regular.ttf')!)
OPS.registerFont(docs, 'Hebrew', findFont('NotoSansHebrew-Regular.ttf')!)

const reopen = () => docs.open('doc', docs.get('doc').save())
const objects = (page = 0) => OPS.objects(docs, 'doc', page)
const texts = () => objects().map(({ text }) => text)

/** Every glyph of 10-point Courier is 6 points wide. */
const COURIER = { x: 50, y: 100, size: 10, font: 'Courier' }

/**
 * Name, changes to the Courier block, and where each line ends, in points from the block's left
 * edge, so that indents count. With an indent of 12, "aa" ends at 12 + 12 = 24. In the list, the
 * marker and its spaces take 4 × 6 = 24, so "bb" on the next line ends at 24 + 12 = 36. In the
 * last case two glyphs of 12 points with a tracking of 1 each make 26.
 */
const LINES: [string, Partial<TypesetSpec>, number[]][] = [
  ['no text is an empty line', {}, [0]],
  ['two line breaks leave a line empty', { text: 'one\n\ntwo' }, [18, 0, 18]],
  ['text wraps at the width', { text: 'aa bb cc', width: 30 }, [30, 12]],
  ['a long word stands alone', { text: 'a bbbbbbbbbb c', width: 30 }, [6, 60, 6]],
  ['spaces at a break go, in front they stay', { text: '  aa   bb', width: 30 }, [24, 12]],
  ['a first line may start further right', { text: 'aa bb', indent: 12, width: 30 }, [24, 12]],
  ['the lines after it, too', { text: 'aa bb', indent: -12, width: 24 }, [12, 24]],
  ['a list hangs under its text', { text: '1.  a bb cc', width: 40 }, [30, 36, 36]],
  ['unless lists are off', { text: '1.  a bb cc', width: 40, lists: false }, [30, 30]],
  ['no list', { text: 'No. a bb cc', width: 40 }, [30, 30]],
  ['a word of two runs is one', { runs: [{ text: 'aa b' }, { text: 'b' }], width: 24 }, [12, 12]],
  ['runs have their own measures', { runs: [{ text: 'aa', size: 20, tracking: 1 }] }, [26]]
]
for (const [name, spec, widths] of LINES)
  test(name, async () => {
    docs.open('doc', await makePdf([{}]))
    // Measuring must leave the page empty and still give exactly the widths of the real run below.
    const measured = OPS.typeset(docs, 'doc', 0, { ...COURIER, ...spec, measure: true })
    assert.deepEqual(measured.lineWidths.map(Math.round), widths)
    assert.deepEqual(objects(), [])
    const set = OPS.typeset(docs, 'doc', 0, { ...COURIER, ...spec })
    assert.deepEqual(set.lineWidths, measured.lineWidths)
  })

test('paragraphs stand apart', async () => {
  docs.open('doc', await makePdf([{}]))
  const spec = { ...COURIER, text: 'one\n\ntwo', paraSpace: 6 }
  // Each of the three paragraphs, the empty one included, takes 18 points with its space: 3 × 18 =
  // 54 in all, and "two" stands 2 × 18 = 36 below "one".
  assert.equal(OPS.typeset(docs, 'doc', 0, spec).height, 54)
  assert.deepEqual(
    objects().map(({ base }) => base!.map(Math.round)),
    [
      [50, 100],
      [50, 136]
    ]
  )
})

/**
 * At a width of 42 the text breaks into "aa bb", 30 points wide, and "cc", 12 wide. Centring
 * shifts them by 6 and 15, aligning right by 12 and 30. Justified, "bb" ends at 92 and so starts
 * at 80. Without a width there is no room to share out.
 */
const STARTS: [string, Partial<TypesetSpec>, number[]][] = [
  ['left', {}, [50, 50]],
  ['centred', { align: 1 }, [56, 65]],
  ['right', { align: 2 }, [62, 80]],
  // A word of its own where the gap is stretched; the last line isn't.
  ['justified', { align: 3 }, [50, 80, 50]],
  ['centred without a width', { align: 1, width: 0, text: 'aa\nbbbb' }, [50, 50]]
]
for (const [name, spec, starts] of STARTS)
  test(`${name} lines start where they should`, async () => {
    docs.open('doc', await makePdf([{}]))
    OPS.typeset(docs, 'doc', 0, { ...COURIER, text: 'aa bb cc', width: 42, ...spec })
    assert.deepEqual(
      objects().map(({ base }) => Math.round(base![0])),
      starts
    )
  })

test('underlines go on over words of one style', async () => {
  docs.open('doc', await makePdf([{}]))
  const line = { underline: true }
  const runs = [
    { text: 'aa bb', ...line },
    { text: ' cc', color: '#ff0000', ...line },
    { text: ' dd', strike: true }
  ]
  OPS.typeset(docs, 'doc', 0, { ...COURIER, runs })
  const bars = objects().filter(({ type }) => type === 2)
  // The space inside the first run is underlined, but the one that opens a run of another style is
  // not: the second run starts at 80, its bar at 86.
  assert.deepEqual(
    bars.map(({ box, color }) => [Math.round(box.x), Math.round(box.w), color]),
    [
      [50, 30, '#000000'],
      [86, 12, '#ff0000'],
      [104, 12, '#000000']
    ]
  )
  // Y grows downwards, so an underline lies beyond the baseline at 100 and a strike before it.
  assert.ok(bars[0].box.y > 100 && bars[2].box.y < 100)
})

for (const rotate of [0, 90, 180, 270])
  test(`a rotated block keeps its origin on a page rotated by ${rotate} degrees`, async () => {
    docs.open('doc', await makePdf([{ rotate, crop: [30, 40, 500, 600] }]))
    OPS.typeset(docs, 'doc', 0, { ...COURIER, text: 'aa\nbb', angle: 90 })
    const [first, second] = objects()
    assert.deepEqual([first.angle, second.angle], [-90, -90])
    // Turned by 90 degrees, the next line lies 12 points to the right of the first instead of
    // below it.
    assert.deepEqual(second.base!.map(Math.round), [62, 100])
  })

test('words get the first font that has all their glyphs', async () => {
  docs.open('doc', await makePdf([{}]))
  OPS.addText(docs, 'doc', 0, { font: 'Hebrew', size: 10, lines: [{ text: 'שלום', x: 50, y: 50 }] })
  const set = (spec: Partial<TypesetSpec>) => {
    const { original, installed, substituted, words } = OPS.typeset(docs, 'doc', 0, {
      ...COURIER,
      ...spec
    })
    return [original, installed, substituted, ...words]
  }
  const text = 'שלום ab'
  // The Hebrew word counts as original, while "ab" is substituted and reported by name. With a
  // face given, as in the next call, "ab" counts as installed and no word is reported.
  assert.deepEqual(set({ text, likeK: 0 }), [1, 0, 1, 'ab'])
  assert.deepEqual(set({ text, likeK: 0, face: 'Noto' }), [1, 1, 0])
  assert.deepEqual(set({ text: 'ab жук', y: 200 }), [0, 0, 0])
  reopen()
  const fonts = objects().map(({ text, font }) => [text, untagged(font)])
  assert.deepEqual(fonts.slice(-2), [
    ['ab', 'Courier'],
    ['жук', 'Cousine-Regular']
  ])
})

test('readers find the characters that were written', async () => {
  docs.open('doc', await makePdf([{}]))
  const text = 'fifty-two; Ωμέγα'
  OPS.typeset(docs, 'doc', 0, { ...COURIER, face: 'Noto', text })
  const file = new SavedFile(docs.get('doc').save())
  const streams = Array.from({ length: Number(file.trailer.get('Size')) }, (_, num) => {
    // Numbers without an object or stream data, and data that doesn't inflate, become empty
    // strings, so that the searches below can run over everything.
    const data = file.resolve(new Ref(num)) && file.object(num)?.data
    try {
      return data ? new TextDecoder('latin1').decode(unzlibSync(data)) : ''
    } catch {
      return ''
    }
  })
  // What other programs do: take each code to the character that the ToUnicode CMap names last.
  const characters = new Map<number, string>()
  const number = (hex: string) => Number.parseInt(hex, 16)
  const map = streams.find(stream => stream.includes('begincmap'))!
  // A range maps consecutive codes to consecutive characters: <0003> <0005> <0041> gives A, B and
  // C. Later entries overwrite earlier ones.
  for (const [, first, last, to] of map.matchAll(/<(\w+)> <(\w+)> <(\w+)>/g))
    for (let code = number(first); code <= number(last); code++)
      characters.set(code, String.fromCharCode(number(to) + code - number(first)))
  const shown = streams.flatMap(stream => Array.from(stream.matchAll(/<(\w+)> Tj/g), ([, s]) => s))
  // Four hex digits make one two-byte code.
  const codes = shown.join('').match(/.{4}/g)!.map(number)
  assert.equal(codes.map(code => characters.get(code)).join(''), text)
})

test('odd spaces and hyphens are written as plain ones', async () => {
  docs.open('doc', await makePdf([{}]))
  OPS.typeset(docs, 'doc', 0, { ...COURIER, text: 'a\u00a0b\tc e\u0301 \u00ad' })
  reopen()
  // The no-break space and the tab become spaces, the e and its combining accent one character,
  // and the soft hyphen a visible one.
  assert.deepEqual(texts(), ['a b c é -'])
})
