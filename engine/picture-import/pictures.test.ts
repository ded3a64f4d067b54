/*
 * Checks the way of picture files into a PDF, mostly with tiny TIFFs built byte by byte so that
 * the expected samples can be worked out by hand. Some tests compare what the TIFF reader decodes,
 * others build a whole PDF and look at its page sizes or rendered pixels. Where tiffcp is at hand,
 * it stores the same pictures in other ways, and the uncompressed source gives the expected
 * result. The tests share one engine, the document name 'pictures' and two file names in one
 * folder, so they rely on running one after another.
 */
import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../../host/testing'
import { judge, needs } from '../../tests/judges'
import { makeJpeg, makePng } from '../../tests/picture-files'
import { render } from '../reading/rendering'
import { startDocuments } from '../testing'
import type { Pixels } from './picture'
import { type PictureLayout, picturesToPdf } from './pictures-pdf'
import { decodeTIFF } from './tiff/tiff-reader'

const docs = await startDocuments()
const folder = testFolder()

type Tags = Record<number, number[]>

/** A little-endian TIFF of one strip, whose every directory has these tags. */
function tiff(tags: Tags, data: ArrayLike<number>, { pages = 1, loop = false } = {}): Uint8Array {
  // Integer keys are enumerated in ascending order, which is the order that TIFF demands of a
  // directory's tags, wherever the caller puts them.
  const entries = Object.entries({ 273: [8], 279: [data.length], ...tags })
  const values = entries.flatMap(([, list]) => list)
  const first = 8 + data.length + 4 * values.length
  const size = 6 + 12 * entries.length
  const file = Buffer.alloc(first + pages * size)
  // The fourth byte stays zero from the allocation, which completes the number 42 after the byte
  // order.
  file.write('II*')
  file.writeUInt32LE(first, 4)
  file.set(data, 8)
  for (const [i, value] of values.entries()) file.writeUInt32LE(value, 8 + data.length + 4 * i)
  for (let start = first; start < file.length; start += size) {
    let at = file.writeUInt16LE(entries.length, start)
    let stored = 8 + data.length
    for (const [tag, list] of entries) {
      // The first number holds two fields: the tag in its low 16 bits and type 4, a 32-bit
      // integer, in the high ones. A single value stands in the entry itself, several are pointed
      // to.
      for (const long of [Number(tag) + 0x40000, list.length, list.length > 1 ? stored : list[0]])
        at = file.writeUInt32LE(long, at)
      stored += 4 * list.length
    }
    // Here `at + 4` is where this directory ends, so a next one starts there unless the file is
    // over. Zero ends the chain; `loop` leads back to the first.
    file.writeUInt32LE(at + 4 < file.length ? at + 4 : loop ? first : 0, at)
  }
  return new Uint8Array(file)
}

const shape = (w: number, h: number, depth: number, photometric: number, count = 1): Tags => ({
  256: [w],
  257: [h],
  258: Array(count).fill(depth),
  262: [photometric],
  277: [count]
})
const pixelsOf = (file: Uint8Array) => decodeTIFF(file)[0]().image as Pixels

/**
 * Gives the page sizes in points. The document stays open as 'pictures', for tests that render it
 * afterwards.
 */
async function open(bytes: Uint8Array, layout: PictureLayout = {}) {
  const pdf = await picturesToPdf(docs.engine, [{ name: 'a.tif', bytes }], layout)
  return docs.open('pictures', pdf).pages.map(({ w, h }) => [w, h].map(side => +side.toFixed(2)))
}

/**
 * Sixteen reds, then greens, then blues, in 16 bits: i * 257 has i in both bytes, so colour 1 is
 * 1, 17, 33 in 8 bits.
 */
const PALETTE = Array.from({ length: 48 }, (_, i) => i * 257)
/**
 * Name, tags, stored bytes and expected samples. In 12 bits, 0x800 is 2048 of 4095 and becomes
 * 128; the premultiplied 20 with alpha 51 becomes 20 * 255 / 51 = 100. The LZW codes are 256
 * (clear) and 7, after which the missing samples stay 0.
 */
const COLORS: [string, Tags, number[], number[]][] = [
  ['white is zero, lowest bit first', { ...shape(2, 1, 1, 0), 266: [2] }, [1], [0, 255]],
  ['2-bit gray', shape(3, 1, 2, 1), [0b00_01_11_00], [0, 85, 255]],
  ['12-bit gray', shape(2, 1, 12, 1), [0xff, 0xf8, 0x00], [255, 128]],
  ['16-bit gray', shape(1, 1, 16, 1), [0x01, 0x80], [128]],
  ['4-bit palette', { ...shape(2, 1, 4, 3), 320: PALETTE }, [0x1f], [1, 17, 33, 15, 31, 47]],
  ['CMYK', shape(2, 1, 8, 5, 4), [255, 0, 0, 0, 0, 0, 0, 255], [0, 255, 255, 0, 0, 0]],
  ['premultiplied alpha', { ...shape(1, 1, 8, 1, 2), 338: [1] }, [20, 51], [100]],
  ['Lab', shape(2, 1, 8, 8, 3), [255, 0, 0, 128, 0, 0], [255, 255, 255, 119, 119, 119]],
  ['YCbCr', { ...shape(2, 1, 8, 6, 3), 530: [2, 1] }, [76, 0, 85, 255], [254, 0, 0, 178, 0, 0]],
  ['LZW that ends early', { ...shape(3, 1, 8, 1), 259: [5] }, [0x80, 0x01, 0xc0], [7, 0, 0]],
  // End of line, 2 white, 2 black; end of line, a bad code; end of line, 0 white, 4 black.
  [
    'a fax with a line error',
    { ...shape(4, 3, 1, 0), 259: [3] },
    [0x00, 0x17, 0xc0, 0x01, 0x00, 0x80, 0x01, 0x35, 0x60],
    [255, 255, 0, 0, 255, 255, 255, 255, 0, 0, 0, 0]
  ]
]
for (const [name, tags, data, samples] of COLORS)
  test(`TIFF: ${name}`, () => assert.deepEqual([...pixelsOf(tiff(tags, data)).samples], samples))

/**
 * Neither side is a multiple of the tile sizes below, so the tiles at the right and bottom edges
 * are only partly filled.
 */
const [W, H] = [203, 90]
const noise = (length: number) => Uint8Array.from({ length }, (_, i) => (i * i * 0.37) % 251)
const SOURCES = {
  rgb: tiff(shape(W, H, 8, 2, 3), noise(W * H * 3)),
  deep: tiff(shape(W, H, 16, 1), noise(W * H * 2)),
  // Long runs beside short ones bring out every coding mode.
  bilevel: tiff(
    shape(3000, H, 1, 0),
    noise(375 * H).map((byte, i) => (i % 750 < 400 ? 0 : byte))
  )
}

/**
 * Each call overwrites both files. That works because everything in here is synchronous, so no
 * other call can come between writing and reading.
 */
function recoded(source: Uint8Array, options: string): Uint8Array {
  const [from, to] = [join(folder, 'from.tif'), join(folder, 'to.tif')]
  writeFileSync(from, source)
  judge('tiffcp', ...options.split(' '), from, to)
  return new Uint8Array(readFileSync(to))
}

const STORED: [keyof typeof SOURCES, string][] = [
  ['rgb', '-c lzw -r 90'],
  ['rgb', '-c zip:2 -8 -B -r 7'],
  ['rgb', '-c packbits -p separate -t -w 48 -l 32'],
  ['deep', '-c lzw:2 -B'],
  ['bilevel', '-c g3:fill -f lsb2msb'],
  ['bilevel', '-c g3:2d'],
  ['bilevel', '-c g4 -r 50']
]
for (const [source, options] of STORED)
  test(`TIFF: ${source} stored with ${options}`, needs('tiffcp'), () => {
    const [stored, plain] = [recoded(SOURCES[source], options), SOURCES[source]].map(pixelsOf)
    assert.equal(Buffer.compare(stored.samples, plain.samples), 0)
  })

for (const options of ['-c jpeg -t -w 48 -l 32', '-c jpeg:r -r 16'])
  test(`TIFF: the parts of ${options} join into one picture`, needs('tiffcp'), async () => {
    // Whole blocks but not whole tiles: within a block, padding would bleed into the picture.
    const [W, H] = [208, 80]
    // Colours change slowly, so JPEG loses little, yet a tile put 48 columns off would change red
    // by 48, far beyond the tolerance of 12.
    const color = (pixel: number) => [pixel % W, 2 * Math.floor(pixel / W), 200]
    const samples = Array.from({ length: W * H }, (_, pixel) => color(pixel)).flat()
    // At 72 dpi a pixel is one point, so rendering at scale 1 gives back the picture's own pixels.
    await open(recoded(tiff(shape(W, H, 8, 2, 3), samples), options), { dpi: 72 })
    const { data } = render(docs.get('pictures'), 0, { scale: 1 })
    // Rendered pixels have four bytes and the samples three: sample 3, the second pixel's red, is
    // at 3 + 1 = 4.
    const wrong = samples.filter((sample, i) => Math.abs(data[i + Math.floor(i / 3)] - sample) > 12)
    assert.equal(wrong.length, 0)
  })

for (const photometric of [0, 1])
  test(
    `TIFF: Group 4 goes in as it is, with photometric ${photometric}`,
    needs('tiffcp'),
    async () => {
      const plain = tiff(shape(16, 4, 1, photometric), noise(8))
      await open(recoded(plain, '-c g4 -f lsb2msb'), { dpi: 72 })
      const drawn = render(docs.get('pictures'), 0, { scale: 1 }).data.filter((_, i) => i % 4 === 0)
      assert.deepEqual([...drawn], [...pixelsOf(plain).samples])
    }
  )

const GRAY = shape(2, 1, 8, 1)
/**
 * The damaged ones are, in turn, bytes that aren't Deflate data, nine rows with a strip for only
 * one, a directory cut off at byte 60, and half a JPEG header.
 */
const REFUSED: [Uint8Array, RegExp][] = [
  [tiff({ ...GRAY, 259: [34712] }, [0, 0]), /a\.tif\. This TIFF uses compression number 34712/],
  [tiff({ ...shape(1, 1, 32, 1), 339: [3] }, [0, 0, 0, 0]), /floating-point/],
  [tiff({ ...GRAY, 259: [8] }, [1, 2, 3]), /damaged/],
  [tiff({ ...GRAY, 257: [9], 278: [1] }, [0, 0]), /damaged/],
  [tiff(GRAY, [0, 0]).slice(0, 60), /damaged/],
  [tiff(shape(2 ** 20, 2 ** 20, 8, 1), [0]), /too large/],
  [makeJpeg(8, 8).slice(0, 40), /damaged/]
]
// Several cases expect the same sentence, so the number tells their titles apart.
for (const [i, [file, sentence]] of REFUSED.entries())
  test(`refusal ${i + 1}: ${sentence.source}`, () => assert.rejects(open(file), sentence))

const LETTER = [612, 792] as const
/**
 * Without a dpi, 96 pixels make 72 points: 800 by 600 gives 600 by 450. Resolutions of 200 and 25
 * make pixels 8 times as high as wide, so 2 by 1 pixels give 1.5 by 6 points, and the width is
 * raised to 3.
 */
const SIZES: [string, Uint8Array, PictureLayout, number[][]][] = [
  ['a small picture', makeJpeg(800, 600), {}, [[600, 450]]],
  ['a large picture', makeJpeg(1920, 1080), {}, [[612, 344.25]]],
  ['a wide picture on paper', makeJpeg(80, 60), { paper: LETTER, margin: 18 }, [[792, 612]]],
  ['a scan', makeJpeg(1500, 3000), { dpi: 150 }, [[720, 1440]]],
  ['unequal resolutions', tiff({ ...GRAY, 282: [200], 283: [25] }, [0, 0]), {}, [[3, 6]]],
  [
    'a circle of two directories',
    tiff(GRAY, [0, 0], { pages: 2, loop: true }),
    { dpi: 1 },
    [
      [144, 72],
      [144, 72]
    ]
  ]
]
for (const [name, file, layout, pages] of SIZES)
  test(`the pages of ${name}`, async () => assert.deepEqual(await open(file, layout), pages))

test('a picture that is stored on its side stands upright, in the middle of its paper', async () => {
  await open(tiff({ ...GRAY, 274: [6] }, [0, 128]), { paper: [40, 60], margin: 10 })
  const { data } = render(docs.get('pictures'), 0, { scale: 1 })
  // The margins leave 20 by 40 points, which the upright picture of 1 by 2 pixels fills from y =
  // 10 to 50. White rounds to 2, so the column reads margin, black, gray, margin.
  const column = [5, 12, 48, 55].map(y => Math.round(data[4 * (y * 40 + 20)] / 128))
  assert.deepEqual(column, [2, 0, 1, 2])
})

test('the page of a tiny picture is as large as a PDF page has to be', async () =>
  assert.deepEqual(await open(tiff(shape(1, 1, 8, 1), [0])), [[3, 3]]))

test('a PNG whose data is damaged is not passed on as it is', async t => {
  // Byte 25 of a PNG is the colour type in its header.
  const png = makePng(30, 30, (x, y) => [x * 8, y * 8, x * y])
  // As RGB, which needs no decoding; then a hole in its data.
  png[25] = 2
  // The changed header alone must not lead to a refusal, or the last assertion would prove nothing
  // about the hole.
  assert.equal((await open(png)).length, 1)
  // Stands in for a browser's decoder that fails on the file.
  Object.assign(globalThis, { createImageBitmap: () => Promise.reject(new Error('damaged')) })
  t.after(() => Reflect.deleteProperty(globalThis, 'createImageBitmap'))
  await assert.rejects(open(png.fill(0, 100, 200)), /It is damaged/)
})
