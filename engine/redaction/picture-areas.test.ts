/*
 * Builds one-page PDFs in memory, marks areas on them, redacts them and checks the rendered pixels
 * or the pages that the redaction names. A scan is drawn as grey bytes, laid over the whole page
 * and, where a test needs it, topped with a text layer; rendering at scale 2 then gives one pixel
 * for each pixel of the scan, so both can be compared by index. Two tests skip the redaction and
 * call the area functions directly. The tests share one set of documents and reopen the same id in
 * it, so they rely on running one after another.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { dictionary } from '../file/edited-file'
import { Ref, readValue, toBytes } from '../file/pdf-syntax'
import { writeObjects } from '../file/saved-file'
import { OPS } from '../ops'
import { hull, rectangle } from '../polygons'
import { startDocuments } from '../testing'
import type { Rect } from '../types'
import { areasOnPictures, showsMarkedInk } from './picture-areas'

const docs = await startDocuments()
after(() => docs.closeAll())

/** A scan of three lines of three words of four letters, each an H of 14 by 20 pixels. Two pixels make a point. */
const [WIDTH, HEIGHT] = [400, 160]
/**
 * The middle word of the middle line. Four letters stand 18 pixels apart, and the gap of 4 behind
 * the last one is taken off: 4 * 18 - 4 = 68.
 */
const WORD = { x: 150, y: 70, w: 4 * 18 - 4, h: 20 }
/**
 * Line by line and from left to right; `inkLeft` answers in this order, so its results can be
 * compared with a list mapped from this one.
 */
const LETTERS = [30, 70, 110].flatMap(y =>
  [60, 150, 240].flatMap(x => [0, 1, 2, 3].map(i => ({ x: x + 18 * i, y })))
)

/**
 * One width for each character code from 44, the comma, to 72, the H. At 1000 a character is as
 * wide as its font size, so in 9 points the H's advance by 18 pixels, just as they do in the scan.
 */
const WIDTHS = new Array(29).fill(1000).join(' ')

type Draw = (x: number, y: number, w: number, h: number, tone: number) => void

/**
 * What `more` draws lies under the letters, as they are drawn last: a dark band can be put behind
 * white letters without hiding them.
 */
function scan(ink: number, paper: number, more: (draw: Draw) => void) {
  const pixels = new Uint8Array(WIDTH * HEIGHT).fill(paper)
  const draw: Draw = (x, y, w, h, tone) => {
    // Only the end of the whole array stops a fill. A box that passes the right edge goes on at
    // the left of the next row, and rows below the picture are dropped.
    for (let row = y; row < y + h; row++) pixels.fill(tone, row * WIDTH + x, row * WIDTH + x + w)
  }
  more(draw)
  for (const { x, y } of LETTERS) {
    draw(x, y, 3, 20, ink)
    draw(x + 11, y, 3, 20, ink)
    draw(x, y + 9, 14, 3, ink)
  }
  return pixels
}

/** `layer` is drawn over the scan, in a font whose characters all are as wide as they are high. */
function pdfOf(pixels: Uint8Array, rotate: number, layer = ''): Uint8Array {
  const read = (text: string, data?: Uint8Array) => ({ value: readValue(text, 0)!.value, data })
  // The matrix stretches the unit square of the image to the page's 200 by 80 points. `Q` undoes
  // it before the layer, whose coordinates are therefore plain points from the bottom left.
  const content = toBytes(`q 200 0 0 80 0 0 cm /I Do Q ${layer}`)
  // The pixels are stored without a filter, one byte each, so their count is also the stream's
  // length.
  const size = `/Width ${WIDTH} /Height ${HEIGHT} /Length ${pixels.length}`
  const objects = new Map([
    [1, read('<</Type /Catalog /Pages 2 0 R>>')],
    [2, read('<</Type /Pages /Count 1 /Kids [3 0 R]>>')],
    [
      3,
      read(
        `<</Type /Page /Parent 2 0 R /MediaBox [0 0 200 80] /Rotate ${rotate} /Contents 4 0 R
          /Resources <</XObject <</I 5 0 R>> /Font <</F 6 0 R>>>>>>`
      )
    ],
    [4, read(`<</Length ${content.length}>>`, content)],
    [5, read(`<</Subtype /Image ${size} /ColorSpace /DeviceGray /BitsPerComponent 8>>`, pixels)],
    [
      6,
      read(
        `<</Type /Font /Subtype /Type1 /BaseFont /Courier /FirstChar 44 /LastChar 72 /Widths [${WIDTHS}]>>`
      )
    ]
  ])
  // `Size` must be one more than the highest object number, which is 6 here.
  return writeObjects(toBytes('%PDF-1.7\n'), objects, dictionary({ Root: new Ref(1), Size: '7' }))
}

interface Case {
  /** By how many pixels the mark's left, top, right and bottom are off the word's. */
  off: [left: number, top: number, right: number, bottom: number]
  rotate?: number
  ink?: number
  paper?: number
  more?: (draw: Draw) => void
  /** What else must stay. */
  kept?: Rect
}

/**
 * The offsets are chosen against the letters' places. With -9 at the right, the mark ends at 209,
 * inside the last letter, which spans 204 to 217; with 23 at the bottom it ends at 113, three rows
 * into the line that begins at 110.
 */
const CASES: Record<string, Case> = {
  'that begins below the tops of the letters': { off: [0, 5, 0, 0] },
  'that ends within the last letter': { off: [0, 2, -9, 0] },
  'that is a letter too far to the left, into the next word': { off: [-17, 0, -17, 0] },
  'that is too high': { off: [0, -9, 0, -9] },
  'that grazes the line below': { off: [0, 0, 0, 23] },
  'on a page that is turned': { off: [3, 4, 3, 4], rotate: 90 },
  'between the rules of a table': {
    off: [0, -2, 0, 5],
    // The mark spans rows 68 to 94 and so runs onto the lower rule, whose first row is 94. Only
    // letters are compared later, not the rules.
    more(draw) {
      for (const y of [64, 94]) draw(20, y, 360, 2, 0)
    }
  },
  'of white letters on a dark band': {
    off: [4, 3, 4, 3],
    ink: 250,
    paper: 250,
    // Rows 62 to 97 are dark. Outside them ink and paper have the same tone, so the other two
    // lines cannot be seen.
    more: draw => draw(0, 62, WIDTH, 36, 40)
  },
  'of white letters in a small dark cell': {
    off: [4, 3, 4, 3],
    ink: 250,
    paper: 250,
    more: draw => draw(WORD.x - 2, 65, WORD.w + 4, 30, 40)
  },
  'beside a small word': {
    off: [0, 0, 0, 0],
    // Three letters of 5 by 8 pixels that end 7 pixels to the left of the word and 4 above it,
    // near enough to be caught by an area that grows too freely.
    more(draw) {
      for (const x of [122, 130, 138]) draw(x, 58, 5, 8, 20)
    },
    kept: { x: 122, y: 58, w: 21, h: 8 }
  }
}

for (const [
  place,
  { off, rotate = 0, ink = 20, paper = 240, more = () => {}, kept }
] of Object.entries(CASES))
  test(`a mark ${place} takes the whole word out of a picture, and no other`, async () => {
    const before = scan(ink, paper, more)
    docs.open('doc', pdfOf(before, rotate))
    const [left, top] = [WORD.x + off[0], WORD.y + off[1]]
    const [right, bottom] = [WORD.x + WORD.w + off[2], WORD.y + WORD.h + off[3]]
    // From pixels to points, measured from the top left of the upright page.
    const shown = { x: left / 2, y: top / 2, width: (right - left) / 2, height: (bottom - top) / 2 }
    // A quarter turn clockwise takes a point (x, y) to (80 - y, x), and the box's width and height
    // change places. The mark at 76.5, 37 of 34 by 10 points thus becomes one at 33, 76.5 of 10 by
    // 34.
    const rect = rotate
      ? {
          origin: { x: 80 - shown.y - shown.height, y: shown.x },
          size: { width: shown.height, height: shown.width }
        }
      : { origin: shown, size: shown }
    const mark = { type: 28, rect, segmentRects: [rect], overlayColor: '#00ff00' }
    OPS.createAnnot(docs, 'doc', 0, mark)
    assert.deepEqual(await OPS.redact(docs, 'doc', [0]), [], 'ink is said to be left')
    // Three more quarter turns make a full one with the page's own, so the rendered pixels line up
    // with those of the scan again.
    OPS.rotatePages(docs, 'doc', [0], rotate ? 3 : 0)
    const { data } = OPS.render(docs, 'doc', 0, { scale: 2 })
    for (let y = 0; y < HEIGHT; y++)
      for (let x = 0; x < WIDTH; x++) {
        const at = y * WIDTH + x
        const [red, green] = data.subarray(4 * at)
        const isInWord = x >= WORD.x && x < WORD.x + WORD.w && y >= WORD.y && y < WORD.y + WORD.h
        const isInk =
          LETTERS.some(it => x >= it.x && x < it.x + 14 && y >= it.y && y < it.y + 20) ||
          (kept && x >= kept.x && x < kept.x + kept.w && y >= kept.y && y < kept.y + kept.h)
        // The gaps between the word's letters must be covered too, not just their ink. Pixels that
        // belong neither to the word nor to other ink go unchecked, so an area may grow into blank
        // paper.
        if (isInWord) assert.deepEqual([red, green], [0, 255], `${x}, ${y} is left`)
        else if (isInk) assert.equal(red, before[at], `${x}, ${y} is gone`)
      }
  })

test('an area that is drawn in a photo covers no more than itself', async () => {
  // Leaves, light and shadow: spots of all greys, some as large as letters.
  const photo = scan(20, 240, draw => {
    // Products and remainders scatter the spots alike in each run: number 1 lies at 319, 89 with
    // tone 37. A failure can therefore be repeated.
    for (let i = 0; i < 4000; i++)
      draw((i * 7919) % WIDTH, (i * 104729) % HEIGHT, 6, 5, (i * 37) % 200)
  })
  docs.open('doc', pdfOf(photo, 0))
  const rect = { origin: { x: 75, y: 35 }, size: { width: 34, height: 10 } }
  OPS.createAnnot(docs, 'doc', 0, { type: 28, rect, segmentRects: [rect], overlayColor: '#00ff00' })
  assert.deepEqual(await OPS.redact(docs, 'doc', [0]), [], 'ink is said to be left')
  const { data } = OPS.render(docs, 'doc', 0, { scale: 2 })
  const isGreen = (_: number, i: number) => data[4 * i] === 0 && data[4 * i + 1] === 255
  // The mark is 34 by 10 points, so exactly 68 by 20 pixels may be green. The photo is grey and
  // has no such pixels of its own.
  assert.equal(Array.from({ length: WIDTH * HEIGHT }, isGreen).filter(Boolean).length, 68 * 20)
})

test('a letter that runs into the line below is named, since a part of it still shows', async () => {
  // The three strokes lead from the bar of the word's first letter, which ends at row 81, down to
  // row 119, where they meet the stem of a letter in the line below.
  const joined = scan(20, 240, draw => {
    draw(WORD.x + 4, 82, 6, 20, 20)
    draw(WORD.x + 4, 98, 16, 6, 20)
    draw(WORD.x + 18, 100, 6, 20, 20)
  })
  const rect = { origin: { x: 75, y: 35 }, size: { width: 34, height: 10 } }
  // The plain scan is the counterpart: the same mark names no page there, so it is the joined ink
  // that makes the difference.
  for (const [pixels, showing] of [
    [joined, [0]],
    [scan(20, 240, () => {}), []]
  ] as const) {
    docs.open('doc', pdfOf(pixels, 0))
    OPS.createAnnot(docs, 'doc', 0, { type: 28, rect, segmentRects: [rect] })
    assert.deepEqual(await OPS.redact(docs, 'doc', [0]), showing)
  }
})

test('looking at a picture again finds ink that was not taken out of it', () => {
  docs.open(
    'doc',
    pdfOf(
      scan(20, 240, () => {}),
      0
    )
  )
  // In PDF user space, measured from the bottom: the word's rows 70 to 89 are 45 down to 35
  // points.
  const area = rectangle({ left: 75, bottom: 35, right: 109, top: 45 })
  // Nothing is redacted in between, so the second look finds the recorded spots in their old
  // colours.
  const covered = areasOnPictures(docs.get('doc'), 0, [area])
  assert.equal(showsMarkedInk(docs.get('doc'), 0, covered), true)
})

/** Marks an area, given in pixels, and answers what is left of the ink of each letter, from 0 to 1. */
async function inkLeft(pixels: Uint8Array, layer: string, area: Rect, contents: string) {
  docs.open('doc', pdfOf(pixels, 0, layer))
  const rect = {
    origin: { x: area.x / 2, y: area.y / 2 },
    size: { width: area.w / 2, height: area.h / 2 }
  }
  const mark = { type: 28, rect, segmentRects: [rect], overlayColor: '#00ff00', contents }
  OPS.createAnnot(docs, 'doc', 0, mark)
  await OPS.redact(docs, 'doc', [0])
  const { data } = OPS.render(docs, 'doc', 0, { scale: 2 })
  // Column 12 is the middle of the right stem. Ink has a green value of 20, while paper has 240
  // and the overlay 255, so a limit of 200 tells ink from both.
  return LETTERS.map(({ x, y }) => {
    // Its right stem.
    const stem = Array.from({ length: 20 }, (_, i) => data[4 * ((y + i) * WIDTH + x + 12) + 1])
    return stem.filter(green => green < 200).length / stem.length
  })
}

test('of letters that touch, a box over the ends of a column takes those inside it', async () => {
  const joined = scan(20, 240, draw => {
    // A stroke along the feet joins the four letters of the middle word in each line.
    for (const y of [30, 70, 110]) draw(WORD.x, y + 17, WORD.w, 3, 20)
  })
  const left = await inkLeft(joined, '', { x: WORD.x + 34, y: 24, w: 38, h: 112 }, '')
  // The box begins at 184, between the second letter, which ends at 181, and the third at 186.
  // Only the last two letters of each joined word may go, and the second must keep its whole stem.
  const expected = LETTERS.map(({ x }) => (x >= WORD.x + 36 && x < WORD.x + WORD.w ? 0 : 1))
  assert.deepEqual(left, expected)
})

test('a comma that a text layer has too wide leaves no letter before it', async () => {
  const withComma = scan(20, 240, draw => draw(WORD.x + 72, 86, 3, 7, 20))
  // Five characters on 37.5 points: the last letter begins where the layer has the comma.
  const others = [30, 75, 120].flatMap(x => [55, 15].map(y => `1 0 0 1 ${x} ${y} Tm (HHHH) Tj`))
  const layer = `BT 3 Tr /F 9 Tf ${others.join(' ')} /F 7.5 Tf 1 0 0 1 75 35 Tm (HHHH,) Tj ET`
  // The mark ends at 210, where the layer's fourth character does. The scan's last letter goes on
  // to 217, and its right stem, the part that is measured, lies wholly outside the mark.
  const left = await inkLeft(withComma, layer, { x: WORD.x, y: 66, w: 60, h: 28 }, 'HHHH')
  const isMarked = ({ x, y }: (typeof LETTERS)[0]) => y === 70 && x >= WORD.x && x < WORD.x + WORD.w
  assert.deepEqual(
    left,
    LETTERS.map(letter => (isMarked(letter) ? 0 : 1))
  )
})

test('a box over words that are printed over a picture takes none of its ink around them', () => {
  const area = hull(rectangle({ left: 75, bottom: 33, right: 100, top: 44 }))
  // Text mode 0 prints the words, while mode 3 leaves them invisible, as in the layer of a scan.
  for (const [mode, isGrown] of [
    [0, false],
    [3, true]
  ] as const) {
    docs.open(
      'doc',
      pdfOf(
        scan(20, 240, () => {}),
        0,
        `BT ${mode} Tr /F 9 Tf 75 35 Td (HH) Tj ET`
      )
    )
    const [{ parts }] = areasOnPictures(docs.get('doc'), 0, [area], [true])
    // Compares identity and not size: an area over printed words comes back as the very same
    // polygon, whereas one that was fitted to ink is built anew.
    assert.equal(parts[0] !== area, isGrown)
  }
})

test('a word that a hyphen breaks at a line’s end goes whole from both lines', async () => {
  // PDFium has no blank between the two parts.
  const layer = 'BT 3 Tr /F 9 Tf 1 0 0 1 120 55 Tm (HHH-) Tj 1 0 0 1 30 35 Tm (HHHH) Tj ET'
  const pixels = scan(20, 240, () => {})
  // Each part is marked alone on a freshly opened page, and the other one must stay: a word must
  // not be followed from one line into the next.
  for (const word of [
    { x: 240, y: 30 },
    { x: 60, y: 70 }
  ]) {
    const area = { x: word.x - 2, y: word.y - 4, w: WORD.w + 4, h: 28 }
    const left = await inkLeft(pixels, layer, area, 'HHHHHHH')
    const isMarked = ({ x, y }: (typeof LETTERS)[0]) =>
      y === word.y && x >= word.x && x < word.x + WORD.w
    assert.deepEqual(
      left,
      LETTERS.map(letter => (isMarked(letter) ? 0 : 1))
    )
  }
})

test('a page whose text layer belongs to another picture is named', async () => {
  const lines = [8, 23, 38, 53].map(y => `1 0 0 1 130 ${y} Tm (HHHHH) Tj`)
  const pixels = scan(20, 240, () => {})
  // Only the first word of each line is left of the scan.
  for (let y = 0; y < HEIGHT; y++) pixels.fill(240, y * WIDTH + 140, (y + 1) * WIDTH)
  docs.open('doc', pdfOf(pixels, 0, `BT 3 Tr /F 9 Tf ${lines.join(' ')} ET`))
  const rect = { origin: { x: 130, y: 30 }, size: { width: 45, height: 12 } }
  OPS.createAnnot(docs, 'doc', 0, { type: 28, rect, segmentRects: [rect], contents: 'HHHHH' })
  assert.deepEqual(await OPS.redact(docs, 'doc', [0]), [0])
})

/** How many letters the words of three lines have. */
const LINES = [3, 5, 2]
/** A text layer whose words stand so many points too high. */
const layerOff = (points: number) =>
  LINES.map((count, i) => `1 0 0 1 30 ${55 - 20 * i + points} Tm (${'H'.repeat(count)}) Tj`)

// The lines are 20 points apart. At 10 the layer lies halfway between two of them, and at 14 it is
// nearer to the wrong one, so the closest ink is no answer; the lines' different lengths tell them
// apart.
for (const points of [0, 7, -7, 10, -10, 14])
  test(`the picture tells where a word is that its text layer has ${points} points too high`, async () => {
    const pixels = new Uint8Array(WIDTH * HEIGHT).fill(240)
    const letters = LINES.flatMap((count, line) =>
      Array.from({ length: count }, (_, i) => ({ x: 60 + 18 * i, y: 30 + 40 * line, line }))
    )
    for (const { x, y } of letters)
      for (let row = y; row < y + 20; row++) {
        const from = row * WIDTH + x
        if (row >= y + 9 && row < y + 12) pixels.fill(20, from, from + 14)
        else for (const stem of [from, from + 11]) pixels.fill(20, stem, stem + 3)
      }
    docs.open('doc', pdfOf(pixels, 0, `BT 3 Tr /F 9 Tf ${layerOff(points).join(' ')} ET`))
    // The mark follows the layer and not the picture. At 14 points it covers rows 40 to 63, which
    // miss the word's own rows 70 to 89 and touch the line above.
    const rect = { origin: { x: 30, y: 34 - points }, size: { width: 45, height: 12 } }
    const mark = {
      type: 28,
      rect,
      segmentRects: [rect],
      contents: 'HHHHH',
      overlayColor: '#00ff00'
    }
    OPS.createAnnot(docs, 'doc', 0, mark)
    assert.deepEqual(await OPS.redact(docs, 'doc', [0]), [])
    const { data } = OPS.render(docs, 'doc', 0, { scale: 2 })
    // One pixel in the left stem, above the bar, stands for the whole letter.
    const isLeft = ({ x, y }: { x: number; y: number }) =>
      data[4 * ((y + 4) * WIDTH + x + 1) + 1] < 200
    assert.deepEqual(
      letters.filter(isLeft),
      letters.filter(({ line }) => line !== 1)
    )
    // The characters must leave the text layer as well, although it has them in another place than
    // the picture.
    assert.ok(!OPS.pageText(docs, 'doc', 0).chars.join('').includes('HHHHH'))
  })
