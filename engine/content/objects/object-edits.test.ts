/*
 * Runs edits of page objects on small PDFs and checks the object list, the rendered pixels or
 * both. The tests share one set of documents, but each opens its own file as 'doc' first, so no
 * edit carries over to the next test. One table of edits is applied to every object of a page that
 * holds all kinds, upright and turned; two more tables cover stacking and path styles, and single
 * cases follow. `objects` and `rendering` read the current state, so what an edit is compared with
 * must be fetched before it.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { type DrawnPage, drawnPdf } from '../../../tests/drawn-page'
import { makeJpeg } from '../../../tests/picture-files'
import { fileOf, stream } from '../../../tests/raw-pdf'
import { fileOfImage, withImage } from '../../images/images'
import { OPS } from '../../ops'
import { startDocuments } from '../../testing'
import type { PagePixels, Rect } from '../../types'
import type { PageObject, PathStyle } from '../content-types'

const docs = await startDocuments()
after(() => docs.closeAll())

const objects = (page = 0): PageObject[] => OPS.objects(docs, 'doc', page)
/**
 * At scale 1 a pixel is a point, so boxes from `objects` can be used as pixel coordinates.
 */
const rendering = (): PagePixels => OPS.render(docs, 'doc', 0, { scale: 1 })
/** What an edit leaves must also be in the saved file. */
const reopen = () => docs.open('doc', docs.get('doc').save())

/** Every kind of object, and graphics state that the later ones inherit. */
const ALL_KINDS = `Q q 10 10 380 280 re W n
/Spot cs 1 scn 20 20 40 40 re f
/Pattern cs /Dots scn 80 20 40 40 re f
q 140 20 40 40 re W n /Fade sh Q
q 2 0 0 2 200 20 cm /Form Do Q
q 40 0 0 40 250 20 cm /Photo Do Q
q 40 0 0 40 310 20 cm BI /W 1 /H 1 /BPC 8 /CS /G ID \x80 EI Q
0 0.4 0.8 rg BT /F1 12 Tf 24 TL 20 200 Td(first ) Tj(second)Tj T*[(th) -200 (ird)]TJ/T3 10 Tf(aa)Tj
/F1 12 Tf(fourth)' ET
q 60 100 40 20 re W n /Half gs 50 90 60 40 re f Q
1 0 0 RG 3 w 140 100 m 180 130 l S`

/**
 * The edits are given in page space, so on the turned page a shift must still come out as the same
 * shift, although the axes of the content point elsewhere.
 */
const PAGES: [string, DrawnPage][] = [
  ['a page', { content: ALL_KINDS }],
  ['a turned and cropped page', { content: ALL_KINDS, rotate: 90, crop: [5, 5, 390, 290] }]
]

/**
 * Without `order` the list keeps its order and `moves` applies to the edited object itself. With
 * `order`, `moves` applies only to a copy.
 */
interface Edit {
  run(k: number): unknown
  /** The objects as they should stand afterwards. */
  order?(all: PageObject[], k: number): PageObject[]
  /** How far the edited object, or its copy, moves. */
  moves?: number
  /**
   * Checked only for text and paths, the types below 3.
   */
  shows?: Partial<PageObject>
}

/**
 * `to` counts in the list from which the object has already been taken: B of ABCDE moved to 4
 * gives ACDEB.
 */
const moved = (all: PageObject[], k: number, to: number) =>
  all.toSpliced(k, 1).toSpliced(to, 0, all[k])

const EDITS: Record<string, Edit> = {
  'moving an object': {
    run: k => OPS.transformObjects(docs, 'doc', 0, [k], [1, 0, 0, 1, 15, 15]),
    moves: 15
  },
  'coloring an object': {
    run: k => OPS.setObjectsColor(docs, 'doc', 0, [k], '#ff00ff'),
    shows: { color: '#ff00ff' }
  },
  'making an object translucent': {
    // 51 of 255 is the opacity 0.2 expected below.
    run: k => OPS.setObjectsAlpha(docs, 'doc', 0, [k], 51),
    shows: { opacity: 0.2 }
  },
  'deleting an object': {
    run: k => OPS.deleteObjects(docs, 'doc', 0, [k]),
    order: (all, k) => all.toSpliced(k, 1)
  },
  'bringing an object to the front': {
    run: k => OPS.arrangeObjects(docs, 'doc', 0, [k], 'front'),
    order: (all, k) => moved(all, k, all.length - 1)
  },
  'moving an object up': {
    run: k => OPS.arrangeObjects(docs, 'doc', 0, [k], 'forward'),
    // The last object has nothing above it and stays where it is.
    order: (all, k) => moved(all, k, Math.min(k + 1, all.length - 1))
  },
  'copying an object': {
    run: k => OPS.duplicateObjects(docs, 'doc', 0, [k], 0, 15, 15),
    // The index -1 tells the copy from its original, which has the same look and must not move.
    order: (all, k) => [...all, { ...all[k], k: -1 }],
    moves: 15
  }
}

for (const [where, page] of PAGES)
  for (const [name, edit] of Object.entries(EDITS))
    test(`${name} leaves the rest of ${where} as it is`, async () => {
      docs.open('doc', await drawnPdf(page))
      // Saving compresses images, so the comparison starts from a saved file.
      const bytes = docs.get('doc').save()
      docs.open('doc', bytes)
      const before = objects()
      const drawn = rendering()
      // Each object is edited in a fresh copy of the same bytes, so that the edits don't add up
      // and `before` holds for all of them.
      for (const { k } of before) {
        docs.open('doc', bytes)
        edit.run(k)
        reopen()
        const now = objects()
        const expected = edit.order?.(before, k) ?? before
        assert.equal(now.length, expected.length)
        // Pixels may differ where the edited object was and, once it is found in the new list,
        // where it is now.
        const touched = [before[k].box]
        expected.forEach((object, i) => {
          const isCopy = object.k === -1
          const isEdited = object.k === k || isCopy
          // When an object is moved, the object itself shifts by 15; when it is copied, only the
          // copy does. All others must stay at 0.
          const by = isCopy || (isEdited && !edit.order) ? (edit.moves ?? 0) : 0
          assert.deepEqual(
            rounded(now[i].box),
            rounded(shifted(object.box, by)),
            `box of ${object.k}`
          )
          if (!isEdited) assert.deepEqual(lookOf(now[i]), lookOf(object), `object ${object.k}`)
          else if (object.type < 3) assert.deepEqual({ ...now[i], ...edit.shows }, now[i])
          if (isEdited) touched.push(now[i].box)
        })
        // Only moving up matches. The neighbour it changes places with counts as touched too; the
        // topmost object has none and stands in for it.
        if (name.includes('up')) touched.push((before[k + 1] ?? before[k]).box)
        assert.equal(differences(drawn, rendering(), touched), 0, `around object ${k}`)
      }
    })

const shifted = ({ x, y, w, h }: Rect, by: number): Rect => ({ x: x + by, y: y + by, w, h })
const rounded = ({ x, y, w, h }: Rect) => [x, y, w, h].map(side => Math.round(side * 10) / 10)

/** What must not change of an object that nobody touches. */
function lookOf({ k, box, marks, base, ...look }: PageObject) {
  // `k` shifts when objects are deleted or reordered, and the box is compared separately, with
  // rounding.
  return look
}

/** How many pixels differ outside of these boxes. */
function differences(a: PagePixels, b: PagePixels, boxes: Rect[]): number {
  let count = 0
  for (let i = 0; i < a.data.length; i += 4) {
    const x = (i / 4) % a.w
    const y = Math.floor(i / 4 / a.w)
    // The margin of 4 pixels leaves room for soft edges and for lines that reach past their box.
    const isTouched = boxes.some(
      box => x > box.x - 4 && x < box.x + box.w + 4 && y > box.y - 4 && y < box.y + box.h + 4
    )
    // Red and blue must differ by more than 60 together, so slight differences in antialiasing
    // don't count.
    if (
      !isTouched &&
      Math.abs(a.data[i] - b.data[i]) + Math.abs(a.data[i + 2] - b.data[i + 2]) > 60
    )
      count++
  }
  return count
}

/** Squares A, B, C … in a row, each of its own width. */
const squares = (count: number) =>
  drawnPdf({
    content: Array.from({ length: count }, (_, i) => `${i * 30} 0 ${i + 5} 9 re f`).join(' ')
  })
/**
 * The width names a square wherever it stands in the list: 5 is A, 6 is B, up to 11 for G.
 */
const letters = () =>
  objects()
    .map(({ box }) => 'ABCDEFG'[Math.round(box.w) - 5])
    .join('')

/**
 * The last column is what the call returns, the new places of the objects. Objects keep their own
 * order whatever the order of `ks`, and a repeated index counts once. Several move as a block: B
 * and C go forward past D together. A block at the top stays, and an unknown index such as 9 is
 * returned unchanged.
 */
const STACKED: [how: string, ks: number[], order: string, places: number[]][] = [
  ['front', [1, 2], 'ADEBC', [3, 4]],
  ['back', [2, 1, 1], 'BCADE', [0, 1]],
  ['forward', [1, 2], 'ADBCE', [2, 3]],
  ['backward', [1, 2], 'BCADE', [0, 1]],
  ['forward', [3, 4], 'ABCDE', [3, 4]],
  ['front', [9], 'ABCDE', [9]]
]

for (const [how, ks, order, places] of STACKED)
  test(`${ks} of ABCDE moved to "${how}" gives ${order}`, async () => {
    docs.open('doc', await squares(5))
    assert.deepEqual(OPS.arrangeObjects(docs, 'doc', 0, ks, how), places)
    assert.equal(letters(), order)
  })

test('each object is deleted once, whatever the list', async () => {
  docs.open('doc', await squares(6))
  // C and E go; the repeated 4 takes nothing more, and 17 names no object.
  OPS.deleteObjects(docs, 'doc', 0, [4, 2, 4, 17])
  assert.equal(letters(), 'ABDF')
})

test('hidden objects keep their places, and all come back together', async () => {
  docs.open('doc', await squares(3))
  const whole = rendering()
  OPS.setObjectsActive(docs, 'doc', 0, [1, 2], false)
  const isShown = () => objects().map(({ active }) => active)
  assert.deepEqual(isShown(), [true, false, false])
  // With no boxes to leave out, every pixel is compared.
  assert.ok(differences(whole, rendering(), []) > 0)
  // Hiding is no part of the file, also not while others edit the page.
  OPS.setObjectsColor(docs, 'doc', 0, [0], '#ff0000')
  assert.deepEqual(isShown(), [true, false, false])
  docs.open('saved', docs.get('doc').save())
  assert.equal(OPS.objects(docs, 'saved', 0).length, 3)
  // Naming one hidden object is enough to show the other one again too.
  OPS.setObjectsActive(docs, 'doc', 0, [1], true)
  assert.deepEqual(isShown(), [true, true, true])
})

/**
 * In a style, null takes a colour away and undefined leaves it alone. `strokeW` is in the units of
 * the path, before its matrix: 2 points at scale 0.1 are 20. A new line on a path of width 0
 * becomes 1 point thick, which at scale 0.5 is 2.
 */
const STYLED: [content: string, style: PathStyle, expected: Partial<PageObject>][] = [
  ['0 0 9 9 re S', { fill: '#f00' }, { filled: true, stroked: true, color: '#ff0000' }],
  ['0 0 9 9 re B', { stroke: null }, { filled: true, stroked: false }],
  ['0 w 0 0 9 9 re f', { stroke: '#000000' }, { filled: true, stroked: true, strokeW: 1 }],
  ['0 w 0 0 9 9 re f', { stroke: '#00f', width: 4 }, { stroke: '#0000ff', strokeW: 4 }],
  ['0 0 9 9 re b', { width: 2, fill: undefined }, { filled: true, stroked: true, strokeW: 2 }],
  // A thickness is in points on the page, and shows on a shape that had no line.
  ['0.1 0 0 0.1 0 0 cm 0 0 90 90 re S', { width: 2 }, { strokeW: 20 }],
  ['0.5 0 0 0.5 0 0 cm 0 w 0 0 90 90 re f', { stroke: '#00f' }, { strokeW: 2 }],
  ['0 0 9 9 re f', { width: 2 }, { stroked: true, strokeW: 2 }],
  ['/Half gs 0 0 9 9 re f', { fill: '#f00' }, { color: '#ff0000', opacity: 128 / 255 }],
  // It can be given a colour again.
  ['0 0 9 9 re f', { fill: null }, { filled: false, stroked: false }]
]

for (const [content, style, expected] of STYLED)
  test(`"${content}" with ${JSON.stringify(style)}`, async () => {
    docs.open('doc', await drawnPdf({ content: `${content} BT /F1 9 Tf (text) Tj ET` }))
    // The text is in the list as well, and must keep its black since a path style is not for text.
    OPS.setPathStyle(docs, 'doc', 0, [0, 1], style)
    reopen()
    const [path, text] = objects()
    assert.deepEqual({ ...path, ...expected }, path)
    assert.equal(text.color, '#000000')
  })

test('text that begins with a TJ adjustment stays where it is when the text before it goes', async () => {
  // At size 10, -900 moves what follows 9 points to the right. Where a string starts also depends
  // on the widths of those before it, which must still count once they are deleted.
  const content = 'BT /F1 10 Tf 50 100 Td (one) Tj [() -900 (two)] TJ [-900 (three)] TJ ET'
  docs.open('doc', await drawnPdf({ content }))
  const places = () => objects().map(({ box }) => Math.round(box.x * 10))
  const [, two, three] = places()
  OPS.deleteObjects(docs, 'doc', 0, [0])
  assert.deepEqual(places(), [two, three])
  OPS.setObjectsColor(docs, 'doc', 0, [0], '#ff0000')
  OPS.arrangeObjects(docs, 'doc', 0, [0], 'front')
  assert.deepEqual(places(), [three, two])
})

test('a path in which the content breaks off stays out of what comes after it', async () => {
  // The content ends in an open path and two operands without an operator. If these ran on into
  // added content, the new rectangle's box would stretch to 100, 100.
  docs.open('doc', await drawnPdf({ content: '0 0 10 10 re f 0 0 10 10 re f 100 100 m 150 1' }))
  OPS.arrangeObjects(docs, 'doc', 0, [0], 'front')
  OPS.addRect(docs, 'doc', 0, { rect: { x: 0, y: 0, w: 10, h: 10 }, fill: '#ff0000' })
  assert.deepEqual(
    objects().map(({ box }) => Math.round(box.w)),
    [10, 10, 10]
  )
})

test('a moved object takes its clip along', async () => {
  docs.open('doc', await drawnPdf({ content: 'q 0 0 30 30 re W n 0 0 90 90 re f Q' }))
  OPS.transformObjects(docs, 'doc', 0, [0], [1, 0, 0, 1, 100, -100])
  const { w, data } = rendering()
  const redAt = (x: number, y: number) => data[(y * w + x) * 4]
  // The points lie in the moved clip, in the part of the moved square that the clip cuts off, and
  // at the former place. Page space runs downwards, so -100 moves up.
  assert.deepEqual([redAt(115, 185), redAt(150, 150), redAt(15, 285)], [0, 255, 255])
})

test('a moved object takes its soft mask along', async () => {
  docs.open(
    'doc',
    fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Kids[3 0 R]/Count 1>>',
      '<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 300]/Contents 4 0 R/Resources<</ExtGState<</M<</SMask<</S/Luminosity/G 5 0 R>>>>>>>>>>',
      stream('/M gs 0 0 30 30 re f'),
      stream(
        '1 g 0 0 30 30 re f',
        '/Type/XObject/Subtype/Form/BBox[0 0 30 30]/Group<</S/Transparency/CS/DeviceGray>>'
      )
    ])
  )
  OPS.transformObjects(docs, 'doc', 0, [0], [1, 0, 0, 1, 100, -100])
  const { w, data } = rendering()
  // Had the mask stayed at 0 to 30, the square would be masked out here.
  assert.equal(data[(185 * w + 115) * 4], 0)
})

test('an object that lies within its clip is still seen when it is moved out of it', async () => {
  docs.open('doc', await drawnPdf({ content: 'q 0 0 30 30 re W n 5 5 20 20 re f Q' }))
  OPS.transformObjects(docs, 'doc', 0, [0], [1, 0, 0, 1, 100, -100])
  const { w, data } = rendering()
  assert.equal(data[(185 * w + 115) * 4], 0)
})

test('text that is moved onto the box of another line is painted over it, and all else stays', async () => {
  // Each line is two objects, a white box and then its word, so a later box covers an earlier word
  // that is moved onto it.
  const line = (y: number, word: string) =>
    `1 g 0 ${y} 200 12 re f 0 g BT /F1 10 Tf 10 ${y + 2} Td (${word}) Tj ET `
  docs.open(
    'doc',
    await drawnPdf({ content: line(100, 'one') + line(88, 'two') + line(76, 'three') })
  )
  const order = () => objects().map(({ text }) => text ?? '')
  OPS.transformObjects(docs, 'doc', 0, [1], [1, 0, 0, 1, 60, 12])
  // 'one' goes just above the box of 'two' and no further. That box slides down to index 1, so
  // 'one' is now object 2.
  assert.deepEqual(order(), ['', '', 'one', 'two', '', 'three'])
  OPS.transformObjects(docs, 'doc', 0, [2], [1, 0, 0, 1, 5, 0])
  assert.deepEqual(order(), ['', '', 'one', 'two', '', 'three'])
  reopen()
  OPS.transformObjects(docs, 'doc', 0, [2], [1, 0, 0, 1, 0, 12])
  // Another 12 points down, it lands on the box of 'three' and has to pass that one too.
  assert.deepEqual(order(), ['', '', 'two', '', 'one', 'three'])
})

test('copies go to pages where the same names mean other things', async () => {
  const jpeg = makeJpeg(8, 8)
  docs.open('doc', await drawnPdf({ content: '/Spot cs 1 scn 0 0 20 20 re f' }, { content: '' }))
  OPS.addImage(docs, 'doc', 0, {
    data: jpeg,
    mime: 'image/jpeg',
    rect: { x: 0, y: 0, w: 40, h: 40 }
  })
  // Index 7 doesn't exist and isn't counted as skipped. The copies follow paint order, not the
  // list, so the square comes first and the picture second.
  const { made, skipped } = OPS.duplicateObjects(docs, 'doc', 0, [1, 0, 7], 1, 0, 0)
  assert.deepEqual([made, skipped], [[0, 1], 0])
  reopen()
  assert.deepEqual([objects(1)[0].color, objects(1)[0].marks], ['#ff8000', undefined])
  const copy = withImage(docs.get('doc'), 1, 1, (page, image) =>
    fileOfImage(docs.engine, page, image)
  )
  // The picture's JPEG bytes must arrive unchanged, not compressed again.
  assert.deepEqual(copy, { jpeg })
})

test('the copy of a shading is a form XObject', async () => {
  docs.open('doc', await drawnPdf({ content: 'q 0 0 40 40 re W n /Fade sh Q' }))
  assert.deepEqual(OPS.duplicateObjects(docs, 'doc', 0, [0], 0, 100, -50).made, [1])
  reopen()
  assert.deepEqual(
    objects().map(({ type }) => type),
    [4, 5]
  )
  // The centre of the copy has some red but no green, while bare paper would have both.
  const { w, data } = rendering()
  assert.deepEqual([...data.subarray((230 * w + 120) * 4).subarray(0, 2)].map(Boolean), [
    true,
    false
  ])
})

test('what text clips stays clipped, also in a copy', async () => {
  // Mode 7 paints nothing and only adds the letter to the clip, so the rectangle over the whole
  // page shows in the shape of the O.
  const content = 'BT /F1 90 Tf 7 Tr 20 100 Td (O) Tj ET 0 0 400 300 re f'
  docs.open('doc', await drawnPdf({ content }))
  const share = (left: number) => {
    const { w, data } = rendering()
    let dark = 0
    // Green is low in both black and red, so the count holds across the change of colour.
    for (let i = 0; i < data.length; i += 4) if ((i / 4) % w >= left && data[i + 1] < 128) dark++
    return dark
  }
  const before = share(0)
  OPS.setObjectsColor(docs, 'doc', 0, [1], '#ff0000')
  assert.ok(Math.abs(share(0) - before) < before / 20)
  assert.deepEqual(OPS.duplicateObjects(docs, 'doc', 0, [1], 0, 200, 0).made, [2])
  reopen()
  // The original lies left of 200, so only the copy is counted. Without its clip it would fill far
  // more than twice the letter.
  assert.ok(share(200) > before / 2 && share(200) < before * 2, `${share(200)} of ${before}`)
})
