/*
 * Checks colour conversion on tiny PDF files that are built as text, one page of 20 by 20 points
 * each. A table row or a test gives a sample, open stores it as the document "doc", and the test
 * then converts it or renders its ink plates. Results are compared as rewritten content streams,
 * as reports, or as the pixel in the middle of the page, seen both by the ink plates and by
 * mutool. The tests share one document store and that one name, so each has to open its own sample
 * before it reads anything.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { zlibSync } from 'fflate'
import { judge, judgeBytes, needs } from '../../tests/judges'
import { fileOf, stream } from '../../tests/raw-pdf'
import { readableFile } from '../file/document-edit'
import { Ref, toText, writeValue } from '../file/pdf-syntax'
import { type Jpeg, readJpeg, writeJpeg } from '../images/jpeg'
import { inverseDct, newJpeg } from '../images/jpeg-dct'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { cmykToRgb, rgbToCmyk } from './conversion'
import { colorConv } from './converter'
import { ownProfile } from './output-intents'
import { srgbIcc } from './srgb'

const docs = await startDocuments()
/**
 * The path is relative, so the tests have to run from the directory that contains icc.
 */
const profile = readFileSync('icc/Tindlecraft-Coated.icc')
const OPTIONS = { profile, intent: 1, keepBlack: true, outputIntent: false, useOwn: true } as const

/**
 * The parts are spliced into the PDF as raw syntax: resources and page go inside dictionaries that
 * open writes, so they are bare entries without their own angle brackets. An array as content
 * becomes several content streams of the one page.
 */
interface Sample {
  content: string | string[]
  resources?: string
  page?: string
  /** Numbered from 4. */
  objects?: string[]
}

/** Opens a page of 20 by 20 points. */
function open({ content, resources = '', page = '', objects = [] }: Sample): void {
  // Objects 1 to 3 are the catalog, the page tree and the page. The sample's own objects follow
  // from 4, and the content streams come last: with two objects, the first stream is number 6.
  const streams = [content].flat()
  const refs = streams.map((_, i) => `${4 + objects.length + i} 0 R`).join(' ')
  const entries = `/MediaBox[0 0 20 20]/Contents[${refs}]/Resources<<${resources}>>${page}`
  const head = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    `<</Type/Page/Parent 2 0 R${entries}>>`
  ]
  // The order of this array has to match the numbers in refs, since an object's number is its
  // place in the list. Samples also refer to their objects by fixed numbers, such as 4 0 R.
  docs.open('doc', fileOf([...head, ...objects, ...streams.map(text => stream(text))]))
}

const FILL = '0 0 20 20 re f'
const ICC_RGB = stream(toText(srgbIcc()), '/N 3')
/** The same with red and green in each other's place. */
const SWAPPED = stream(
  toText(srgbIcc())
    .replace('sRGB', 'test')
    .replace(/rXYZ(.{8})gXYZ/s, 'gXYZ$1rXYZ'),
  '/N 3'
)
const bytes = (...values: number[]) => toText(Uint8Array.from(values))
const form = (content: string, entries = '') =>
  stream(content, `/Subtype/Form/BBox[0 0 20 20]${entries}`)

/** An image of one pixel, unless its entries say otherwise, all over the page. */
const image = (data: string, entries: string, ...more: string[]): Sample => ({
  content: '20 0 0 20 0 0 cm /I Do',
  resources: '/XObject<</I 4 0 R>>',
  objects: [stream(data, `/Subtype/Image/Width 1/Height 1/BitsPerComponent 8${entries}`), ...more]
})
const shading = (object: string, ...more: string[]): Sample => ({
  content: '/S sh',
  resources: '/Shading<</S 4 0 R>>',
  objects: [object, ...more]
})
/**
 * An exponential function with exponent 1 is a straight line from one colour to the other. Without
 * a second colour it is constant, which the stitched shading uses to have a flat colour in its
 * middle.
 */
const ramp = (from: string, to = from) =>
  `<</FunctionType 2/Domain[0 1]/N 1/C0[${from}]/C1[${to}]>>`

/** A flat four-component JPEG; with `ycck` the samples are those of that transform. */
function jpegOf(samples: number[], ycck = false): string {
  // Each sample becomes a picture of one component, whose component is then taken over under an id
  // of its own, 1 to 4. That way the four planes keep the given values without a colour transform
  // in between.
  const components = samples.map((sample, i) => ({
    ...newJpeg(1, 1, 1, Uint8Array.of(sample)).components[0],
    id: i + 1
  }))
  // The last byte of an Adobe segment names the transform: 2 says that the components are YCCK, 0
  // that they are stored as they are.
  const adobeSegment = Uint8Array.of(...Buffer.from('Adobe'), 0, 100, 0, 0, 0, 0, ycck ? 2 : 0)
  return toText(writeJpeg({ width: 1, height: 1, components, adobeSegment } satisfies Jpeg))
}

/**
 * Each row has a name, a sample and the exact content expected after the change to CMYK. Operators
 * that already fit, such as .5 g, must come through untouched. The row with overprinting expects
 * 0.002 of each ink for white, because in overprint mode 1 an ink of zero would leave what lies
 * beneath visible.
 */
const REWRITTEN: [string, Sample, string][] = [
  ['fill and stroke', { content: '1 0 0 rg 0 0 0 RG .5 g' }, '0 1 1 0 k 0 0 0 1 K .5 g'],
  [
    'a named space',
    {
      content: '/C cs 0 1 1 sc',
      resources: '/ColorSpace<</C[/ICCBased 4 0 R]>>',
      objects: [ICC_RGB]
    },
    '/DeviceCMYK cs 1 0 0 0 sc'
  ],
  ['the space that rg leaves', { content: '0 0 0 rg 1 1 0 sc' }, '0 0 0 1 k 0 0 1 0 sc'],
  [
    'the space that Q restores',
    { content: 'q /DeviceRGB cs Q 1 1 1 sc' },
    'q /DeviceCMYK cs Q 1 1 1 sc'
  ],
  [
    'state and operands across streams',
    { content: ['/DeviceRGB CS', '1 0 1 SC 1 1', '0 rg n'] },
    '/DeviceCMYK CS\n0 1 0 0 SC \n0 0 1 0 k n'
  ],
  [
    'white that covers what it is printed over',
    { content: '/O gs 1 1 1 rg 0 0 0 RG', resources: '/ExtGState<</O<</op true/OPM 1>>>>' },
    '/O gs 0.002 0.002 0.002 0.002 k 0 0 0 1 K'
  ],
  [
    'strings, comments and patterns',
    { content: '(1 0 0 rg) Tj % 1 0 0 rg\n/Pattern cs /P scn' },
    '(1 0 0 rg) Tj % 1 0 0 rg\n/Pattern cs /P scn'
  ]
]

for (const [name, sample, expected] of REWRITTEN)
  test(`content streams: ${name}`, async () => {
    open(sample)
    const file = readableFile(docs.get('doc'))
    // Without a converter the inks follow from plain arithmetic rather than from a profile, so the
    // rows can state exact numbers: 1 0 0 rg becomes 0 1 1 0 k.
    await rgbToCmyk(docs.engine, file, null)
    assert.equal(file.joined(file.dict(new Ref(3)).get('Contents')), expected)
    // A file whose content needs no change must not count as changed. The row with split streams
    // has an array as content, which never equals a string, so it is expected to change as well.
    assert.equal(file.changed.size > 0, expected !== sample.content)
  })

/**
 * Each vertex takes six bytes: a flag of 0, x, y and the colour 204 51 51, which is .8 .2 .2. Even
 * positions in the list are x and bring the flag, odd ones are y and bring the colour.
 */
const VERTICES = [0, 0, 255, 0, 0, 255].flatMap((value, i) =>
  i % 2 ? [value, 204, 51, 51] : [0, value]
)
/**
 * Coordinates of 0 to 255 stand for 0 to 60 points, so the triangle reaches from the origin to 60
 * on both axes. It covers the whole page, whose far corner at 20, 20 lies well inside.
 */
const MESH = '/BitsPerCoordinate 8/BitsPerComponent 8/BitsPerFlag 8/Decode[0 60 0 60 0 1 0 1 0 1]'

/** Each shows the RGB colour .8 .2 .2 in the middle of its page. */
const RED_WAYS: Record<string, Sample> = {
  'a form that inherits its space': {
    content: '/C cs /F Do',
    resources: '/ColorSpace<</C/DeviceRGB>>/XObject<</F 4 0 R>>',
    objects: [form(`.8 .2 .2 sc ${FILL}`)]
  },
  'a remapped device space': {
    content: `.2 .8 .2 rg ${FILL}`,
    resources: '/ColorSpace<</DefaultRGB[/ICCBased 4 0 R]>>',
    objects: [SWAPPED]
  },
  'an image in a remapped space': {
    ...image(bytes(51, 204, 51), '/ColorSpace/DeviceRGB', SWAPPED),
    resources: '/XObject<</I 4 0 R>>/ColorSpace<</DefaultRGB[/ICCBased 5 0 R]>>'
  },
  'a shared dictionary of spaces': {
    content: '/C cs /F Do',
    resources: '/ColorSpace 5 0 R/XObject<</F 4 0 R>>',
    objects: [
      form(
        `/C cs .8 .2 .2 sc ${FILL}`,
        '/Resources<</ColorSpace 5 0 R>>/Group<</S/Transparency/CS/DeviceRGB>>'
      ),
      '<</C[/ICCBased 6 0 R]/DefaultRGB[/ICCBased 6 0 R]>>',
      ICC_RGB
    ]
  },
  'an uncoloured pattern': {
    content: `/C cs .8 .2 .2 /P scn ${FILL}`,
    resources: '/ColorSpace<</C[/Pattern/DeviceRGB]>>/Pattern<</P 4 0 R>>',
    objects: [
      stream(
        FILL,
        '/PatternType 1/PaintType 2/TilingType 1/BBox[0 0 20 20]/XStep 20/YStep 20/Resources<<>>'
      )
    ]
  },
  'a Type 3 glyph': {
    content: 'BT /T 1 Tf (a) Tj ET',
    resources: '/Font<</T 4 0 R>>',
    objects: [
      '<</Type/Font/Subtype/Type3/FontBBox[0 0 20 20]/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar 97/Widths[20]/Encoding<</Differences[97/a]>>/CharProcs<</a 5 0 R>>>>',
      stream(`20 0 d0 .8 .2 .2 rg ${FILL}`)
    ]
  },
  'an appearance': {
    content: '',
    page: '/Annots[<</Subtype/Stamp/F 4/Rect[0 0 20 20]/AS/On/AP<</N<</On 4 0 R>>>>>>]',
    objects: [form(`.8 .2 .2 rg ${FILL}`)]
  },
  'a palette': {
    content: `/C cs 1 sc ${FILL}`,
    resources: '/ColorSpace<</C[/Indexed/DeviceRGB 1<000000cc3333>]>>'
  },
  'a spot colour': {
    content: `/C cs 1 scn ${FILL}`,
    resources: '/ColorSpace<</C[/Separation/Brick/DeviceRGB 4 0 R]>>',
    objects: [stream('{ .2 sub .2 dup }', '/FunctionType 4/Domain[0 1]/Range[0 1 0 1 0 1]')]
  },
  'a soft mask': {
    content: `.8 .2 .2 rg ${FILL} /G gs 0 0 1 rg ${FILL}`,
    resources: '/ExtGState<</G<</SMask<</S/Luminosity/G 4 0 R/BC[0 0 0]>>>>>>',
    objects: [form(`0 0 0 rg ${FILL}`, '/Group<</S/Transparency/CS/DeviceRGB>>')]
  },
  'an image with a Decode array': image(
    bytes(51, 204, 51),
    '/ColorSpace/DeviceRGB/Decode[1 0 1 0 0 1]'
  ),
  'an image of 4 bits': image(bytes(0xc3, 0x30), '/ColorSpace/DeviceRGB/BitsPerComponent 4'),
  'an image of 16 bits': image(
    bytes(204, 9, 51, 9, 51, 9),
    '/ColorSpace/DeviceRGB/BitsPerComponent 16'
  ),
  'an image with a predictor': image(
    toText(zlibSync(Uint8Array.of(4, 204, 51, 51, 0, 0, 0))),
    '/Width 2/ColorSpace/DeviceRGB/Filter/FlateDecode/DecodeParms<</Predictor 12/Colors 3/Columns 2>>'
  ),
  'a JPEG': image(
    toText(writeJpeg(newJpeg(1, 1, 3, Uint8Array.of(204, 51, 51)))),
    '/ColorSpace/DeviceRGB/Filter/DCTDecode'
  ),
  'an indexed image': image(bytes(1), '/ColorSpace 5 0 R', '[/Indexed/DeviceRGB 1<000000cc3333>]'),
  'a colour key': {
    ...image(bytes(0, 0, 250), '/ColorSpace/DeviceRGB/Mask[0 0 0 0 240 255]'),
    content: `.8 .2 .2 rg ${FILL} 20 0 0 20 0 0 cm /I Do`
  },
  'an inline image': { content: '20 0 0 20 0 0 cm BI /W 1/H 1/BPC 8/CS/RGB/F/AHx ID cc3333> EI' },
  'an indexed inline image': {
    content: '20 0 0 20 0 0 cm BI /W 1/H 1/BPC 8/CS[/I/RGB 1<000000cc3333>]/F/AHx ID 01> EI'
  },
  'a stitched shading': shading(
    `<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 20 0]/Function<</FunctionType 3/Domain[0 1]/Bounds[.2]/Encode[0 1 0 1]/Functions[${ramp('0 0 1')}${ramp('.8 .2 .2')}]>>>>`
  ),
  'a mesh': shading(stream(bytes(...VERTICES), `/ShadingType 4/ColorSpace/DeviceRGB${MESH}`))
}

/** The middle of the page as another program draws it, without colour management. */
function middle(space: 'rgb' | 'cmyk'): number[] {
  const args = ['draw', '-q', '-N', '-F', 'pam', '-c', space, '-o', '-', docs.get('doc').written()]
  // The pixels are the last bytes of the output, so counting from the end skips the header. The
  // length of the name serves as the number of channels, 3 for rgb and 4 for cmyk: 400 pixels make
  // 1200 or 1600 bytes.
  const pixels = judgeBytes('mutool', ...args).subarray(-400 * space.length)
  // Pixel 210 is in row 10, column 10, as each row has 20. The plates are read at the same index.
  return [...pixels.subarray(210 * space.length, 211 * space.length)]
}

async function inksInMiddle(): Promise<number[]> {
  const { c, m, y, k } = await OPS.inkPlates(docs, 'doc', 0, 1, OPTIONS)
  return [c, m, y, k].map(plate => plate[210])
}

/**
 * Takes bytes as actual values and fractions from 0 to 1 as expected ones. A difference of 3 is
 * allowed for rounding and for the renderers: .8 becomes 204, so 201 to 207 pass.
 */
function assertNear(actual: number[], components: number[]) {
  const expected = components.map(value => Math.round(value * 255))
  const isNear = expected.every((value, i) => Math.abs(actual[i] - value) <= 3)
  assert.ok(isNear, `${actual} is not ${expected}`)
}

/**
 * Built from the same options as the conversions under test, so the expected colours follow the
 * same profile, intent and treatment of black.
 */
const conv = colorConv(OPTIONS)

for (const [name, sample] of Object.entries(RED_WAYS))
  test(`${name} keeps its colour on the plates, in CMYK and back`, needs('mutool'), async () => {
    const inks = conv.rgbToCmyk([0.8, 0.2, 0.2])
    open(sample)
    // The plates are read before anything is converted, and again afterwards, when the file itself
    // is in CMYK. Both must show the same inks, so the preview agrees with the saved result.
    assertNear(await inksInMiddle(), inks)
    const report = await OPS.convertColors(docs, 'doc', { ...OPTIONS, to: 'cmyk' })
    assert.deepEqual(report.problems, [])
    assert.ok(report.changed.length)
    assertNear(middle('cmyk'), inks)
    assertNear(await inksInMiddle(), inks)
    await OPS.convertColors(docs, 'doc', { ...OPTIONS, to: 'rgb' })
    // The way back starts from the inks, so the expected colour is what the profile makes of them,
    // not the .8 .2 .2 that the sample began with.
    assertNear(middle('rgb'), conv.cmykToRgb(inks))
  })

/**
 * Pairs a sample with its cyan, magenta, yellow and black as fractions. The grey image holds 51,
 * or .2, which its Decode array turns into .8, leaving .2 of black. The YCCK samples 76, 85 and
 * 255 work out as nearly pure red, whose complement is no cyan but full magenta and yellow. Blue
 * over white in Difference mode leaves 1 1 0, which becomes inks only after blending.
 */
const INK_WAYS: Record<string, [Sample, number[]]> = {
  'all four inks': [{ content: `1 1 1 1 k ${FILL}` }, [1, 1, 1, 1]],
  'the initial black': [{ content: FILL }, [0, 0, 0, 1]],
  'a grey image': [image(bytes(51), '/ColorSpace/DeviceGray/Decode[1 0]'), [0, 0, 0, 0.2]],
  'an inverted CMYK JPEG': [
    image(
      jpegOf([0, 51, 102, 204]),
      '/ColorSpace/DeviceCMYK/Filter/DCTDecode/Decode[1 0 1 0 1 0 1 0]'
    ),
    [1, 0.8, 0.6, 0.2]
  ],
  'a YCCK JPEG': [
    image(jpegOf([76, 85, 255, 51], true), '/ColorSpace/DeviceCMYK/Filter/DCTDecode'),
    [0, 1, 1, 0.2]
  ],
  'the registration colour': [
    {
      content: `/C cs 1 scn ${FILL}`,
      resources: `/ColorSpace<</C[/Separation/All/DeviceGray${ramp('1', '0')}]>>`
    },
    [1, 1, 1, 1]
  ],
  'multiplied inks': [
    {
      content: `1 0 0 0 k ${FILL} /G gs 0 0 1 .2 k ${FILL}`,
      resources: '/ExtGState<</G<</BM/Multiply>>>>'
    },
    [1, 0, 1, 0.2]
  ],
  'screen colors that blend as such': [
    {
      content: `1 1 1 rg ${FILL} /G gs 0 0 1 rg ${FILL}`,
      resources: '/ExtGState<</G<</BM/Difference>>>>'
    },
    conv.rgbToCmyk([1, 1, 0])
  ],
  'a form field': [
    {
      content: '',
      page: '/Annots[<</Subtype/Widget/FT/Btn/Rect[0 0 20 20]/AP<</N 4 0 R>>>>]',
      objects: [form(FILL)]
    },
    [0, 0, 0, 1]
  ],
  'a comment without an appearance': [
    { content: '', page: '/Annots[<</Subtype/Square/Rect[0 0 20 20]/C[1 0 0]/IC[.8 .2 .2]>>]' },
    conv.rgbToCmyk([0.8, 0.2, 0.2])
  ]
}

for (const [name, [sample, inks]] of Object.entries(INK_WAYS))
  test(`the plates show ${name}`, async () => {
    open(sample)
    assertNear(await inksInMiddle(), inks)
  })

test('a CMYK JPEG becomes an RGB one that keeps the colour of every pixel', async () => {
  // Columns of cyan and magenta in turn.
  const planes = [0, 255, 255, 255].map((first, i) =>
    Uint8Array.from({ length: 64 }, (_, at) => (i < 2 && at % 2 ? 255 - first : first))
  )
  // The Decode array below inverts the samples, so 0 is full ink. Even columns have 0 in the first
  // plane and odd ones in the second; the last two planes stay at 255, which is no ink.
  const components = planes.map((plane, i) => ({ ...newJpeg(8, 8, 1, plane).components[0], id: i }))
  const data = toText(writeJpeg({ width: 8, height: 8, components }))
  const entries = '/Width 8/Height 8/ColorSpace/DeviceCMYK/Decode[1 0 1 0 1 0 1 0]'
  open(image(data, `${entries}/Filter/DCTDecode`))
  const file = readableFile(docs.get('doc'))
  await cmykToRgb(docs.engine, file, conv)
  const jpeg = readJpeg(file.object(4)!.data!)!
  // All three components must be stored at full size. With the usual halved colour components,
  // neighbouring columns would share one value, and cyan and magenta would blend into each other.
  assert.deepEqual(
    jpeg.components.map(({ h, v }) => [h, v]),
    [1, 2, 3].map(() => [1, 1])
  )
  // The third component is the red difference, here centred on zero. Cyan lacks red and lies far
  // below zero, magenta lies far above, so the two columns must differ in sign.
  const [, , red] = jpeg.components.map(component => inverseDct(component, 0))
  assert.ok(red[0] < -50 && red[1] > 50, `${red.slice(0, 4)}`)
})

test('what cannot be converted is reported and stays, beside what can', async () => {
  // The data is plain text under a Flate filter, so decoding it fails. The form in this sample is
  // damaged in the same way.
  const broken = (space: string) =>
    stream('no deflate', `/Subtype/Image/Width 1/Height 1/ColorSpace/${space}/Filter/FlateDecode`)
  open({
    content: '1 0 0 rg 0 1 0 0 K /F Do',
    resources: `/XObject<</A 4 0 R/B 5 0 R/C 6 0 R/D 7 0 R/F 8 0 R>>/Shading<</S<</ShadingType 2/ColorSpace/DeviceRGB/Function 9>>>>`,
    objects: [
      ...['DeviceRGB', 'DeviceRGB', 'DeviceCMYK', 'DeviceCMYK'].map(broken),
      form('/F Do', '/Filter/FlateDecode')
    ]
  })
  const file = readableFile(docs.get('doc'))
  assert.deepEqual(await rgbToCmyk(docs.engine, file, conv), {
    changed: ['Changed screen colors (RGB) to print colors (CMYK) in 1 drawing'],
    problems: [
      'A drawing could not be read to change its colors',
      'A picture could not be changed to print colors',
      'A color blend (shading) still uses screen colors (RGB)'
    ],
    kept: [],
    isChanged: true
  })
  // Object 9 is the page's content stream, after the five objects numbered 4 to 8. Nothing that
  // failed may be rewritten, not even in part.
  assert.deepEqual([...file.changed.keys()], [9])
  const { problems } = await cmykToRgb(docs.engine, readableFile(docs.get('doc')), conv)
  // In this direction the two DeviceCMYK pictures are the ones that stay behind, so two such
  // messages are expected.
  assert.equal(problems.filter(text => text.startsWith('A picture uses print colors')).length, 2)
})

test('forms and spaces that lead back to themselves come to an end', async () => {
  // The form draws itself twice and finds its own name through the page's resources, as it has
  // none. The Indexed space names itself as its base. Following either without remembering what
  // was visited would never finish.
  open({
    content: '/F Do /C cs',
    resources: '/XObject<</F 4 0 R>>/ColorSpace<</C 5 0 R>>',
    objects: [form('1 0 0 rg 2 0 0 2 0 0 cm /F Do /F Do'), '[/Indexed 5 0 R 0<00>]']
  })
  const { changed } = await rgbToCmyk(docs.engine, readableFile(docs.get('doc')), null)
  // The one red fill in the form is still converted, and is reported once although the form is met
  // again and again.
  assert.equal(changed.length, 1)
})

test(
  'the profile becomes the one output intent, and serves the way back',
  needs('qpdf'),
  async () => {
    open({ content: `.8 .2 .2 rg ${FILL}` })
    // The second round meets a file that already has the output intent, and must replace it or
    // leave it rather than add another: the count below has to be 1.
    for (const _ of [1, 2])
      await OPS.convertColors(docs, 'doc', { ...OPTIONS, to: 'cmyk', outputIntent: true })
    judge('qpdf', '--check', docs.get('doc').written())
    const file = readableFile(docs.get('doc'))
    assert.equal(writeValue(file.catalog.get('OutputIntents')!).match(/GTS_PDFX/g)?.length, 1)
    assert.equal(ownProfile(file)?.name, 'Tindlecraft Coated')

    // An empty array is no profile. Without useOwn the conversion has nothing to go by and must
    // reject; with it, as OPTIONS sets it, the output intent stored above takes over.
    const unusable = { ...OPTIONS, to: 'rgb', profile: new Uint8Array() } as const
    await assert.rejects(
      OPS.convertColors(docs, 'doc', { ...unusable, useOwn: false }),
      /not a color/
    )
    assert.equal((await OPS.convertColors(docs, 'doc', unusable)).changed.length, 1)
  }
)
