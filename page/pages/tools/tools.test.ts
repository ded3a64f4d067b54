// The page-set tools on open documents.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type PDFDocument, PDFName, PDFString, rgb } from '@cantoo/pdf-lib'
import { judge, judgeBytes, needs } from '../../../tests/judges'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { makePng } from '../../../tests/picture-files'
import { fakeCanvas, type ScannedPage, scannedPdf } from '../../../tests/scanned'
import { app } from '../../core/app'
import '../../window/features'
import { allPages } from '../../core/document/page-selection'
import { bookmarksToText, textToBookmarks } from './bookmark-text'
import { bookmarkEveryPages, bookmarksFromTextFile } from './bookmark-tools'
import { blankOf, confirmDuplicates, duplicatesOf, pageStats, removeFoundPages } from './page-sets'
import { overlay } from './sheets'
import { insertToc } from './toc'

/**
 * Runs the tools on small PDFs made on the spot and checks the resulting page sets, notices,
 * bookmarks and saved bytes. Files that a tool opens by path are put into `host.files`, and
 * answers to dialogs are queued with `answer`. Some tests hand the saved PDF to outside programs,
 * so that the engine isn't the only judge of its own output. The host and the app are started
 * once, before any test, and shared by them all.
 */
const host = startPage()
fakeCanvas()
await app.init()

const open = async (file: Promise<Uint8Array>) => (await app.openBytes(await file, 'a.pdf'))!
/**
 * Each page says its number; another `word` tells the pages of a second PDF apart from these.
 */
const numbered = (count: number, word = 'Page') =>
  makePdf(Array.from({ length: count }, (_, page) => ({ text: [`${word} ${page + 1}`] })))
const notice = () => app.toasts.at(-1)?.text

/** Gives the dialogs that come up these answers, in turn. */
function answer(...answers: unknown[]): void {
  // Replaces the app's dialog function and leaves it replaced. Once the answers run out, further
  // dialogs get undefined.
  app.dialog = async <Result>() => answers.shift() as Result
}

test('specks, holes and shadows are blank; one line of writing is not', async () => {
  // Black squares of 4 by 4 pixels, repeated every 150 across and 170 down; elsewhere the scan
  // keeps its tone.
  const specks: ScannedPage['scanner'] = (gray, x, y) => (x % 150 < 4 && y % 170 < 4 ? 0 : gray)
  // In order: an empty sheet, specks, a punched hole, a shadow at the edge, writing among specks,
  // a short word on a darkened sheet, and a row of tiny strokes. The last three must survive.
  const doc = await open(
    scannedPdf([
      {},
      { scanner: specks },
      { scanner: (gray, x, y) => (Math.hypot(x - 45, y - 300) < 12 ? 0 : gray) },
      { scanner: (gray, x, y) => (x < 26 && y < 300 ? 170 : gray) },
      { text: ['I agree to pay 4,000'], scanner: specks },
      { text: ['No'], scanner: gray => 170 + gray / 3 },
      { scanner: (gray, x, y) => (x > 200 && x < 230 && x % 9 < 5 && y > 95 && y < 101 ? 0 : gray) }
    ])
  )
  const pages = allPages(doc)
  const stats = await pageStats(doc, pages)
  assert.deepEqual(blankOf(pages, stats, true), [0, 1, 2, 3])
  // Without the allowance for specks the ink limit falls from 0.004 to 0.0002, and only the empty
  // sheet stays under it.
  assert.deepEqual(blankOf(pages, stats, false), [0])

  // Asking for all seven pages must change nothing, as a PDF can't be left without pages.
  await removeFoundPages(doc, pages, 'blank pages')
  assert.deepEqual([doc.count, notice()], [7, 'A PDF needs at least one page.'])
  await removeFoundPages(doc, [0, 1], 'blank pages')
  assert.deepEqual([doc.count, doc.undoLabel], [5, 'Delete blank pages'])
})

/**
 * Writes the annotation dictionary directly, so a test can use any subtype. `entries` come last
 * and may replace the small default rectangle.
 */
function annotate(pdf: PDFDocument, page: number, entries: object): void {
  const annot = pdf.context.obj({ Rect: [2, 2, 20, 20], ...entries })
  pdf.getPage(page).node.addAnnot(pdf.context.register(annot))
}

test('a page with a note, a field, a pale drawing or an unreadable picture is not blank', async () => {
  const WHOLE = { width: 612, height: 792 }
  const file = makePdf(Array(8).fill({}), async pdf => {
    const pages = pdf.getPages()
    // Drawn on from edge to edge, but in white: still blank.
    pages[0]!.drawRectangle({ ...WHOLE, color: rgb(1, 1, 1) })
    // A link alone doesn't make a page count as filled, because `hasContent` passes over links.
    annotate(pdf, 1, { Subtype: 'Link', Border: [0, 0, 0] })
    annotate(pdf, 2, { Subtype: 'Text', Contents: PDFString.of('Sign here') })
    // Without border and background the empty field leaves no ink, so it has to be found in
    // another way.
    const unframed = { borderWidth: 0, backgroundColor: undefined }
    pdf.getForm().createTextField('notes').addToPage(pages[3]!, unframed)
    pages[4]!.drawCircle({ x: 300, y: 400, size: 200, color: rgb(0.9, 0.9, 0.9) })
    // Covers 450 of the page's 484,704 square points, less than a thousandth, yet it must count as
    // content.
    pages[5]!.drawRectangle({ x: 100, y: 10, width: 50, height: 9 })
    // White except for one yellow line, 49 pixels long, in the middle row: a light colour that is
    // easily lost when turned into grey.
    const yellow = makePng(99, 99, (x, y) => [
      255,
      255,
      x > 20 && x < 70 && y === 50 ? 0 : 255,
      255
    ])
    pages[6]!.drawImage(await pdf.embedPng(yellow), WHOLE)
    const { context } = pdf
    // The data is no JPEG 2000 picture, so it can't be decoded. What can't be read must not be
    // taken for blank.
    const format = { Subtype: 'Image', Width: 900, Height: 900, Filter: 'JPXDecode' }
    pages[7]!.node.setXObject(PDFName.of('Scan'), context.register(context.stream('noise', format)))
    pages[7]!.node.addContentStream(context.register(context.stream('612 0 0 792 0 0 cm /Scan Do')))
  })
  const doc = await open(file)
  assert.deepEqual(blankOf(allPages(doc), await pageStats(doc, allPages(doc)), true), [0, 1])
})

/**
 * Answers both stages: `alike` from the coarse comparison, `same` after the close one.
 */
async function duplicatesIn(file: Promise<Uint8Array>) {
  const doc = await open(file)
  const alike = duplicatesOf(allPages(doc), await pageStats(doc, allPages(doc)))
  return { alike, same: await confirmDuplicates(doc, alike) }
}

test('scans that differ in one digit are no duplicates; a noisy copy is one', async () => {
  const invoice = (sum: string) => ({ text: ['Invoice for pears', `Total ${sum}`] })
  // Lightens dark pixels by 0 to 6, which is below the 12 that `areSame` allows an area to differ.
  const noisy: ScannedPage['scanner'] = (gray, x, y) => (gray < 240 ? gray + ((x + y) % 7) : gray)
  const pages = ['4,000', '4,800', '4,800', '4.000'].map(invoice)
  const { alike, same } = await duplicatesIn(
    scannedPdf([...pages, { ...pages[0], scanner: noisy }])
  )
  // From afar all five look the same, which is why the second stage is needed.
  assert.deepEqual(alike, [[0, 1, 2, 3, 4]])
  // Page 3, with a point for the comma, matches no other; a set of one is dropped.
  assert.deepEqual(same, [
    [0, 4],
    [1, 2]
  ])
})

test('pages that differ in a colour, a link or an attached file are no duplicates', async () => {
  const file = makePdf(Array(8).fill({ text: ['Status'] }), pdf => {
    // Pages 0 and 1 differ only in the colour of this small dot.
    const light = { x: 200, y: 720, size: 9 }
    pdf.getPage(0).drawCircle({ ...light, color: rgb(1, 0, 0) })
    pdf.getPage(1).drawCircle({ ...light, color: rgb(0, 0.5, 0) })
    // Pages 2 to 4 look the same and differ only in where their links lead: a, b, a.
    for (const [i, name] of ['a', 'b', 'a'].entries())
      annotate(pdf, 2 + i, {
        Subtype: 'Link',
        A: { S: 'URI', URI: PDFString.of(`mailto:${name}`) }
      })
    // Both attachments have the same name but other contents. `unseenOf` doesn't compare files, so
    // it gives each such page a text of its own that matches no other page.
    for (const page of [5, 6]) {
      const F = pdf.context.register(pdf.context.stream(`sum ${page}`))
      annotate(pdf, page, { Subtype: 'FileAttachment', FS: { F: PDFString.of('a'), EF: { F } } })
    }
  })
  // Page 7 has nothing added, so it has no twin either.
  assert.deepEqual((await duplicatesIn(file)).same, [[2, 4]])
})

test('forms that are filled in differently are no duplicates', async () => {
  const forms = makePdf(Array(3).fill({ text: ['Name'] }), pdf => {
    // The names are equally long, so a count of characters can't tell the forms apart.
    for (const [page, name] of ['Ann', 'Amy', 'Ann'].entries()) {
      const field = pdf.getForm().createTextField(`name${page}`)
      field.setText(name)
      field.addToPage(pdf.getPage(page), { x: 120, y: 715, width: 100, height: 16 })
    }
  })
  assert.deepEqual((await duplicatesIn(forms)).same, [[0, 2]])
})

test(
  'contents pages count themselves in numbers and links',
  needs('pdftotext', 'qpdf'),
  async () => {
    const doc = await open(numbered(3))
    // Tabs set the level and the last number is the page, from 1. "Hidden" lies on the third
    // level, so with two levels 42 of the 43 lines are listed.
    const lines = [
      'Front 1',
      `\t${'Long '.repeat(40)} 2`,
      '\t\tHidden 2',
      ...Array(40).fill('End 3')
    ]
    const { list } = textToBookmarks(lines.join('\n'), 3, () => ({ x: 0, y: 792 }))
    await doc.engine.call('setBookmarks', doc.id, list)
    // 35 rows fit under the heading and 7 go onto a second page.
    assert.equal(
      await insertToc(doc, { title: 'Contents', levels: 2, at: 1, size: 11, dots: true }),
      2
    )
    assert.equal(notice(), 'Added 2 contents pages listing 42 bookmarks.')
    const saved = await doc.saveBytes()
    judge('qpdf', '--check', saved)
    const text = judge('pdftotext', '-raw', '-f', '2', '-l', '2', saved, '-')
    // Page 1 lies before the contents and keeps its number; pages 2 and 3 move by two, to 4 and 5.
    // The long title is cut with an ellipsis and leaves no room for dots.
    assert.match(text, /^Contents\nFront[ .]+1\nLong [\w ]+… ?4\nEnd[ .]+5\n/)
    const links = [...(await doc.annots(1)), ...(await doc.annots(2))]
    const targets = links.map(({ target }) => JSON.stringify(target).match(/"pageIndex":(\d+)/)![1])
    // The links hold indices from 0, so each is one less than the number printed beside it.
    assert.deepEqual(targets, ['0', '3', ...Array(40).fill('4')])
  }
)

test('new bookmarks lead to the top of cropped and turned pages', async () => {
  const doc = await open(makePdf([{ crop: [50, 100, 300, 400] }, { rotate: 180 }, {}]))
  // Two dialogs follow: the first gets '2', which makes a bookmark for every two pages, and the
  // second gets 1.
  answer('2', 1)
  await bookmarkEveryPages(doc)
  // The byte order mark at the start must not end up in the title.
  host.files.set('/list.txt', new TextEncoder().encode('\ufeffUpside down\t2'))
  host.bridge.openDialog = async () => ['/list.txt']
  await bookmarksFromTextFile(doc)
  const tree = await doc.engine.call('bookmarks', doc.id)
  assert.equal(bookmarksToText(tree), 'Pages 1–2\t1\nPages 3–3\t3\nUpside down\t2\n')
  const corners = tree.map(
    ({ target }) => target?.type === 'destination' && target.destination.view
  )
  // In the order of the tree: the cropped page 1, whose top is at 100 + 400; the plain page 3;
  // then page 2, where half a turn brings the bottom right corner to the top left.
  assert.deepEqual(corners, [
    [50, 500, 0],
    [0, 792, 0],
    [612, 0, 0]
  ])
})

test('an overlay asks for its password and may run out', needs('pdftotext', 'qpdf'), async () => {
  // Encrypts with 256-bit keys; "secret" is the password for opening, "owner" the one for changing
  // permissions.
  const lock = ['--encrypt', 'secret', 'owner', '256', '--', '-']
  host.files.set('/b.pdf', new Uint8Array(judgeBytes('qpdf', await numbered(2, 'Over'), ...lock)))
  const doc = await open(numbered(4))
  // The wrong password comes first, so the tool has to ask again.
  answer('wrong', 'secret')
  const look = { pick: 'match', behind: true, fit: 'fit', opacity: 1 } as const
  await overlay(doc, { ...look, path: '/b.pdf', pages: [1, 2, 3] })
  // Three pages were chosen but the other PDF has two, and only pages that received one are
  // counted.
  assert.equal(notice(), 'b.pdf is now behind 2 pages.')
  // pdftotext ends each page with a form feed, so the slice drops the empty piece after the last.
  const pages = judge('pdftotext', '-raw', await doc.saveBytes(), '-').split('\f')
  assert.deepEqual(
    pages.slice(0, 4).map(text => /Over \d/.exec(text)?.[0]),
    [undefined, 'Over 1', 'Over 2', undefined]
  )
})

test(
  'an overlay fades whole, with its fields and without hidden layers',
  needs('pdftoppm'),
  async () => {
    const source = await makePdf([{ size: [40, 10] }], pdf => {
      const { context, catalog } = pdf
      const page = pdf.getPage(0)
      const layer = context.register(context.obj({ Type: 'OCG', Name: PDFString.of('Draft') }))
      // Lists the layer as off by default, so what is drawn in it must not show.
      catalog.set(PDFName.of('OCProperties'), context.obj({ OCGs: [layer], D: { OFF: [layer] } }))
      const { Resources } = page.node.normalizedEntries()
      Resources.set(PDFName.of('Properties'), context.obj({ Draft: layer }))
      // Sets the fill opacity back to 1 within the page. Fading that only set the opacity
      // beforehand would be undone here.
      page.node.setExtGState(PDFName.of('Opaque'), context.obj({ ca: 1 }))
      // Four stripes, each 10 wide: a stroked line, a fill after the opacity is reset, a fill in
      // the hidden layer, and the form field added below.
      const stripes =
        '10 w 5 0 m 5 10 l S /Opaque gs 10 0 10 10 re f /OC /Draft BDC 20 0 10 10 re f EMC'
      page.node.addContentStream(context.register(context.stream(stripes)))
      const look = { x: 30, y: 0, width: 10, height: 10, backgroundColor: rgb(0, 0, 0) }
      pdf.getForm().createTextField('name').addToPage(page, look)
    })
    host.files.set('/b.pdf', source)
    const doc = await open(makePdf([{ size: [40, 10] }]))
    const look = { pick: 'first', behind: false, fit: 'fit', opacity: 0.4 } as const
    await overlay(doc, { ...look, path: '/b.pdf', pages: [0] })
    // At 72 dpi a point is a pixel, so the picture is 40 by 10. Its 400 grey bytes come last,
    // after the header.
    const grays = judgeBytes('pdftoppm', '-gray', '-r', '72', await doc.saveBytes()).subarray(-400)
    const { data } = await doc.engine.call('render', doc.id, 0, { scale: 1 })
    // Rounded to tens, to allow for small differences between renderers. Black at 0.4 over white
    // gives 153 of 255, so 60.
    const percent = (gray?: number) => 10 * Math.round(gray! / 25.5)
    // The centres of the stripes in row 5: 5 × 40 plus 5, 15, 25 and 35.
    const middles = [205, 215, 225, 235]
    assert.deepEqual(
      middles.map(at => percent(grays[at])),
      [60, 60, 100, 60]
    )
    // The engine's own picture has four bytes a pixel and must agree with the outside renderer;
    // the hidden stripe stays white in both.
    assert.deepEqual(
      middles.map(at => percent(data[4 * at])),
      [60, 60, 100, 60]
    )
  }
)
