// Straightening and cleaning the scans in open documents.
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { degrees, PDFDocument, PDFName, PDFRawStream } from '@cantoo/pdf-lib'
import { REDACTION } from '../../../common/annot-subtypes'
import { setGlyphlessFont } from '../../../engine/text/text-layer'
import { judge, judgeBytes, needs } from '../../../tests/judges'
import { startPage } from '../../../tests/page'
import { makePng } from '../../../tests/picture-files'
import { fakeCanvas, scannedPdf } from '../../../tests/scanned'
import { app } from '../../core/app'
import '../../window/features'
import type { Doc } from '../../core/document/doc'
import { toE } from '../../core/util'
import { bwToG4, cleanScans, straighten } from './clean-up'
import { pageWords } from './pictures'

// These lines run once, ahead of the tests, which share the one app. Its list of toasts grows from
// test to test, so `notice` reads the last entry.
startPage()
fakeCanvas()
setGlyphlessFont(readFileSync('fonts/GlyphLess.ttf'))
await app.init()

/**
 * The app gets a copy of the bytes, so the caller's array stays whole whatever becomes of the
 * copy. The `!` takes it that the file opens.
 */
const open = async (file: Uint8Array) => (await app.openBytes(new Uint8Array(file), 'a.pdf'))!
const notice = () => app.toasts.at(-1)?.text
const PROSE = Array(24).fill('The quick brown fox jumps over the lazy dog again')

/**
 * Saves the document and puts the result before qpdf, then hands back the same bytes, so later
 * checks look at the file that was checked. Tests that call this name qpdf in their `needs`.
 */
async function checked(doc: Doc): Promise<Uint8Array> {
  const saved = await doc.saveBytes()
  judge('qpdf', '--check', saved)
  return saved
}

test('straightening levels the page and takes redaction marks along', needs('qpdf'), async () => {
  // The second page is level on purpose: asking for both pages must still count one.
  const file = await PDFDocument.load(await scannedPdf([{ text: PROSE, tilt: 4 }, { text: PROSE }]))
  // Two words of real text lie 14 points apart over the scan. A mark that stayed behind while the
  // page turned would miss the first or touch the second.
  file.getPage(0).drawText('Secret', { x: 300, y: 570, size: 10 })
  file.getPage(0).drawText('Public', { x: 300, y: 556, size: 10 })
  const doc = await open(await file.save())
  // The first word on the page is "Secret", so the mark covers it and leaves out "Public" on the
  // line below.
  const rect = toE((await pageWords(doc, 0))[0]!)
  await doc.addAnnot(0, { type: REDACTION, rect, segmentRects: [rect] })

  assert.equal(await straighten(doc, [0, 1]), 1)
  assert.equal(notice(), 'Straightened 1 page (page 1: 4.0°).')
  // A second run finds nothing left to turn, so straightening does not add up.
  assert.equal(await straighten(doc, [0]), 0)
  await checked(doc)
  // Redacting after the turn shows where the mark ended up: had it not moved along, "Secret" would
  // survive or "Public" would go too.
  await doc.engine.call('redact', doc.id, [0])
  const { chars } = await doc.engine.call('pageText', doc.id, 0)
  assert.equal(chars.join('').trim(), 'Public')
})

test('a sideways scan is straightened; a slanting chart, shape or photo is not', async () => {
  const file = await PDFDocument.load(await scannedPdf([{ text: PROSE, tilt: 3 }]))
  // The page is turned by its rotation entry while the tilt sits in the picture, so the two angles
  // must be kept apart.
  file.getPage(0).setRotation(degrees(90))
  const [chart, shape] = [file.addPage(), file.addPage()]
  chart.drawText('Sales', { x: 72, y: 700, size: 12 })
  // Each line rises 30 points over 428, about 4°, which is as much as the tilt that was
  // straightened in the test above. The angle alone must not make a page a crooked scan.
  for (const y of [200, 300, 400])
    chart.drawLine({ start: { x: 72, y }, end: { x: 500, y: y + 30 }, thickness: 4 })
  // One thick bar at about 35°, from a rise of 300 over 428.
  shape.drawLine({ start: { x: 72, y: 200 }, end: { x: 500, y: 500 }, thickness: 20 })
  // A dark ellipse, four times as wide as high and sheared by one in eight, so it slopes by about
  // 7° and runs off both sides. It fills its page as a scan would, but has no lines of text.
  const hill = makePng(300, 300, (x, y) => {
    const gray = Math.hypot((x - 150) / 4, y - 150 + (x - 150) / 8) < 50 ? 0 : 255
    return [gray, gray, gray, 255]
  })
  file.addPage([600, 600]).drawImage(await file.embedPng(hill), { width: 600, height: 600 })
  const doc = await open(await file.save())
  await straighten(doc, [0, 1, 2, 3])
  // The angle is measured from pixels, so 2.9 and 3.0 both pass. The count of one page shows that
  // the other three were left alone.
  assert.match(notice()!, /^Straightened 1 page \(page 1: (2.9|3.0)°/)
  assert.equal(await straighten(doc, [0]), 0)
})

/**
 * Reads the table of pdfimages: the digit is the bits per component, the word after it the
 * encoding, and "no" the interpolation column. The answer is the encodings in the order listed,
 * where "image" stands for pixels in neither of the other two.
 */
const imagesOf = (file: Uint8Array) =>
  Array.from(
    judge('pdfimages', '-list', file).matchAll(/ (\d) +(ccitt|jpeg|image) +no/g),
    m => m[2]
  )

/** The same file, whose pictures have their sizes in objects of their own. */
async function withSizesApart(file: Uint8Array): Promise<Uint8Array> {
  const pdf = await PDFDocument.load(file)
  // Streams without these keys are passed over. For the others the number moves into an object of
  // its own and the dictionary keeps a reference, so code that expects a plain number there would
  // fail.
  for (const [, object] of pdf.context.enumerateIndirectObjects())
    if (object instanceof PDFRawStream)
      for (const key of ['Width', 'Height'].map(name => PDFName.of(name))) {
        const size = object.dict.get(key)
        if (size) object.dict.set(key, pdf.context.register(size))
      }
  return pdf.save()
}

test('bilevel stays bilevel, and photos stay as they are', needs('pdfimages', 'qpdf'), async () => {
  // Makes each pixel black or white at 128 and adds a black disc, 12 pixels in radius, as a punch
  // hole near the left edge.
  const bilevel = (gray: number, x: number, y: number) =>
    gray < 128 || Math.hypot(x - 40, y - 400) < 12 ? 0 : 255
  // The three pages are a bilevel scan with a hole, a gray scan, and a picture made with a share
  // of 0.6, which is not to count as a scan.
  const pages = [{ text: PROSE, scanner: bilevel }, { text: PROSE }, { text: PROSE, share: 0.6 }]
  const doc = await open(await withSizesApart(await scannedPdf(pages)))
  // A run that cleans nothing must leave no undo step either.
  assert.equal(await cleanScans(doc, [2], { whiten: true }), 0)
  assert.equal(doc.canUndo, false)

  await cleanScans(doc, [0, 1, 2], { whiten: true, holes: true })
  assert.equal(notice(), 'Cleaned 2 scanned pictures, took out 1 punch hole.')
  const cleaned = await checked(doc)
  // Page by page: the bilevel scan stays bilevel as G4, the gray one becomes a JPEG, and the third
  // keeps its encoding.
  assert.deepEqual(imagesOf(cleaned), ['ccitt', 'jpeg', 'image'])
  // Paper without color takes no room for it.
  assert.match(judge('pdfimages', '-list', cleaned), / gray +1 +8 +jpeg/)
  // Back to the pictures as opened, so that black and white is tried on the second page alone and
  // the first is still an "image".
  await doc.undo()
  await cleanScans(doc, [1], { bw: true })
  assert.deepEqual(imagesOf(await checked(doc)), ['image', 'ccitt', 'image'])
  // Only the first page's picture counts: the second is already G4 and the third is not bilevel.
  assert.equal(await doc.change('Reduce size', () => bwToG4(doc)), 1)
  assert.deepEqual(imagesOf(await checked(doc)), ['ccitt', 'ccitt', 'image'])
})

test(
  'scans in form XObjects and stencil masks are cleaned too',
  needs('pdftoppm', 'qpdf'),
  async () => {
    // The disc is a hole to take out. The bar crosses the same row of pixels but is print, and
    // must stay.
    const isHole = (x: number, y: number) => Math.hypot(x - 40, y - 400) < 12
    const isBar = (x: number, y: number) => x > 200 && x < 300 && y > 390 && y < 410
    const scanner = (_: number, x: number, y: number) => (isHole(x, y) || isBar(x, y) ? 0 : 255)
    const file = await PDFDocument.create()
    // Embedding a page makes it a form XObject, so the picture lies one level below the page. Two
    // pages draw the same form, and only one of them is cleaned.
    const [scan] = await file.embedPdf(await scannedPdf([{ scanner }]))
    const [placed, stencil, spared] = [0, 1, 2].map(() => file.addPage([396, 612]))
    for (const page of [placed!, spared!]) page.drawPage(scan!)
    // 550 pixels at one bit each need 68.75 bytes, so a row takes 69. Bits are set for dark pixels
    // from the left: x = 10 sets 32 in byte 1.
    const rows = new Uint8Array(69 * 850)
    for (let y = 0; y < 850; y++)
      for (let x = 0; x < 550; x++)
        if (!scanner(0, x, y)) rows[69 * y + (x >> 3)]! |= 128 >> (x & 7)
    const { context } = file
    // With this Decode, set bits are the ones that paint, the reverse of a mask's default.
    const mask = { Subtype: 'Image', ImageMask: true, Width: 550, Height: 850, Decode: [1, 0] }
    stencil!.node.setXObject(PDFName.of('Ink'), context.register(context.flateStream(rows, mask)))
    // The matrix stretches the picture's unit square over the page. No color is set, so the mask
    // paints in the initial black.
    stencil!.node.addContentStream(context.register(context.stream('396 0 0 612 0 0 cm /Ink Do')))

    const doc = await open(await file.save())
    await cleanScans(doc, [0, 1], { whiten: true, holes: true })
    assert.equal(notice(), 'Cleaned 2 scanned pictures, took out 2 punch holes.')
    const saved = await checked(doc)
    // At 100 dots per inch the 396 points become 550 pixels, so rendered pixels match the scan's.
    // Row 400 passes through the hole at 40 and the bar at 250.
    const holeAndBar = ['1', '2', '3'].map(page => {
      const row = [
        '-gray',
        '-r',
        '100',
        '-y',
        '400',
        '-H',
        '1',
        '-W',
        '300',
        '-f',
        page,
        '-l',
        page
      ]
      // The pixels come last in the output, so taking 300 from the end drops the header before
      // them.
      const grays = judgeBytes('pdftoppm', ...row, saved).subarray(-300)
      return `${grays[40]} ${grays[250]}`
    })
    // The third page still shows its hole: cleaning the first must not change the form they share.
    assert.deepEqual(holeAndBar, ['255 0', '255 0', '0 0'])
  }
)

test('a scan in strips is cleaned as one picture', needs('pdftoppm', 'qpdf'), async () => {
  // Five strips of 170 rows make up the 850 rows of the scan, each 122.4 points high.
  const [rows, height] = [170, 612 / 5]
  // The center lies at row 340, where the second strip ends and the third begins. Neither strip
  // holds the whole disc, so it can be found only across both.
  const isHole = (x: number, y: number) => Math.hypot(x - 40, y - 2 * rows) < 12
  const isWord = (x: number, y: number) => x > 100 && x % 50 < 30 && y % 40 < 10
  const file = await PDFDocument.create()
  // The last strip equals the first. On the second page they are photographs with gaps between them.
  for (const gap of [0, 20]) {
    const page = file.addPage([396, 612 + 4 * gap])
    for (let k = 0; k < 5; k++) {
      const strip = makePng(550, rows, (x, y) => {
        const gray = isHole(x, k * rows + y) ? 20 : isWord(x, k * rows + y) ? 60 : 200
        return [gray, gray, gray, 255]
      })
      // Heights count from the bottom in PDF, so the first strip gets the largest y.
      const place = { y: (4 - k) * (height + gap), width: 396, height }
      page.drawImage(await file.embedPng(strip), place)
    }
  }
  const doc = await open(await file.save())
  // Both pages are asked for, but the strips with gaps of 20 points are not joined or cleaned.
  assert.equal(await cleanScans(doc, [0, 1], { bw: true, holes: true }), 1)
  assert.equal(notice(), 'Cleaned 1 scanned picture, took out 1 punch hole.')
  const saved = await checked(doc)
  const pixels = judgeBytes('pdftoppm', '-gray', '-r', '100', '-l', '1', saved).subarray(-550 * 850)
  // Steps of 50 and 40 are the spacing of the words, so every sample falls on the same spot of the
  // pattern, through all five strips. From (40, 20) the samples also meet the hole's center, at
  // row 340.
  const tones = (left: number, top: number) => {
    const found = new Set<number>()
    for (let y = top; y < 850; y += 40)
      for (let x = left; x < 550; x += 50) found.add(pixels[y * 550 + x]!)
    return [...found]
  }
  // The middles of the words, and the gaps between them, with the hole.
  assert.deepEqual([tones(115, 5), tones(40, 20)], [[0], [255]])
})

test('a scan whose words would turn black with their ground stays as it was', async () => {
  // Above row 400 the ground is at most 110, darker than middle gray, while the rest is plain
  // black on white. No single threshold suits both parts.
  const scanner = (gray: number, _: number, y: number) =>
    y < 400 ? Math.min(gray, 110) : gray < 128 ? 0 : 255
  const doc = await open(await scannedPdf([{ text: PROSE, scanner }, { text: PROSE }]))
  assert.equal(await cleanScans(doc, [0], { bw: true }), 0)
  assert.equal(doc.canUndo, false)
  const because = 'stayed as before, because some of the print would have been lost.'
  assert.equal(notice(), `1 scanned picture ${because}`)
  // With a second page that can be cleaned, the run goes on past the spared one, and the notice
  // tells of both.
  assert.equal(await cleanScans(doc, [0, 1], { bw: true }), 1)
  assert.equal(notice(), `Cleaned 1 scanned picture. 1 picture ${because}`)
})

test('a turned page is cropped to its paper', async () => {
  // A dark band of 100 rows at the top and 50 columns at the left, as from an open scanner lid.
  const scanner = (gray: number, x: number, y: number) => (y < 100 || x < 50 ? 20 : gray)
  const file = await PDFDocument.load(await scannedPdf([{ scanner }]))
  file.getPage(0).setRotation(degrees(90))
  const doc = await open(await file.save())
  await cleanScans(doc, [0], { bw: true, crop: true })
  // A pixel is 0.72 points, so 50 columns give a left edge of 36 and 100 rows take the top from
  // 612 to 540. The box is in the page's own coordinates, before its rotation.
  assert.deepEqual(doc.pages[0]!.cropBox, { left: 36, bottom: 0, right: 396, top: 540 })
})

test('a colour photograph that fills its page, and a picture in inks, are no scans', async () => {
  const file = await PDFDocument.create()
  // Color runs smoothly over the whole picture and no part is near white, so there is no paper to
  // find.
  const sky = makePng(300, 300, (x, y) => [60 + y / 2, 120 + x / 3, 230 - y / 3, 255])
  file.addPage([300, 300]).drawImage(await file.embedPng(sky), { width: 300, height: 300 })
  const { context } = file
  // Every fourth byte is the black ink. It is full where the index also divides by 7, so one pixel
  // in seven is black and the others are bare: it looks like print, but is in CMYK.
  const black = new Uint8Array(4 * 300 * 300).map((_, i) => (i % 4 === 3 && i % 7 === 0 ? 255 : 0))
  const entries = { Width: 300, Height: 300, ColorSpace: 'DeviceCMYK', BitsPerComponent: 8 }
  const inks = context.flateStream(black, { Subtype: 'Image', ...entries })
  const page = file.addPage([300, 300])
  page.node.setXObject(PDFName.of('Inks'), context.register(inks))
  page.node.addContentStream(context.register(context.stream('300 0 0 300 0 0 cm /Inks Do')))
  const doc = await open(await file.save())
  assert.equal(await cleanScans(doc, [0, 1], { bw: true }), 0)
  assert.deepEqual(
    [notice(), doc.canUndo],
    ['The pictures on those pages show no paper to clean, so they stayed as they are.', false]
  )
})
