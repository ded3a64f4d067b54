/*
 * Builds small PDF files in memory and checks which letters are read from glyphs whose codes or
 * tables mislead. A content stream and a font, which comes from helpers for bitmap, composite and
 * TrueType fonts, go into a one-page file; that is opened in the document store all tests share,
 * and operations on page 0 are compared with the expected text. Most tests open their file under
 * the same id, so each has to open its own before it reads.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { fileOf, stream } from '../../tests/raw-pdf'
import { toText } from '../file/pdf-syntax'
import { OPS } from '../ops'
import { glyphTexts } from '../redaction/glyph-text'
import { startDocuments } from '../testing'
import { writeTables } from '../text/opentype/sfnt'

const docs = await startDocuments()
after(() => docs.closeAll())

/**
 * References count the array's entries from 1, so the font is object 5 and the others begin at 6.
 * Font texts name these numbers directly and depend on the order in which the others are passed.
 */
const pageOf = (content: string, font: string, ...others: string[]) =>
  fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Contents 4 0 R/Resources<</Font<</A 5 0 R>>>>>>',
    stream(`BT /A 10 Tf 72 700 Td ${content} ET`),
    font,
    ...others
  ])

/** As TeX writes them. The glyph 32 is a stroke at half the height of the letters. */
const bitmaps = (content: string) => {
  const codes = Array.from({ length: 256 }, (_, code) => code)
  // Glyph names such as /a65 tell no letter, and all codes but 32 draw the same block, so only the
  // codes can give the text away.
  return pageOf(
    content,
    `<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/FirstChar 0/LastChar 255/Widths[${'.6 '.repeat(256)}]` +
      `/CharProcs<<${codes.map(code => `/a${code} ${code === 32 ? 7 : 6} 0 R`).join('')}>>/Encoding<</Differences[0 ${codes.map(code => `/a${code}`).join('')}]>>>>`,
    stream('.6 0 0 0 .5 .7 d1 0 0 .5 .7 re f'),
    stream('.6 0 .1 .3 .4 .4 d1 .1 .3 .3 .1 re f')
  )
}

const octal = (codes: number[]) =>
  codes.map(code => `\\${code.toString(8).padStart(3, '0')}`).join('')
/**
 * A gap of -400 at 10 points moves the next word 4 points on. Code 32 can't separate words here,
 * as it would draw the stroke.
 */
const words = (text: string) => text.split(' ').join(') -400 (')

/**
 * A glyph is 6 points wide, so 600 behind \040 goes back by all of the stroke and the letter
 * starts where it does; 640 puts the letter 0.4 points before it. In OT1, \016 is the single glyph
 * of "ffi".
 */
const BITMAPS: [encoding: string, content: string, text: string][] = [
  ['T1', `[(${words('The witness Wei\\377mann stated')})] TJ`, 'The witness Weißmann stated'],
  [
    'T2A',
    `[(${[
      [0xd1, 0xe2, 0xe8, 0xe4, 0xe5, 0xf2, 0xe5, 0xeb, 0xfc],
      [0xf1, 0xee, 0xee, 0xe1, 0xf9, 0xe0, 0xe5, 0xf2]
    ]
      .map(octal)
      .join(') -400 (')})] TJ`,
    'Свидетель сообщает'
  ],
  ['OT1', '[(Micha\\040)600(l) -400 (and) -400 (o\\016ce)] TJ', 'Michał and office'],
  ['OT1, where a stroke begins a word', '[(and) -400 (\\040)640(Lukasz)] TJ', 'and Łukasz'],
  [
    'OT1, where a letter is as wide as its stroke',
    '[(Micha\\040)600(l) -400 (\\040)600(lapie) -400 (lis)] TJ',
    'Michał łapie lis'
  ],
  ['LGR', '[(uphres\\320a) -400 (Papad\\354pouloc)] TJ', 'υπηρεσία Παπαδόπουλος']
]

for (const [encoding, content, text] of BITMAPS)
  test(`letters of bitmap fonts are read by TeX's encoding ${encoding}`, () => {
    docs.open('doc', bitmaps(content))
    const { chars, unreadable } = OPS.pageText(docs, 'doc', 0)
    assert.deepEqual([chars.join('').trim(), unreadable], [text, 0])
    // Search has to find the repaired letters too, not the codes in the file.
    assert.equal(OPS.search(docs, 'doc', 0, text).length, 1)
    const objects = OPS.objects(docs, 'doc', 0)
    // All objects go into one line, since each content draws on a single baseline.
    const source = { lines: [{ ks: objects.map(({ k }) => k), bars: [] }], align: 0 }
    const runs = OPS.readBlock(docs, 'doc', 0, source)
    assert.equal(runs.map(run => run.text).join(''), text)
  })

// The code is alone on its page, so no neighbouring letters help to tell the encoding.
test('a euro sign is read in a bitmap font of signs', () => {
  docs.open('doc', bitmaps('[(\\277)] TJ'))
  assert.equal(OPS.pageText(docs, 'doc', 0).chars.join('').trim(), '€')
})

/** A composite font whose glyph numbers are the codes, with a ToUnicode CMap of these lines. */
const composite = (content: string, mapping: string[], program: Uint8Array) =>
  pageOf(
    content,
    '<</Type/Font/Subtype/Type0/BaseFont/A/Encoding/Identity-H/DescendantFonts[7 0 R]/ToUnicode 6 0 R>>',
    stream(
      `begincmap 1 begincodespacerange <0000> <FFFF> endcodespacerange ${mapping.length} beginbfchar ${mapping.join(' ')} endbfchar endcmap`
    ),
    '<</Type/Font/Subtype/CIDFontType2/BaseFont/A/DW 600/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>/FontDescriptor 8 0 R>>',
    '<</Type/FontDescriptor/FontName/A/Flags 4/FontBBox[0 0 600 700]/Ascent 700/Descent 0/CapHeight 700/ItalicAngle 0/StemV 80/FontFile2 9 0 R>>',
    stream(toText(program), `/Length1 ${program.length}`)
  )

/** A font program that names its glyphs 1, 2, 3 … so. */
function programOf(chars: string): Uint8Array {
  // Each character is a range of its own: first code, last code, glyph. Glyph 0 is left for
  // missing characters.
  const groups = Array.from(chars, (char, i) => [char.charCodeAt(0), char.charCodeAt(0), i + 1])
  // 12 bytes for the header with its one record, 16 for the head of the format 12 subtable, and 12
  // for each group. DataView writes big-endian by default, as font files need it.
  const cmap = new DataView(new ArrayBuffer(28 + 12 * groups.length))
  for (const [at, value] of [
    [2, 1],
    [4, 3],
    [6, 10],
    [12, 12]
  ] as const)
    cmap.setUint16(at, value)
  cmap.setUint32(8, 12)
  cmap.setUint32(16, 16 + 12 * groups.length)
  cmap.setUint32(24, groups.length)
  for (const [i, value] of groups.flat().entries()) cmap.setUint32(28 + 4 * i, value)
  return writeTables(
    new Map([
      ['cmap', new Uint8Array(cmap.buffer)],
      ['head', new Uint8Array(54)]
    ])
  )
}

test('where a table gives all of a line to one glyph, the font program tells what each of them shows', async () => {
  const name = 'לוינשטיין'
  const letters = [...new Set(name)]
  // Must number the letters as programOf does, from 1 in the order of first use.
  const glyph = (char: string) => (letters.indexOf(char) + 1).toString(16).padStart(4, '0')
  const hex = Array.from(`רבקה ${name}`, char => char.charCodeAt(0).toString(16).padStart(4, '0'))
  // Glyph 1 gets all 14 characters of the line and the other glyphs get empty texts.
  const mapping = letters.map((char, i) => `<${glyph(char)}> <${i ? '' : hex.join('')}>`)
  // Programs draw such a line from the left.
  const drawn = (text: string) => `<${Array.from(text, glyph).reverse().join('')}> Tj`
  const content = `${drawn(name)} 0 -50 Td ${drawn('טיול')}`
  docs.open('doc', composite(content, mapping, programOf(letters.join(''))))
  const { chars, unreadable } = OPS.pageText(docs, 'doc', 0)
  assert.deepEqual([chars.join('').split(/\s+/), unreadable], [[name, 'טיול'], 0])
  // Measured from the top: the first baseline is at 792 - 700 = 92, and nine glyphs reach from 72
  // to 126, so the area covers that line. The second, at 142, stays outside.
  const area = { origin: { x: 70, y: 80 }, size: { width: 60, height: 15 } }
  OPS.createAnnot(docs, 'doc', 0, { type: 28, rect: area, segmentRects: [area], contents: name })
  await OPS.redact(docs, 'doc', [0])
  // The word that stays still uses glyph 1, whose table entry held the whole redacted line. That
  // is why the table's texts are checked as well.
  assert.equal(OPS.pageText(docs, 'doc', 0).chars.join('').trim(), 'טיול')
  // Other programs go by the table.
  assert.doesNotMatch(glyphTexts(docs.get('doc'), 0).join(), /רבקה/)
})

test('a ligature whose letters a table has with the low byte first reads as people type it', () => {
  // <66006900> reads as the ideographs U+6600 and U+6900; with the bytes swapped they are 0x66 and
  // 0x69, "fi".
  const mapping = ['<0001> <017D>', '<0002> <006F>', '<0003> <66006900>', '<0004> <0065>']
  docs.open('doc', composite('<00010002000300040004> Tj', mapping, programOf('Žoﬁe')))
  assert.equal(OPS.pageText(docs, 'doc', 0).chars.join('').trim(), 'Žofiee')
  assert.equal(OPS.search(docs, 'doc', 0, 'žofiee').length, 1)
})

/** A TrueType font without names, which has a box for each of these codes. In thousandths of an em. */
function boxFont(boxes: Record<number, [x: number, y: number, w: number, h: number]>): Uint8Array {
  // Big-endian 16-bit values; negative ones come out in two's complement, so -200 gives 0xff38.
  const words = (...values: number[]) =>
    Uint8Array.from(values.flatMap(value => [(value >> 8) & 255, value & 255]))
  // One contour of four points, stored as steps from point to point: 50, 300, 500, 70 runs through
  // (50,300), (550,300), (550,370) and (50,370).
  const glyphs = Object.values(boxes).map(([x, y, w, h]) => [
    ...words(1, x, y, x + w, y + h, 3, 0),
    ...[1, 1, 1, 1],
    ...words(x, w, 0, -w, y, 0, h, 0)
  ])
  // Each glyph takes 34 bytes. The short form of loca stores halves of offsets, so the size has to
  // be even.
  const size = glyphs[0]!.length
  const cmap = new Uint8Array(274)
  cmap.set(words(0, 1, 1, 0, 0, 12, 0, 262, 0))
  // Integer keys are listed in ascending order, as are the values above, so codes and outlines get
  // the same glyph numbers. The 256 entries start at byte 18.
  for (const [i, code] of Object.keys(boxes).entries()) cmap[18 + Number(code)] = i + 1
  const head = words(1, 0, 0, 0, 0, 0, 0x5f0f, 0x3cf5, 0, 1000, ...Array(17).fill(0))
  // One more for glyph 0, which is empty: loca starts with 0 twice.
  const count = glyphs.length + 1
  return writeTables(
    new Map([
      ['cmap', cmap],
      ['glyf', Uint8Array.from(glyphs.flat())],
      ['head', head],
      ['hhea', words(1, 0, 800, -200, 0, 600, ...Array(11).fill(0), count)],
      ['hmtx', words(...Array(count).fill([600, 0]).flat())],
      ['loca', words(0, ...glyphs.map((_, i) => (i * size) / 2), (glyphs.length * size) / 2)],
      ['maxp', words(1, 0, count, 4, 1, ...Array(11).fill(0))]
    ])
  )
}

test('a minus and a degree that a font gives the codes of accented letters are told by their shapes', () => {
  // At 10 points, 128 is a bar of 5 by 0.7, flat enough for a minus, and 129 a square of 3, low
  // enough for a degree. 138 is 7 high, above the limit of 4.5 for signs, and stays a letter.
  const program = boxFont({
    48: [50, 0, 500, 700],
    67: [50, 0, 500, 700],
    128: [50, 300, 500, 70],
    129: [100, 400, 300, 300],
    138: [50, 0, 500, 700]
  })
  docs.open(
    'doc',
    pageOf(
      '(\\200000) Tj 0 -30 Td (\\201C) Tj 0 -30 Td (\\212000) Tj',
      `<</Type/Font/Subtype/TrueType/BaseFont/ABCDEF+A/FirstChar 0/LastChar 255/Widths[${'600 '.repeat(256)}]/FontDescriptor 6 0 R>>`,
      '<</Type/FontDescriptor/FontName/ABCDEF+A/Flags 4/FontBBox[0 0 600 700]/Ascent 700/Descent 0/CapHeight 700/ItalicAngle 0/StemV 80/FontFile2 7 0 R>>',
      stream(toText(program), `/Length1 ${program.length}`)
    )
  )
  assert.deepEqual(OPS.pageText(docs, 'doc', 0).chars.join('').split(/\s+/), ['−000', '°C', 'ä000'])
})

// Only the font's name tells the sign from a letter: the "e" set in Helvetica has the same code
// and must stay.
test("the euro signs of TeX's own font are no letters", () => {
  const font = (name: string) => `<</Type/Font/Subtype/Type1/BaseFont/${name}>>`
  docs.open(
    'euro',
    fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Kids[3 0 R]/Count 1>>',
      '<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Contents 4 0 R/Resources<</Font<</F 5 0 R/E 6 0 R>>>>>>',
      stream('BT /F 10 Tf 20 100 Td (Netto e lordo 1.797,75 ) Tj /E 10 Tf (e) Tj ET'),
      font('Helvetica'),
      font('TeX-feymr10')
    ])
  )
  assert.equal(OPS.extractText(docs, 'euro', [0])[0], 'Netto e lordo 1.797,75 €')
})
