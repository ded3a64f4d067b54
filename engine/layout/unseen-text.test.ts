import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  clip,
  endMarkedContent,
  endPath,
  grayscale,
  PDFName,
  PDFOperator,
  PDFOperatorNames,
  type PDFPage,
  popGraphicsState,
  pushGraphicsState,
  rectangle,
  setTextRenderingMode
} from '@cantoo/pdf-lib'
import { makePdf } from '../../tests/pdf'
import { makePng } from '../../tests/picture-files'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { textWithAnswers } from './page-source'

const docs = await startDocuments()

async function seenText(draw: (page: PDFPage) => void | Promise<void>): Promise<string> {
  const id = crypto.randomUUID()
  await OPS.open(docs, id, await makePdf([{}], async doc => draw(doc.getPage(0))))
  const { texts } = await OPS.pageSource(docs, id, 0)
  // Plain text has a way of its own.
  assert.deepEqual(
    textWithAnswers(docs.get(id), 0).split(/\s+/).filter(Boolean).sort(),
    texts.split(/\s+/).filter(Boolean).sort()
  )
  return texts.replaceAll('\n', ' ')
}

const WHITE = grayscale(1)
const BLACK = grayscale(0)
const within = (page: PDFPage, operators: PDFOperator[], text: string, size = 12) => {
  page.pushOperators(pushGraphicsState(), ...operators)
  page.drawText(text, { x: 50, y: 700, size })
  page.pushOperators(popGraphicsState())
}
const box = (page: PDFPage, gray: number) =>
  page.drawRectangle({ x: 40, y: 690, width: 200, height: 30, color: grayscale(gray) })
const picture = async (
  page: PDFPage,
  size: { x: number; y: number; width: number; height: number }
) => page.drawImage(await page.doc.embedPng(makePng(4, 4, () => [90, 160, 90])), size)

/** A box as a comment, filled with black, or with nothing. */
const comment = (page: PDFPage, isFilled = false) => {
  const { context } = page.doc
  const paint = isFilled ? '0 g 0 0 200 30 re f' : '0 0 200 30 re S'
  const form = context.stream(paint, { Type: 'XObject', Subtype: 'Form', BBox: [0, 0, 200, 30] })
  const AP = { N: context.register(form) }
  const square = { Type: 'Annot', Subtype: 'Square', Rect: [40, 690, 240, 720], F: 4, AP }
  page.node.addAnnot(context.register(context.obj(square)))
}

const HIDDEN: [name: string, draw: (page: PDFPage) => void | Promise<void>][] = [
  ['invisible', page => within(page, [setTextRenderingMode(3)], 'secret')],
  ['white on white', page => page.drawText('secret', { x: 50, y: 700, color: WHITE })],
  [
    'black on black',
    page => {
      box(page, 0)
      page.drawText('secret', { x: 50, y: 700, color: BLACK })
    }
  ],
  [
    'under a box',
    page => {
      page.drawText('secret', { x: 50, y: 700 })
      box(page, 1)
    }
  ],
  [
    'under a picture',
    async page => {
      page.drawText('secret', { x: 50, y: 700 })
      await picture(page, { x: 40, y: 690, width: 200, height: 30 })
    }
  ],
  [
    "under a comment's box",
    page => {
      page.drawText('secret', { x: 50, y: 700 })
      comment(page, true)
    }
  ],
  [
    'clipped away',
    page => within(page, [rectangle(300, 300, 50, 50), clip(), endPath()], 'secret')
  ],
  ['beside the page', page => page.drawText('secret', { x: -200, y: 700 })],
  ['too small', page => page.drawText('secret', { x: 50, y: 700, size: 0.2 })],
  ['transparent', page => page.drawText('secret', { x: 50, y: 700, opacity: 0 })],
  [
    'on a hidden layer',
    page => {
      const { context, catalog } = page.doc
      const layer = context.register(context.obj({ Type: 'OCG', Name: PDFName.of('L') }))
      catalog.set(PDFName.of('OCProperties'), context.obj({ OCGs: [layer], D: { OFF: [layer] } }))
      page.node
        .normalizedEntries()
        .Resources.set(PDFName.of('Properties'), context.obj({ L: layer }))
      page.pushOperators(
        PDFOperator.of(PDFOperatorNames.BeginMarkedContentSequence, [
          PDFName.of('OC'),
          PDFName.of('L')
        ])
      )
      page.drawText('secret', { x: 50, y: 700 })
      page.pushOperators(endMarkedContent())
    }
  ]
]

for (const [name, draw] of HIDDEN)
  test(`text that is ${name} is left out`, async () => {
    const text = await seenText(async page => {
      page.drawText('open', { x: 50, y: 600 })
      await draw(page)
    })
    assert.equal(text, 'open')
  })

test('pale text, text on a dark box or a picture, and text in a clip stay', async () => {
  const text = await seenText(async page => {
    box(page, 0)
    page.drawText('a.', { x: 50, y: 700, color: WHITE })
    page.drawText('b.', { x: 50, y: 500, color: grayscale(0.93) })
    await picture(page, { x: 40, y: 390, width: 200, height: 30 })
    page.drawText('c.', { x: 50, y: 400, color: WHITE })
    page.pushOperators(pushGraphicsState(), rectangle(0, 0, 600, 320), clip(), endPath())
    page.drawText('d.', { x: 50, y: 300 })
    page.pushOperators(popGraphicsState())
  })
  assert.equal(text, 'a. b. c. d.')
})

test('a page that was loaded before is loaded anew once its hidden text was looked for', async () => {
  const draw = (page: PDFPage) => page.drawText('secret', { x: 50, y: 700, color: WHITE })
  docs.open('shown', await makePdf([{}], async doc => draw(doc.getPage(0))))
  const before = docs.get('shown').forReading().pageCache.acquire(0)
  before.release()
  await OPS.pageSource(docs, 'shown', 0)
  // PDFium would write the content stream of the old one anew.
  const now = docs.get('shown').forReading().pageCache.acquire(0)
  now.release()
  assert.notEqual(now, before)
})

test('text in a comment that only frames it stays', async () => {
  const text = await seenText(page => {
    page.drawText('framed', { x: 50, y: 700 })
    comment(page)
  })
  assert.equal(text, 'framed')
})

/** A page-sized picture with ink all over, but for a strip in the middle. */
const scan = async (page: PDFPage) => {
  const hasInk = (x: number, y: number) => (x + y) % 5 === 0 && (y < 180 || y > 210)
  const png = makePng(306, 396, (x, y) => (hasInk(x, y) ? [20, 20, 20] : [250, 250, 250]))
  page.drawImage(await page.doc.embedPng(png), { x: 0, y: 0, width: 612, height: 792 })
}
const recognised = (page: PDFPage, text: string, y: number) => {
  page.pushOperators(pushGraphicsState(), setTextRenderingMode(3))
  page.drawText(text, { x: 50, y })
  page.pushOperators(popGraphicsState())
}

test('the recognised words of a scan stay where the picture shows them, whatever else is on the page', async () => {
  const text = await seenText(async page => {
    await scan(page)
    page.drawText('Most of this page has been typed over the scan', { x: 50, y: 600, size: 14 })
    recognised(page, 'scanned', 700)
    recognised(page, 'blank', 400)
  })
  assert.equal(text, 'Most of this page has been typed over the scan scanned')
})

test("the recognised text of a scan goes where a comment's box covers the picture", async () => {
  const text = await seenText(async page => {
    await scan(page)
    recognised(page, 'secret', 700)
    recognised(page, 'recognised words', 500)
    comment(page, true)
  })
  assert.equal(text, 'recognised words')
})

test('text under the picture of a scan stays as well', async () => {
  const text = await seenText(async page => {
    page.drawText('recognised', { x: 50, y: 700 })
    await scan(page)
  })
  assert.equal(text, 'recognised')
})

test('a recognised word stays whose ink stands half a line lower, unless that is another word or a rule', async () => {
  const text = await seenText(async page => {
    // Strokes 16 points below the first word and in the third one, and a rule under the last.
    const hasStrokes = (x: number, y: number) =>
      x % 4 === 0 && x > 50 && x < 110 && [98, 298].some(top => y > top && y < top + 17)
    const png = makePng(612, 792, (x, y) =>
      hasStrokes(x, y) || (y > 512 && y < 516) ? [20, 20, 20] : [250, 250, 250]
    )
    page.drawImage(await page.doc.embedPng(png), { x: 0, y: 0, width: 612, height: 792 })
    recognised(page, 'first', 792 - 60)
    recognised(page, 'lower', 792 - 99)
    recognised(page, 'secret', 792 - 299)
    recognised(page, 'shown', 792 - 315)
    recognised(page, 'secret', 792 - 500)
    recognised(page, 'last', 792 - 600)
  })
  assert.equal(text, 'lower shown')
})
