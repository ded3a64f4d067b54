import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Standard } from '../../common/print-standards'
import { stream } from '../../tests/raw-pdf'
import { readableFile } from '../file/document-edit'
import { Ref } from '../file/pdf-syntax'
import { pagesPhrase, preflight } from './check'
import { setTrimBoxes, thickenLines } from './fixes'
import { colors, docs, type Fixture, form, opened, printShop } from './testing'

/** Each issue as "severity: text", without those that every bare fixture has. */
async function found(id: string, std: Standard, inkLimit?: number): Promise<string[]> {
  const issues = await preflight(
    docs.get(id),
    std,
    inkLimit === undefined ? {} : { colors, inkLimit }
  )
  return issues
    .filter(({ pages, fix }) => pages.length && fix !== 'trim')
    .map(({ sev, text }) => `${sev}: ${text}`)
}

const LINE = '0 0 m 9 9 l S'
const TINT = '<</FunctionType 2/Domain[0 1]/N 1>>'
const image = (entries: string) => stream('abc', `/Subtype/Image/BitsPerComponent 1${entries}`)
const X = '/XObject<</X 5 0 R>>'

const CASES: [name: string, Fixture, Standard, ...expected: RegExp[]][] = [
  [
    'RGB is an error for PDF/X',
    { content: '1 0 0 rg' },
    'X-4',
    /^error: Screen colors .* on page 1\./
  ],
  ['and a warning for the basics', { content: '1 0 0 RG' }, 'basic', /^warn: Screen colors/],
  [
    'an inline RGB image',
    { content: 'BI /W 1 /H 1 /BPC 8 /CS /RGB ID abc EI' },
    'X-4',
    /Screen colors/
  ],
  [
    'RGB under an Indexed space in a form',
    {
      content: '/X Do',
      resources: X,
      objects: [form('/I cs', '/Resources<</ColorSpace<</I[/Indexed/DeviceRGB 0(abc)]>>>>')]
    },
    'X-4',
    /Screen colors/
  ],
  [
    'a stencil mask has no colour space',
    { content: '/X Do', resources: X, objects: [image('/ImageMask true/ColorSpace/DeviceRGB')] },
    'X-4'
  ],
  [
    'spot colours, without All and the process inks',
    {
      content: '/A cs /B cs',
      resources: `/ColorSpace<</A[/Separation/All/DeviceGray${TINT}]/B[/DeviceN[/Cyan/Gold#201]/DeviceGray${TINT}]>>`
    },
    'X-4',
    /^info: Spot colors .*: Gold 1\.$/
  ],
  [
    'transparency',
    { content: '/G gs', resources: '/ExtGState<</G<</ca .5>>>>' },
    'X-3',
    /^error: See-through.*PDF\/X-3:2003 does not/
  ],
  ['layers, which PDF/X-4 keeps', { content: '/OC/L BDC EMC' }, 'X-4'],
  ['layers', { content: '/OC/L BDC EMC' }, 'X-1a', /^error: Layers are on page 1\. PDF\/X-1a/],
  [
    'a blend mode',
    { content: '/G gs', resources: '/ExtGState<</G<</BM[/Multiply]>>>>' },
    'X-4',
    /^info: See-through/
  ],
  [
    'an opaque state',
    { content: '/G gs', resources: '/ExtGState<</G<</ca 1/SMask/None/BM/Normal>>>>' },
    'X-1a'
  ],
  [
    'a line that scaling makes thin',
    { content: `.5 0 0 .5 0 0 cm .3 w ${LINE}` },
    'basic',
    /^warn: Very thin/
  ],
  ['a thin width that Q takes back', { content: `q 0 w Q ${LINE}` }, 'basic'],
  [
    'a font without its subset tag',
    { resources: '/Font<</F<</Subtype/Type1/BaseFont/ABCDEF+Frutiger>>>>' },
    'X-4',
    /^error: A font is not in the file \(Frutiger\)/
  ],
  [
    'a turned picture of 200 pixels per inch',
    {
      content: '0 72 -36 0 50 0 cm /X Do',
      resources: X,
      objects: [image('/Width 200/Height 100/ColorSpace/DeviceGray')]
    },
    'basic',
    /^info: Pictures on page 1 are under 250/
  ],
  [
    'a comment, but not a link',
    { page: '/Annots[<</Subtype/Link>><</Subtype/Text>>]' },
    'X-4',
    /^error: Comments/
  ]
]

for (const [name, file, std, ...expected] of CASES)
  test(name, async () => {
    const issues = await found(opened(file), std)
    assert.equal(issues.length, expected.length, issues.join('\n'))
    for (const [i, pattern] of expected.entries()) assert.match(issues[i], pattern)
  })

test('a file of the 2001 edition says in its conformance that it is PDF/X-1a', async () => {
  const { bytes } = await printShop({ content: '0 g' }, 'X-1a')
  const faults = async (conformance: string) => {
    const file = readableFile(docs.get(opened(bytes)))
    const info = file.trailer.get('Info') as Ref
    const claims = { GTS_PDFXVersion: '(PDF/X-1:2001)', GTS_PDFXConformance: conformance }
    file.set(info.num, new Map([...file.dict(info), ...Object.entries(claims)]))
    const issues = await preflight(docs.get(opened(file.finish())), 'X-1a', { isCopy: true })
    return issues.map(({ text }) => text)
  }
  assert.deepEqual(await faults('(PDF/X-1a:2001)'), [])
  assert.match(String(await faults('(PDF/X-1:2001)')), /^The file says it is PDF\/X-1:2001/)
})

test('the ink limit goes by the CMYK values in the file', async () => {
  const id = opened({ content: '1 1 1 1 k 0 0 40 40 re f' })
  assert.match(
    String(await found(id, 'basic', 0)),
    /^warn: On page 1 the inks add up to more than 300%/
  )
  assert.deepEqual(await found(id, 'basic', 400), [])
  assert.deepEqual(await found(opened({ content: '0 0 0 1 k 0 0 40 40 re f' }), 'basic', 200), [])
})

test('long page lists are cut short', () => {
  assert.equal(pagesPhrase([...Array(12).keys()]), 'pages 1, 2, 3, 4, 5, 6, 7, 8 and 4 more')
})

test('hairlines come to 0.25 pt on the page, and other lines stay', async () => {
  const id = opened({
    content: `0 w ${LINE} (0 w) Tj q .1 0 0 .1 0 0 cm 0 w ${LINE} Q q 10 0 0 10 0 0 cm .1 w ${LINE} Q /X Do`,
    resources: X,
    objects: [form(`.1 w ${LINE}`)]
  })
  assert.equal(await thickenLines(docs.get(id)), 3)
  const content = readableFile(docs.get(id)).joined(new Ref(4))
  assert.deepEqual(content.match(/[\d.]+ w/g), ['0.25 w', '0 w', '2.5 w', '.1 w'])
  assert.deepEqual(await found(id, 'basic'), [])
})

test('the trim box is the crop box, once', () => {
  const id = opened({ page: '/CropBox[5 5 300 45]' })
  assert.deepEqual([setTrimBoxes(docs.get(id)), setTrimBoxes(docs.get(id))], [1, 0])
  assert.deepEqual(readableFile(docs.get(id)).dict(new Ref(3)).get('TrimBox'), [
    '5',
    '5',
    '100',
    '45'
  ])
})
