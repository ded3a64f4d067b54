// Comments that other programs made lose nothing that the user didn't change.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type PDFDocument, PDFHexString, PDFName, PDFString } from '@cantoo/pdf-lib'
import { BORDER, NOTE } from '../../common/annot-subtypes'
import { judge, needs } from '../../tests/judges'
import { makePdf } from '../../tests/pdf'
import { inReaders, READERS } from '../../tests/readers'
import { commentsOn } from '../comment-exchange/comment-entries'
import { OPS } from '../ops'
import { ownSource } from '../pages/copying/page-copies'
import { startDocuments } from '../testing'
import type { Annot, Point } from '../types'

/**
 * One document store serves the whole run, so every test opens its own document in it and reaches
 * it by id alone.
 */
const docs = await startDocuments()
let opened = 0
/**
 * Goes to the one test that runs pdftotext, as its options.
 */
const POPPLER = needs('pdftotext')

/** Each annotation's appearance is a blue square, which the engine would never draw for it. */
async function open(annots: (doc: PDFDocument) => object[], rotate = 0): Promise<string> {
  // The page is 200 points square, so drawn at scale 1 it is 200 pixels wide and stays so when it
  // is turned. Pictures count y from the top: the default Rect, 20 to 60 in the file, lies at y
  // 140 to 180 there.
  const pdf = await makePdf([{ size: [200, 200], rotate }], doc => {
    const { context } = doc
    // A viewer stretches the unit square of the BBox to the annotation's Rect, so this one form
    // fills a Rect of any size.
    const form = { Subtype: 'Form', BBox: [0, 0, 1, 1] }
    const AP = { N: context.register(context.stream('0 0 1 rg 0 0 1 1 re f', form)) }
    for (const entries of annots(doc)) {
      // The test's entries come last and win over the defaults. An AP of undefined takes the
      // appearance away, because pdf-lib leaves out entries that are undefined.
      const annot = { Type: 'Annot', Rect: [20, 20, 60, 60], AP, ...entries }
      doc.getPage(0).node.addAnnot(context.register(context.obj(annot)))
    }
  })
  return docs.open(`doc${opened++}`, pdf, '').id
}

const comments = (id: string) => OPS.allComments(docs, id)

/**
 * Sends the whole record as it reads now, with the given fields laid over it. The engine thus has
 * to find out by itself which fields differ. The number is the comment's place in the list, and
 * the page is always the first.
 */
function change(id: string, at: number, fields: Partial<Annot>): void {
  OPS.updateAnnot(docs, id, 0, { ...comments(id)[at], ...fields })
}

/**
 * Reads the dictionary in the document itself rather than the engine's record of it. It takes the
 * first comment of the first page, so a test that looks at stored entries has to list that comment
 * first.
 */
function stored(id: string) {
  const { file, pages } = ownSource(docs.get(id))
  return { file, dict: file.dict(commentsOn(file, pages[0])[0]) }
}

/**
 * Takes a point in picture coordinates, from the top left. There are four bytes to a pixel and 200
 * pixels to a row: (40, 160) begins at byte 4 * (160 * 200 + 40) = 128160. Alpha is dropped.
 */
function colorAt(id: string, { x, y }: Point): number[] {
  const { data } = OPS.render(docs, id, 0, { scale: 1, annots: true })
  const at = 4 * (Math.round(y) * 200 + Math.round(x))
  return [...data.subarray(at, at + 3)]
}

const WHITE = [255, 255, 255]
const YELLOW = [255, 255, 0]
/**
 * A square standing on its corner, which touches the middle of each side of the default Rect. Its
 * text would run upwards at 45°, from (20, 40) to (40, 60) along the top, so the corners of the
 * Rect stay outside it.
 */
const SLANTED = [20, 40, 40, 60, 40, 20, 60, 40]

// The comment is moved 10 to the right as the reader sees it. On a page turned by 90° that is 10
// upwards in the file's own coordinates, so there y grows instead of x.
for (const [rotate, dx, dy] of [
  [0, 10, 0],
  [90, 0, 10]
])
  test(`a moved comment keeps its appearance and its points on a page turned by ${rotate}°`, async () => {
    const id = await open(() => [{ Subtype: 'Underline', QuadPoints: SLANTED }], rotate)
    const [{ rect, segmentRects }] = comments(id)
    const moved = ({ origin, size }: typeof rect) => ({
      origin: { x: origin.x + 10, y: origin.y },
      size
    })
    // The box and its segments have to shift by the same amount. Otherwise this would be a change
    // of shape and not a mere move.
    change(id, 0, { rect: moved(rect), segmentRects: segmentRects!.map(moved) })
    const { file, dict } = stored(id)
    const expected = SLANTED.map((number, i) => number + (i % 2 ? dy : dx))
    assert.deepEqual(file.numbers(dict.get('QuadPoints')), expected)
    const { x, y } = rect.origin
    // The box is 40 wide and went 10 to the right. At 45 from its old left edge there is something
    // only after the move, and at 5 only before it. Blue shows that the foreign drawing was
    // carried along, not replaced by an underline.
    assert.deepEqual(colorAt(id, { x: x + 45, y: y + 5 }), [0, 0, 255])
    assert.deepEqual(colorAt(id, { x: x + 5, y: y + 5 }), WHITE)
  })

/**
 * The second quad lists the same corners in turn around the square instead of row by row. The last
 * point is (48, 31) in the file: the lower edge runs from (40, 20) to (60, 40) and passes y 28
 * there, so the point is about 2 points inside it.
 */
const RESTYLED: [subtype: string, quad: number[], painted: Point][] = [
  ['Highlight', SLANTED, { x: 40, y: 160 }],
  ['Highlight', [40, 20, 60, 40, 40, 60, 20, 40], { x: 45, y: 160 }],
  ['StrikeOut', SLANTED, { x: 40, y: 159 }],
  ['Underline', SLANTED, { x: 48, y: 169 }]
]

for (const [Subtype, QuadPoints, painted] of RESTYLED)
  test(`a recoloured ${Subtype} over ${QuadPoints} stays slanted`, async () => {
    const id = await open(() => [{ Subtype, QuadPoints }])
    change(id, 0, { strokeColor: '#ff0000' })
    const { file, dict } = stored(id)
    assert.deepEqual(file.numbers(dict.get('QuadPoints')), QuadPoints)
    // Slanted lines have soft edges, so green needs only to be clearly below white.
    const [red, green] = colorAt(id, painted)
    assert.ok(red === 255 && green < 200, `${red} ${green}`)
    // This is (23, 22) in the file, within the Rect but outside the slanted square. A drawing that
    // filled the Rect would colour it.
    assert.deepEqual(colorAt(id, { x: 23, y: 178 }), WHITE)
  })

const RICH = {
  Contents: PDFString.of('Old'),
  RC: PDFString.of('<body><p>Old</p></body>'),
  DS: PDFString.of('color:#000000')
}
/**
 * The last column names the entries that survive. Another author contradicts neither, new contents
 * make the formatted copy of the text wrong but not its style, and a new font colour contradicts
 * both.
 */
const RICH_CHANGES: [subtype: string, change: Partial<Annot>, left: string[]][] = [
  ['Text', { author: 'Zoë' }, ['RC', 'DS']],
  ['Text', { contents: 'New' }, ['DS']],
  ['FreeText', { fontColor: '#ff0000' }, []]
]

for (const [Subtype, fields, left] of RICH_CHANGES)
  test(`rich text of ${Subtype} goes only if it contradicts ${Object.keys(fields)}`, async () => {
    const id = await open(() => [{ Subtype, ...RICH }])
    change(id, 0, fields)
    assert.deepEqual(
      ['RC', 'DS'].filter(key => stored(id).dict.has(key)),
      left
    )
  })

test('of two comments with one name, only the chosen one is changed or deleted', async () => {
  // All three share the name in NM, so a lookup by that name alone would hit the first of them.
  const note = (text: string) => ({
    Subtype: 'Text',
    NM: PDFString.of('same'),
    Contents: PDFString.of(text)
  })
  const id = await open(() => ['a', 'b', 'c'].map(note))
  const texts = () => comments(id).map(({ contents }) => contents)
  change(id, 1, { contents: 'B' })
  assert.deepEqual(texts(), ['a', 'B', 'c'])
  // The record is read again after the change, and the third one is chosen so that a mix-up would
  // delete a or B instead.
  OPS.removeAnnots(docs, id, 0, [comments(id)[2]])
  assert.deepEqual(texts(), ['a', 'B'])
})

test('a comment without a border gets none by being drawn again', async () => {
  // Both entries state a border width of 2, but the first is a typewriter text and the second has
  // no border colour in C. Neither shows a border, and a redraw that went by the width alone would
  // add one.
  const id = await open(() => [
    {
      Subtype: 'FreeText',
      IT: 'FreeTextTypewriter',
      BS: { W: 2 },
      DA: PDFString.of('/Helv 12 Tf 0 g')
    },
    { Subtype: 'Square', IC: [0, 0, 1], BS: { W: 2 }, Rect: [100, 20, 140, 60] }
  ])
  change(id, 0, { fontSize: 14 })
  change(id, 1, { color: '#00ff00' })
  // Both points lie on the left edge of their Rect, just where a border would be. The text box
  // stays empty there, and the fill of the square reaches it.
  assert.deepEqual(colorAt(id, { x: 20, y: 160 }), WHITE)
  assert.deepEqual(colorAt(id, { x: 100, y: 160 }), [0, 255, 0])
})

/**
 * Twenty points larger both ways, with its top at y 120 in the picture. A border of 1 point then
 * fills pixel row 120, and x 50 is the middle, where a circle touches its box too.
 */
const grown = { origin: { x: 20, y: 120 }, size: { width: 60, height: 60 } }
for (const Subtype of ['Square', 'Circle'])
  test(`a ${Subtype} that names no border has one of 1 point, also when it is drawn again`, async () => {
    const id = await open(() => [{ Subtype, C: [1, 0, 0] }])
    assert.equal(comments(id)[0].strokeWidth, 1)
    /** By how much the border is redder than green. */
    const redness = () => {
      // White and the blue of the foreign square both give 0 here, so a large value proves that a
      // border was drawn.
      const [red, green] = colorAt(id, { x: 50, y: 120 })
      return red - green
    }
    change(id, 0, { rect: grown })
    assert.ok(redness() > 240)
    change(id, 0, { strokeColor: '#00ff00' })
    assert.ok(redness() < -240)
    // The width of 1 is what applies when no entry names one, so drawing again must not write it
    // down.
    assert.equal(stored(id).dict.has('BS'), false)
  })

for (const Subtype of ['Square', 'Line', 'FreeText', 'Highlight'])
  test(`what another program drew for a ${Subtype} only gets the new colour and opacity`, async () => {
    const id = await open(({ context }) => {
      // Blue fills the lower half and green the upper. Only the blue matches C, so it is the part
      // that a new colour should replace.
      const halves = '/G gs 0 0 1 rg 0 0 1 0.5 re f 0 1 0 rg 0 0.5 1 0.5 re f'
      const Resources = { ExtGState: { G: { ca: 1, BM: 'Normal' } } }
      const form = context.stream(halves, { Subtype: 'Form', BBox: [0, 0, 1, 1], Resources })
      return [{ Subtype, C: [0, 0, 1], AP: { N: context.register(form) } }]
    })
    // In the file these are y 30 and y 50, the middles of the lower and the upper half of the
    // Rect.
    const halves = () => [170, 150].map(y => colorAt(id, { x: 40, y }))
    // A text box gets the new colour as its background, in two fields that have to agree, and the
    // others get it as their stroke colour.
    const key = Subtype === 'FreeText' ? 'color' : 'strokeColor'
    change(id, 0, { [key]: '#ff0000', ...(key === 'color' && { backgroundColor: '#ff0000' }) })
    assert.deepEqual(halves(), [
      [255, 0, 0],
      [0, 255, 0]
    ])
    change(id, 0, { opacity: 0.2 })
    // One fifth of the colour over white: a channel of 0 becomes 255 * 0.8 = 204, and one of 255
    // stays. Opacity applies to the untouched green too.
    assert.deepEqual(halves(), [
      [255, 204, 204],
      [204, 255, 204]
    ])
    // Going back to 1 has to restore the full colours. An opacity multiplied onto the one before
    // would stay at 0.2.
    change(id, 0, { opacity: 1 })
    assert.deepEqual(halves(), [
      [255, 0, 0],
      [0, 255, 0]
    ])
  })

test('a drawing whose colors have a profile keeps what else it shows when it gets another color', async () => {
  const id = await open(({ context }) => {
    // The colours are set with cs and sc in a calibrated space, so a search for rg alone would
    // find none of them.
    const look = '/C cs 0 0 1 sc 0 0 1 0.5 re f /C cs 0 1 0 sc 0 0.5 1 0.5 re f'
    const space = ['CalRGB', { WhitePoint: [0.9505, 1, 1.089] }]
    const Resources = { ColorSpace: { C: space } }
    const form = context.stream(look, { Subtype: 'Form', BBox: [0, 0, 1, 1], Resources })
    return [{ Subtype: 'Square', C: [0, 0, 1], AP: { N: context.register(form) } }]
  })
  // Taken before the change, because the calibrated space decides what its green looks like on
  // screen.
  const upper = colorAt(id, { x: 40, y: 150 })
  change(id, 0, { strokeColor: '#ff0000' })
  assert.deepEqual(colorAt(id, { x: 40, y: 170 }), [255, 0, 0])
  assert.deepEqual(colorAt(id, { x: 40, y: 150 }), upper)
})

test('a strikethrough whose Rect is only as high as the line keeps its whole line', async () => {
  // The middle of the quad is at 140.5, while the Rect is only 0.2 high around it. A line clipped
  // to that Rect would leave a faint trace in pixel row 59, which spans 140 to 141, instead of
  // full red.
  const QuadPoints = [100, 150.5, 160, 150.5, 100, 130.5, 160, 130.5]
  const id = await open(() => [
    { Subtype: 'StrikeOut', QuadPoints, Rect: [100, 140.4, 160, 140.6] }
  ])
  change(id, 0, { strokeColor: '#ff0000' })
  assert.deepEqual(colorAt(id, { x: 130, y: 59 }), [255, 0, 0])
})

test('an edited text box keeps the style that it showed, whatever its /DA says', async () => {
  const id = await open(({ context }) => {
    const Font = { F: { Type: 'Font', Subtype: 'Type1', BaseFont: 'Times-Bold' } }
    const form = { Subtype: 'Form', BBox: [0, 0, 40, 40], Resources: { Font } }
    // Shows bold Times in blue. The size is 1 in Tf and 18 in the text matrix, so only their
    // product gives the 18 expected below. DA disagrees on font, size and colour.
    const shown = context.stream('0 0 1 rg BT /F 1 Tf 18 0 0 18 2 9 Tm (Old) Tj ET', form)
    const DA = PDFString.of('/Cour 12 Tf 0 g')
    return [{ Subtype: 'FreeText', DA, AP: { N: context.register(shown) } }]
  })
  change(id, 0, { contents: 'New' })
  const [{ fontFamily, fontSize, fontColor }] = comments(id)
  assert.deepEqual([fontFamily, fontSize, fontColor?.toLowerCase()], [9, 18, '#0000ff'])
})

test('dates are read with their time zone, and written with one', async () => {
  // The offset is subtracted to get UTC: 14:07:09 at -07'30' is 21:37:09. A date without a time
  // means midnight UTC, and what is no date, or all zeros, gives undefined rather than an invalid
  // Date.
  const dates = {
    "D:20240305140709-07'30'": '2024-03-05T21:37:09.000Z',
    'D:20240305140709+01': '2024-03-05T13:07:09.000Z',
    "D:20240305140709Z00'00'": '2024-03-05T14:07:09.000Z',
    'D:20240305': '2024-03-05T00:00:00.000Z',
    'D:00000000000000Z': undefined,
    'last Tuesday': undefined
  }
  const id = await open(() =>
    Object.keys(dates).map(M => ({ Subtype: 'Text', M: PDFString.of(M) }))
  )
  assert.deepEqual(
    comments(id).map(({ modified }) => modified?.toISOString()),
    Object.values(dates)
  )
  // The text has 6 * 200 = 1200 letters, to show below that long contents are read back in full.
  change(id, 0, { modified: new Date('2025-01-02T03:04:05Z'), contents: 'Long. '.repeat(200) })
  assert.equal(stored(id).dict.get('M'), '(D:20250102030405Z)')
  assert.equal(comments(id)[0].contents?.length, 1200)
})

test('a comment on a hidden layer stays hidden when it is flattened', async () => {
  const id = await open(({ context, catalog }) => {
    const OC = context.register(context.obj({ Type: 'OCG', Name: PDFString.of('Draft') }))
    // The default configuration turns the layer off. Flattening turns the comment into page
    // content, which has to stay tied to that layer or it would suddenly appear.
    catalog.set(PDFName.of('OCProperties'), context.obj({ OCGs: [OC], D: { OFF: [OC] } }))
    return [{ Subtype: 'Square', OC }]
  })
  OPS.flattenComments(docs, id)
  assert.deepEqual([comments(id), colorAt(id, { x: 40, y: 160 })], [[], WHITE])
})

/**
 * A level line at y 60 in the picture, from x 100 to 160. The default Rect ends at x 60, so it
 * holds none of these points.
 */
const ACROSS = [100, 140, 160, 140]
for (const entries of [
  { Subtype: 'Highlight', QuadPoints: [100, 150, 160, 150, 100, 130, 160, 130] },
  { Subtype: 'Ink', InkList: [ACROSS] },
  { Subtype: 'Line', L: ACROSS },
  { Subtype: 'PolyLine', Vertices: ACROSS }
])
  test(`${entries.Subtype} without an appearance is flattened on its points, whatever its Rect`, async () => {
    const id = await open(() => [{ ...entries, AP: undefined, C: [1, 1, 0], BS: { W: 8 } }])
    // Drawing the page has PDFium make up an appearance.
    colorAt(id, { x: 0, y: 0 })
    OPS.flattenComments(docs, id)
    // The first point lies on the mark's own points and the second in the middle of the Rect,
    // where nothing may land.
    assert.deepEqual(
      [colorAt(id, { x: 130, y: 60 }), colorAt(id, { x: 40, y: 160 })],
      [[255, 255, 0], WHITE]
    )
  })

/** The corners of a piece of text as programs write them: upper left is 0, upper right 1, lower left 2. */
const ORDERS = {
  'row by row': [0, 1, 2, 3],
  'as the standard says': [2, 3, 1, 0],
  'from the bottom': [2, 3, 0, 1],
  clockwise: [0, 1, 3, 2],
  'from right to left': [1, 0, 3, 2],
  'from the left edge': [0, 2, 3, 1]
}
for (const [name, order] of Object.entries(ORDERS))
  test(`markup with corners ${name} shows, and stays a line under its text in another color`, async () => {
    const corners = [
      [100, 150],
      [160, 150],
      [100, 130.5],
      [160, 130.5]
    ]
    // Turns the order into coordinates: clockwise, 0 1 3 2, gives 100 150, 160 150, 160 130.5, 100
    // 130.5.
    const QuadPoints = order.flatMap(at => corners[at])
    const marks = ['Highlight', 'Underline'].map(Subtype => ({
      Subtype,
      AP: undefined,
      QuadPoints
    }))
    const id = await open(() => marks.map((mark, i) => ({ ...mark, C: i ? [1, 0, 0] : [1, 1, 0] })))
    // In the file about y 140, the middle of the quad, and y 132, just above its lower edge at
    // 130.5. Yellow in the middle shows that the underline went neither through the text nor over
    // it.
    const [middle, below] = [60, 68].map(y => ({ x: 130, y }))
    assert.deepEqual([colorAt(id, middle), colorAt(id, below)], [YELLOW, [255, 0, 0]])
    change(id, 1, { strokeColor: '#00ff00', color: '#00ff00' })
    assert.deepEqual([colorAt(id, middle), colorAt(id, below)], [YELLOW, [0, 255, 0]])
  })

test('a line under single letters stays level, whatever corner each of them begins with', async () => {
  // Left and right edges of three letters, 6, 2 and 7 points wide but 19.5 high. Taking the longer
  // side for the direction of the text would put the line upright.
  const letters = [
    [100, 106],
    [106, 108],
    [108, 115]
  ]
  const QuadPoints = letters.flatMap(([x1, x2]) => [x1, 130.5, x1, 150, x2, 130.5, x2, 150])
  const id = await open(() => [{ Subtype: 'Underline', AP: undefined, QuadPoints, C: [1, 0, 0] }])
  const below = [103, 107, 111].map(x => colorAt(id, { x, y: 68 }))
  // The last point is beside the left edge of the first letter, at half its height, where an
  // upright line would run.
  assert.deepEqual(
    [...below, colorAt(id, { x: 101, y: 60 })],
    [...Array(3).fill([255, 0, 0]), WHITE]
  )
})

/** What only /Rect, the points or the fonts of other readers show. */
const BARE: [name: string, entries: object, inked: Point][] = [
  [
    'text of any script',
    {
      Subtype: 'FreeText',
      Contents: PDFHexString.fromText('ДДДДДД'),
      DA: PDFString.of('/F 40 Tf 1 0 0 rg')
    },
    { x: 36, y: 159 }
  ],
  [
    'a line beside its Rect',
    { Subtype: 'Line', L: ACROSS, BS: { W: 8 }, C: [1, 0, 0] },
    { x: 130, y: 60 }
  ],
  [
    'ink beside its Rect',
    { Subtype: 'Ink', InkList: [ACROSS], BS: { W: 8 }, C: [1, 0, 0] },
    { x: 130, y: 60 }
  ]
]

for (const [name, entries, { x, y }] of BARE)
  test(`${name} shows without an appearance, and looking at it stores none`, async () => {
    // A second comment that can be changed, so that the document is edited while the bare one is
    // left alone.
    const other = { Subtype: 'Text', Rect: [0, 0, 9, 9] }
    const id = await open(() => [{ ...entries, AP: undefined }, other])
    const isInked = () => {
      // Looks at five pixels in a row, since where the strokes of a letter fall depends on the
      // font that draws it.
      const around = [-4, -2, 0, 2, 4].map(by => colorAt(id, { x: x + by, y }))
      return around.some(([red, green, blue]) => red === 255 && green < 100 && blue < 100)
    }
    assert.ok(isInked())
    // Taken after the first look, so the missing AP at the end also proves that rendering wrote
    // nothing.
    const before = stored(id).dict
    change(id, 1, { contents: 'New' })
    assert.ok(isInked())
    assert.deepEqual(stored(id).dict, before)
    assert.equal(before.has('AP'), false)
  })

test('a bare text box keeps its border and its direction when it gets other text', async () => {
  const id = await open(
    () => [{ Subtype: 'FreeText', AP: undefined, DA: PDFString.of('0 0 1 rg /Helv 12 Tf') }],
    90
  )
  // The second round starts from what the first one stored, so the entries written have to read
  // back as the same border and direction. The file names neither: width 1 is the default, blue
  // comes from DA, and the single turn from the page.
  for (const contents of ['A', 'B']) {
    change(id, 0, { contents })
    const [{ strokeWidth, strokeColor, textTurns }] = comments(id)
    assert.deepEqual([strokeWidth, strokeColor, textTurns], [1, '#0000ff', 1])
  }
})

test('a bare text box runs along the page, unless its /Rotate puts it upright', async () => {
  // The same box twice on a page turned by 90°. Without Rotate its text turns with the page, and
  // with a Rotate of 90 it stands upright for the reader, which reads as no turns at all.
  const box = { Subtype: 'FreeText', AP: undefined, Contents: PDFString.of('A') }
  const id = await open(() => [box, { ...box, Rotate: 90 }], 90)
  assert.deepEqual(
    comments(id).map(({ textTurns }) => textTurns),
    [1, undefined]
  )
})

test('a text box keeps its border and its color in all readers when it gets other text', async () => {
  const id = await open(({ context }) => {
    // The frame is inset by 2, half its width of 4, so the stroke covers the outer 4 points of the
    // box. The pixel at x 22 checked below is the middle of its left side.
    const look = '0 0 1 RG 4 w 2 2 36 36 re S BT 1 0 0 rg /F 20 Tf 9 15 Td (A) Tj ET'
    const font = context.register(
      context.obj({ Type: 'Font', Subtype: 'Type1', BaseFont: 'Helvetica' })
    )
    const form = { Subtype: 'Form', BBox: [0, 0, 40, 40], Resources: { Font: { F: font } } }
    const AP = { N: context.register(context.stream(look, form)) }
    // DA has the blue of the border and DS the red of the letters, so reading DA alone would
    // recolour the text.
    const [DA, DS] = ['0 0 1 rg /Helv 20 Tf', 'font: Helvetica 20pt; color:#FF0000'].map(
      PDFString.of
    )
    return [{ Subtype: 'FreeText', Contents: PDFString.of('A'), AP, DA, DS }]
  })
  for (const contents of ['B', 'C']) {
    change(id, 0, { contents })
    const [{ strokeWidth, strokeColor, fontColor }] = comments(id)
    assert.deepEqual([strokeWidth, strokeColor, fontColor], [4, '#0000ff', '#ff0000'])
    assert.deepEqual(colorAt(id, { x: 22, y: 160 }), [0, 0, 255])
  }
  // Poppler and mutool take the first colour for the text when they draw it anew.
  assert.match(String(stored(id).dict.get('DA')), /^\(1 0 0 rg .* 0 0 1 RG\)$/)
  // The new DA now carries the text colour, and a DS left beside it would be a second statement of
  // the style.
  assert.equal(stored(id).dict.has('DS'), false)
})

test('dashes stay, whichever entry says so', async () => {
  const id = await open(() => [
    { Subtype: 'Square', Border: [0, 0, 2, [4, 2]] },
    { Subtype: 'Square', BS: { W: 2, S: 'D' } }
  ])
  // The first square spells its dashes out in Border. The second only asks for dashes in BS, for
  // which the PDF standard has a default of 3.
  for (const [at, dashes] of [[4, 2], [3]].entries()) {
    change(id, at, { strokeWidth: 3 })
    const { strokeStyle, strokeDashArray } = comments(id)[at]
    assert.deepEqual([strokeStyle, strokeDashArray], [BORDER.DASHED, dashes])
  }
})

test('flattening all comments throws away no attached file, sound or clip', async () => {
  const carriers = ['FileAttachment', 'Sound', 'Screen', '3D']
  // The square comes first and is the only one expected to go. The four others have to remain in
  // their order, since their content would be lost with them.
  const id = await open(() => ['Square', ...carriers].map(Subtype => ({ Subtype })))
  OPS.flattenComments(docs, id)
  const { file, pages } = ownSource(docs.get(id))
  assert.deepEqual(
    file.list(file.dict(pages[0]).get('Annots')).map(annot => file.dict(annot).get('Subtype')),
    carriers.map(subtype => `/${subtype}`)
  )
})

test('flattening draws a stamp and a paper clip that came without an appearance, and keeps what it cannot draw', async () => {
  const bare = (Subtype: string, x: number, Name = '') => ({
    Subtype,
    AP: undefined,
    C: [1, 0, 0],
    Rect: [x, 20, x + 40, 60],
    ...(Name && { Name })
  })
  const id = await open(() => [
    bare('Stamp', 20, 'Approved'),
    bare('FileAttachment', 80),
    bare('Odd', 140)
  ])
  const inked = (x: number) => {
    const { data } = OPS.render(docs, id, 0, {
      scale: 1,
      annots: true,
      rect: { x, y: 140, w: 40, h: 40 }
    })
    // Tests the green bytes alone, every fourth from the second. White has 255 there, so a value
    // below 50 means strong ink.
    return data.some((part, at) => at % 4 === 1 && part < 50)
  }
  assert.deepEqual([20, 80].map(inked), [true, true])
  const clip = OPS.annots(docs, id, 0)[1].id
  // Naming the clip flattens it although it can carry a file. Flattening everything keeps such
  // comments, which is why it goes first here.
  const only = { page: 0, ids: [clip] }
  assert.deepEqual(OPS.flattenComments(docs, id, only), { count: 1, kept: 0 })
  // Now the stamp is drawn into the page and the unknown subtype stays, because there is nothing
  // to draw for it.
  assert.deepEqual(OPS.flattenComments(docs, id), { count: 1, kept: 1 })
  assert.deepEqual([20, 80].map(inked), [true, true])
  assert.equal(stored(id).dict.get('Subtype'), '/Odd')
})

test('the words of a bare comment stay on the page when it is flattened', POPPLER, async () => {
  // Has an XML declaration, an entity and two paragraphs, so the page must show "Smith &" and
  // "son" without any markup.
  const rich = (text: string) =>
    PDFString.of(`<?xml version="1.0"?><body><p>${text} &amp;</p><p>son</p></body>`)
  const line = { Subtype: 'Line', L: [20, 100, 180, 100], C: [1, 0, 0], Cap: true }
  const id = await open(() =>
    [
      { ...line, Contents: PDFString.of('12 cm') },
      { ...line, Contents: PDFString.of('34 cm'), CP: 'Top', LL: 20 },
      { Subtype: 'FreeText', Rect: [20, 20, 160, 80], RC: rich('Smith') },
      // The flag Invisible is only for subtypes that nobody knows.
      { Subtype: 'Stamp', Rect: [20, 140, 180, 180], Name: 'Final', F: 5 }
    ].map(annot => ({ ...annot, AP: undefined }))
  )
  assert.deepEqual(OPS.flattenComments(docs, id), { count: 4, kept: 0 })
  const text = judge('pdftotext', '-layout', docs.get(id).save(), '-')
  // Expected from the top of the page down: the stamp in capitals, then the caption of the line
  // that leader lines lift by 20, then that of the line at 100, then the box. The pattern keeps
  // "cm" and "&" with the word before them.
  assert.deepEqual(text.match(/\S+( cm| &)?/g), ['FINAL', '34 cm', '12 cm', 'Smith &', 'son'])
})

test('a line of another program keeps its caption and its leader lines when it gets wider', async () => {
  const id = await open(() => [
    {
      Subtype: 'Line',
      L: [20, 60, 180, 60],
      Rect: [20, 60, 180, 100],
      C: [1, 0, 0],
      ...{ LL: 30, Cap: true, Contents: PDFString.of('MMMM') }
    }
  ])
  change(id, 0, { strokeWidth: 2 })
  const isRed = (x: number, y: number) => colorAt(id, { x, y })[1] < 100
  // Leader lines of 30 lift the line from y 60 to y 90 in the file, which is 110 in the picture.
  // The points are on the left leader line, on the lifted line, and at the old height, where
  // nothing is drawn.
  assert.deepEqual([isRed(20, 120), isRed(60, 110), isRed(60, 140)], [true, true, false])
  // A row just below the line, across its middle. Letters give both red and other pixels there,
  // while a missing caption or a solid bar would give one kind.
  const caption = Array.from({ length: 40 }, (_, at) => isRed(80 + at, 112))
  assert.ok(caption.includes(true) && caption.includes(false))
})

test('flattening keeps comments that say something and show nothing, and notes without a size get one', async () => {
  const id = await open(() => [
    { Subtype: 'FreeText', AP: undefined, Rect: [20, 20, 20, 20], Contents: PDFString.of('A') },
    { Subtype: 'Square', Rect: [20, 20, 60, 20] },
    { Subtype: 'Text', AP: undefined, Rect: [20, 60, 20, 60] },
    { Subtype: 'Ink', Rect: [0, 0, 0, 0] }
  ])
  // The note has a Rect without any extent at (20, 60). Its icon hangs down to the right from
  // there, so this point, (30, 55) in the file, is inside it both before and after flattening.
  assert.notDeepEqual(colorAt(id, { x: 30, y: 145 }), WHITE)
  assert.deepEqual(OPS.flattenComments(docs, id), { count: 2, kept: 2 })
  assert.notDeepEqual(colorAt(id, { x: 30, y: 145 }), WHITE)
})

test('a note whose program only says where it is has the size of its icon, and keeps it in the file', async () => {
  const id = await open(() => [{ Subtype: 'Text', AP: undefined, Rect: [20, 60, 20.05, 74] }])
  const [{ rect }] = comments(id)
  assert.deepEqual(rect.size, { width: 20, height: 20 })
  assert.notDeepEqual(colorAt(id, { x: 35, y: 130 }), WHITE)
  // Only a reply is added and the note itself is not edited, yet its size has to be in the saved
  // bytes, which the next line opens anew.
  OPS.createAnnot(docs, id, 0, { type: NOTE, rect, inReplyToId: comments(id)[0].id })
  const saved = docs.open('saved', docs.get(id).save()).id
  assert.deepEqual(comments(saved)[0].rect.size, rect.size)
})

test('words under a flattened highlight stay readable in other readers', READERS, async () => {
  const id = await open(doc => {
    const { context } = doc
    // A black square under the highlight stands in for the words, as pdf-lib fills with black when
    // no colour is given.
    doc.getPage(0).drawRectangle({ x: 20, y: 20, width: 40, height: 40 })
    const Resources = { ExtGState: { M: { BM: 'Multiply' } } }
    const form = { Subtype: 'Form', BBox: [0, 0, 1, 1], Group: { S: 'Transparency' }, Resources }
    const look = context.stream('/M gs 1 1 0 rg 0 0 1 1 re f', form)
    return [{ Subtype: 'Highlight', AP: { N: context.register(look) } }]
  })
  OPS.flattenComments(docs, id)
  // Yellow multiplied with black stays black. If a reader lost the blend mode, yellow would cover
  // the square and nothing dark would be left.
  for (const [{ darkest }] of inReaders(docs.get(id).save())) assert.ok(darkest < 50)
})

test('a text box leaves no form without a list of fields behind', async () => {
  const id = await open(() => [{ Subtype: 'FreeText' }])
  change(id, 0, { fontSize: 14 })
  const { file } = stored(id)
  assert.deepEqual(file.dict(file.catalog.get('AcroForm')).get('Fields'), [])
})

test('imported comments that would take for ever to draw are skipped', async () => {
  // Each asks for a great many small pieces if drawn as told: the line is about 140 long, and
  // dashes and gaps of 0.001 make some 70,000 dashes of it.
  const elements = [
    '<square rect="0,0,9e8,9e8" style="cloudy"/>',
    '<square rect="0,0,900,900" style="cloudy" intensity="0.00001" width="0"/>',
    '<squiggly rect="0,0,9e7,10"/>',
    '<line rect="0,0,99,99" start="0,0" end="99,99" dashes="0.001,0.001"/>',
    '<square rect="0,0,14400,14400" style="cloudy"/>'
  ]
  const xfdf = new TextEncoder().encode(`<xfdf><annots>${elements.join('')}</annots></xfdf>`)
  // What can't be drawn in reasonable time is counted as skipped and doesn't fail the import, so
  // the remaining comment still gets in.
  assert.deepEqual(await OPS.importComments(docs, await open(() => []), xfdf), {
    added: 1,
    changed: 0,
    skipped: 4
  })
})
