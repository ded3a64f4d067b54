// Page marks with the real engine; other programs read what was written.
import '../../window/file-hooks'
import assert from 'node:assert/strict'
import { afterEach, test } from 'node:test'
import { PDFName, PDFNumber } from '@cantoo/pdf-lib'
import { ALL_PERMS } from '../../../common/permissions'
import { drawnPdf } from '../../../tests/drawn-page'
import { judge, needs } from '../../../tests/judges'
import { startPage } from '../../../tests/page'
import { makePdf, type TestPage } from '../../../tests/pdf'
import { makePng } from '../../../tests/picture-files'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { fillTokens } from './fill-ins'
import { EVERY_PAGE, type MarkSpec, type StampKind, type StampSpec } from './mark-specs'
import { applyMark, applyTextStamp, removeMarks } from './page-marks'
import { firstForm, formOfStored, specOf } from './stamp-choices'

startPage()
await app.init()

afterEach(async () => {
  for (const doc of [...app.docs]) await app.closeDoc(doc, false)
})

const open = async (pages: TestPage[] | Uint8Array, password?: string) =>
  (await app.openBytes(
    Array.isArray(pages) ? await makePdf(pages) : pages,
    'Report.pdf',
    null,
    password
  ))!
const blank = (count: number): TestPage[] => Array(count).fill({})
const objectsOn = (doc: Doc, page: number) => doc.engine.call('objects', doc.id, page)
const textsOf = (doc: Doc) =>
  Promise.all(
    doc.pages.map(async (_, page) =>
      (await objectsOn(doc, page)).map(({ text }) => text?.trim()).join('|')
    )
  )

const stamp = (kind: StampKind, changed: Partial<StampSpec> = {}): StampSpec => ({
  ...specOf(kind, firstForm(kind)),
  ...changed
})
const slots = (given: Partial<StampSpec['slots']>) => ({
  tl: '',
  tc: '',
  tr: '',
  bl: '',
  bc: '',
  br: '',
  ...given
})
const DRAFT: MarkSpec = {
  kind: 'watermark',
  source: 'text',
  text: 'DRAFT',
  font: 'Helvetica-Bold',
  size: 60,
  fit: true,
  color: '#c00000',
  scale: 50,
  opacity: 0.25,
  angle: 45,
  layout: 'center',
  behind: false,
  pages: EVERY_PAGE
}

const NUMBERING: [string, StampSpec, string[]][] = [
  [
    'numbers begin at the first chosen page',
    stamp('numbers', { pages: { range: '3-4', subset: 'all' } }),
    ['', '', 'Page 1 of 2', 'Page 2 of 2']
  ],
  [
    'a page that is named twice is marked once',
    stamp('numbers', {
      slots: slots({ bc: '{ROMAN}' }),
      pages: { range: '4, 1, 4', subset: 'all' }
    }),
    ['I', '', '', 'IV']
  ],
  [
    'Bates numbers have no gaps, and are never cut',
    stamp('bates', {
      bates: { prefix: 'A(', suffix: '\\', start: 99, digits: 2 },
      pages: { range: '', subset: 'even' }
    }),
    ['', 'A(99\\', '', 'A(100\\']
  ],
  [
    'even pages are mirrored',
    stamp('header', { slots: slots({ tl: '{file}', tr: '{page}' }), mirror: true }),
    ['Report|1', '2|Report', 'Report|3', '4|Report']
  ]
]

for (const [name, spec, texts] of NUMBERING)
  test(name, async () => {
    const doc = await open(blank(4))
    await applyTextStamp(doc, spec, 'Add')
    assert.deepEqual(await textsOf(doc), texts)
  })

test('what a fill-in gives is not filled in again', async () => {
  const values = {
    page: 1994,
    pages: 2,
    doc: await open(blank(1)),
    bates: '{page}$&',
    now: new Date()
  }
  assert.equal(fillTokens('{bates} {roman} {Page}', values), '{page}$& mcmxciv {Page}')
})

test(
  'marks stand upright in their corner of turned and cropped pages',
  needs('pdftotext'),
  async () => {
    const doc = await open([0, 90, 180, 270].map(rotate => ({ rotate, crop: [50, 100, 400, 500] })))
    await applyTextStamp(doc, stamp('bates'), 'Add')
    const boxes = judge('pdftotext', '-cropbox', '-bbox', await doc.saveBytes(), '-').matchAll(
      /xMin="(.*?)" yMin="(.*?)" xMax="(.*?)" yMax="(.*?)">ABC/g
    )
    const corners = Array.from(boxes, ([, ...sides], page) => {
      const [left, top, right, bottom] = sides.map(Number)
      const { w, h } = doc.pages[page]!
      return [right - left > bottom - top, Math.round(w - right), Math.round(h - bottom)]
    })
    // The letters' box reaches two points below the baseline.
    assert.deepEqual(corners, Array(4).fill([true, 54, 34]))
  }
)

test('stored settings come back, and replacing leaves other marks alone', async () => {
  const doc = await open([{ text: ['Body'] }])
  const header = stamp('header', { slots: slots({ tl: 'Größe (Ω)' }), start: 7 })
  await applyTextStamp(doc, header, 'Add')
  await applyTextStamp(doc, stamp('bates'), 'Add')
  const json = (await doc.engine.call('artifactSpec', doc.id, ['Header']))!
  assert.deepEqual(specOf('header', formOfStored('header', json, firstForm('header'))!), header)
  assert.equal(formOfStored('numbers', json, firstForm('numbers')), null)
  await applyTextStamp(doc, stamp('numbers'), 'Change', ['Header', 'Footer'])
  assert.deepEqual(await textsOf(doc), ['Body|ABC000001|Page 1 of 1'])
  await doc.undo()
  assert.deepEqual(await textsOf(doc), ['Body|Größe (Ω)|ABC000001'])
})

test('stored settings of the wrong shape are passed over', () => {
  const form = firstForm('header')
  const json = '{"slots":{"tl":5},"margins":null,"size":"big","font":"x.ttf","pages":[]}'
  assert.deepEqual(formOfStored('header', json, form), form)
})

test(
  'a font and a picture are stored once, and leave with their marks',
  needs('pdffonts', 'pdfimages', 'qpdf'),
  async () => {
    const doc = await open(blank(40))
    const data = makePng(8, 4, () => [200, 0, 0, 255])
    const file = { data, mime: 'image/png', name: 'a.png', w: 6, h: 3 }
    await applyMark(doc, { ...DRAFT, source: 'image', file })
    await applyTextStamp(doc, stamp('bates'), 'Add')
    await applyTextStamp(doc, stamp('header'), 'Add')
    const marked = await doc.saveBytes()
    judge('qpdf', '--check', marked)
    assert.equal(judge('pdffonts', marked).match(/Arimo/g)?.length, 1)
    const images = judge('pdfimages', '-list', marked).match(/^[ \d]+ image .*$/gm)!
    assert.equal(images.length, 40)
    assert.equal(new Set(images.map(row => row.trim().split(/\s+/)[10])).size, 1)
    await removeMarks(doc, ['Watermark', 'BatesN'], 'marks')
    assert.equal((await textsOf(doc))[1], 'Report|Page 2 of 40')
    await removeMarks(doc, ['Header', 'Footer'], 'marks')
    assert.doesNotMatch(
      judge('qpdf', '--qdf', await doc.saveBytes(), '-'),
      /Subtype \/Image|Arimo|Artifact/
    )
  }
)

test('looking for marks that are not there leaves the document unchanged', async () => {
  const doc = await open(blank(2))
  await removeMarks(doc, ['Watermark'], 'watermark')
  assert.deepEqual([doc.dirty, doc.canUndo], [false, false])
})

test('headers and watermarks are as large on paper where a page has larger units', async () => {
  const sizes: TestPage[] = [{ size: [600, 800] }, { size: [300, 400] }]
  const doc = await open(
    await makePdf(sizes, pdf => pdf.getPage(1).node.set(PDFName.of('UserUnit'), PDFNumber.of(2)))
  )
  await applyTextStamp(doc, stamp('header', { slots: slots({ tr: 'Top', bl: 'Below' }) }), 'Add')
  await applyMark(doc, { ...DRAFT, fit: false })
  const [plain, large] = await Promise.all([0, 1].map(page => objectsOn(doc, page)))
  assert.equal(plain.length, 3)
  for (const [at, { box }] of plain.entries())
    for (const side of ['x', 'y', 'w', 'h'] as const)
      assert.ok(Math.abs(box[side] - 2 * large[at].box[side]) < 0.5, `${side} of ${at}`)
})

test('a fitted watermark is centred, whatever state the page leaves behind', async () => {
  const doc = await open(await drawnPdf({ content: 'q 3 0 0 3 50 50 cm 0 0 9 9 re f' }))
  await applyMark(doc, { ...DRAFT, angle: 0 })
  await applyMark(doc, { ...DRAFT, kind: 'background', source: 'color' })
  const [background, , { box: rect }] = await objectsOn(doc, 0)
  const { w, h } = doc.pages[0]!
  assert.deepEqual(background.box, { x: 0, y: 0, w, h })
  for (const miss of [
    rect.w / w - 0.85,
    (rect.x + rect.w / 2) / w - 0.5,
    (rect.y + rect.h / 2) / h - 0.5
  ])
    assert.ok(Math.abs(miss) < 0.01, String(miss))
})

test(
  'an encrypted document keeps its password and gets its marks',
  needs('pdftotext'),
  async () => {
    const plain = await open([{ text: ['Body'] }])
    await plain.engine.call('encrypt', plain.id, 'user', 'owner', ALL_PERMS)
    const doc = await open(await plain.engine.call('save', plain.id), 'user')
    await applyMark(doc, { ...DRAFT, angle: 0 })
    const saved = await doc.saveBytes()
    assert.throws(() => judge('pdftotext', saved, '-'))
    assert.match(judge('pdftotext', '-upw', 'user', saved, '-'), /Body\s+DRAFT/)
  }
)

test('a watermark behind the content is not hidden by the background', async () => {
  const doc = await open([{ text: ['Body'] }])
  await applyMark(doc, { ...DRAFT, kind: 'background', source: 'color' })
  await applyTextStamp(doc, stamp('bates'), 'Add')
  await applyMark(doc, { ...DRAFT, behind: true })
  assert.deepEqual(await textsOf(doc), ['|DRAFT|Body|ABC000001'])
})

test('a failure names its reason and changes nothing', async () => {
  const doc = await open(blank(2))
  const file = { data: new Uint8Array(9), mime: 'image/png', name: 'a.png', w: 6, h: 3 }
  await assert.rejects(
    applyMark(doc, { ...DRAFT, source: 'image', file }),
    /could not read that picture/
  )
  await assert.rejects(
    applyMark(doc, { ...DRAFT, pages: { range: '2', subset: 'odd' } }),
    /at least one page/
  )
  assert.equal(doc.canUndo, false)
})
