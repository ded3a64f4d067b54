import assert from 'node:assert/strict'
import { test } from 'node:test'
import { judge, judgeBytes, needs } from '../../tests/judges'
import { stream } from '../../tests/raw-pdf'
import { readableFile } from '../file/document-edit'
import { toBytes, toText } from '../file/pdf-syntax'
import { render } from '../reading/rendering'
import { encodeG4 } from '../scans/g4'
import { findFont } from '../testing'
import { registerFont } from '../text/fonts'
import { readTables, words, writeTables } from '../text/opentype/sfnt'
import { preflight } from './check'
import { allDicts, type CopyResult } from './copy'
import { archival, docs, type Fixture, fixture, form, opened, printShop } from './testing'

const unpacked = (bytes: Uint8Array) =>
  toText(judgeBytes('qpdf', '--stream-data=uncompress', bytes, '-'))

/** The red, green and blue at a point of the page as it shows. */
function colorAt(bytes: Uint8Array, x: number, y: number): number[] {
  const { w, data } = render(docs.get(opened(bytes)), 0, { scale: 1, annots: true })
  return [...data.subarray(4 * (y * w + x), 4 * (y * w + x) + 3)]
}
const isBlank = (color: number[]) => color.every(part => part > 245)

const text = (font: string, shown: string): Fixture => ({
  content: `BT /F 10 Tf 5 20 Td ${shown} Tj ET`,
  resources: `/Font<</F<</Type/Font/Subtype/Type1${font}>>>>`,
  objects: [
    stream('1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfchar <41> <0416> endbfchar')
  ]
})

const FONTS: [name: string, font: string, shown: string, reads: string][] = [
  ['StandardEncoding', '/BaseFont/Times-Roman', "(it's \\256ne)", 'it’s fine'],
  [
    'MacRomanEncoding',
    '/BaseFont/Arial,BoldItalic/Encoding/MacRomanEncoding',
    '(caf\\216 \\322x)',
    'café “x'
  ],
  [
    'widths of its own',
    '/BaseFont/ArialNarrow/Encoding/WinAnsiEncoding/FirstChar 65/LastChar 66/Widths[400 900]',
    '(ABAB)',
    'ABAB'
  ],
  ['a ToUnicode CMap', '/BaseFont/Courier/ToUnicode 5 0 R', '(A)', 'Ж'],
  [
    'other glyph names and low codes',
    '/BaseFont/Helvetica/Encoding<</Differences[1/Ccaron/uni0416/a]>>/FirstChar 1/LastChar 3/Widths[722 900 556]',
    '<010203>',
    'ČЖa'
  ]
]

for (const [name, font, shown, reads] of FONTS)
  test(
    `a font with ${name} keeps its text and spacing`,
    needs('pdffonts', 'pdftotext'),
    async () => {
      const file = text(font, shown)
      const { bytes } = await archival(file)
      assert.match(judge('pdffonts', bytes), /TrueType +\w+ +yes yes/)
      assert.equal(judge('pdftotext', bytes, '-').trim().normalize('NFKC'), reads)
      const edges = (pdf: Uint8Array) =>
        judge('pdftotext', '-bbox', pdf, '-').match(/xM(in|ax)="\d+\.\d/g)
      assert.deepEqual(edges(bytes), edges(fixture(file)))
      const { data } = render(docs.get(opened(bytes)), 0, { scale: 2 })
      assert.ok(
        data.some(value => value < 100),
        'the glyphs are drawn'
      )
    }
  )

test('only a font that shows text and is nowhere to be found stops the copy', async () => {
  const refused = await archival(text('/BaseFont/Symbol', '(a)'))
  assert.equal(refused.bytes.length, 0)
  assert.match(String(refused.report.problems), /cannot embed them: Symbol\./)
  assert.deepEqual((await archival(text('/BaseFont/Symbol', '()'))).report.problems, [])
  registerFont(docs.engine, 'sys:Noto', findFont('NotoSans-Regular.ttf')!)
  const { report } = await archival(text('/BaseFont/NotoSans', '(a)'), { NotoSans: 'sys:Noto' })
  assert.deepEqual(report.changes, ['Embedded 1 font: NotoSans (installed on this computer)'])
})

test('the advice to install a font is given only where that helps', async () => {
  const advice = async (font: string) =>
    String((await archival(text(font, '(ab)'))).report.problems)
  assert.match(await advice('/BaseFont/Verdana'), /Verdana\. Install them/)
  for (const font of ['/BaseFont/Symbol', '/Subtype/Type0/BaseFont/MS-Gothic'])
    assert.match(await advice(font), /\. Make the PDF again/)
})

test('LZW streams and inline images are compressed again', needs('qpdf'), async () => {
  // One black sample; then the same in hexadecimal digits, for a filter that follows.
  const [black, digits] = ['\x80\x00\x20\x20', '\x80\x0c\x06\x03\xe8\x08']
  const image = '/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray'
  const { bytes } = await archival({
    content: `25 0 0 50 0 0 cm /A Do 1 0 0 1 1 0 cm /B Do 1 0 0 1 1 0 cm
      BI /W 1/H 1/BPC 8/CS/G/I true/F/LZW ID ${black}\nEI`,
    resources: '/XObject<</A 5 0 R/B 6 0 R>>',
    objects: [
      stream(black, `${image}/Filter/LZWDecode`),
      stream(digits, `${image}/Filter[/LZWDecode/ASCIIHexDecode]`)
    ]
  })
  assert.doesNotMatch(toText(bytes) + unpacked(bytes), /LZW|true/)
  assert.deepEqual(
    [12, 37, 62, 87].map(x => colorAt(bytes, x, 25)[0]),
    [0, 0, 0, 255]
  )
})

test('a scan in JBIG2 becomes a PDF/X-1a copy', needs('pdfimages'), async () => {
  // The left half is black.
  const bits = Uint8Array.from({ length: 64 }, (_, i) => Number(i % 8 < 4))
  const int = (value: number) => [0, 0, 0, value]
  const segment = (number: number, type: number, data: number[]) =>
    [int(number), type, 0, 1, int(data.length), data].flat()
  const MMR = 1
  const region = [int(8), int(8), int(0), int(0), 0, MMR, ...encodeG4(bits, 8, 8)].flat()
  const page = [int(8), int(8), int(0), int(0), 0, 0, 0].flat()
  const data = toText(Uint8Array.of(...segment(0, 48, page), ...segment(1, 38, region)))
  const entries = '/Subtype/Image/Width 8/Height 8/BitsPerComponent 1/Filter/JBIG2Decode'
  const { bytes, report } = await printShop(
    {
      content: '50 0 0 50 0 0 cm /A Do 1 0 0 1 1 0 cm /B Do',
      resources: '/XObject<</A 5 0 R/B 6 0 R>>',
      objects: [
        stream(data, `${entries}/ColorSpace/DeviceGray/Decode[1 0]`),
        stream(data, `${entries}/ImageMask true`)
      ]
    },
    'X-1a'
  )
  assert.match(report.changes[0], /^Compressed 2 pictures again/)
  assert.doesNotMatch(judge('pdfimages', '-list', bytes), /jbig2/)
  assert.deepEqual(
    [12, 37, 62, 87].map(x => isBlank(colorAt(bytes, x, 25))),
    [true, false, false, true]
  )
})

test('layers for the screen or for print only are set for the use of the copy', async () => {
  const layer = (view: string, print: string) =>
    `<</Type/OCG/Usage<</View<</ViewState/${view}>>/Print<</PrintState/${print}>>>>>>`
  const automatic = (use: string) => `<</Event/${use}/Category[/${use}]/OCGs[5 0 R 6 0 R]>>`
  const file = {
    content: '/OC /P BDC 0 0 50 50 re f EMC /OC /S BDC 50 0 50 50 re f EMC',
    resources: '/Properties<</P 5 0 R/S 6 0 R>>',
    catalog: `/OCProperties<</OCGs[5 0 R 6 0 R]/D<</OFF[5 0 R]/AS[${automatic('View')}${automatic('Print')}]>>>>`,
    objects: [layer('OFF', 'ON'), layer('ON', 'OFF')]
  }
  const blanks = ({ bytes }: CopyResult) => [25, 75].map(x => isBlank(colorAt(bytes, x, 25)))
  assert.deepEqual(blanks(await printShop(file, 'X-4')), [false, true])
  assert.deepEqual(blanks(await archival(file)), [true, false])
})

test('the inks of a DeviceN colour are described, and more than 32 stop the copy', async () => {
  const mixed = (names: string) =>
    archival({
      resources: `/ColorSpace<</N[/DeviceN[${names}]/DeviceGray 5 0 R]>>`,
      objects: [stream('{pop .25 mul}', '/FunctionType 4/Domain[0 1 0 1]/Range[0 1]')]
    })
  const written = toText((await mixed('/Gold/Black')).bytes)
  assert.match(written, /Colorants\s*<<\/Gold\s*\[\/Separation .*\/C1\s*\[0?\.25\]\s*>>\]\s*>>/)
  assert.match(String((await mixed('/Gold'.repeat(33))).report.problems), /more than 32 inks/)
})

test('bookmarks that lead in a circle come to an end', async () => {
  const { bytes } = await archival({
    catalog: '/Outlines 5 0 R',
    objects: [
      '<</First 6 0 R>>',
      '<</Title(a)/Next 7 0 R>>',
      '<</Title(b)/Next 6 0 R/First 6 0 R>>'
    ]
  })
  const links = toText(bytes).match(/\/(First|Last|Next|Prev)\b/g)
  assert.deepEqual(links?.sort(), ['/First', '/Last', '/Next', '/Prev'])
})

test('a symbolic TrueType font keeps only its symbol cmap', async () => {
  const cmap = words([0, 2, 1, 0, 0, 20, 3, 0, 0, 22, 0, 0])
  const { bytes } = await archival({
    ...text('/Subtype/TrueType/BaseFont/A/FontDescriptor<</Flags 4/FontFile2 5 0 R>>', '(a)'),
    objects: [stream(toText(writeTables(new Map([['cmap', cmap]]))))]
  })
  const file = readableFile(docs.get(opened(bytes)))
  const program = allDicts(file)
    .find(dict => dict.has('FontFile2'))!
    .get('FontFile2')
  const kept = readTables(file.decoded(file.stream(program)!)).get('cmap')!
  assert.deepEqual(kept.slice(0, 12), words([0, 1, 3, 0, 0, 22]))
})

test('an embedded font whose widths differ from the stated ones stops an archival copy', async () => {
  const cff = [
    '01000401 0001010102 41', // header, name
    '0001 01 010d 8b8b8b0c1e aa0f af11 ba0c24', // top DICT: ROS, charset, charstrings, subfonts
    '0000 0000', // no strings, no global subroutines
    '00 0005 0009', // at 31, the charset: CIDs 5 and 9
    '0003 01 01020305 0e 0e ef0e', // at 36: the last glyph is 100 wider than the nominal width
    '0001 01 0104 91c212', // at 47, one subfont
    'f7c014 f82415' // at 55, its private DICT: default width 300, nominal 400
  ].join('')
  const program = toText(Buffer.from(cff.replaceAll(' ', ''), 'hex'))
  const problems = async (widths: string) => {
    const cidFont = `<</Subtype/CIDFontType0${widths}/FontDescriptor<</FontFile3 5 0 R>>>>`
    const font = `/Subtype/Type0/BaseFont/A/Encoding/Identity-H/DescendantFonts[${cidFont}]`
    const objects = [stream(program, '/Subtype/CIDFontType0C')]
    return String((await archival({ ...text(font, '<00050009>'), objects })).report.problems)
  }
  assert.equal(await problems('/W[5[300] 7 9 500]'), '')
  for (const widths of ['/W[5[300]]', '/DW 500/W[5 6 600]'])
    assert.match(await problems(widths), /^The letter widths .*: A\./)
})

test(
  'an archival copy has no scripts or files, and says what it is',
  needs('qpdf', 'pdfinfo'),
  async () => {
    const link = (action: string) => `<</Subtype/Link/Rect[0 0 9 9]/A<<${action}>>>>`
    const { bytes, report } = await archival({
      content: '0 1 1 0 k 0 0 9 9 re f',
      resources: '/ExtGState<</G<</TR/Identity>>>>',
      page: `/AA<</O<</S/JavaScript/JS(secret)>>>>/Annots[${link('/S/Named/N/Print')}${link('/S/Named/N/PrevPage/Next<</S/Launch/F(secret)>>')}]`,
      catalog: '/Version/2.0/Names<</EmbeddedFiles<</Names[(a)6 0 R]>>>>/AF[6 0 R]',
      objects: [stream('secret'), '<</F(a)/EF<</F 5 0 R>>>>']
    })
    const all = unpacked(bytes)
    assert.doesNotMatch(all, /secret|\/Print\b|\/TR\b| 0 k /)
    for (const part of [/\/PrevPage/, /\/GTS_PDFA1/, /<pdfaid:part>2</, /&amp; &lt;Co&gt;</])
      assert.match(all, part)
    assert.match(judge('pdfinfo', bytes), /Title: +Zoë & <Co>\n[\s\S]*PDF version: +1\.7/)
    assert.ok(
      report.changes.includes(
        'Left out 1 attached file: archival files can only carry archival PDFs'
      )
    )
  }
)

const COMMENTED: Fixture = {
  page: '/Annots[6 0 R 7 0 R 8 0 R 9 0 R 10 0 R]',
  catalog: '/AcroForm<</Fields[7 0 R 9 0 R]>>',
  objects: [
    form('0 0 20 20 re f'),
    '<</Subtype/Stamp/F 6/Rect[0 0 20 20]/Contents(secret)/AP<</N 5 0 R>>>>',
    '<</Subtype/Widget/FT/Tx/T(a)/V(secret)/F 2/Rect[0 0 20 20]/AP<</N 5 0 R>>>>',
    '<</Subtype/Square/F 4/Rect[25 0 45 20]/C[0 0 0]/IC[0 0 0]>>',
    '<</Subtype/Widget/FT/Btn/T(b)/F 4/AS/Yes/Rect[50 0 70 20]/AP<</N<</Yes 11 0 R>>>>>>',
    '<</Subtype/Stamp/Rect[75 0 95 20]/AP<</N 5 0 R>>>>',
    form('BT /ZaDb 12 Tf (4) Tj ET')
  ]
}

for (const kind of ['archival', 'print-shop'])
  test(
    `the ${kind} copy drops hidden comments and draws missing appearances`,
    needs('qpdf'),
    async () => {
      const isArchival = kind === 'archival'
      const { bytes, report } = await (isArchival
        ? archival(COMMENTED)
        : printShop(COMMENTED, 'X-4'))
      assert.doesNotMatch(unpacked(bytes), /secret|Dingbats/)
      assert.match(
        String(report.changes),
        isArchival ? /Left out 2 hidden/ : /Left out 3 comments or fields/
      )
      const blanks = [
        [10, 40],
        [35, 40],
        [58, 44],
        [85, 40]
      ].map(([x, y]) => isBlank(colorAt(bytes, x, y)))
      assert.deepEqual(blanks, [true, false, false, !isArchival])
    }
  )

test('an archival copy keeps the still picture of a video, and no icon of a sound', async () => {
  const { bytes, report } = await archival({
    page: '/Annots[6 0 R 7 0 R 8 0 R]',
    objects: [
      form('0 0 20 20 re f'),
      '<</Subtype/Screen/F 4/Rect[0 0 20 20]/AP<</N 5 0 R>>>>',
      '<</Subtype/Sound/F 4/Rect[25 0 45 20]/AP<</N 5 0 R>>>>',
      '<</Subtype/Movie/F 2/Rect[50 0 70 20]/AP<</N 5 0 R>>>>'
    ]
  })
  const blanks = [10, 35, 60].map(x => isBlank(colorAt(bytes, x, 40)))
  assert.deepEqual(blanks, [false, true, true])
  assert.match(String(report.changes), /Took out 3 sound.*Drew 1 still picture of/)
})

const TRANSPARENT: Fixture = {
  content: '/G gs 1 0 0 rg 10 0 20 20 re f',
  resources: '/ExtGState<</G<</ca .5>>>>',
  page: '/Rotate 90/CropBox[10 0 100 50]/TrimBox[10 -9 200 40]/BleedBox[20 20 30 30]'
}

for (const [std, version, images] of [
  ['X-4', '1.6', 0],
  ['X-1a', '1.4', 1],
  ['X-3', '1.4', 1]
] as const)
  test(
    `a PDF/${std} copy of a turned, see-through page`,
    needs('pdfimages', 'pdfinfo'),
    async () => {
      const { bytes } = await printShop(TRANSPARENT, std)
      assert.equal(toText(bytes.subarray(0, 8)), `%PDF-${version}`)
      assert.equal(
        judge('pdfimages', '-list', bytes).match(/cmyk .* 300 +300/g)?.length ?? 0,
        images
      )
      assert.match(
        judge('pdfinfo', '-box', bytes),
        /BleedBox: +10\.00 +0\.00 +100\.00 +40\.00\nTrimBox: +10\.00 +0\.00 +100\.00 +40\.00/
      )
      const [red, green] = colorAt(bytes, 10, 10)
      assert.ok(red > 220 && green > 100 && green < 180, `${red} ${green}`)
      assert.ok(isBlank(colorAt(bytes, 40, 10)))
      const issues = await preflight(docs.get(opened(bytes)), std, { isCopy: true })
      assert.deepEqual(
        issues.filter(({ sev }) => sev === 'error'),
        []
      )
    }
  )

test('spot colors that are described in Lab, and calibrated grey, go into a PDF/X-1a copy', async () => {
  const white = '/WhitePoint[.9642 1 .8249]'
  const tint = '<</FunctionType 2/Domain[0 1]/C0[100 0 0]/C1[80 -30 60]/N 1>>'
  const { bytes, report } = await printShop(
    {
      content: '/S cs 1 scn 0 0 40 50 re f /G cs .5 sc 50 0 40 50 re f',
      resources: `/ColorSpace<</S[/Separation/Lime[/Lab<<${white}>>]${tint}]/G[/CalGray<<${white}>>]>>`
    },
    'X-1a'
  )
  assert.deepEqual(report.problems, [])
  assert.match(unpacked(bytes), /\/Separation *\/Lime *\/DeviceCMYK/)
  const [red, green, blue] = colorAt(bytes, 20, 25)
  assert.ok(green > red && red > blue + 40, `${red} ${green} ${blue}`)
  const issues = await preflight(docs.get(opened(bytes)), 'X-1a', { isCopy: true })
  assert.match(issues.map(({ text }) => text).join(), /^Spot colors [^.]*: Lime\.$/)
})

test('calibrated RGB keeps its look as print colours', async () => {
  // The primaries are those of sRGB, but the gamma is that of old Macs.
  const space = `[/CalRGB<</WhitePoint[.9505 1 1.089]/Gamma[1.8 1.8 1.8]
    /Matrix[.4124 .2126 .0193 .3576 .7152 .1192 .1805 .0722 .9505]>>]`
  const { bytes } = await printShop(
    {
      content: '/C cs .7 .5 .4 sc 0 0 50 50 re f .746 .573 .48 rg 50 0 50 50 re f',
      resources: `/ColorSpace<</C ${space}>>`
    },
    'X-4'
  )
  const [left, right] = [colorAt(bytes, 25, 25), colorAt(bytes, 75, 25)]
  assert.ok(
    left.every((part, i) => Math.abs(part - right[i]) <= 3),
    `${left} is not ${right}`
  )
})

test('a report names the spot colors that end in the picture of a page', async () => {
  const tint = '<</FunctionType 2/Domain[0 1]/C0[0 0 0 0]/C1[0 .6 1 0]/N 1>>'
  const file = {
    content: '/S cs 1 scn 0 0 40 50 re f /G gs 20 0 40 50 re f',
    resources: `/ExtGState<</G<</ca .5>>>>/ColorSpace<</S[/Separation/Gold/DeviceCMYK${tint}]>>`
  }
  const said = async (std: 'X-1a' | 'X-4') => String((await printShop(file, std)).report.changes)
  assert.match(await said('X-1a'), /mixed from the four print colors: Gold/)
  assert.doesNotMatch(await said('X-4'), /Gold/)
})

test('the picture of a see-through page has its bleed, and as many pixels as are said', async () => {
  const { bytes, report } = await printShop(
    {
      content: '/G gs 1 0 0 rg 0 0 3000 3000 re f',
      resources: '/ExtGState<</G<</ca .5>>>>',
      page: '/MediaBox[0 0 3000 3000]/CropBox[20 20 2980 2980]'
    },
    'X-1a'
  )
  assert.match(String(report.changes), /\(186 pixels per inch\)/)
  const uncropped = toBytes(toText(bytes).replace('/CropBox', '/Cropped'))
  assert.ok(!isBlank(colorAt(uncropped, 5, 5)))
})

test('a check mark that is drawn anew keeps its colour', async () => {
  const states = '/AS/Yes/AP<</N<</Yes 6 0 R>>>>'
  const { bytes } = await printShop(
    {
      page: '/Annots[5 0 R]',
      objects: [
        `<</Subtype/Widget/FT/Btn/F 4/Rect[0 0 50 50]/DA(/ZaDb 0 Tf 1 0 0 rg)${states}>>`,
        form('BT /ZaDb 12 Tf (4) Tj ET')
      ]
    },
    'X-4'
  )
  const [red, green] = colorAt(bytes, 21, 35)
  assert.ok(red > 200 && green < 80, `${red} ${green}`)
})

test('a page whose picture may be wrong is named', async () => {
  const group = (flags: string) => `/Group<</S/Transparency${flags}>>`
  const changes = async (flags: string) => {
    const objects = [form('0 0 20 20 re f', group(flags))]
    const resources = '/ExtGState<</G<</ca .5>>>>/XObject<</F 5 0 R>>'
    return String(
      (await printShop({ content: '/G gs /F Do', resources, objects }, 'X-3')).report.changes
    )
  }
  assert.match(await changes('/I true/K true'), /Colors may differ .* on page 1:/)
  assert.doesNotMatch(await changes('/I true'), /Colors may differ/)
})

test('a hidden layer stays hidden in a copy that can have no layers', async () => {
  const { bytes } = await printShop(
    {
      content: '/OC /L BDC 0 0 50 50 re f EMC 50 0 50 50 re f',
      resources: '/Properties<</L 5 0 R>>',
      catalog: '/OCProperties<</OCGs[5 0 R]/D<</OFF[5 0 R]>>>>',
      objects: ['<</Type/OCG>>']
    },
    'X-1a'
  )
  assert.doesNotMatch(toText(bytes), /OCProperties/)
  assert.deepEqual(
    [25, 75].map(x => isBlank(colorAt(bytes, x, 25))),
    [true, false]
  )
})

test('an unknown operator goes, but garbage in a page stops the copy', needs('qpdf'), async () => {
  const { bytes } = await archival({ content: 'BX 1 oops EX 0 0 50 50 re f' })
  assert.match(unpacked(bytes), /BX +EX 0 0 50 50 re f/)
  const { report } = await archival({ content: '0 0 m \x9f\x01 l S' })
  assert.match(String(report.problems), /^Page 1 is damaged/)
})

test('a highlight is drawn on its text, whatever its /Rect says', async () => {
  const quad = '10 20 30 20 10 10 30 10'
  const { bytes } = await archival({
    page: '/Annots[5 0 R]',
    objects: [`<</Subtype/Highlight/C[1 0 0]/Rect[90 0 60 50]/QuadPoints[${quad}]>>`]
  })
  assert.deepEqual(
    [20, 75].map(x => isBlank(colorAt(bytes, x, 35))),
    [false, true]
  )
})

test('PDF/X-1a gets plain print colours for those with a profile', needs('qpdf'), async () => {
  const file = {
    content: '/I cs 0 sc 0 0 9 9 re f',
    resources: '/ColorSpace<</I[/Indexed[/ICCBased 5 0 R]0(abcd)]>>',
    objects: [stream('', '/N 4')]
  }
  assert.match(unpacked((await printShop(file, 'X-1a')).bytes), /\/Indexed \/DeviceCMYK/)
  assert.match(unpacked((await printShop(file, 'X-3')).bytes), /\/ICCBased/)
})
