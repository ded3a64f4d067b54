// What sanitizing leaves in the saved file, searched in qpdf's plain copy of it.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { zlibSync } from 'fflate'
import { judge, judgeBytes, needs } from '../../tests/judges'
import { fileOf, stream } from '../../tests/raw-pdf'
import { toBytes, toText } from '../file/pdf-syntax'
import { SavedFile } from '../file/saved-file'
import { writeJpeg } from '../images/jpeg'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { SanitizeOptions } from './sanitizing'

const docs = await startDocuments()

interface Parts {
  catalog?: string
  page?: string
  resources?: string
  content?: string
  /** Numbered from 5. */
  objects?: string[]
}

const FONT = '/Font<</AA<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>'
const text = (words: string, y = 100) => `BT /AA 12 Tf 20 ${y} Td (${words}) Tj ET`
const form = (content: string, entries = '') =>
  stream(content, `/Subtype/Form/BBox[0 0 200 200]/Resources<<${FONT}>>${entries}`)

function pdfOf({ catalog = '', page = '', resources = '', content, objects = [] }: Parts) {
  return fileOf([
    `<</Type/Catalog/Pages 2 0 R${catalog}>>`,
    `<</Type/Pages/Count 1/Kids[3 0 R]/Resources<<${FONT}${resources}>>>>`,
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R${page}>>`,
    stream(content ?? text('KEPT')),
    ...objects
  ])
}

const withInfo = (bytes: Uint8Array, info: string) =>
  toBytes(toText(bytes).replace('/Root', `/Info ${info}/Root`))

const pixels = () => OPS.render(docs, 'a', 0, { scale: 1, annots: false }).data

/** All that the saved file says, with its hexadecimal strings spelt out. */
function savedText(...options: string[]): string {
  const plain = judgeBytes('qpdf', '--qdf', ...options, docs.get('a').save(), '-').toString(
    'latin1'
  )
  return plain.replace(/<([0-9a-f]+)>/g, (_, hex) => Buffer.from(hex, 'hex').toString('latin1'))
}

const SCRIPT = '<</S/JavaScript/JS(SECRET)>>'
const annot = (entries: string) => `<</Type/Annot/Rect[0 0 9 9]${entries}>>`
const XMP = '<x:xmpmeta><dc:creator><rdf:li>SECRET</rdf:li></dc:creator></x:xmpmeta>'
const LAYERS = '/OCProperties<</OCGs[5 0 R 6 0 R]/D<</OFF[6 0 R]>>>>'
const GROUPS = ['<</Type/OCG/Name(SECRET on)>>', '<</Type/OCG/Name(SECRET off)>>']

const component = {
  id: 1,
  h: 1,
  v: 1,
  quantTable: new Uint16Array(64).fill(8),
  columns: 1,
  rows: 1
}
const coefficients = Int16Array.from({ length: 64 }, (_, i) => (i < 4 ? -30 : 0))
const JPEG = toText(
  writeJpeg({ width: 8, height: 8, components: [{ ...component, coefficients }] })
)
/** With Exif data whose thumbnail ends like an image, a comment, and a preview behind its end. */
const PHOTO = `\xff\xd8\xff\xe1\0\x10Exif\0\0\xff\xd9SECRET${JPEG.slice(2, -2)}\xff\xfe\0\x08SECRET\xff\xd9SECRET`

const withImage = (data: string, filter: string) =>
  pdfOf({
    resources: '/XObject<</X 5 0 R>>',
    content: `q 50 0 0 50 0 0 cm /X Do Q ${text('KEPT')}`,
    objects: [
      stream(
        data,
        `/Subtype/Image/Width 8/Height 8/BitsPerComponent 8/ColorSpace/DeviceGray/Filter${filter}`
      )
    ]
  })

/** Each file holds "SECRET", which must go, and "KEPT", which must stay. */
const CASES: [name: string, kind: keyof SanitizeOptions, count: number, file: Uint8Array][] = [
  ['metadata inside a JPEG', 'meta', 1, withImage(PHOTO, '/DCTDecode')],
  [
    'the same under another filter',
    'meta',
    1,
    withImage(toText(zlibSync(toBytes(PHOTO))), '[/FlateDecode/DCTDecode]')
  ],
  [
    'XMP inside JPEG 2000',
    'meta',
    1,
    withImage('\0\0\0\x0cjP  \r\n\x87\n\0\0\0\x0euuidSECRET', '/JPXDecode')
  ],
  [
    'an information dictionary',
    'meta',
    2,
    withInfo(pdfOf({ objects: ['<</Title(SECRET)/Client(SECRET)/Author()>>'] }), '5 0 R')
  ],
  ['one that lies in the trailer', 'meta', 1, withInfo(pdfOf({}), '<</Title(SECRET)>>')],
  [
    'XMP, where /Info names the page tree',
    'meta',
    1,
    withInfo(pdfOf({ catalog: '/Metadata 5 0 R', objects: [stream(XMP)] }), '2 0 R')
  ],
  [
    'the XMP of a form XObject',
    'meta',
    1,
    pdfOf({
      resources: '/XObject<</X 5 0 R>>',
      content: '/X Do',
      objects: [form(text('KEPT'), '/Metadata 6 0 R'), stream(XMP)]
    })
  ],
  [
    'document scripts and the open action',
    'scripts',
    2,
    pdfOf({ catalog: `/OpenAction${SCRIPT}/Names<</JavaScript<</Names[(a)${SCRIPT}]>>>>` })
  ],
  [
    'a script on a parent field',
    'scripts',
    1,
    pdfOf({
      catalog: '/AcroForm<</Fields[5 0 R]>>',
      page: '/Annots[6 0 R]',
      objects: [
        `<</FT/Tx/T(a)/Kids[6 0 R]/AA<</K${SCRIPT}>>>>`,
        annot('/Subtype/Widget/Parent 5 0 R')
      ]
    })
  ],
  [
    'scripts around a link in a circular chain',
    'scripts',
    2,
    pdfOf({
      content: '',
      page: `/Annots[${annot('/Subtype/Link/A 5 0 R')}]`,
      objects: [`<</S/Launch/F(SECRET)/Next[5 0 R<</S/URI/URI(KEPT)/Next${SCRIPT}>>]>>`]
    })
  ],
  [
    'a script on a bookmark',
    'scripts',
    1,
    pdfOf({
      content: '',
      catalog: '/Outlines<</First 5 0 R/Last 5 0 R>>',
      objects: [`<</Title(KEPT)/A${SCRIPT}>>`]
    })
  ],
  [
    'scripts with disguised names',
    'scripts',
    2,
    pdfOf({
      page: `/#41#41<</O${SCRIPT}>>/Annots[${annot('/Subtype/Link/A<</#53/L#61unch/F(SECRET)>>')}]`
    })
  ],
  [
    'a script in an XFA form',
    'scripts',
    1,
    pdfOf({
      content: '',
      catalog: '/AcroForm<</Fields[]/XFA 5 0 R>>',
      objects: [stream('<a><script/>KEPT<script b="c"\n>SECRET</script\n></a>')]
    })
  ],
  [
    'attached, associated and pinned files',
    'attachments',
    3,
    pdfOf({
      catalog: '/Names<</EmbeddedFiles<</Names[(a)5 0 R]>>>>/AF[5 0 R]',
      page: `/AF[<</EF<</F 6 0 R>>>>]/Annots[${annot('/Subtype/FileAttachment/FS<</EF<</F 7 0 R>>>>')}]`,
      objects: ['<</F(SECRET)/EF<</F 6 0 R>>>>', stream('SECRET'), stream('SECRET')]
    })
  ],
  [
    'a comment and its reply',
    'comments',
    1,
    pdfOf({
      content: '',
      page: `/Annots[5 0 R${annot('/Subtype/Text/IRT 5 0 R/Contents(SECRET)')}${annot('/Subtype/Link/A<</S/URI/URI(KEPT)>>')}]`,
      objects: [annot('/Subtype/Text/Contents(SECRET)')]
    })
  ],
  [
    'bookmarks at two depths',
    'bookmarks',
    2,
    pdfOf({
      catalog: '/Outlines<</First 5 0 R>>',
      objects: ['<</Title(SECRET)/First 6 0 R>>', '<</Title(SECRET)>>']
    })
  ],
  [
    'invisible text in the middle of a line',
    'hiddenText',
    1,
    pdfOf({
      content:
        'BT /AA 12 Tf 20 100 Td 3 Tr /Span<</ActualText(SECRET)>>BDC (SECRET) Tj EMC 0 Tr (KEPT) Tj ET'
    })
  ],
  [
    'transparent text, also through a form',
    'hiddenText',
    2,
    pdfOf({
      resources: '/ExtGState<</G<</ca 0.01>>>>/XObject<</X 5 0 R>>',
      content: `q /G gs ${text('SECRET')} /X Do Q ${text('KEPT', 50)}`,
      objects: [form(text('SECRET'))]
    })
  ],
  [
    'white words on white paper, but not the same ones on a band',
    'hiddenText',
    2,
    pdfOf({
      resources: '/XObject<</X 5 0 R>>',
      content: `0 0 1 rg 0 40 200 40 re f 1 g ${text('SECRET', 120)} /X Do 1 0 0 1 0 100 cm /X Do`,
      objects: [form(text('KEPT', 50))]
    })
  ],
  [
    'black words on a black box',
    'hiddenText',
    1,
    pdfOf({ content: `20 95 100 20 re f ${text('SECRET', 100)} ${text('KEPT', 50)}` })
  ],
  [
    'clipping text, unless it is painted through',
    'hiddenText',
    1,
    pdfOf({ content: `q 7 Tr ${text('SECRET')} Q q 7 Tr ${text('KEPT', 50)} 0 0 200 200 re f Q` })
  ],
  [
    'a hidden layer that sets the colour of what follows',
    'layers',
    2,
    pdfOf({
      catalog: LAYERS,
      resources: '/Properties<</On 5 0 R/Off 6 0 R>>/XObject<</X 7 0 R>>',
      content: `/OC/Off BDC 1 0 0 rg 0 0 50 50 re f /OC/On BDC ${text('SECRET')} EMC /X Do EMC /OC/On BDC ${text('KEPT', 70)} EMC`,
      objects: [...GROUPS, form(text('SECRET'))]
    })
  ],
  [
    'a form and a comment that a membership dictionary hides',
    'layers',
    2,
    pdfOf({
      catalog: LAYERS,
      page: `/Annots[${annot('/Subtype/Text/Contents(SECRET)/OC 6 0 R')}]`,
      resources: '/XObject<</X 7 0 R/Y 8 0 R>>',
      content: '/X Do /Y Do',
      objects: [
        ...GROUPS,
        form(text('SECRET'), '/OC<</Type/OCMD/OCGs[5 0 R 6 0 R]/P/AllOn>>'),
        form(text('KEPT', 50), '/OC<</Type/OCMD/VE[/Not 6 0 R]>>')
      ]
    })
  ]
]

for (const [name, kind, count, file] of CASES)
  test(`${kind}: ${name}`, needs('qpdf'), async () => {
    docs.open('a', file)
    const before = pixels()
    assert.equal((await OPS.examine(docs, 'a'))[kind], count)
    assert.equal((await OPS.sanitize(docs, 'a', { [kind]: true }))[kind], count)
    const saved = savedText()
    assert.doesNotMatch(saved, /SECRET/)
    assert.match(saved, /KEPT/)
    const after = pixels()
    assert.ok(
      before.every((value, i) => Math.abs(value - after[i]) < 8),
      'the page looks the same'
    )
    assert.equal((await OPS.examine(docs, 'a'))[kind], 0)
  })

test(
  'flattening keeps what a field shows and drops values that none does',
  needs('qpdf'),
  async () => {
    const shown = '<</Subtype/Widget/FT/Tx/T(a)/F 4/Rect[0 0 200 200]/AP<</N 6 0 R>>>>'
    const catalog = '/AcroForm<</Fields[5 0 R<</FT/Tx/T(b)/V(SECRET)>>]>>'
    docs.open(
      'a',
      pdfOf({ catalog, page: '/Annots[5 0 R]', content: '', objects: [shown, form(text('KEPT'))] })
    )
    assert.equal((await OPS.sanitize(docs, 'a', { forms: true })).forms, 1)
    assert.doesNotMatch(savedText(), /SECRET|Widget/)
    assert.match(OPS.pageText(docs, 'a', 0).chars.join(''), /KEPT/)
  }
)

test(
  'earlier versions are counted, and gone even when nothing else is',
  needs('qpdf'),
  async () => {
    const update = (bytes: Uint8Array, words: string) =>
      new SavedFile(bytes)
        .updatedWith(new Map([[4, { value: new Map(), data: toBytes(text(words)) }]]))
        .whole()
    const first = pdfOf({ content: text('SECRET'), objects: [stream('%!PS\n%%EOF')] })
    const file = update(update(first, 'SECRET'), 'KEPT')
    assert.equal(OPS.earlierVersions(docs, file), 2)
    assert.equal(OPS.earlierVersions(docs, judgeBytes('qpdf', '--linearize', file, '-')), 0)
    docs.open('a', file)
    await OPS.sanitize(docs, 'a', { links: true })
    assert.equal(OPS.earlierVersions(docs, docs.get('a').save()), 0)
    assert.doesNotMatch(toText(docs.get('a').save()), /SECRET/)
  }
)

test('named destinations stay for as long as links or bookmarks may use them', async () => {
  const catalog = '/Dests<</SECRET[3 0 R/Fit]>>/Names<</Dests<</Names[(SECRET)[3 0 R/Fit]]>>>>'
  docs.open('a', pdfOf({ catalog }))
  await OPS.sanitize(docs, 'a', { bookmarks: true })
  assert.match(toText(docs.get('a').save()), /SECRET/)
  await OPS.sanitize(docs, 'a', { bookmarks: true, links: true })
  assert.doesNotMatch(toText(docs.get('a').save()), /SECRET/)
})

test('an encrypted file is cleaned and stays encrypted', needs('qpdf'), async () => {
  const file = withInfo(
    pdfOf({ page: `/AA<</O${SCRIPT}>>`, objects: ['<</Title(SECRET)>>'] }),
    '5 0 R'
  )
  docs.open('a', judgeBytes('qpdf', '--encrypt', 'u', 'o', '256', '--', file, '-'), 'u')
  await OPS.sanitize(docs, 'a', { meta: true, scripts: true })
  assert.match(judge('qpdf', '--password=u', '--check', docs.get('a').save()), /AESv3/)
  assert.doesNotMatch(savedText('--password=u', '--decrypt'), /SECRET/)
})
