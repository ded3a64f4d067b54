/*
 * Drives the comment tools through simulated gestures on a real PDF and checks what they leave
 * behind: the stored annotations, the undo labels, the chosen tool and the selection. Tests share
 * `doc`, which is opened anew before each one and closed after it, together with the global state
 * of `app`. Most go through `draw`, which chooses a tool, drags and reads back the last comment of
 * the first page. Coordinates are points from the top left of a page of 600 by 600, so expected
 * rectangles can be worked out from the drags.
 */
import assert from 'node:assert/strict'
import { afterEach, beforeEach, test } from 'node:test'
import { BORDER, ENDING } from '../../../common/annot-subtypes'
import type { Annot } from '../../../engine/types'
import { click, drag, pressKey, settle } from '../../../tests/gestures'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { makePng } from '../../../tests/picture-files'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'

import { fromE } from '../../core/util'
import { movePoint } from '../../viewer/tools/comment-handles'
import { setTool } from '../../viewer/tools/tools'
import { remeasured } from '../measure/measurements'
import { measureFmt, setScaleFromLength } from '../measure/scale'
import { props, selectComment } from '../records'
import { setStamp } from '../stamps/placing'
import { chooseTool } from './choose'
import { formatComments, rememberLook } from './format'
import { formatTabLabel } from './format-title'
import { editFreeText, ftEdit, typewriter } from './free-text'
import { typeInBox } from './testing'
import { textArea } from './text-box-layout'

const host = startPage()
await app.init()
const LINES = ['The quick brown fox', 'jumps over the lazy dog']
let doc: Doc

// Emptying `tools` keeps a look that one test remembered from reaching the next, and the scale of
// 1 in to 1 in makes 72 points measure one inch. Page 0 has the two lines of text; page 1 is
// blank.
beforeEach(async () => {
  await app.saveSettings({ tools: {}, measureScale: { paper: 1, real: 1, unit: 'in' } })
  const pdf = await makePdf([{ text: LINES, size: [600, 600] }, { size: [600, 600] }])
  doc = (await app.openBytes(pdf, 'a.pdf'))!
  app.toasts = []
})

afterEach(async () => {
  setTool('select')
  doc.dirty = false
  await app.closeDoc(doc)
})

const comments = (page = 0) => doc.annots(page)
/**
 * The last comment of page 0, whichever gesture made it. On a page without comments this is
 * undefined in spite of the `!`, which the eraser test relies on.
 */
const newest = async () => (await comments()).at(-1)!
/**
 * Gives x, y, width and height in that order, in whole points.
 */
const rounded = (annot: Annot) => Object.values(fromE(annot.rect)).map(Math.round)
/**
 * Oldest first. A step that was undone is no longer among them.
 */
const steps = () => doc.undoStack.map(({ label }) => label)

/**
 * A single point makes a click. If the gesture makes nothing, the result is an older comment, so
 * tests of slips look at `steps()` instead.
 */
async function draw(tool: string, ...points: [number, number][]): Promise<Annot> {
  await chooseTool(tool)
  await drag(doc, points)
  return newest()
}

test('the first drag on a page marks its words; blank paper gets a box; a slip marks nothing', async () => {
  const words = await draw('highlight', [73, 68], [122, 68])
  assert.equal(words.custom?.quote, 'The quick')
  assert.equal(app.ui.tool, 'select')
  assert.deepEqual(rounded(await draw('underline', [300, 300], [400, 320])), [300, 300, 100, 20])
  // A redaction mark keeps the words as its contents, where a highlight has them as its quote.
  const mark = await draw('redact', [73, 68], [122, 68])
  assert.deepEqual([mark.contents, mark.custom?.quote], ['The quick', undefined])
  // This drag starts in the margin, left of the text, yet must mark exactly what the drag from
  // within the first letter did.
  const fromIndent = await draw('highlight', [50, 68], [122, 69])
  assert.deepEqual(fromIndent.rect, words.rect)
  await doc.undo()
  const fromMargins = await draw('highlight', [50, 68], [590, 68])
  assert.equal(fromMargins.custom?.quote, LINES[0])
  await doc.undo()
  // The pointer ends where it began, so no words are left between the two points.
  await draw('highlight', [73, 68], [122, 68], [73, 68])
  // On blank paper, 2 points of width are too few for a box, although it is 20 high.
  await draw('highlight', [300, 300], [302, 320])
  // The two highlights that were undone are gone from the list, and the two slips added nothing to
  // it.
  assert.deepEqual(steps(), ['Add highlight', 'Add underline', 'Add redact'])
  // After a slip the tool stays chosen, where a finished mark went back to `select`.
  assert.deepEqual([app.ui.tool, doc.sel], ['highlight', null])
})

/** Where a box that starts at 100, 200 lies after so many turns of the page, and where its text then grows. */
const GROWTH: [turns: number, fixed: [number, number], side: 'w' | 'h'][] = [
  [0, [100, 200], 'w'],
  [1, [400, 100], 'h'],
  [2, [500, 400], 'w'],
  [3, [200, 500], 'h']
]
// The corner at 100, 200 moves with the paper: one quarter turn takes it to 600 - 200, 100, which
// is 400, 100. Text that ran to the right then runs down, so the box must grow in height.
for (const [turns, [x, y], side] of GROWTH)
  test(`text in a box on a page that was turned by ${turns * 90}° goes on in its direction`, async () => {
    await draw('textbox', [100, 200], [160, 230])
    await typeInBox(doc, 'Some')
    const turn = () => doc.engine.call('rotatePages', doc.id, [0], turns)
    await doc.change('Turn', turn)
    // Read after the turn, so that both rectangles compared below are in the coordinates of the
    // turned page.
    const before = await newest()
    editFreeText(doc, 0, before)
    await typeInBox(doc, 'Some more words on the same line')
    const [was, now] = [fromE(before.rect), fromE((await newest()).rect)]
    const other = side === 'w' ? 'h' : 'w'
    assert.ok(now[side] > was[side] + 80, `${now[side]}`)
    assert.ok(Math.abs(now[other] - was[other]) < 1)
    // The distance from the fixed point to the nearer upright edge, and to the nearer level edge.
    // Both are near zero only if some corner of the box is still at that point, whichever corner
    // it has become.
    const corner = [
      Math.min(Math.abs(now.x - x), Math.abs(now.x + now.w - x)),
      Math.min(Math.abs(now.y - y), Math.abs(now.y + now.h - y))
    ]
    assert.ok(Math.max(...corner) < 1, JSON.stringify(now))
  })

test('a text box stays on the page, grows with its text, and goes when nothing is typed', async () => {
  // A box of 20 by 12 at 599, 599 would leave the page, so it is moved back to end at 600 both
  // ways.
  assert.deepEqual(rounded(await draw('textbox', [599, 599])), [580, 588, 20, 12])
  // A lone space counts as nothing typed. The removal is a step of its own after the one that
  // added the box.
  await typeInBox(doc, ' ')
  assert.deepEqual(steps(), ['Add text box', 'Remove empty text box'])

  await draw('textbox', [300, 200])
  // A save that follows at once must have the text.
  const finishing = typeInBox(doc, 'word '.repeat(40))
  // Lets the typing get under way without waiting for its end; the read then queues through
  // `inTurn` and must already find the text.
  await new Promise(resolve => setTimeout(resolve))
  assert.match((await doc.inTurn(newest)).contents!, /^word /)
  await finishing
  assert.deepEqual(rounded(await newest()).slice(0, 2), [300, 198])
  const { x, w, h } = fromE((await newest()).rect)
  // The box widens towards the page's right edge without crossing it, and the rest of the words
  // wrap into more than 56 points of height.
  assert.ok(x + w > 560 && x + w <= 600 && h > 4 * 14, `${w} by ${h}`)

  // Ending a later edit with nothing typed doesn't remove this box, which had text before, and its
  // place and size stay.
  editFreeText(doc, 0, await newest())
  await typeInBox(doc, '')
  assert.deepEqual(rounded(await newest()), [300, 198, Math.round(w), Math.round(h)])
})

test('the typewriter takes the waiting text once', async () => {
  typewriter.text = 'one\ntwo\nthree'
  assert.deepEqual(rounded(await draw('typewriter', [100, 300])), [100, 293, 60, 49])
  // `ftEdit` is a live import, so this reads its present value: placing the waiting text opened no
  // editor. The emptied `text` keeps the next click from placing it again.
  assert.deepEqual([typewriter.text, ftEdit], ['', null])
  // Wide letters need more room than most.
  typewriter.text = 'WWWWWWWWWWWWWWWWWWWW'
  const [, , w] = rounded(await draw('typewriter', [100, 400]))
  // Twenty letters at 0.94 of a size of 12 need 225.6 points, so a width guessed from average
  // letters would be too small.
  assert.ok(w! > 20 * 0.94 * 12, `${w}`)
})

test("a callout's leader keeps its tip and meets the text area's side when that grows", async () => {
  await draw('callout', [500, 400], [100, 300])
  await typeInBox(doc, 'A callout with a line that is too long\n2\n3\n4')
  const callout = await newest()
  const area = textArea(callout)
  // The leader runs from the tip to the knee, with a point between them that isn't checked here.
  const [tip, , knee] = callout.calloutLine!
  assert.deepEqual(tip, { x: 500, y: 400 })
  assert.ok(area.w > 150 && area.h > 56)
  // The tip lies to the right of the text, so the leader must meet the middle of the right side,
  // as it is after the area has grown.
  assert.ok(Math.hypot(knee.x - area.x - area.w, knee.y - area.y - area.h / 2) < 0.01)
})

test('quick strokes join, and the eraser takes those that it crosses between their points', async () => {
  await chooseTool('pencil')
  // The later strokes end while the first is still being stored.
  await Promise.all(
    [200, 300, 400].map(y =>
      drag(doc, [
        [100, y],
        [300, y],
        [500, y]
      ])
    )
  )
  // One comment holds all three strokes, though each remains an undo step of its own.
  assert.deepEqual(
    (await comments()).map(({ inkList }) => inkList?.length),
    [3]
  )
  assert.deepEqual(steps(), ['Draw', 'Draw', 'Draw'])
  // The eraser crosses the line at y 400 at x 250, where the stroke has no point. The strokes at
  // 200 and 300 remain: 100 to 500 across with 2 points of margin gives 98 and a width of 404.
  assert.deepEqual(rounded(await draw('eraser', [250, 350], [250, 450])), [98, 198, 404, 104])

  const drawing = await newest()
  // A locked drawing must keep both strokes when the eraser crosses them.
  await doc.updateAnnot(0, drawing, { ...drawing, flags: ['locked'] })
  assert.equal((await draw('eraser', [250, 100], [250, 450])).inkList?.length, 2)
  // The eraser changed nothing, so this takes back the lock.
  await doc.undo()
  // With its last strokes gone the comment itself goes, which leaves the page without any.
  assert.equal(await draw('eraser', [250, 100], [250, 450]), undefined)
})

test('a click with the pencil leaves a dot, and a stroke that doubles back keeps its length', async () => {
  // A click has only one position, but the stroke gets two points.
  assert.equal((await draw('pencil', [50, 50])).inkList?.[0].points.length, 2)
  // All three points lie on one level line. Dropping the middle one as needless would shorten the
  // stroke from 400 to 200 at its right end.
  const back = await draw('highlighter', [100, 300], [400, 300], [200, 300])
  assert.deepEqual(
    back.inkList?.[0].points.map(({ x }) => x),
    [100, 400, 200]
  )
})

test('Shift makes circles and straight angles; a slip makes nothing', async () => {
  await chooseTool('ellipse')
  await drag(doc, [
    [300, 300],
    [302, 300]
  ])
  assert.deepEqual([steps(), app.ui.tool], [[], 'ellipse'])
  await drag(
    doc,
    [
      [300, 300],
      [200, 330]
    ],
    { shiftKey: true }
  )
  // The longer side of the drag, 100 to the left, sets both sides, and the circle still extends
  // left and down from its start.
  assert.deepEqual(rounded(await newest()), [200, 300, 100, 100])
  await chooseTool('arrow')
  await drag(
    doc,
    [
      [100, 100],
      [200, 110]
    ],
    { shiftKey: true }
  )
  const { linePoints, lineEndings } = await newest()
  // A rise of 10 over 100 is nearer to level than to any slanted step, so the end returns to the
  // start's y of 100.
  assert.deepEqual([linePoints?.end.y, lineEndings?.end], [100, ENDING.OPEN_ARROW])
})

test('a shape drawn into the page is content, in one undo step', async () => {
  const objects = async () => (await doc.engine.call('objects', doc.id, 1)).length
  // `lock` keeps the tool chosen after a shape is drawn, as the check of `app.ui.tool` below
  // shows.
  await chooseTool('rect', { toPage: true, lock: true })
  await drag(
    doc,
    [
      [100, 100],
      [200, 200]
    ],
    { page: 1 }
  )
  // The page gains an object rather than a comment, so there is nothing to select.
  assert.deepEqual([await comments(1), await objects(), doc.sel], [[], 1, null])
  assert.deepEqual([steps(), app.ui.tool], [['Add rectangle on the page'], 'rect'])
  await doc.undo()
  assert.equal(await objects(), 0)
})

test('an outline closes on its first point, Backspace and Escape take points back', async () => {
  // 144 points stand for 20 ft, so the square of 72 points drawn below is 10 ft by 10 ft.
  await setScaleFromLength(144, 20, 'ft')
  await chooseTool('area')
  await click(doc, [10, 10], [50, 50])
  // One Escape drops both points at once, which leaves the second nothing to do. The tool stays,
  // so the next clicks begin a new outline.
  assert.deepEqual([pressKey(doc, 'Escape'), pressKey(doc, 'Escape')], [true, false])
  await click(doc, [100, 100], [172, 100], [400, 400])
  pressKey(doc, 'Backspace')
  // The last click is close enough to 100, 100 to close the outline, and adds no fifth corner.
  await click(doc, [172, 172], [100, 172], [102, 101])
  const area = await newest()
  assert.deepEqual([area.vertices?.length, area.contents], [4, '100.00 sq ft'])
  assert.equal(app.toasts.at(-1)?.text, 'Area: 100.00 sq ft')
  // The square becomes a trapezium with parallel sides of 10 and 20 ft, 10 ft apart: 15 times 10
  // is 150.
  assert.equal(remeasured(movePoint(area, 2, { x: 244, y: 172 })).contents, '150.00 sq ft')
  // Contents that aren't a measurement are left as they are.
  assert.equal(remeasured({ ...area, contents: 'Kitchen' }).contents, 'Kitchen')
})

/**
 * Without a `paperUnit`, the paper is measured in inches for feet, but in centimetres for
 * centimetres. In the last case 2 cm stand for 1 m, so 2.54 cm make 1.27 m.
 */
const SCALES = [
  [{ paper: 1, real: 1, unit: 'in' }, '1.00 in'],
  [{ paper: 1, real: 10, unit: 'ft' }, '10.00 ft'],
  [{ paper: 1, real: 1, unit: 'cm' }, '2.54 cm'],
  [{ paper: 2, paperUnit: 'cm', real: 1, unit: 'm' }, '1.27 m']
] as const

test('an inch on paper is measured in the scale', async () => {
  for (const [measureScale, text] of SCALES) {
    await app.saveSettings({ measureScale })
    assert.equal(measureFmt(72), text)
  }
})

test('angles stay within 180°, and quick counting numbers on through the document', async () => {
  await chooseTool('angle')
  // The second click is the vertex. Its arms point down left and up left, 90° apart on the inner
  // side and 270° on the outer.
  await click(doc, [100, 300], [200, 200], [100, 100])
  assert.equal((await newest()).contents, '90.0°')
  assert.equal(
    (await draw('circle-measure', [300, 300], [372, 300])).contents,
    'radius 1.00 in, area 3.14 sq in'
  )
  await chooseTool('count')
  await Promise.all([
    click(doc, [50, 50]),
    drag(doc, [[60, 60]], { page: 1 }),
    click(doc, [70, 70])
  ])
  // The gestures may return before their comments are stored. Five steps are the angle, the circle
  // and the three counts.
  while (steps().length < 5) await settle(doc)
  // The numbers follow the order of the clicks, not the pages: 2 is on the second page, and 3 is
  // back on the first.
  assert.deepEqual(
    [(await comments(1))[0].contents, (await newest()).contents],
    ['Count 2', 'Count 3']
  )
  setTool('select')
  assert.equal(app.ui.message, '')
})

test('notes, paperclips and carets land on the page, at the end of a line too', async () => {
  assert.deepEqual(rounded(await draw('note', [599, 599])), [580, 580, 20, 20])
  const line = fromE((await draw('highlight', [73, 68], [250, 68])).rect)
  const caret = fromE((await draw('caret', [250, 68])).rect)
  // The caret must be centred on the right edge of the highlighted words, not on the place of the
  // click.
  assert.ok(Math.abs(caret.x + caret.w / 2 - line.x - line.w) < 0.1)

  host.files.set('/in/notes.txt', Uint8Array.of(1, 2, 3))
  host.bridge.openDialog = async () => ['/in/notes.txt']
  // The file is chosen through the dialog replaced above, then read back from the document by the
  // comment's id to show that its bytes were embedded.
  const { id } = await draw('attach', [10, 10])
  const file = await doc.engine.call('fileAttachmentData', doc.id, 0, id)
  assert.deepEqual(file, { name: 'notes.txt', data: Uint8Array.of(1, 2, 3) })
})

test('a stamp is fitted to the drag, or placed at its own size within the page', async () => {
  const data = makePng(9, 3, () => [255, 0, 0, 255])
  setStamp({ name: 'Signature', data, w: 90, h: 30, label: 'Me', kind: 'sign' })
  // The stamp is three times as wide as high. In a drag of 100 by 20 the height is the limit, so
  // it becomes 60 by 20.
  assert.deepEqual(rounded(await draw('stamp', [100, 100], [200, 120])), [100, 100, 60, 20])
  // Centred on the click it would span 550 to 640, so it is moved left until it ends at 600.
  assert.deepEqual(rounded(await draw('stamp', [595, 300])), [510, 285, 90, 30])
  assert.deepEqual(steps(), ['Add signature', 'Add signature'])
})

test('formatting changes the selected comments and their tool, but no locked one', async () => {
  const marks = [
    await draw('highlight', [9, 9], [50, 50]),
    await draw('highlight', [9, 200], [50, 250])
  ]
  doc.sel = { kind: 'annots', page: 0, ids: marks.map(({ id }) => id) }
  await formatComments({ stroke: '#00ff00' })
  assert.deepEqual(
    (await comments()).map(({ color }) => color),
    ['#00ff00', '#00ff00']
  )
  assert.equal(props('highlight').color, '#00ff00')

  const { id } = await draw('cloud', [100, 100], [200, 200])
  // No selection is made here: the cloud that was just drawn is the one to change. Dashes and the
  // cloudy edge exclude each other.
  await formatComments({ style: BORDER.DASHED })
  const dashed = await newest()
  assert.deepEqual([dashed.strokeDashArray, dashed.cloudyBorderIntensity], [[6, 4], undefined])
  await formatComments({ style: BORDER.SOLID, fill: null })
  assert.ok(!(await newest()).strokeDashArray?.length)

  // Locking writes the dashed version back whole. The width of 9 asked for below must then leave
  // the stored 2.
  await doc.updateAnnot(0, dashed, { ...dashed, flags: ['locked'] })
  await comments()
  selectComment(doc, 0, id)
  await formatComments({ width: 9 })
  assert.equal((await newest()).strokeWidth, 2)
})

test("a tool's look reaches its next comment, and stays with its own kind", async () => {
  await chooseTool('line')
  assert.equal(formatTabLabel(), 'Tool Format')
  await formatComments({ startArrow: ENDING.DIAMOND })
  assert.equal((await draw('line', [100, 100], [200, 200])).lineEndings?.start, ENDING.DIAMOND)
  const marker = await draw('highlighter', [100, 300], [200, 300])
  // The highlighter and the pencil both make strokes, but a width remembered from one mustn't
  // reach the other.
  await rememberLook({ ...marker, strokeWidth: 30 })
  assert.deepEqual([props('highlighter').width, props('pencil').width], [30, 2])
})

test('larger text makes its box grow, and its colour can become that of the border', async () => {
  await draw('textbox', [100, 300], [300, 350])
  await typeInBox(doc, 'Some words that wrap in the box')
  await comments()
  await formatComments({ fontSize: 30, fontColor: '#d32f2f' })
  const box = await newest()
  // The width stays the 200 that was drawn; the larger text wraps into more lines and pushes the
  // height beyond 100.
  assert.deepEqual([rounded(box)[2], rounded(box)[3] > 100, box.fontColor], [200, true, '#d32f2f'])
})
