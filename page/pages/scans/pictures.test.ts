// Turning pages into pictures, and saving the pictures of a document.
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { PDFName, PDFString } from '@cantoo/pdf-lib'
import { LINK, REDACTION } from '../../../common/annot-subtypes'
import { setGlyphlessFont } from '../../../engine/text/text-layer'
import { judge, judgeBytes, needs } from '../../../tests/judges'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { makeJpeg, makePng } from '../../../tests/picture-files'
import { fakeCanvas } from '../../../tests/scanned'
import { app } from '../../core/app'
import '../../window/features'
import type { Doc } from '../../core/document/doc'
import { toE } from '../../core/util'
import { extractImages, pageWords, rasterize } from './pictures'

const host = startPage()
fakeCanvas()
setGlyphlessFont(readFileSync('fonts/GlyphLess.ttf'))
await app.init()

/**
 * Hands over a copy, so the test's own bytes stay as they were whatever the program does with its
 * buffer.
 */
const open = async (file: Uint8Array) => (await app.openBytes(new Uint8Array(file), 'a.pdf'))!

/**
 * Every save made through here must also pass qpdf's structure check, so a test that calls it has
 * to list `qpdf` in its `needs`.
 */
async function checked(doc: Doc): Promise<Uint8Array> {
  const saved = await doc.saveBytes()
  judge('qpdf', '--check', saved)
  return saved
}

/** A tagged page with a link, a note, a field and a form XObject that the next page lists too. */
function richPdf(): Promise<Uint8Array> {
  // SECRET is put where a picture of the page alone would not remove it: in the note, the field's
  // value, the form's stream and the tag's `ActualText`.
  return makePdf([{ text: ['Findable words, here.'] }, { text: ['Untouched'] }], pdf => {
    const { context, catalog } = pdf
    const [page, next] = pdf.getPages()
    const Rect = [10, 10, 40, 40]
    const secret = PDFString.of('SECRET')
    page!.node.addAnnot(context.register(context.obj({ Subtype: 'Link', Rect })))
    page!.node.addAnnot(context.register(context.obj({ Subtype: 'Text', Rect, Contents: secret })))
    const field = pdf.getForm().createTextField('name')
    field.addToPage(page!)
    field.setText('SECRET')
    const form = context.register(context.stream('% SECRET', { Subtype: 'Form', BBox: Rect }))
    // Neither page draws this form. As both list it, taking it off the first page alone would
    // leave it reachable from the second, and SECRET would still be in the saved file.
    for (const one of [page, next]) one!.node.newXObject('Form', form)
    // The root and its tag point at each other, so the root's number is reserved first and its
    // object assigned once the tag exists.
    const root = context.nextRef()
    const tag = context.register(
      context.obj({ S: 'P', P: root, Pg: page!.ref, K: 0, ActualText: secret })
    )
    // Key 0 is the page's `StructParents` value set below, and the tag's place in the inner list,
    // 0, is the marked content number that it names in `K`.
    const ParentTree = { Nums: [0, [tag]] }
    context.assign(root, context.obj({ Type: 'StructTreeRoot', K: [tag], ParentTree }))
    catalog.set(PDFName.of('StructTreeRoot'), root)
    page!.node.set(PDFName.of('StructParents'), context.obj(0))
  })
}

/**
 * `keepText` is left out on purpose of being chosen by each test.
 */
const LOOK = { pages: [0], dpi: 110, quality: 0.6, gray: false }

for (const isLocked of [false, true])
  test(
    `a page as a picture keeps only its links${isLocked ? ', and its encryption' : ''}`,
    needs('pdftotext', 'qpdf'),
    async () => {
      const lock = isLocked ? ['--encrypt', '', 'owner', '256', '--'] : []
      // The unlocked file goes through qpdf as well, just without the encryption arguments, so
      // both runs start from a file that qpdf wrote.
      const doc = await open(judgeBytes('qpdf', '--warning-exit-0', await richPdf(), ...lock, '-'))
      await rasterize(doc, { ...LOOK, keepText: false })
      const saved = await checked(doc)
      assert.equal(doc.info!.encrypted, isLocked)
      assert.equal(judge('pdftotext', saved, '-').trim(), 'Untouched')
      // Streams are unpacked and decrypted first, since a plain search of the saved bytes would
      // miss a SECRET inside a compressed stream.
      assert.doesNotMatch(judge('qpdf', '--qdf', '--decrypt', saved, '-'), /SECRET/)
      assert.deepEqual(
        (await doc.annots(0)).map(({ type }) => type),
        [LINK]
      )
      // The first run left a picture without words. Undoing it brings back the text and the field
      // that the second run has to read.
      await doc.undo()
      await rasterize(doc, { ...LOOK, keepText: true })
      // What was answered in the field is a word like the others.
      assert.match(judge('pdftotext', await checked(doc), '-'), /^Findable words, here\.\s+SECRET/)
    }
  )

test('a redaction mark stays a mark when its page becomes a picture', async () => {
  const doc = await open(await makePdf([{ text: ['Secret'] }]))
  // The mark lies exactly on the page's only word.
  const rect = toE((await pageWords(doc, 0))[0]!)
  await doc.addAnnot(0, { type: REDACTION, rect, segmentRects: [rect], flags: ['print'] })
  await rasterize(doc, { ...LOOK, keepText: true })
  // Other notes are drawn into the picture, but a redaction that became mere pixels could no
  // longer be applied. It must come back as one mark with its flag.
  const marks = (await doc.annots(0)).map(({ type, flags }) => [type, flags])
  assert.deepEqual(marks, [[REDACTION, ['print']]])
})

for (const rotate of [0, 90, 180, 270])
  test(
    `words stay findable, and covered ones go, on a page turned by ${rotate}°`,
    needs('pdftotext'),
    async () => {
      const file = await makePdf([{ text: ['I mill a wide world'], rotate }], pdf => {
        pdf.getPage(0).drawText('Covered', { x: 100, y: 100, size: 12 })
        // Painted after the word and over it: the box spans 99 to 149 across and 98 to 110 up,
        // around text that starts at 100, 100. `pageWords` must leave out what cannot be seen.
        pdf.getPage(0).drawRectangle({ x: 99, y: 98, width: 50, height: 12 })
      })
      const doc = await open(file)
      await rasterize(doc, { ...LOOK, keepText: true })
      // Splitting at any white space keeps line breaks in pdftotext's output from mattering; only
      // the words and their order count.
      const words = judge('pdftotext', await doc.saveBytes(), '-')
        .trim()
        .split(/\s+/)
      assert.equal(words.join(' '), 'I mill a wide world')
    }
  )

test('Cancel leaves the pages as they were', async () => {
  const doc = await open(await makePdf([{ text: ['One'] }, { text: ['Two'] }]))
  const work = rasterize(doc, { ...LOOK, pages: [0, 1], keepText: false })
  // `rasterize` is not awaited yet, as the job has to be caught while it runs. Each turn of the
  // loop lets pending promises go on until the job shows up as `app.busy`.
  while (!app.busy) await Promise.resolve()
  app.busy.cancel!()
  await assert.rejects(work)
  // No undo step may remain, and the first page must still have real text.
  assert.deepEqual([doc.canUndo, (await pageWords(doc, 0))[0]?.text], [false, 'One'])
})

test('every picture is saved once, from forms too, and replaces no file', async () => {
  // One pixel sets the pictures apart, so `dotted(1)` and `dotted(2)` have the same size but must
  // count as two.
  const dotted = (dot: number) => makePng(90, 90, (x, y) => [0, y * 90 + x === dot ? 9 : 0, 0, 255])
  const inner = await makePdf([{}], async pdf =>
    pdf.getPage(0).drawImage(await pdf.embedPng(dotted(2)))
  )
  const jpeg = makeJpeg(32, 32)
  const file = await makePdf([{}, {}], async pdf => {
    // Each page embeds its pictures anew. The copies are separate objects in the file, so they can
    // only be recognized as the same by what they hold.
    for (const page of pdf.getPages()) {
      page.drawImage(await pdf.embedJpg(jpeg))
      page.drawImage(await pdf.embedPng(dotted(1)))
      // 16 pixels on the shorter side is below the default least side of 24, so this one is not
      // saved.
      page.drawImage(await pdf.embedJpg(makeJpeg(200, 16)))
    }
    pdf.getPage(1).drawPage((await pdf.embedPdf(inner))[0]!)
  })
  // This name is already taken, which pushes the first JPEG to "picture 1 (2)".
  host.files.set('/out/a - page 1 picture 1.jpg', new Uint8Array([1]))
  // The JPEG, `dotted(1)` and, from the form on the second page, `dotted(2)`. The repeats on page
  // 2 take no number, so its one new picture is "picture 1".
  assert.equal(await extractImages(await open(file), '/out'), 3)
  assert.deepEqual(
    [...host.files.keys()].filter(path => path.startsWith('/out/')),
    ['1 picture 1.jpg', '1 picture 1 (2).jpg', '1 picture 2.png', '2 picture 1.png'].map(
      name => `/out/a - page ${name}`
    )
  )
  // The JPEG comes out byte for byte as it was embedded, not encoded again.
  assert.deepEqual(host.files.get('/out/a - page 1 picture 1 (2).jpg'), new Uint8Array(jpeg))
})
