/*
 * Runs redactions from end to end on small PDFs and checks what the saved file still says. The
 * usual path is to write a PDF from a list of objects, open it under the id "doc", put a mark on a
 * page, run OPS.redact, and then search the unpacked file, the page text or the rendered pixels.
 * The tests share one set of documents and reopen the same id, so a test must open its own file
 * first and not run beside another one. Some tests replace an engine function or the clock through
 * the test context to force a failure or a pause. Most searches look for pieces of SECRET, which
 * must be gone, and of KEPT, which must remain.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { makePdf } from '../../tests/pdf'
import { dictionary, EditedFile } from '../file/edited-file'
import { Ref, readValue, stringBytes, toBytes, toText, writeValue } from '../file/pdf-syntax'
import { writeObjects } from '../file/saved-file'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { EngineRect } from '../types'
import { verifyRedaction } from './read-back'

const docs = await startDocuments()
after(() => docs.closeAll())

const rect = (x: number, y: number, width: number, height: number): EngineRect => ({
  origin: { x, y },
  size: { width, height }
})

/** Marks an area of a page, given in page space. */
const mark = (area: EngineRect, page = 0, overlayColor?: string) =>
  OPS.createAnnot(docs, 'doc', page, {
    type: 28,
    rect: area,
    segmentRects: [area],
    color: '#c00000',
    contents: 'SECRET',
    overlayColor
  })

/** All that the saved document says anywhere: every object, unpacked, with its strings in plain. */
function everything(): string {
  // Without removeSecurity, the strings and streams of an encrypted document would be unreadable
  // here, and a search for SECRET would find nothing for the wrong reason.
  const file = new EditedFile(docs.engine, docs.get('doc').save({ removeSecurity: true }))
  // Goes through the object numbers, not the references from the catalog, so that an object nobody
  // refers to is searched as well. Numbers without an object give an empty string.
  const parts = Array.from({ length: file.size }, (_, num) => {
    const object = file.object(num)
    return object ? `${writeValue(object.value)}\n${toText(file.decoded(object))}` : ''
  })
  // UTF-16 puts a zero byte before a Latin letter, so dropping the zeros lets one search find a
  // word in either encoding.
  const plain = (text: string) => stringBytes(text).replaceAll('\0', '')
  return parts.join('\n').replace(/<[0-9A-Fa-f]+>/g, plain)
}

/** A PDF of these objects; streams are pairs. The first is the catalog. */
function pdfOf(objects: (string | [string, string])[]): Uint8Array {
  const read = (text: string) => readValue(text, 0)!.value
  // The place in the list decides the object number: the first entry is 1, the fourth is 4.
  // References such as "4 0 R" in the tests rely on it, so inserting an object in a list shifts
  // those after it.
  const all = objects.map((object, i) => {
    if (typeof object === 'string') return [i + 1, { value: read(object) }] as const
    const [dict, data] = object
    // The length counts characters, so it is right only while each character of the data stands
    // for one byte, up to \xff.
    const value = read(`<<${dict} /Length ${data.length}>>`)
    return [i + 1, { value, data: toBytes(data) }] as const
  })
  // Size is one more than the highest object number, because number 0 counts too.
  const trailer = dictionary({ Root: new Ref(1), Size: String(all.length + 1) })
  return writeObjects(toBytes('%PDF-1.7\n'), new Map(all), trailer)
}

/** The area of these tests, 100 by 20 points, as it lies in the file and on the page. */
const AREA = rect(100, 80, 100, 20)
/**
 * Page space counts y from the top, the file from the bottom: 80 to 100 on a page 200 high is 120
 * down to 100 in the file. SECRET starts at 105 with its baseline at 106 and is about 41 points
 * wide in 10-point Helvetica, so it lies within the area. KEPT starts at 225, beyond the area's
 * right edge at 200.
 */
const TEXT = 'BT /F 10 Tf 105 106 Td (SECRET) Tj 120 0 Td (KEPT) Tj ET'
/**
 * Object 5 has to be the font in a list that uses this.
 */
const FONT = '/Font <</F 5 0 R>>'
/** Eight pixels across the area, eight beside it. */
const PIXELS = 'SECRET!!--KEPT--'

/** What a page can show, and what else can be in its file: content, resources, more objects from 6 on. */
const PLACES: Record<string, [string, string, ...(string | [string, string])[]]> = {
  text: [TEXT, FONT],
  'text with comments beside it': [`% SECRET\n${TEXT} % SECRET`, FONT],
  'text in single letters': [
    'BT /F 10 Tf 105 106 Td [(SE) -10 (CRE) 20 (T) -9000 (KE)] TJ (PT) Tj ET',
    FONT
  ],
  'text with its own lines': ["BT /F 10 Tf 14 TL 105 120 Td (SECRET) ' T* (KEPT) Tj ET", FONT],
  'invisible text': [`3 Tr ${TEXT} 0 Tr`, FONT],
  'text that clips': [`q 7 Tr ${TEXT} 0 0 300 200 re f Q`, FONT],
  'text without width': [
    'BT /F 10 Tf 0 Tz 105 106 Td (SECRET) Tj 100 Tz 120 0 Td (KEPT) Tj ET',
    FONT
  ],
  "text outside its form's BBox": [
    '/A Do',
    '/XObject <</A 6 0 R>>',
    [`/Subtype /Form /BBox [210 0 300 200] /Resources <<${FONT}>>`, TEXT]
  ],
  'a form in a form': [
    'q 2 0 0 2 0 0 cm /A Do Q',
    '/XObject <</A 6 0 R>>',
    [
      `/Subtype /Form /BBox [0 0 300 200] /Matrix [.5 0 0 .5 0 0] /Resources <</XObject <</B 7 0 R>>>>`,
      '/B Do'
    ],
    [`/Subtype /Form /BBox [0 0 300 200] /Resources <<${FONT}>>`, TEXT]
  ],
  'Type 3 glyphs': [
    'BT /F 20 Tf 105 102 Td (ab) Tj 120 0 Td (bc) Tj ET',
    '/Font <</F 6 0 R>>',
    `<</Type /Font /Subtype /Type3 /FontBBox [0 0 1 1] /FontMatrix [1 0 0 1 0 0] /FirstChar 97 /LastChar 99
      /Widths [1 1 1] /Encoding <</Differences [97 /a /b /c]>> /CharProcs <</a 7 0 R /b 8 0 R /c 8 0 R>>>>`,
    ['', '1 0 0 0 1 1 d1 1 0 0 1 0 0 cm BI /W 6 /H 1 /CS /G /BPC 8 ID SECRET\nEI'],
    ['', '1 0 0 0 1 1 d1 1 0 0 1 0 0 cm BI /W 4 /H 1 /CS /G /BPC 8 ID KEPT\nEI']
  ],
  'Type 3 glyphs that say they are elsewhere': [
    'BT /F 20 Tf 105 102 Td (a) Tj 120 0 Td (b) Tj ET',
    '/Font <</F 6 0 R>>',
    `<</Type /Font /Subtype /Type3 /FontBBox [0 0 0 0] /FontMatrix [1 0 0 1 0 0] /FirstChar 97 /LastChar 98
      /Widths [1 1] /Encoding <</Differences [97 /a /b]>> /CharProcs <</a 7 0 R /b 8 0 R>>>>`,
    ['', '1 0 0 -4 1 -3 d1 1 0 0 1 0 0 cm BI /W 6 /H 1 /CS /G /BPC 8 ID SECRET\nEI'],
    ['', '1 0 0 -4 1 -3 d1 1 0 0 1 0 0 cm BI /W 4 /H 1 /CS /G /BPC 8 ID KEPT\nEI']
  ],
  'a soft mask': [
    '/G gs 0 0 300 200 re f',
    '/ExtGState <</G <</SMask <</S /Luminosity /G 6 0 R>>>>>>',
    [
      `/Subtype /Form /BBox [0 0 300 200] /Group <</S /Transparency /CS /DeviceGray>> /Resources <<${FONT}>>`,
      `1 g ${TEXT}`
    ]
  ],
  'a pattern': [
    '/Pattern cs /P scn 0 0 300 200 re f',
    '/Pattern <</P 6 0 R>>',
    [
      `/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 300 200] /XStep 300 /YStep 200 /Resources <<${FONT}>>`,
      TEXT
    ]
  ],
  'words about text': [
    `/Span <</ActualText (SECRET)>> BDC ${TEXT} EMC /Span /W BDC ${TEXT} EMC (KEPT) pop`,
    `${FONT} /Properties <</W <</Alt (SECRET)>>>>`
  ],
  'an image XObject': [
    'q 200 0 0 20 100 100 cm /I Do Q',
    '/XObject <</I 6 0 R>>',
    [
      '/Subtype /Image /Width 16 /Height 1 /ColorSpace /DeviceGray /BitsPerComponent 8 /Metadata 7 0 R',
      PIXELS
    ],
    ['/Type /Metadata', 'SECRET']
  ],
  'an inline image': [`q 200 0 0 20 100 100 cm BI /W 16 /H 1 /CS /G /BPC 8 ID ${PIXELS}\nEI Q`, ''],
  "an image's mask": [
    'q 200 0 0 20 100 100 cm /I Do Q',
    '/XObject <</I 6 0 R>>',
    [
      '/Subtype /Image /Width 1 /Height 1 /ColorSpace /DeviceGray /BitsPerComponent 8 /SMask 7 0 R',
      'x'
    ],
    ['/Subtype /Image /Width 16 /Height 1 /ColorSpace /DeviceGray /BitsPerComponent 8', PIXELS]
  ]
}

for (const [place, [content, resources, ...objects]] of Object.entries(PLACES))
  test(`${place}: what lies under a mark leaves the file, what lies beside it stays`, async () => {
    // Objects 1 to 5 are the same for each place: catalog, page tree, page, content and font. The
    // place's own objects follow, which is why its references begin at 6.
    const pdf = pdfOf([
      '<</Type /Catalog /Pages 2 0 R>>',
      '<</Type /Pages /Count 1 /Kids [3 0 R]>>',
      `<</Type /Page /Parent 2 0 R /MediaBox [0 0 300 200] /Contents 4 0 R /Resources <<${resources}>> /Thumb 5 0 R>>`,
      ['', content],
      '<</Type /Font /Subtype /Type1 /BaseFont /Helvetica>>',
      ...objects
    ])
    docs.open('doc', pdf)
    // Shows that the search can find the word in this place at all. Otherwise the check after the
    // redaction would pass even if nothing had been removed.
    assert.match(everything(), /SE/)
    // The mark quotes SECRET in its own contents, so it counts as a mark over words, and it has to
    // leave the file itself for the check below to hold.
    mark(AREA)
    await OPS.redact(docs, 'doc', [0])
    const left = everything()
    // Looks for pieces, since a place may split the word, as (SE), (CRE) and (T) do. For the same
    // reason only KE is wanted of KEPT, which one place writes as (KE) and (PT).
    assert.doesNotMatch(left, /SE|CRE|RET/)
    assert.match(left, /KE/)
  })

// Both matrices lay 60-point letters across the marked area, the first upright, the second turned
// by 45 degrees. The letters reach far out of the area, so a cut that took whatever touches it
// would lose them.
for (const matrix of ['1 0 0 1 60 90', '.7 .7 -.7 .7 110 60'])
  test(`a watermark behind redacted words stays whole (${matrix})`, async () => {
    const watermark = `BT /F 60 Tf ${matrix} Tm (DRAFT) Tj ET`
    docs.open(
      'doc',
      pdfOf([
        '<</Type /Catalog /Pages 2 0 R>>',
        '<</Type /Pages /Count 1 /Kids [3 0 R]>>',
        `<</Type /Page /Parent 2 0 R /MediaBox [0 0 300 200] /Contents 4 0 R /Resources <<${FONT}>>>>`,
        ['', `${watermark} ${TEXT}`],
        '<</Type /Font /Subtype /Type1 /BaseFont /Helvetica>>'
      ])
    )
    mark(AREA)
    await OPS.redact(docs, 'doc', [0])
    const left = everything()
    assert.doesNotMatch(left, /SE|CRE|RET/)
    assert.match(left, /DRAFT/)
  })

// Text rendering mode 3 draws nothing, as in the text layer of a scan, while mode 0 fills the
// letters. The same box must take the half-covered point from the first and leave it in the
// second.
for (const [layer, mode, left] of [
  ['a text layer', 3, 'anna'],
  ['printed text', 0, 'anna.']
] as const)
  test(`a point that a box over the next word covers by half ${mode ? 'goes from' : 'stays in'} ${layer}`, async () => {
    // Courier letters are 6 points wide at size 10. The four letters of "anna" end at 124, the
    // point takes 124 to 130, and SECRET takes 130 to 166. The box from 126.8 to 166.8 thus covers
    // the whole word and 3.2 of the point's 6 points.
    const content = `BT /F 10 Tf ${mode} Tr 100 106 Td (anna.SECRET) Tj ET`
    const pdf = pdfOf([
      '<</Type /Catalog /Pages 2 0 R>>',
      '<</Type /Pages /Count 1 /Kids [3 0 R]>>',
      `<</Type /Page /Parent 2 0 R /MediaBox [0 0 300 200] /Contents 4 0 R /Resources <<${FONT}>>>>`,
      ['', content],
      '<</Type /Font /Subtype /Type1 /BaseFont /Courier>>'
    ])
    docs.open('doc', pdf)
    // The point's middle is 127 points from the page's left.
    mark(rect(126.8, 80, 40, 20))
    await OPS.redact(docs, 'doc', [0])
    assert.equal(OPS.pageText(docs, 'doc', 0).chars.join('').trim(), left)
  })

test('words of a signed file go where PDFium shows them beside their place', async () => {
  docs.open(
    'doc',
    pdfOf([
      `<</Type /Catalog /Pages 2 0 R /AcroForm
        <</Fields [<</FT /Sig /T (a) /V <</ByteRange [0 9 10 9] /Contents <30>>>>>]>>>>`,
      '<</Type /Pages /Count 1 /Kids [3 0 R] /MediaBox [0 0 300 200]>>',
      `<</Type /Page /Parent 2 0 R /Contents 4 0 R /Resources <<${FONT}>>>>`,
      ['', 'BT /F 10 Tf 60 106 Td [<> (Mr) -2500] TJ (SECRET) Tj 110 0 Td (KEPT) Tj ET'],
      '<</Type /Font /Subtype /Type1 /BaseFont /Helvetica>>'
    ])
  )
  // By its operators the word would start near 96.7: 60, plus about 11.7 for "Mr", plus 25 for the
  // -2500 at size 10. The mark is set where the search reports the word instead, as a user would
  // see it, and the redaction has to find the same letters from there.
  const [{ rects }] = OPS.search(docs, 'doc', 0, 'SECRET')
  mark(rect(rects[0].x, rects[0].y, rects[0].w, rects[0].h))
  await OPS.redact(docs, 'doc', [0])
  const left = everything()
  assert.doesNotMatch(left, /SEC|CRE|RET/)
  assert.match(left, /KEPT/)
})

test('what was painted through redacted letters is not painted at all', async () => {
  // Mode 7 paints no letters but adds them to the clipping path, so the rectangle after ET shows
  // only through their shapes. If cutting the letters also dropped the clip, the rectangle would
  // fill the whole page with black.
  const content = 'q BT 7 Tr /F 10 Tf 105 106 Td (SECRET) Tj ET 0 0 300 200 re f Q'
  docs.open(
    'doc',
    pdfOf([
      '<</Type /Catalog /Pages 2 0 R>>',
      '<</Type /Pages /Count 1 /Kids [3 0 R]>>',
      `<</Type /Page /Parent 2 0 R /MediaBox [0 0 300 200] /Contents 4 0 R /Resources <<${FONT}>>>>`,
      ['', content],
      '<</Type /Font /Subtype /Type1 /BaseFont /Helvetica>>'
    ])
  )
  mark(AREA)
  await OPS.redact(docs, 'doc', [0])
  const { data } = OPS.render(docs, 'doc', 0, { scale: 1 })
  // The first pixel is the page's top left corner, far from the mark. White there means that the
  // rectangle did not spill over the page.
  assert.deepEqual([...data.subarray(0, 3)], [255, 255, 255])
})

test('a form that other pages show stays there, and leaves the file when none does', async () => {
  // Both pages inherit the form X from the page tree's resources, and the first page paints it.
  // The parameter is the content of the second page.
  const pages = (second: string) =>
    pdfOf([
      '<</Type /Catalog /Pages 2 0 R>>',
      `<</Type /Pages /Count 2 /Kids [3 0 R 4 0 R] /MediaBox [0 0 300 200]
        /Resources <<${FONT} /XObject <</X 8 0 R>>>>>>`,
      '<</Type /Page /Parent 2 0 R /Contents 6 0 R>>',
      '<</Type /Page /Parent 2 0 R /Contents 7 0 R>>',
      '<</Type /Font /Subtype /Type1 /BaseFont /Helvetica>>',
      ['', '/X Do'],
      ['', second],
      ['/Subtype /Form /BBox [0 0 300 200]', TEXT]
    ])
  // "(X) pop" holds the name only in a string and paints nothing. The form is then still listed in
  // the shared resources though no page shows it, and being listed must not be enough to keep it.
  for (const [second, stays] of [
    ['/X Do', true],
    ['(X) pop', false]
  ] as const) {
    docs.open('doc', pages(second))
    mark(AREA)
    await OPS.redact(docs, 'doc', [0])
    assert.deepEqual(OPS.extractText(docs, 'doc', [0]), ['KEPT'])
    // When the second page paints the form, its SECRET was never marked and has to stay. The first
    // page must therefore get a changed copy, not an edited original.
    assert.equal(everything().includes('SECRET'), stays)
  }
})

/** A page whose content stream is object 4, with more catalog entries and objects from 6 on. */
const onePage = (catalog: string, ...objects: (string | [string, string])[]) =>
  pdfOf([
    `<</Type /Catalog /Pages 2 0 R ${catalog}>>`,
    '<</Type /Pages /Count 1 /Kids [3 0 R]>>',
    `<</Type /Page /Parent 2 0 R /MediaBox [0 0 300 200] /Contents 4 0 R /Resources <<${FONT}>>>>`,
    ['', TEXT],
    '<</Type /Font /Subtype /Type1 /BaseFont /Helvetica>>',
    ...objects
  ])

/**
 * Each entry gives the arguments of onePage: more catalog entries, then objects from 6 on. They
 * keep the old content stream or its words reachable from the catalog, so a rewrite that merely
 * drops unreferenced objects would not remove them. The XFA stream hangs on /Private as well, so
 * deleting the /XFA key alone would leave it.
 */
const HIDING_PLACES: Record<string, Parameters<typeof onePage>> = {
  'a page outside the page tree': [
    '/Dests <</Old [6 0 R /Fit]>>',
    '<</Type /Page /Parent 2 0 R /Contents 4 0 R>>'
  ],
  'a marked-content reference': [
    '/StructTreeRoot 6 0 R',
    '<</Type /StructTreeRoot /K <</S /P /K <</Type /MCR /Pg 3 0 R /Stm 4 0 R /MCID 0>>>>>>'
  ],
  'a private key': ['/Private [4 0 R]'],
  'private data of another program': ['/PieceInfo <</App <</Private (SECRET)>>>>'],
  'a copy of the content stream': ['/Private 6 0 R', ['', TEXT]],
  'an XFA template': [
    '/AcroForm <</Fields [] /XFA [(template) 6 0 R]>> /Private 6 0 R',
    ['', '<template><text>SECRET</text></template>']
  ]
}

for (const [place, parts] of Object.entries(HIDING_PLACES))
  test(`${place} doesn't keep redacted text in the file`, async () => {
    docs.open('doc', onePage(...parts))
    mark(AREA)
    await OPS.redact(docs, 'doc', [0])
    assert.doesNotMatch(everything(), /SECRET/)
    assert.deepEqual(OPS.extractText(docs, 'doc', [0]), ['KEPT'])
  })

test('a content stream that another page shares stays on that page', async () => {
  // Both pages use this same dictionary text and so point to the one stream, object 6. Redacting
  // the first page has to write a new stream for it, or the second page would lose its word too.
  const page = '<</Type /Page /Parent 2 0 R /Contents [6 0 R]>>'
  docs.open(
    'doc',
    pdfOf([
      '<</Type /Catalog /Pages 2 0 R>>',
      `<</Type /Pages /Count 2 /Kids [3 0 R 4 0 R] /MediaBox [0 0 300 200] /Resources <<${FONT}>>>>`,
      page,
      page,
      '<</Type /Font /Subtype /Type1 /BaseFont /Helvetica>>',
      ['', TEXT]
    ])
  )
  mark(AREA)
  await OPS.redact(docs, 'doc', [0])
  assert.deepEqual(OPS.extractText(docs, 'doc', [0, 1]), ['KEPT', 'SECRET KEPT'])
})

test('a redaction that misses text fails, and leaves the text and the marks', async t => {
  docs.open('doc', onePage(''))
  mark(AREA)
  // Without these numbers no glyph has a position, so none is cut.
  t.mock.method(docs.engine.m, 'FPDFPageObjMark_GetParamIntValue', () => false)
  // The message counts pages from 1, so this is the page with index 0.
  await assert.rejects(OPS.redact(docs, 'doc', [0]), /marked text on page 1/)
  // The changes were already put into the document when the check failed. These two lines show
  // that redact went back to the earlier version, with both the word and the mark in place.
  assert.deepEqual(OPS.extractText(docs, 'doc', [0]), ['SECRET KEPT'])
  assert.equal(OPS.annots(docs, 'doc', 0).length, 1)
})

test('a redaction also fails over a glyph that the font calls a blank', async t => {
  // Code 97 maps to a glyph named "space" whose procedure fills a square of .8 by .8 units. At
  // size 10 the three letters are black squares of 8 points, the first from 105 to 113, all within
  // the area. A check that goes by characters alone would take them for blanks.
  const type3 = '/Subtype /Type3 /FontBBox [0 0 1 1] /FontMatrix [1 0 0 1 0 0]'
  const encoding = '/FirstChar 97 /LastChar 97 /Widths [1] /Encoding <</Differences [97 /space]>>'
  docs.open(
    'doc',
    pdfOf([
      '<</Type /Catalog /Pages 2 0 R>>',
      '<</Type /Pages /Count 1 /Kids [3 0 R] /MediaBox [0 0 300 200]>>',
      '<</Type /Page /Parent 2 0 R /Contents 4 0 R /Resources <</Font <</F 5 0 R>>>>>>',
      ['', 'BT /F 10 Tf 105 102 Td (aaa) Tj ET'],
      `<</Type /Font ${type3} ${encoding} /CharProcs <</space 6 0 R>>>>`,
      ['', '1 0 0 0 1 1 d1 0 0 .8 .8 re f']
    ])
  )
  mark(AREA)
  t.mock.method(docs.engine.m, 'FPDFPageObjMark_GetParamIntValue', () => false)
  await assert.rejects(OPS.redact(docs, 'doc', [0]), /marked text on page 1/)
})

test('a page whose text says more of the marked words than before is named', async () => {
  // The parameter is what is shown at the marked height. A second SECRET follows 50 points lower,
  // outside the marks, and gives the one match that may remain.
  const open = (text: string) =>
    docs.open(
      'doc',
      pdfOf([
        '<</Type /Catalog /Pages 2 0 R>>',
        '<</Type /Pages /Count 1 /Kids [3 0 R] /MediaBox [0 0 300 200]>>',
        `<</Type /Page /Parent 2 0 R /Contents 4 0 R /Resources <<${FONT}>>>>`,
        ['', `BT /F 10 Tf 105 106 Td ${text} 0 -50 Td (SECRET) Tj ET`],
        '<</Type /Font /Subtype /Type1 /BaseFont /Helvetica>>'
      ])
    )
  open('(SECRET) Tj')
  mark(AREA)
  // One unmarked match before and one match after: the count has not grown, so no page is named.
  assert.deepEqual(await OPS.redact(docs, 'doc', [0], new Map([[0, /SECRET/g]])), [])
  // Without the letter between them, the others are the word.
  open('(SEC) Tj 8 Tz (.) Tj 100 Tz (RET) Tj')
  // SEC ends near 125.56, and the point, squeezed to 8 percent of its width, ends near 125.78. A
  // mark from 125.5 to 125.9 thus takes the point and leaves the letters beside it.
  mark(rect(125.5, 80, 0.4, 20))
  const showing = await OPS.redact(docs, 'doc', [0], new Map([[0, /SECRET/g]]))
  // Before, "SEC.RET" did not match and only the lower SECRET counted. Afterwards SEC and RET
  // stand together, so the expression finds two where one was unmarked, and the page is named.
  assert.deepEqual(showing, [0])
})

/** Letters are drawn as the cells of a mesh, which nothing takes apart. */
const MESH = (x: number): [string, string] => [
  `/ShadingType 4 /ColorSpace /DeviceGray /BitsPerCoordinate 8 /BitsPerComponent 8 /BitsPerFlag 8 /Decode [${x} ${x + 20} 104 116 0 0]`,
  '\0\0\0\0\0\xff\0\0\0\x80\xff\0'
]
// The mesh spans 20 points from x, at a height of 104 to 116 in the file. With 130 it lies wholly
// inside the area of 100 to 200, with 92 it sticks out by 8 points on the left, and with 230 it
// doesn't touch the area. Only the first makes the page count as still showing something.
for (const [where, x, named] of [
  ['under a box', 130, [0]],
  ['half under it', 92, []],
  ['beside it', 230, []]
] as const)
  test(`a page that still draws something is named if that lies under a box: ${where}`, async () => {
    // The mesh takes number 5 here, so the font moves to 6 and the shared FONT entry can't be
    // used.
    const resources = `<</Shading <</S 5 0 R>> /Font <</F 6 0 R>>>>`
    docs.open(
      'doc',
      pdfOf([
        '<</Type /Catalog /Pages 2 0 R>>',
        '<</Type /Pages /Count 1 /Kids [3 0 R] /MediaBox [0 0 300 200]>>',
        `<</Type /Page /Parent 2 0 R /Contents 4 0 R /Resources ${resources}>>`,
        ['', `0 .5 1 rg 0 0 300 200 re f /S sh 0 g ${TEXT}`],
        MESH(x),
        '<</Type /Font /Subtype /Type1 /BaseFont /Helvetica>>'
      ])
    )
    mark(AREA)
    assert.deepEqual(await OPS.redact(docs, 'doc', [0], new Map([[0, /SECRET/g]])), named)
    // This mark covers the whole page, which is handled apart: the page gets empty content and
    // empty resources instead of content that was cut. The mesh goes with them, so the page is no
    // longer named, and nothing of the shading is left in the file.
    mark(rect(0, 0, 300, 200))
    assert.deepEqual(await OPS.redact(docs, 'doc', [0]), [])
    assert.doesNotMatch(everything(), /ShadingType/)
  })

test('reading back finds an old content stream that no page paints', () => {
  docs.open('doc', onePage('/Private 6 0 R', ['', '(Old) Tj']))
  // The list of redacted pages is empty, so the error has to come from the old content itself,
  // which is found in object 6 although only the catalog refers to it.
  assert.throws(() => verifyRedaction(docs.get('doc'), [], new Set(['(Old) Tj'])), /hidden copy/)
})

for (const writing of ['H', 'V'])
  test(`search hits in a font without glyphs can be redacted (writing mode ${writing})`, async () => {
    // These documents are started with an argument of their own, so they are kept apart from the
    // shared ones and have to be closed at the end of the test.
    const bare = await startDocuments(() => null)
    bare.open(
      'doc',
      pdfOf([
        '<</Type /Catalog /Pages 2 0 R>>',
        '<</Type /Pages /Count 1 /Kids [3 0 R]>>',
        `<</Type /Page /Parent 2 0 R /MediaBox [0 0 300 200] /Contents 4 0 R /Resources <<${FONT}>>>>`,
        ['', 'BT /F 20 Tf 100 150 Td <82a082a282a482a682a8> Tj ET'],
        `<</Type /Font /Subtype /Type0 /BaseFont /Missing /Encoding /90ms-RKSJ-${writing}
          /DescendantFonts [<</Type /Font /Subtype /CIDFontType2 /BaseFont /Missing
          /CIDSystemInfo <</Registry (Adobe) /Ordering (Japan1) /Supplement 2>>
          /FontDescriptor <</Flags 4 /Ascent 850 /Descent -150 /FontBBox [0 -150 1000 850]>>>>]>>`
      ])
    )
    // The text is five characters of two bytes, and the search takes the middle three. At size 20
    // they measure 60 by 20 when written across, and 20 by 60 when written downwards.
    const [{ x, y, w, h }] = OPS.search(bare, 'doc', 0, 'いうえ')[0].rects
    assert.deepEqual([w, h].map(Math.round), writing === 'H' ? [60, 20] : [20, 60])
    const area = rect(x, y, w, h)
    // Unlike the marks of the other tests, this one has no contents, so it counts as a mark over
    // an area, not over words.
    OPS.createAnnot(bare, 'doc', 0, { type: 28, rect: area, segmentRects: [area] })
    await OPS.redact(bare, 'doc', [0])
    // Only the first and last characters are left. The gap between them may be read as blanks or
    // line breaks, or as nothing.
    assert.match(OPS.extractText(bare, 'doc', [0])[0], /^あ\s*お$/)
    bare.closeAll()
  })

test('a path is cut off at the edge of a mark', async () => {
  // The points with odd fractions, such as 111.125 and 112.5, lie inside the area. Their digits
  // serve as fingerprints: if one is still in the file, the path was only painted over and its
  // shape could be read back.
  const lines = '0 0 1 rg 20 110 m 111.125 110.125 l 250 110 l 20 190 l f 150.25 105.5 5 5 re f'
  docs.open(
    'doc',
    pdfOf([
      '<</Type /Catalog /Pages 2 0 R>>',
      '<</Type /Pages /Count 1 /Kids [3 0 R]>>',
      '<</Type /Page /Parent 2 0 R /MediaBox [0 0 300 200] /Contents 4 0 R>>',
      ['', `${lines} 2 w 0 150 m 105.75 105.25 112.5 112.75 300 50 c S`]
    ])
  )
  const before = OPS.render(docs, 'doc', 0, { scale: 1 })
  mark(AREA, 0, '#00ff00')
  await OPS.redact(docs, 'doc', [0])
  const left = everything()
  // The space after 105.5 keeps the search from matching a longer number, such as 105.52, that the
  // cutting may have produced.
  for (const inside of ['111.125', '150.25', '105.5 ', '112.5'])
    assert.ok(!left.includes(inside), inside)
  const { data } = OPS.render(docs, 'doc', 0, { scale: 1 })
  for (let y = 0; y < 200; y++)
    for (let x = 0; x < 300; x++) {
      // At scale 1 the picture has 300 by 200 pixels of four bytes. Pixel (101, 81) starts at (81
      // * 300 + 101) * 4 = 97604.
      const at = (y * 300 + x) * 4
      // The mark covers pixels 100 to 199 across and 80 to 99 down. A rim along its edges belongs
      // to neither group, because pixels there may mix the box with what lies beside it: (100,
      // 90), for example, is not checked.
      const inside = x >= 101 && x < 199 && y >= 81 && y < 99
      const beside = x < 99 || x > 200 || y < 79 || y > 100
      if (inside) assert.deepEqual([...data.subarray(at, at + 3)], [0, 255, 0])
      // Compares the first colour channel only and allows a difference of less than 40 out of 255,
      // since the cut outlines may be smoothed a little differently.
      if (beside) assert.ok(Math.abs(data[at] - before.data[at]) < 40, `${x}, ${y}`)
    }
})

test('comments, fields, tags and old versions say nothing of what was under a mark', async () => {
  const pdf = await makePdf([{ text: ['First SECRET last', 'Next line'] }], doc => {
    const page = doc.getPage(0)
    // The field has the same left edge, width and height as the words marked below, and it is
    // filled with SECRET after opening.
    doc.getForm().createTextField('name').addToPage(page, { x: 100, y: 716, width: 45, height: 14 })
  })
  docs.open('doc', pdf)
  OPS.fillFields(docs, 'doc', new Map([['name', 'SECRET']]))
  const words = rect(100, 62, 45, 14)
  const note = { type: 1, rect: rect(110, 60, 20, 20), contents: 'SECRET' }
  const parent = OPS.createAnnot(docs, 'doc', 0, note)
  // The answer lies far from the mark but repeats the word and belongs to a comment that the mark
  // touches, so it has to go with it. The next comment has the same place without a parent and
  // must stay.
  const answer = { ...note, rect: rect(400, 400, 20, 20), inReplyToId: parent }
  OPS.createAnnot(docs, 'doc', 0, answer)
  OPS.createAnnot(docs, 'doc', 0, { ...answer, inReplyToId: undefined, contents: 'Elsewhere' })
  const quote = { quote: 'First SECRET last' }
  const line = rect(72, 62, 100, 14)
  OPS.createAnnot(docs, 'doc', 0, { type: 9, rect: line, segmentRects: [line], custom: quote })
  // An incremental save appends to the earlier bytes. Opening its result gives a document that
  // already has an older revision to get rid of.
  docs.open('doc', docs.get('doc').save({ incremental: true }))
  mark(words)
  await OPS.redact(docs, 'doc', [0])
  assert.doesNotMatch(everything(), /SECRET/)
  // Saving incrementally again would carry along any earlier revision that the document still
  // rests on, so the raw bytes are searched as well, not just the current objects.
  const text = toText(docs.get('doc').save({ incremental: true }))
  assert.doesNotMatch(text, /SECRET/)
  assert.deepEqual(
    OPS.annots(docs, 'doc', 0).map(annot => annot.contents),
    ['Elsewhere']
  )
  assert.match(OPS.extractText(docs, 'doc', [0])[0], /^First.*last\s+Next line$/)
})

test('tags and metadata say nothing of what was under a mark', async () => {
  // StructParents 0 leads to the second kid of the parent tree, whose array is indexed by MCID: 0
  // gives object 8, 1 gives object 9. The marked text is in MCID 0, so the ActualText of 8 must
  // go, and so must the title of the section above it. Object 9 has nothing under the mark and
  // keeps its Alt. In the metadata only the thumbnails go.
  docs.open(
    'doc',
    pdfOf([
      `<</Type /Catalog /Pages 2 0 R /MarkInfo <</Marked true>> /StructTreeRoot 6 0 R
        /Metadata 10 0 R>>`,
      '<</Type /Pages /Count 1 /Kids [3 0 R]>>',
      `<</Type /Page /Parent 2 0 R /MediaBox [0 0 300 200] /Contents 4 0 R /StructParents 0
        /Resources <<${FONT}>>>>`,
      ['', `/P <</MCID 0>> BDC ${TEXT} EMC /P <</MCID 1>> BDC EMC`],
      '<</Type /Font /Subtype /Type1 /BaseFont /Helvetica>>',
      `<</Type /StructTreeRoot /K 7 0 R /ParentTree <</Kids [<</Limits [1 9] /Nums [1 9 0 R]>>
        <</Limits [0 0] /Nums [0 [8 0 R 9 0 R]]>>]>>>>`,
      '<</S /Sect /P 6 0 R /T (SECRET) /K [8 0 R 9 0 R]>>',
      '<</S /P /P 7 0 R /Pg 3 0 R /K 0 /ActualText (SECRET)>>',
      '<</S /P /P 7 0 R /Pg 3 0 R /K 1 /Alt (Stays)>>',
      ['/Type /Metadata /Subtype /XML', '<a><x:Thumbnails>SECRET</x:Thumbnails><x:b>Kept</x:b></a>']
    ])
  )
  mark(AREA)
  await OPS.redact(docs, 'doc', [0])
  const left = everything()
  assert.doesNotMatch(left, /SECRET/)
  assert.match(left, /Stays/)
  assert.match(left, /Kept/)
})

test('an encrypted document stays encrypted', async () => {
  docs.open('doc', await makePdf([{ text: ['SECRET'] }, { text: ['Second'] }]))
  OPS.encrypt(docs, 'doc', 'reader', 'owner', 4)
  // Opened again from its encrypted bytes, so that the redaction works on a document that came in
  // encrypted.
  docs.open('doc', docs.get('doc').save(), 'reader')
  mark(rect(60, 60, 100, 20))
  await OPS.redact(docs, 'doc', [0])
  assert.doesNotMatch(everything(), /SECRET/)
  // The search above took the encryption off its own copy only. This save must still ask for a
  // password, and both passwords must still open it.
  const saved = docs.get('doc').save()
  assert.throws(() => docs.open('doc', saved), { code: 'password' })
  for (const password of ['reader', 'owner']) {
    assert.equal(docs.open('doc', saved, password).pageCount, 2)
    assert.deepEqual(OPS.extractText(docs, 'doc', [0, 1]), ['', 'Second'])
  }
})

for (const rotate of [0, 90, 180, 270])
  test(`text beside a mark stays in its place on a page turned by ${rotate} degrees`, async () => {
    const lines = ['Some words in a line', 'and some below it']
    docs.open('doc', await makePdf([{ text: lines, rotate, crop: [50, 500, 300, 250] }]))
    // A spot is the character followed by its left, top, width and height, taken from four numbers
    // per character in the boxes.
    const spots = () => {
      const { chars, boxes } = OPS.pageText(docs, 'doc', 0)
      return chars.map((char, i) => [char, ...boxes.subarray(i * 4, i * 4 + 4)] as const)
    }
    const before = spots()
    // The word "words" and a little of the letters around it.
    const word = before.slice(5, 10)
    // The smallest left and top of the five letters, and below it the largest right and bottom,
    // where side + 2 is the size that goes with a start. This holds for turned pages as well,
    // where the letters may run down or backwards.
    const [x, y] = [1, 2].map(side => Math.min(...word.map(spot => spot[side] as number)))
    const ends = [1, 2].map(side =>
      Math.max(...word.map(spot => (spot[side] as number) + (spot[side + 2] as number)))
    )
    mark(rect(x - 1, y - 1, ends[0] - x + 2, ends[1] - y + 2))
    await OPS.redact(docs, 'doc', [0])
    // Blanks are left out on both sides, because removing a word may change which spaces the page
    // text reports.
    const left = spots().filter(([char]) => char.trim())
    // The index is the one in the full text, blanks included, so 5 to 9 are the letters of
    // "words".
    const wanted = before.filter((spot, i) => spot[0].trim() && (i < 5 || i >= 10))
    assert.equal(left.map(([char]) => char).join(''), wanted.map(([char]) => char).join(''))
    left.forEach(([char, ...box], i) => {
      box.forEach((side, k) => {
        assert.ok(Math.abs(side - (wanted[i][k + 1] as number)) < 0.05, `${char} ${i}`)
      })
    })
  })

test('a comment that is added while pages are redacted stays', async t => {
  docs.open('doc', await makePdf([{}, {}, {}]))
  mark(rect(0, 0, 50, 50), 0)
  mark(rect(0, 0, 50, 50), 2)
  let now = 0
  // Every step takes so long that others get their turn after it.
  t.mock.method(performance, 'now', () => (now += 1000))
  // Not awaited: the redaction runs up to its first pause and then gives control back.
  const done = OPS.redact(docs, 'doc', [0, 2])
  const note = { type: 1, rect: rect(100, 100, 20, 20), contents: 'Meanwhile' }
  let isDone = false
  const ends = done.then(() => {
    isDone = true
  })
  // Lets the redaction take a few more steps. The check below makes sure that it is still running,
  // or the comment would be added after the fact and the test would prove nothing.
  for (let i = 0; i < 3; i++) await new Promise(resume => setTimeout(resume))
  assert.equal(isDone, false)
  // This changes the document's version, so the redaction discards what it has worked out and
  // starts again from the current pages. Writing the pages it had read would lose the comment.
  OPS.createAnnot(docs, 'doc', 0, note)
  await ends
  const left = OPS.annots(docs, 'doc', 0).map(({ type, contents }) => [type, contents])
  assert.deepEqual(left, [[1, 'Meanwhile']])
})

// Each entry completes the Subtype with the keys that kind needs. The line and the ink stroke run
// at heights of 60 to 70, clear of the marked area at 100 to 120, so only the words in the drawing
// lie under the mark.
for (const shape of [
  '/Square',
  '/Line /L [60 60 240 60] /Cap true',
  '/Ink /InkList [[60 60 70 70]]'
])
  test(`words in the look of a drawn comment go, and the rest of it stays: ${shape}`, async () => {
    // The page has no content of its own. Both words are in object 6, the comment's appearance,
    // and SECRET is in its Contents too.
    docs.open(
      'doc',
      pdfOf([
        '<</Type /Catalog /Pages 2 0 R>>',
        '<</Type /Pages /Count 1 /Kids [3 0 R] /MediaBox [0 0 300 200]>>',
        '<</Type /Page /Parent 2 0 R /Annots [4 0 R]>>',
        `<</Type /Annot /Subtype ${shape} /Rect [0 0 300 200] /Contents (SECRET) /AP <</N 6 0 R>>>>`,
        '<</Type /Font /Subtype /Type1 /BaseFont /Helvetica>>',
        [`/Subtype /Form /BBox [0 0 300 200] /Resources <<${FONT}>>`, TEXT]
      ])
    )
    mark(AREA)
    await OPS.redact(docs, 'doc', [0])
    assert.doesNotMatch(everything(), /SECRET/)
    // Looks in the whole file, because what is left of the drawing may have become part of the
    // page's content and need not belong to a comment any more.
    assert.match(everything(), /KEPT/)
  })
