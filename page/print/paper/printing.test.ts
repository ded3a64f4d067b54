// From a document to the printer: the real engine, the host's own handlers and a real CUPS queue.
import assert from 'node:assert/strict'
import { readdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { after, before, describe, test } from 'node:test'
import { grayscale } from '@cantoo/pdf-lib'
import { PERM } from '../../../common/permissions'
import type { PagePixels } from '../../../engine/types'
import { printHandlers } from '../../../host/printing/printing'
import { testFolder } from '../../../host/testing'
import { userFolder } from '../../../host/this-run'
import { type Cups, startCups } from '../../../tests/cups'
import { judge, judgeBytes, needs } from '../../../tests/judges'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { unlike } from '../../../tests/pictures'
import { Doc } from '../../core/document/doc'
import '../../window/file-hooks'
import type { Job } from '../../core/job'
import { layoutSheets } from './layouts'
import { BY_SIZE, printerDefaults } from './options'
import { type DocPrintOptions, drawSheet, printDoc, printFiles, sentTo } from './printing'
import { docSrc } from './sources'

testFolder()
const temp = userFolder('temp')
const page = startPage()
Object.assign(page.bridge, printHandlers, {
  deleteFile: (path: string) => rm(path, { force: true })
})

const MM = 72 / 25.4
const LETTER = [612, 792]
const A4 = [595.28, 841.89]

/** Pages with a bar of 100 by 20 mm in the middle. */
async function barred(...sizes: number[][]): Promise<Doc> {
  const pages = sizes.map(([w, h]) => ({ size: [w, h] as [number, number] }))
  const doc = new Doc()
  doc.name = 'Report.pdf'
  await doc.open(
    await makePdf(pages, pdf => {
      for (const one of pdf.getPages()) {
        const [x, y] = [one.getWidth() / 2 - 50 * MM, one.getHeight() / 2 - 10 * MM]
        one.drawRectangle({ x, y, width: 100 * MM, height: 20 * MM, color: grayscale(0) })
      }
    })
  )
  return doc
}

const print = (doc: Doc, options: Partial<DocPrintOptions> = {}, job?: Job) =>
  printDoc(doc, { ...printerDefaults(''), dpi: 50, ...options }, job)

/** The width and height in millimetres of what is dark on a page that the printer got. */
function inkSize(pdf: Uint8Array, number = 1): number[] {
  const range = ['-f', String(number), '-l', String(number)]
  const pgm = judgeBytes('pdftoppm', '-gray', '-r', '127', ...range, pdf)
  const [header, w] = /^P5\s(\d+) \d+\s255\s/.exec(pgm.toString('latin1', 0, 30))!
  const [columns, rows] = [new Set(), new Set()]
  pgm.subarray(header.length).forEach((gray, at) => {
    if (gray >= 128) return
    columns.add(at % Number(w))
    rows.add(Math.floor(at / Number(w)))
  })
  return [columns.size / 5, rows.size / 5]
}

/** A page that the printer got, turned to how the sheet is read. */
function printedPage(pdf: Uint8Array, number: number, isLandscape: boolean): PagePixels {
  const only = ['-f', String(number), '-l', String(number)]
  const ppm = judgeBytes('pdftoppm', '-r', '50', ...only, pdf)
  const [header, across, down] = /^P6\s(\d+) (\d+)\s255\s/.exec(ppm.toString('latin1', 0, 30))!
  const [columns, rows] = [Number(across), Number(down)]
  const isTurned = isLandscape !== columns > rows
  const [w, h] = isTurned ? [rows, columns] : [columns, rows]
  const data = new Uint8Array(4 * w * h)
  for (let y = 0; y < h; y++)
    for (let x = 0; x < w; x++) {
      const from = header.length + 3 * (isTurned ? (rows - 1 - x) * columns + y : y * columns + x)
      data.set(ppm.subarray(from, from + 3), 4 * (y * w + x))
    }
  return { w, h, data }
}

function assertNear(actual: number[], expected: number[]): void {
  const isNear = actual.every((value, i) => Math.abs(value - expected[i]) <= 0.5)
  assert.ok(isNear, `${actual} is not ${expected}`)
}

const pageCount = (pdf: Uint8Array) => Number(/Pages: +(\d+)/.exec(judge('pdfinfo', pdf))![1])

describe('through CUPS', needs('cupsd', 'lp', 'pdftoppm', 'qpdf'), () => {
  let cups: Cups
  before(async () => {
    cups = await startCups()
  })
  after(() => cups.close())

  test('printers, their trays and papers are listed', async () => {
    assert.deepEqual(await printHandlers.printers(), [
      { name: 'Office', displayName: 'Büro, first floor', isDefault: true }
    ])
    assert.deepEqual(await printHandlers.printerTrays('Office'), ['Auto', 'Upper', 'Lower'])
    assert.deepEqual(await printHandlers.printerTrays('Gone'), [])
    const [letter] = (await printHandlers.printerPapers('')).papers
    assert.deepEqual(letter, { name: 'Letter', w: 8.5, h: 11, hardMargin: { w: 0.125, h: 0.5 } })
  })

  test('actual size keeps 100 mm, also on a sheet that is turned onto the paper', async () => {
    await print(await barred(A4, A4.toReversed()), { fit: 'actual', dpi: 150 })
    const { pdf, options, title } = await cups.nextJob()
    judge('qpdf', '--check', pdf)
    assertNear([...inkSize(pdf, 1), ...inkSize(pdf, 2)], [100, 20, 20, 100])
    assert.deepEqual([title, options.includes('media=A4')], ['Report.pdf', true])
    assert.deepEqual(readdirSync(temp), [])
  })

  const A3 = [841.89, 1190.55]
  const PREVIEWED: [name: string, sizes: number[][], Partial<DocPrintOptions>][] = [
    ['larger and smaller than any paper', [[1224, 1584], [200, 100], A3], {}],
    ['a receipt at its own size', [[226, 2880]], { fit: 'actual' }],
    ['slides on both sides', [[960, 540], LETTER], { duplex: 'longEdge' }],
    ['a chosen paper that the printer lacks', [A3.toReversed()], { paper: 'A3' }],
    ['several of them on a sheet', [A3, A3, A3], { layout: 'multi' }],
    ['a booklet', [A3, A3], { layout: 'booklet' }]
  ]
  for (const [name, sizes, options] of PREVIEWED)
    test(`the sheets look like their previews: ${name}`, async () => {
      const doc = await barred(...sizes)
      await print(doc, options)
      const papers = await printHandlers.printerPapers('Office')
      const layout = { ...printerDefaults(''), ...options }
      const sheets = layoutSheets(docSrc(doc), [...sizes.keys()], layout, papers)
      // Each paper has a job of its own.
      for (let next = 0; next < sheets.length; ) {
        const { pdf } = await cups.nextJob()
        for (let number = 1; number <= pageCount(pdf); number++) {
          const sheet = sheets[next++]
          const preview = await drawSheet(sheet, { dpi: 50, what: 'all', color: true })
          const difference = unlike(preview, printedPage(pdf, number, sheet.w > sheet.h))
          assert.ok(difference < 0.2, `Sheet ${next}: ${difference}`)
        }
      }
    })

  const JOBS: [Partial<DocPrintOptions>, pages: number, copies: number, options: string[]][] = [
    [{ copies: 3 }, 2, 3, ['collate', 'sides=one-sided', 'print-color-mode=color']],
    [{ copies: 3, collate: false }, 6, 1, []],
    [
      { copies: 3, collate: false, duplex: 'longEdge' },
      2,
      3,
      ['nocollate', 'sides=two-sided-long-edge']
    ],
    [
      { copies: 3, collate: false, tray: 'Lower', color: false },
      2,
      3,
      ['InputSlot=Lower', 'print-color-mode=monochrome']
    ],
    [{ layout: 'booklet' }, 2, 1, ['sides=two-sided-short-edge', 'media=Letter']],
    [{ layout: 'booklet', bookSides: 'front', duplex: 'shortEdge' }, 1, 1, ['sides=one-sided']],
    [{ layout: 'poster', labels: false, pages: [0], duplex: 'longEdge' }, 9, 1, ['sides=one-sided']]
  ]
  for (const [asked, pages, copies, options] of JOBS)
    test(`${JSON.stringify(asked)} arrives as ${pages} pages × ${copies}`, async () => {
      await print(await barred(LETTER, LETTER), asked)
      const job = await cups.nextJob()
      assert.deepEqual([pageCount(job.pdf), job.copies], [pages, copies])
      assert.deepEqual(
        options.filter(option => !job.options.includes(option)),
        [],
        `${job.options}`
      )
    })

  test('each paper size comes from its tray, copy by copy', async () => {
    const trays = { Letter: 'Upper', A4: 'Lower' }
    await print(await barred(LETTER, LETTER, A4), { tray: BY_SIZE, trays, copies: 2 })
    const copy = ['2 × 1 InputSlot=Upper media=Letter', '1 × 1 InputSlot=Lower media=A4']
    for (const expected of [...copy, ...copy]) {
      const { pdf, copies, options } = await cups.nextJob()
      const paper = options.filter(option => /^(InputSlot|media)=/.test(option)).sort()
      assert.equal(`${pageCount(pdf)} × ${copies} ${paper.join(' ')}`, expected)
    }
  })

  // At 100% a plan keeps its scale.
  for (const [size, posterScale] of [
    [[400, 100], 300],
    [[1200, 300], 100]
  ] as const)
    test(`a poster's tiles meet at ${posterScale}%`, async () => {
      const options = { layout: 'poster', overlap: 0, cutMarks: false, labels: false } as const
      const poster = await barred([...size])
      assert.equal(await print(poster, { ...options, posterScale, dpi: 150 }), 2)
      const { pdf } = await cups.nextJob()
      assertNear([inkSize(pdf, 1)[1] + inkSize(pdf, 2)[1]], [posterScale])
    })

  test("the comment summary isn't enlarged off its paper with the pages", async () => {
    const doc = await barred(LETTER)
    const rect = { origin: { x: 9, y: 9 }, size: { width: 20, height: 20 } }
    await doc.addAnnot(0, { type: 1, contents: 'A note', rect })
    page.bridge.htmlToPdf = async () => (await barred(LETTER)).saveBytes()
    await print(doc, { summary: true, dpi: 150, fit: 'custom', scale: 400 })
    assertNear(inkSize((await cups.nextJob()).pdf, 2), [90.9, 18.2])
  })

  test('files that are banned, damaged or gone are told, and the others print', async () => {
    const doc = await barred(LETTER)
    await doc.engine.call('encrypt', doc.id, '', 'owner', PERM.copy)
    page.files.set('/banned.pdf', await doc.saveBytes())
    await doc.engine.call('encrypt', doc.id, '', 'owner', PERM.print)
    page.files.set('/low.pdf', await doc.saveBytes())
    page.files.set('/damaged.pdf', new Uint8Array(99))
    const paths = ['/banned.pdf', '/damaged.pdf', '/gone.pdf', '/low.pdf']
    const { done, failed } = await printFiles(paths, printerDefaults('Office'))
    assert.deepEqual([...failed.map(({ path }) => path), ...done], paths)
    assert.match(failed[0].reason, /do not allow printing/)
    // The file allows a low resolution only.
    assert.match(judge('pdfimages', '-list', (await cups.nextJob()).pdf), / 150 +150 /)
    const banned = new Doc()
    await banned.open(page.files.get('/banned.pdf')!)
    await assert.rejects(print(banned), /do not allow printing/)
  })

  test('the notice of a stopped printer says that the job waits', async () => {
    assert.equal(await sentTo('1 sheet', 'Office'), 'Sent 1 sheet to Office.')
    cups.run('cupsdisable', 'Office')
    assert.match(await sentTo('1 sheet', ''), /^Sent 1 sheet to the printer\..* waits/)
  })

  test('Cancel, a printer that refuses and none at all leave no sheet behind', async () => {
    const doc = await barred(LETTER, LETTER)
    const step = (done: number) => assert.ok(done < 2, 'Called off')
    await assert.rejects(
      print(doc, {}, { step, signal: new AbortController().signal }),
      /Called off/
    )
    await assert.rejects(print(doc, { printer: 'Gone' }), /That printer could not be found\.$/)
    cups.run('cupsreject', 'Office')
    await assert.rejects(print(doc, { tray: 'Upper' }), /not accepting jobs at the moment/)
    cups.run('lpadmin', '-x', 'Office')
    await assert.rejects(print(doc), /No printer is set up/)
    for (const name of ['Lab', 'Hall']) cups.addPrinter(name)
    await assert.rejects(print(doc), /No printer is set as the default one.*: Hall, Lab\./)
    assert.deepEqual(readdirSync(temp), [])
  })
})
