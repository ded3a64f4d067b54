import assert from 'node:assert/strict'
import { test } from 'node:test'
import { judge, judgeBytes, needs } from '../../tests/judges'
import { fileOf, stream } from '../../tests/raw-pdf'
import type { CopyResult } from '../preflight/copy'
import {
  archival,
  colors,
  docs,
  type Fixture,
  fixture,
  form,
  opened,
  printShop
} from '../preflight/testing'
import { convertColors } from './conversion'

/** The pixels as ghostscript shows them, one for each point and a byte for red, green and blue each. */
function shown(pdf: Uint8Array, lastPage = 2): Buffer {
  const options = ['-sDEVICE=ppmraw', '-r72', `-dLastPage=${lastPage}`, '-o', '-']
  return judgeBytes('gs', '-q', ...options, pdf).subarray(-15_000)
}

function assertLooksTheSame({ bytes, report }: CopyResult, file: Fixture) {
  assert.deepEqual(report.problems, [])
  judge('qpdf', '--check', bytes)
  const [before, after] = [shown(fixture(file)), shown(bytes)]
  const worst = Math.max(...before.map((value, i) => Math.abs(value - after[i])))
  assert.ok(worst <= 3, `a pixel differs by ${worst}`)
}

const STATES = '/ExtGState<</D<</BM/Difference>>/H<</ca .5>>>>'
const YELLOW = '.95 .9 .2 rg 0 0 100 50 re f /D gs'

const RGB_BLENDS: Record<string, Fixture> = {
  'a blend mode': { content: `${YELLOW} .1 .3 .9 rg 10 10 30 30 re f`, resources: STATES },
  'half a green on red': {
    content: '1 0 0 rg 0 0 60 50 re f /H gs 0 1 0 rg 30 10 60 30 re f',
    resources: STATES
  },
  'named spaces and inline images': {
    content: `${YELLOW} /C cs .1 .3 .9 sc 10 10 30 30 re f 20 0 0 20 50 10 cm
      BI /W 1/H 1/BPC 8/CS[/I/RGB 1<0000002040ff>]/F/AHx ID 01> EI`,
    resources: `${STATES}/ColorSpace<</C 5 0 R>>`,
    objects: ['/DeviceRGB']
  },
  'patterns, and a form that inherits': {
    content: `${YELLOW} /U cs 0 .5 1 /P scn 0 0 30 30 re f /C cs .1 .3 .9 sc /F Do`,
    resources: `${STATES}/ColorSpace<</C/DeviceRGB/U[/Pattern/DeviceRGB]>>/Pattern<</P 5 0 R>>/XObject<</F 6 0 R>>`,
    objects: [
      stream(
        '0 0 5 10 re f',
        '/PatternType 1/PaintType 2/TilingType 1/BBox[0 0 10 10]/XStep 10/YStep 10/Resources<<>>'
      ),
      stream('50 10 20 20 re f 1 0 0 rg 75 10 20 20 re f', '/Subtype/Form/BBox[0 0 100 50]')
    ]
  }
}

for (const [name, file] of Object.entries(RGB_BLENDS))
  test(`a PDF/X-4 copy looks like its original: ${name}`, needs('gs', 'qpdf'), async () => {
    const copy = await printShop(file, 'X-4')
    assert.match(String(copy.report.changes), /Kept screen colors on page 1,/)
    assertLooksTheSame(copy, file)
  })

test('an archival copy looks like an original that blends inks', needs('gs'), async () => {
  const file = {
    content: '.1 .2 .4 0 k 0 0 100 50 re f /D gs .9 .5 0 .1 k 10 10 30 30 re f',
    resources: STATES,
    page: '/Group<</S/Transparency/CS/DeviceCMYK>>'
  }
  const copy = await archival(file)
  assert.match(String(copy.report.changes), /Kept print colors on page 1,/)
  // The copy names the profile that ghostscript has to guess for the original.
  const [before, after] = [shown(fixture(file)), shown(copy.bytes)]
  for (const at of [3 * 2505, 3 * 2525])
    for (let i = at; i < at + 3; i++) assert.ok(Math.abs(before[i] - after[i]) < 40)
})

test('a page whose shadow looks alike in both becomes print colours', async () => {
  const content = '1 0 0 rg 70 10 9 9 re f 0 g /H gs 10 10 50 30 re f'
  const { report } = await printShop({ content, resources: STATES }, 'X-4')
  assert.match(String(report.changes), /^Changed screen colors/)
  assert.doesNotMatch(String(report.changes), /Kept/)
})

test('resources that the page tree lists once more are no reason to report a change', async () => {
  const resources = `<<${STATES}/XObject<</I 5 0 R>>>>`
  const file = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    `<</Type/Pages/Count 1/Kids[3 0 R]/Resources ${resources}>>`,
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 50]/Contents 4 0 R/Resources ${resources}>>`,
    stream(`${YELLOW} 50 0 0 50 0 0 cm /I Do`),
    stream(
      '\x20\x40\xff',
      '/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB'
    )
  ])
  for (const [std, reason] of [
    ['X-4', /^Kept screen colors on page 1,/],
    ['X-1a', /^Turned 1 page/]
  ] as const) {
    const { bytes, report } = await printShop(file, std)
    assert.match(report.changes[0]!, reason)
    assert.doesNotMatch(String(report.changes), /Changed|Took out/)
    const images = Buffer.from(bytes)
      .toString('latin1')
      .match(/\/Subtype *\/Image/g)
    assert.equal(images?.length, 1)
  }
})

test('a form on two pages is kept on the one and converted on the other', needs('gs'), async () => {
  const page = (content: string) =>
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 50]/Contents ${content} 0 R/Resources 5 0 R>>`
  const file = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]>>',
    page('6'),
    page('7'),
    `<<${STATES}/XObject<</F 8 0 R>>>>`,
    stream('/F Do'),
    stream(`${YELLOW} /F Do`),
    form('0 0 1 rg 0 0 20 20 re f')
  ])
  const { bytes, report } = await printShop(file, 'X-4')
  assert.match(String(report.changes), /in 1 drawing,Kept screen colors on page 2,/)
  assert.deepEqual(shown(bytes), shown(file))
  const blueOf = (pdf: Uint8Array) => [...shown(pdf, 1).subarray(3 * 4010, 3 * 4011)]
  assert.deepEqual(blueOf(file), [0, 0, 255])
  assert.notDeepEqual(blueOf(bytes), [0, 0, 255])
})

test('changing colours again finds nothing more to change', async () => {
  const id = opened(RGB_BLENDS['a blend mode'])
  const options = { ...colors, to: 'cmyk', outputIntent: true, useOwn: true } as const
  const [first, second] = [
    await convertColors(docs.get(id), options),
    await convertColors(docs.get(id), options)
  ]
  assert.match(String(first.changed), /^Noted the print color profile/)
  assert.deepEqual([first.isChanged, second.isChanged], [true, false])
  assert.deepEqual(second.changed, [])
  assert.match(String(second.problems), /^Kept screen colors on page 1,/)
})
