// The steps of cleaning a scan, on pixels.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PagePixels } from '../types'
import { cleanPixels } from './levels'
import { evenLight } from './light'
import { blocksOf, losesPrint } from './lost-print'
import { lumaOf } from './marks'
import { removeHoles } from './paper-edges'
import { cleanPicture } from './picture-cleaning'
import { skewOf } from './skew'

/**
 * Answers whether there is ink at a pixel, with y running downwards.
 */
type Shape = (x: number, y: number) => boolean

/**
 * Makes an opaque gray picture. The first fill sets alpha to 255, and the loop then writes only
 * the three colour bytes of each pixel. Fractions are cut off by the byte array, and tones must
 * stay within 0 to 255 or they wrap round.
 */
function toned(w: number, h: number, tone: (x: number, y: number) => number): PagePixels {
  const data = new Uint8Array(4 * w * h).fill(255)
  for (let i = 0; i < w * h; i++) data.fill(tone(i % w, Math.floor(i / w)), 4 * i, 4 * i + 3)
  return { w, h, data }
}

const inked = (w: number, h: number, ink: Shape) => toned(w, h, (x, y) => (ink(x, y) ? 0 : 255))
const darkCount = (image: PagePixels) => lumaOf(image).filter(luma => luma < 128).length

for (const degrees of [-7.3, 0.4, 2.5])
  test(`lines at ${degrees}° are measured`, () => {
    // Ink follows y - x * slope, so a positive angle makes lines that fall to the right, which is
    // clockwise on screen.
    const slope = Math.tan((degrees * Math.PI) / 180)
    // The 200 keeps the remainder from going negative: at 2.5° the right end subtracts about 30,
    // and a negative remainder would pass as ink in the topmost rows.
    const { angle, sure } = skewOf(inked(700, 500, (x, y) => (y + 200 - x * slope) % 20 < 5))
    assert.ok(sure && Math.abs(angle - degrees) < 0.15, `${angle}`)
  })

test('the skew of a level or a nearly empty page is not sure', () => {
  const pages: Shape[] = [(_, y) => y % 20 < 5, (x, y) => x === y]
  for (const ink of pages) assert.equal(skewOf(inked(250, 250, ink)).sure, false)
})

test('two columns whose lines are not in step, and light words on a dark bar, tell the skew', () => {
  const slope = Math.tan(Math.PI / 180)
  const page = toned(700, 500, (x, y) => {
    // Lines repeat every 20 rows, and those right of x = 350 are shifted by 7, so no line runs on
    // across the page.
    const line = y + 200 - x * slope + (x > 350 ? 7 : 0)
    const isWord = line % 20 < 6 && x % 11 < 6
    // The left 200 columns have words of 250 on a ground of 40, the rest the reverse.
    return x < 200 ? (isWord ? 250 : 40) : isWord ? 40 : 250
  })
  const { angle, sure } = skewOf(page)
  assert.ok(sure && Math.abs(angle - 1) < 0.15, `${angle}`)
})

const PPI = 100
/**
 * Half of a width in millimetres, in pixels: 6 mm at 100 ppi gives 11.8.
 */
const radius = (mm: number) => (mm / 25.4 / 2) * PPI
const disc =
  (cx: number, mm: number): Shape =>
  (x, y) =>
    Math.hypot(x - cx, y - 300) <= radius(mm)

/**
 * The last number is how many holes are to be found. On 600 pixels the zone is 84 wide, so a
 * centre at 40 is within it and one at 300 is not. Discs of 2 and 12 mm fall outside HOLE_MM. In
 * the ring only about half of the inscribed ellipse is dark, too little for isDisc. The bold n is
 * 23 pixels wide and high and fills 410 of 529, or 78%, nearly as much as a disc, so only isDisc
 * can refuse it. The square fills its whole box, more than the 90% allowed.
 */
const HOLES: [string, Shape, number][] = [
  ['a disc of 6 mm near the edge', disc(40, 6), 1],
  ['the same in the middle', disc(300, 6), 0],
  ['a disc of 2 mm', disc(40, 2), 0],
  ['a disc of 12 mm', disc(40, 12), 0],
  ['a ring', (x, y) => disc(40, 6)(x, y) && !disc(40, 4)(x, y), 0],
  [
    'a bold n',
    (x, y) => x > 28 && x < 52 && y > 288 && y < 312 && (y < 295 || Math.abs(x - 40) > 3),
    0
  ],
  ['a square', (x, y) => Math.abs(x - 40) < 12 && Math.abs(y - 300) < 12, 0]
]

for (const [what, shape, holes] of HOLES)
  test(`${what} is ${holes ? 'a' : 'no'} punch hole`, () => {
    const image = inked(600, 600, shape)
    // Counted first, since removeHoles changes the picture in place. A hole must go without a dark
    // rim, and a refused shape must keep all its pixels.
    const before = darkCount(image)
    assert.equal(removeHoles(image, PPI).length, holes)
    assert.equal(darkCount(image), holes ? 0 : before)
  })

/** A letter on a bed of this tone, which shows this far around it. */
function onBed(bed: number, [left, top, right, bottom]: number[], tilt = 0) {
  const [w, h] = [420 + left + right, 594 + top + bottom]
  return toned(w, h, (x, y) => {
    // The place on the sheet, turned about the middle of the scan. For a tilt as small as 0.03,
    // about 1.7°, this shear is close enough to a rotation.
    const [u, v] = [x - left + tilt * (y - h / 2), y - top - tilt * (x - w / 2)]
    if (u < 0 || v < 0 || u >= 420 || v >= 594) return bed
    return u > 50 && u < 370 && v > 60 && v < 500 && v % 14 < 5 && (u + v) % 9 < 6 ? 50 : 240
  })
}

/**
 * The margins are left, top, right and bottom. They reach both rules of paperBounds: 30 of 480
 * pixels is only 6%, but on four sides, while 120 of 714 is 17% on a single side.
 */
const BEDS: [string, PagePixels][] = [
  ['a dark lid', onBed(20, [30, 30, 30, 30])],
  ['a gray lid, askew', onBed(140, [40, 50, 40, 50], 0.03)],
  ['darkness on two sides', onBed(15, [0, 0, 50, 60])],
  ['darkness below', onBed(15, [0, 0, 0, 120])]
]
for (const [what, scan] of BEDS)
  test(`${what} goes, and all that is written stays`, () => {
    // Only words have the tone 50, so this counts them before the picture is changed in place.
    const words = lumaOf(scan).filter(luma => luma === 50).length
    const { paper } = cleanPicture(scan, { edges: true, crop: true }, PPI)!
    const luma = lumaOf(scan)
    // An exact match means that no dark bed is left and no word has lost a pixel; the next check
    // allows 2% for paler remains.
    assert.equal(luma.filter(value => value < 100).length, words)
    assert.ok(luma.filter(value => value < 200).length < 1.02 * words)
    assert.ok(paper && paper.w >= 420 && paper.h >= 594 && paper.w * paper.h < scan.w * scan.h)
  })

test('dim paper on a dark table is white in black and white', () => {
  const scan = onBed(20, [60, 70, 60, 70], 0.03)
  // Halves the colours but not alpha: words become 25, the bed 10 and the paper 120. Left as it
  // is, such paper would count as dark below.
  scan.data = scan.data.map((value, i) => (i % 4 < 3 ? value / 2 : value))
  const words = lumaOf(scan).filter(luma => luma === 25).length
  cleanPicture(scan, { bw: true, edges: true }, PPI)
  assert.ok(Math.abs(darkCount(scan) - words) < 0.03 * words, `${darkCount(scan)} ${words}`)
})

const isWord = (x: number, y: number) => x > 60 && x < 340 && y % 20 < 7 && x % 9 < 5
/** What a cleaning made of dark words on gray paper with specks. */
const CLEANED: [string, boolean, (x: number, y: number) => number][] = [
  ['all words', false, (x, y) => (isWord(x, y) ? 0 : 255)],
  ['a line that turned white', true, (x, y) => (isWord(x, y) && y > 20 ? 0 : 255)],
  ['words on a ground as black', true, (x, y) => (isWord(x, y) || y < 100 ? 0 : 255)]
]
for (const [what, isLost, tone] of CLEANED)
  test(`${what}: print is ${isLost ? '' : 'not '}lost`, () => {
    // Single pixels in the gaps between lines. None of the cleaned pictures keeps them, and the
    // first must still pass, so lost specks are not lost print.
    const isSpeck = (x: number, y: number) => y % 20 === 14 && x % 13 === 0
    const scan = toned(420, 594, (x, y) => (isWord(x, y) || isSpeck(x, y) ? 40 : 200))
    assert.equal(losesPrint(blocksOf(scan), toned(420, 594, tone), null, [], null), isLost)
  })

/** What is printed on a letter up to its edges. */
const PRINTS: [string, (x: number, y: number) => number | null][] = [
  ['a black band', (_, y) => (y < 50 ? 20 : null)],
  [
    'a band with a name',
    (x, y) => (y < 50 ? (y > 20 && y < 32 && x % 12 < 5 && x < 200 ? 240 : 20) : null)
  ],
  ['a gray bar', x => (x < 40 ? 90 : null)],
  ['bands above and below', (_, y) => (y < 40 || y > 550 ? 30 : null)],
  ['a frame', (x, y) => (Math.min(x, y, 419 - x, 593 - y) < 14 ? 10 : null)],
  ['a photograph', (x, y) => (y < 200 ? 60 + y / 3 + 50 * Math.sin(x / 9) * Math.cos(y / 7) : null)]
]
for (const [what, print] of PRINTS)
  test(`${what} that reaches the paper's edge stays`, () => {
    const letter = onBed(0, [0, 0, 0, 0])
    const luma = lumaOf(letter)
    // Where the print answers null, the plain letter shows through.
    const scan = toned(420, 594, (x, y) => print(x, y) ?? luma[y * 420 + x])
    const before = lumaOf(scan)
    const all = { whiten: true, edges: true, holes: true, crop: true }
    // The answer must be null for the crop, not undefined: a scan that cleanPicture refuses
    // altogether would fail here, even the one with a photograph.
    assert.equal(cleanPicture(scan, all, PPI)?.paper, null)
    const after = lumaOf(scan)
    // Whatever was darker than 200 may change its tone, but must not come near white.
    assert.equal(after.filter((value, i) => before[i] < 200 && value > 225).length, 0)
  })

for (const bw of [false, true])
  test(`one or two pixels are a speck, three are not (${bw ? 'black and white' : 'gray'})`, () => {
    // Rows 5, 10 and 15 get one, two and three pixels, and row 0 none. Of the six only the run of
    // three may stay.
    const image = inked(20, 20, (x, y) => y % 5 === 0 && x >= 5 && x < 5 + y / 5)
    // The map of black pixels is returned for black and white only.
    assert.equal(!!cleanPixels(image, { specks: true, bw }), bw)
    assert.equal(darkCount(image), 3)
  })

test('gray paper turns white and pale ink black', () => {
  for (const options of [{ whiten: true, contrast: true }, { bw: true }]) {
    const image = toned(20, 20, x => (x < 2 ? 60 : 200))
    cleanPixels(image, options)
    const luma = lumaOf(image)
    // Pixel 0 is ink and pixel 5 is paper, both in the first row.
    assert.ok(luma[0] < 30 && luma[5] === 255, `${luma[0]} ${luma[5]}`)
  }
})

test('dark words on a dark band stay readable', () => {
  // Words of 30 on a band of 90 are both far darker than the paper at 240. Contrast that pressed
  // all dark tones to black would merge them, so over 40 of their 60 levels must remain.
  const image = toned(100, 100, (x, y) => (y > 20 ? 240 : x % 10 < 1 ? 30 : 90))
  cleanPixels(image, { whiten: true, contrast: true })
  const luma = lumaOf(image)
  assert.ok(luma[1] - luma[0] > 40, `${luma[0]} on ${luma[1]}`)
})

test('yellow paper turns white', () => {
  const image = toned(20, 20, () => 230)
  // Lowers blue alone. One factor for all channels would leave it at about 188 when red reaches
  // 255, so each channel needs its own.
  for (let blue = 2; blue < image.data.length; blue += 4) image.data[blue] = 170
  cleanPixels(image, { whiten: true })
  assert.ok(image.data.every(value => value === 255))
})

test('the grain of an empty sheet does not turn black', () => {
  // Tones run from 230 to 241 with no ink among them; a threshold set within that narrow range
  // would blacken part of the paper.
  const image = toned(40, 40, (x, y) => 230 + ((x * 7 + y * 13) % 12))
  cleanPixels(image, { bw: true })
  assert.equal(darkCount(image), 0)
})

const SIDE = 400
/** Lines of words on paper in this light. */
const lit = (light: (x: number, y: number) => number) =>
  toned(SIDE, SIDE, (x, y) => (y % 20 < 6 && x % 30 < 20 ? 60 : 240) * light(x, y))
/**
 * Light is 0.4 at the left edge and 0.78 at x = 60. Paper is thus 96 at the edge, darker than the
 * 128 at which darkCount begins.
 */
const inGutter = (x: number) => 1 - 0.6 * Math.exp(-x / 60)

test('a gutter goes whole, and its words stay', () => {
  const image = lit(x => inGutter(x))
  assert.equal(evenLight(image), true)
  const luma = lumaOf(image)
  // No tone in between may remain: each pixel is clearly a word or clearly paper.
  assert.ok(luma.every(value => value < 110 || value > 205))
  assert.equal(darkCount(image), darkCount(lit(() => 1)))
})

/**
 * These factors dim words and ground alike, as the gutter does, but with a sharp step at column
 * 100 or 40, or down to nothing at the top.
 */
const PRINTED: [string, (x: number, y: number) => number][] = [
  ['a gray column', x => (x < 100 ? 0.7 : 1)],
  ['a picture that fades', (_, y) => y / SIDE],
  ['the bed round the paper', (x, y) => (Math.min(x, y) < 40 ? 0.1 : 1)]
]
for (const [what, light] of PRINTED)
  test(`${what} is no shadow`, () => assert.equal(evenLight(lit(light)), false))

/** The shadow of a hand falls on the page's lower right corner; the box is printed, with light words. */
test('words in any shadow, and light ones on a dark box, can be read in black and white', () => {
  // Full light up to x + y = 500, then falling to 0.45 at 650, where paper is 108 and words are
  // 27.
  const light = (x: number, y: number) => 1 - 0.55 * Math.min(1, Math.max(0, (x + y - 500) / 150))
  const isBox = (x: number, y: number) => x < 150 && y < 120
  const isWord = (x: number, y: number) => y % 20 < 6 && x % 30 < 20
  // Equal answers mean light: ground outside the box, or a word within it. Swapping the tones this
  // way gives the box its light words.
  const page = toned(SIDE, SIDE, (x, y) => (isWord(x, y) === isBox(x, y) ? 240 : 60) * light(x, y))
  cleanPicture(page, { bw: true }, PPI)
  const wanted = toned(SIDE, SIDE, (x, y) => (isWord(x, y) === isBox(x, y) ? 255 : 0))
  assert.deepEqual(page, wanted)
})

test('small pale letters stay whole in black and white, and a pale panel stays white', () => {
  const isPale = (x: number, y: number) => y > 300 && y % 20 < 7 && x % 9 < 6
  /** Thin strokes scan paler than thick ones. */
  const page = toned(SIDE, SIDE, (x, y) => {
    // Each letter has a left stroke of 165 and thinner ones of 195 at its top and bottom.
    if (isPale(x, y)) return x % 9 < 1 ? 165 : y % 20 < 1 || y % 20 === 6 ? 195 : 250
    // The panel is darker than the thin strokes, yet must turn white while they turn black. No
    // single threshold for the page can do both.
    if (y > 200 && y < 260) return 185
    return y < 180 && y % 20 < 6 && x % 30 < 20 ? 40 : 250
  })
  // Worked out before cleaning, from the tones of the panel and the paper; all others are ink.
  const wanted = lumaOf(page).map(luma => (luma === 185 || luma === 250 ? 255 : 0))
  cleanPicture(page, { bw: true, specks: true }, PPI)
  assert.deepEqual(lumaOf(page), wanted)
})
