// Which words of a scan become text. The page is printed by the engine itself, at the resolution of a
// good scanner, and spoilt with a pen.
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { PDFDocument, StandardFonts } from '@cantoo/pdf-lib'
import { makePng } from '../../tests/picture-files'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { setGlyphlessFont } from '../text/text-layer'
import type { PagePixels, Point, Rect } from '../types'

// The path is relative to the working directory, so the tests have to be started from the folder
// that holds `fonts`. It is set before any test runs, because words that stay are put back as
// invisible text.
setGlyphlessFont(readFileSync('fonts/GlyphLess.ttf'))

const [WIDTH, HEIGHT] = [400, 200]
/**
 * Pixels per point. `retype` comes to the same scale for this page, since its limit of 4000 pixels
 * would allow 10, so its pixels match those of the scan.
 */
const SCALE = 300 / 72
/** The recognition overlooks their points. */
const FIGURES = '3.1 4.1 88.8 333333.33 10.5 0.80 1111.11 44444.4 22222222.2 7.0'.split(' ')
/**
 * The order counts: the first four lines are set 24 points apart and the last one near the bottom,
 * and the words found on the page are dealt out to these lines by their number.
 */
const LINES: [text: string, font: StandardFonts, size: number][] = [
  ['Please return the enclosed form before Friday', StandardFonts.TimesRoman, 12],
  ['A late payment costs interest', StandardFonts.TimesRomanBold, 12],
  ['and the office is closed on Sundays', StandardFonts.TimesRomanItalic, 12],
  [`${FIGURES.join(' ')} paid`, StandardFonts.TimesRoman, 12],
  ['LOGO', StandardFonts.HelveticaBold, 40]
]

async function printed(): Promise<Uint8Array> {
  const doc = await PDFDocument.create()
  const page = doc.addPage([WIDTH, HEIGHT])
  for (const [i, [text, font, size]] of LINES.entries())
    page.drawText(text, {
      x: 30,
      y: i < 4 ? 160 - 24 * i : 40,
      size,
      font: await doc.embedFont(font)
    })
  return doc.save()
}

const docs = await startDocuments()
docs.open('paper', await printed())
const words = OPS.pageWords(docs, 'paper', 0)
/**
 * A copy, since `splice` below uses it up while `boxOf` still needs `words`. Each line takes as
 * many words as it has between spaces, which works only while `pageWords` finds them in the order
 * of `LINES`.
 */
const rest = [...words]
const lines = LINES.map(([text]) => {
  const own = rest.splice(0, text.split(' ').length)
  // y runs downwards here, so the lowest lower edge of the line's boxes stands in for its
  // baseline.
  const base = Math.max(...own.map(({ y, h }) => y + h))
  const [start, end] = [own[0].x, own.at(-1)!.x + own.at(-1)!.w]
  return {
    words: own.map(word => ({
      ...word,
      text: word.text.replace('.', ''),
      conf: word.text === 'late' ? 60 : 95
    })),
    baseline: [
      { x: start, y: base },
      { x: end, y: base }
    ] as [{ x: number; y: number }, { x: number; y: number }],
    size: own[0].h
  }
})
const boxOf = (text: string) => words.find(word => word.text === text)!

/** A pen stroke across a word, a picture under another, and paper with a grain. */
function scanned(): Uint8Array {
  const { w, h, data } = OPS.render(docs, 'paper', 0, { scale: SCALE })
  // The box is in points and the pixel in pixels. The right and lower edges are outside.
  const isIn = ({ x, y, w, h }: Rect, px: number, py: number) =>
    px >= x * SCALE && px < (x + w) * SCALE && py >= y * SCALE && py < (y + h) * SCALE
  const { x, y, h: high } = boxOf('return')
  // 1.5 points are about 6 pixels. The stroke reaches 6 points beyond the word's box above and
  // below, so it is ink that no letter explains.
  const stroke = { x: x + 5, y: y - 6, w: 1.5, h: high + 12 }
  const picture = boxOf('interest')
  return makePng(w, h, (px, py) => {
    const ink = data[4 * (py * w + px)]
    const grain = (px * 7 + py * 13) % 7
    if (isIn(stroke, px, py)) return [200, 20, 20, 255]
    const around = { x: picture.x - 1, y: picture.y, w: picture.w + 9, h: picture.h }
    // Under the picture the paper runs from 120 to 235 and starts again every 24 columns;
    // elsewhere the grain keeps it between 238 and 244.
    const paper = isIn(around, px, py) ? 120 + ((px * 5) % 120) : 238 + grain
    // Squeezes the print between ink of 30 and the paper's own tone: on paper of 240, black
    // becomes 30, white 240 and a middle grey of 128 about 135.
    const tone = Math.round((ink / 255) * (paper - 30) + 30)
    return [tone, tone, tone, 255]
  })
}

/** Out of focus: each pixel is the mean of those round it, twice. */
function blurred(): Uint8Array {
  const { w, h, data } = OPS.render(docs, 'paper', 0, { scale: SCALE })
  const reach = 2
  let tones = Float64Array.from({ length: w * h }, (_, i) => data[4 * i])
  // Along the rows, then down the columns, and both again. Each pass reads the finished result of
  // the one before, because `tones` is replaced only when `map` is done.
  for (const step of [1, w, 1, w])
    tones = tones.map((_, i) => {
      let sum = 0
      // Beyond the first and last pixel there is nothing, which counts as white. At the end of a
      // row the sum runs on into the next row, which does no harm while the margins are white.
      for (let k = -reach; k <= reach; k++) sum += tones[i + k * step] ?? 255
      return sum / (2 * reach + 1)
    })
  return makePng(w, h, (x, y) => {
    const tone = Math.round(tones[y * w + x])
    return [tone, tone, tone, 255]
  })
}

/**
 * The red channel alone, one value for each pixel, as a copy.
 */
const tonesOf = ({ data }: PagePixels) => data.filter((_, i) => i % 4 === 0)

test('a word becomes text like its print, or stays untouched', async () => {
  const doc = await PDFDocument.create()
  const scan = await doc.embedPng(scanned())
  doc.addPage([WIDTH, HEIGHT]).drawImage(scan, { width: WIDTH, height: HEIGHT })
  docs.open('scan', await doc.save())
  const before = tonesOf(OPS.render(docs, 'scan', 0, { scale: SCALE }))

  // The limit lies between the 60 given to "late" and the 95 of all other words.
  const how = { family: 'serif', leastConf: 75, fonts: { embed: true } } as const
  const { typed, pictures, skew } = await OPS.retype(docs, 'scan', 0, lines, how)
  // For a straight page `retype` returns -0, which a strict `equal` tells from 0.
  assert.equal(Math.abs(skew), 0)
  const all = lines.flatMap(line => line.words)
  const stays = all.filter((_, i) => !typed[i]).map(({ text }) => text)
  // Crossed out, doubtful, on a picture, with letters that touch, without their points, and much larger
  // than the other words.
  assert.deepEqual(stays, [
    'return',
    'late',
    'interest',
    'office',
    ...FIGURES.map(text => text.replace('.', '')),
    'LOGO'
  ])
  const set = typed.filter(word => !!word)
  // A typed word carries a space at its end unless it is the last of its line, hence the `trim`.
  const fontOf = (text: string) => set.find(word => word.text.trim() === text)?.font
  assert.deepEqual(['form', 'payment', 'closed'].map(fontOf), [
    'Times-Roman',
    'Times-Bold',
    'Times-Italic'
  ])
  // Narrower than what `fit` lets pass, which is a stretch of up to 0.15: print in the very same
  // faces has to come out almost unstretched.
  for (const { text, size, sx } of set) {
    assert.ok(Math.abs(size - 12) < 0.5, `${text} in ${size} points`)
    assert.ok(Math.abs(sx - 1) < 0.08, `${text} stretched by ${sx}`)
  }

  // Words that were not typed go in as they were recognized and become invisible text, in their
  // old places in the reading order.
  const text = all.map((word, i) => typed[i] ?? word)
  OPS.putRecognized(docs, 'scan', [{ page: 0, hasHidden: false, text, pictures, fonts: how.fonts }])
  const { w, data } = OPS.render(docs, 'scan', 0, { scale: SCALE })
  const replaced = all.filter((_, i) => typed[i])
  const margin = 3
  for (let i = 0; i < before.length; i++) {
    const [x, y] = [(i % w) / SCALE, Math.floor(i / w) / SCALE]
    const isNear = (box: Rect) =>
      x > box.x - margin &&
      x < box.x + box.w + margin &&
      y > box.y - margin &&
      y < box.y + box.h + margin
    // Pixels may differ only within 3 points of a word that was replaced, so the crossed-out word
    // and the picture must come through exactly as they were.
    if (data[4 * i] !== before[i]) assert.ok(replaced.some(isNear), `changed at ${x}, ${y}`)
  }
})

test('letters that are only blurred are not set in bold', async () => {
  const doc = await PDFDocument.create()
  const scan = await doc.embedPng(blurred())
  doc.addPage([WIDTH, HEIGHT]).drawImage(scan, { width: WIDTH, height: HEIGHT })
  docs.open('blurred', await doc.save())
  const how = { family: 'serif', leastConf: 75, fonts: { embed: true } } as const
  // The bold line is left out, so any bold font in the result comes from the blur.
  const { typed } = await OPS.retype(docs, 'blurred', 0, [lines[0], lines[2]], how)
  const fonts = typed.flatMap(word => word?.font ?? [])
  // At least 9 of the 14 words must be typed, or the check of the fonts would say little.
  assert.ok(fonts.length > 8, fonts.join())
  assert.deepEqual([...new Set(fonts)].toSorted(), ['Times-Italic', 'Times-Roman'])
})

test('upright words of diagonal letters are not set in italics', async () => {
  const paper = await PDFDocument.create()
  const page = paper.addPage([WIDTH, HEIGHT])
  const font = await paper.embedFont(StandardFonts.Helvetica)
  // "VAT" has one letter with a stem and two with diagonals, so `looksOf` takes no slant from it;
  // nor does it from "20" and "%". With no clear word in the line, all three count as upright.
  const texts = ['VAT 20 %', 'Wood screws', 'Apologies were received', '2 hinges']
  for (const [i, text] of texts.entries())
    page.drawText(text, { x: 30, y: 160 - 24 * i, size: 11, font })
  docs.open('upright', await paper.save())
  const rest = OPS.pageWords(docs, 'upright', 0).map(word => ({ ...word, conf: 95 }))
  const rows = texts.map((text, i) => ({
    words: rest.splice(0, text.split(' ').length),
    baseline: [30, 130].map(x => ({ x, y: HEIGHT - 160 + 24 * i })) as [Point, Point],
    size: 11
  }))
  // The print has to be read and rendered before the scan is opened under the same name.
  const { w, h, data } = OPS.render(docs, 'upright', 0, { scale: SCALE })
  const scan = await PDFDocument.create()
  const tones = makePng(w, h, (x, y) => {
    const tone = data[4 * (y * w + x)]
    return [tone, tone, tone]
  })
  scan
    .addPage([WIDTH, HEIGHT])
    .drawImage(await scan.embedPng(tones), { width: WIDTH, height: HEIGHT })
  docs.open('upright', await scan.save())
  const how = { family: 'sans', leastConf: 75, fonts: { embed: true } } as const
  const { typed } = await OPS.retype(docs, 'upright', 0, rows, how)
  const fonts = typed.flatMap(word => word?.font ?? [])
  assert.ok(fonts.length > 6, fonts.join())
  assert.deepEqual([...new Set(fonts)], ['Helvetica'])
})

/** Figures as they are printed, and how they are read if that differs. */
const TABLE: [printed: string, read?: string[]][] = [
  ['537.56', ['937.56']],
  ['866.26', ['806.26']],
  ['178.9', ['173.9']],
  ['723.27', ['123.27']],
  ['45.82', ['4582']],
  ['16.5', ['16:5']],
  ['1294.17', ['1294.', '17']],
  ...'190.25 641.38 702.94 358.16 289.07 475.63 913.80 624.59 830.41 567.92 105.73 348.26'
    .split(' ')
    .map((text): [string] => [text])
]

for (const font of [StandardFonts.Helvetica, StandardFonts.TimesRoman, StandardFonts.Courier])
  test(`no figure in ${font} is changed`, async () => {
    const paper = await PDFDocument.create()
    const page = paper.addPage([WIDTH, HEIGHT])
    const face = await paper.embedFont(font)
    const rows = TABLE.map(([printed, read = [printed]], i) => {
      // Three figures to a row, 120 points apart: the fifth, "45.82", stands at x 150 and y 156.
      // Each is a line of its own, although it has neighbours in its row.
      const [x, y] = [30 + 120 * (i % 3), 180 - 24 * Math.floor(i / 3)]
      page.drawText(printed, { x, y, size: 11, font: face })
      let start = 0
      const words = read.map(text => {
        // Only a figure read in pieces is divided: "1294." takes characters 0 to 5 and "17" those
        // from 5 to 7. Otherwise the box spans the whole print, so "4582" still covers the point
        // it lacks.
        const end = read.length > 1 ? start + text.length : printed.length
        const from = x + face.widthOfTextAtSize(printed.slice(0, start), 11)
        const w = face.widthOfTextAtSize(printed.slice(start, end), 11)
        start = end
        return { text, conf: 95, x: from, y: HEIGHT - y - 8.5, w, h: 9 }
      })
      const base = HEIGHT - y
      return {
        words,
        baseline: [
          { x, y: base },
          { x: x + 50, y: base }
        ] as [{ x: number; y: number }, { x: number; y: number }],
        size: 11
      }
    })
    docs.open('table', await paper.save())
    const { w, h, data } = OPS.render(docs, 'table', 0, { scale: SCALE })
    const scan = await PDFDocument.create()
    const image = await scan.embedPng(
      makePng(w, h, (x, y) => {
        const tone = data[4 * (y * w + x)]
        return [tone, tone, tone, 255]
      })
    )
    scan.addPage([WIDTH, HEIGHT]).drawImage(image, { width: WIDTH, height: HEIGHT })
    docs.open('table', await scan.save())
    const how = { family: 'sans', leastConf: 75, fonts: { embed: true } } as const
    const { typed, misread } = await OPS.retype(docs, 'table', 0, rows, how)
    const texts = typed.flatMap(word => word?.text.trim() ?? [])
    // Figures with a second entry in the table must all stay as scanned; the twelve others must be
    // typed exactly as printed.
    assert.deepEqual(
      texts,
      TABLE.flatMap(([printed, read]) => (read ? [] : printed))
    )
    const read = rows.flatMap(({ words }) => words)
    const named = read.filter((_, i) => misread[i]).map(({ text }) => text)
    // "4582", "1294." and "17" stay too, but are not reported: a point is missing or the figure is
    // split, while no character was taken for another.
    assert.deepEqual(named, ['937.56', '806.26', '173.9', '123.27', '16:5'])
  })
