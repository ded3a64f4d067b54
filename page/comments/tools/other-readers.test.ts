// What the tools make must show where it was drawn in programs that are not ours.
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import type { Annot } from '../../../engine/types'
import { click, drag, pressKey, settle } from '../../../tests/gestures'
import { judgeBytes, needs } from '../../../tests/judges'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { makePng } from '../../../tests/picture-files'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'

import { toE } from '../../core/util'
import { setStamp } from '../stamps/placing'
import { chooseTool } from './choose'
import { finishFreeText } from './free-text'

const host = startPage()
await app.init()
host.files.set('/a.txt', Uint8Array.of(1))
host.bridge.openDialog = async () => ['/a.txt']
const BLACK = makePng(8, 4, () => [0, 0, 0, 255])
setStamp({ name: 'x', data: BLACK, mime: 'image/png', w: 80, h: 40, label: 'X' })
after(async () => {
  for (const doc of [...app.docs]) {
    doc.dirty = false
    await app.closeDoc(doc)
  }
})

const PX_PER_POINT = 4
const DPI = String(72 * PX_PER_POINT)
type Box = [left: number, top: number, right: number, bottom: number]

/** Each reader's picture of a page, as a PGM file. */
function pictures(pdf: Uint8Array, page: number): Record<string, Buffer> {
  const number = String(page + 1)
  return {
    mutool: judgeBytes('mutool', 'draw', '-q', '-r', DPI, '-F', 'pgm', '-o', '-', pdf, number),
    poppler: judgeBytes('pdftoppm', '-cropbox', '-gray', '-r', DPI, '-f', number, '-l', number, pdf)
  }
}

/** The box around all that is drawn, in points, and its darkest grey. */
function inked(pgm: Buffer): { box: Box; darkest: number } {
  const [header, width] = /^P5\s(\d+)\s\d+\s255\s/.exec(pgm.toString('latin1', 0, 30))!
  let [left, top, right, bottom, darkest] = [Infinity, Infinity, 0, 0, 255]
  for (let at = 0; at < pgm.length - header.length; at++) {
    const grey = pgm[header.length + at]
    if (grey > 245) continue
    const [x, y] = [at % Number(width), Math.floor(at / Number(width))]
    left = Math.min(left, x)
    top = Math.min(top, y)
    right = Math.max(right, x + 1)
    bottom = Math.max(bottom, y + 1)
    darkest = Math.min(darkest, grey)
  }
  return { box: [left, top, right, bottom].map(px => px / PX_PER_POINT) as Box, darkest }
}

function assertShownIn(pdf: Uint8Array, expected: Box, what: string): void {
  for (const [reader, pgm] of Object.entries(pictures(pdf, 0))) {
    const { box } = inked(pgm)
    const isNear = box.every((side, i) => Math.abs(side - expected[i]) <= 1)
    assert.ok(isNear, `${what} is at ${box} in ${reader}, not at ${expected}`)
  }
}

async function openPage(rotate: number): Promise<Doc> {
  const pdf = await makePdf([{ size: [400, 400], crop: [30, 50, 260, 240], rotate }])
  return (await app.openBytes(pdf, 'a.pdf'))!
}

const dragged = (doc: Doc) =>
  drag(doc, [
    [40, 50],
    [120, 90]
  ])
const level = (doc: Doc) =>
  drag(doc, [
    [40, 50],
    [120, 50]
  ])
const clicked = (doc: Doc) => click(doc, [40, 50], [120, 50])
const DRAGGED: Box = [40, 50, 120, 90]

/** A tool, how it is used, and the box that its mark fills with the line's width and its endings. */
const MARKS: [tool: string, use: (doc: Doc) => Promise<unknown>, box: Box][] = [
  ['highlight', dragged, DRAGGED],
  ['rect', dragged, DRAGGED],
  ['ellipse', dragged, DRAGGED],
  ['cloud', dragged, DRAGGED],
  ['stamp', dragged, DRAGGED],
  ['pencil', dragged, [39, 49, 121, 91]],
  ['highlighter', level, [33, 43, 127, 57]],
  ['arrow', level, [40, 40, 122, 60]],
  ['distance', clicked, [39, 45.5, 121, 54.5]],
  ['note', doc => click(doc, [40, 50]), [40, 50, 60, 70]],
  ['attach', doc => click(doc, [40, 50]), [44.6, 51.6, 50.8, 68.7]],
  ['textbox', doc => dragged(doc).then(() => finishFreeText(doc, 'Text')), DRAGGED],
  [
    'callout',
    doc =>
      drag(doc, [
        [20, 100],
        [70, 100]
      ]).then(() => finishFreeText(doc, 'Text')),
    [19, 84.4, 220, 115.6]
  ],
  [
    'polyline',
    async doc => {
      await click(doc, [40, 50], [120, 50], [120, 90])
      pressKey(doc, 'Enter')
      await settle(doc)
    },
    [40, 49, 121, 90]
  ]
]

const READERS = needs('mutool', 'pdftoppm')

for (const rotate of [0, 90, 180, 270])
  test(
    `every mark is where it was drawn on a cropped page turned by ${rotate}°`,
    READERS,
    async () => {
      const doc = await openPage(rotate)
      for (const [tool, use, box] of MARKS) {
        await chooseTool(tool)
        await use(doc)
        assertShownIn(await doc.saveBytes(), box, tool)
        while (doc.canUndo) await doc.undo()
      }
    }
  )

async function change(doc: Doc, fields: Partial<Annot>): Promise<Annot> {
  const [before] = await doc.annots(0)
  await doc.updateAnnot(0, before, { ...before, ...fields })
  return (await doc.annots(0))[0]
}

test('a stamp is resized and faded, and comes back as it was', READERS, async () => {
  const doc = await openPage(90)
  await chooseTool('stamp')
  await dragged(doc)
  const greys = async () =>
    Object.values(pictures(await doc.saveBytes(), 0)).map(pgm =>
      Math.round(inked(pgm).darkest / 51)
    )
  await change(doc, { opacity: 0.8 })
  assert.equal((await change(doc, { opacity: 0.4 })).opacity, 0.4)
  await change(doc, { rect: toE({ x: 20, y: 30, w: 160, h: 80 }) })
  assertShownIn(await doc.saveBytes(), [20, 30, 180, 110], 'the stamp')
  assert.deepEqual(await greys(), [3, 3])
  await change(doc, { opacity: 1 })
  assert.deepEqual(await greys(), [0, 0])
})

test('an attachment takes new properties and keeps its file', READERS, async () => {
  const doc = await openPage(0)
  await chooseTool('attach')
  await click(doc, [40, 50])
  await change(doc, { subject: 'Old' })
  const fields = { author: 'Zoë', contents: 'Figures', color: '#000000', flags: ['locked'] }
  const changed = await change(doc, { ...fields, subject: '' })
  assert.deepEqual({ ...changed, ...fields }, changed)
  assert.equal(changed.subject, undefined)
  for (const pgm of Object.values(pictures(await doc.saveBytes(), 0)))
    assert.equal(inked(pgm).darkest, 0)
  assert.equal((await doc.engine.call('fileAttachmentData', doc.id, 0, changed.id))?.name, 'a.txt')
})

test('an underline follows text that has turned with its page', READERS, async () => {
  const pdf = await makePdf([{ text: ['mmmmmmmm'], size: [200, 200], rotate: 90 }])
  const doc = (await app.openBytes(pdf, 'a.pdf'))!
  await chooseTool('underline')
  await drag(doc, [
    [132, 73],
    [132, 151]
  ])
  const before = inked(pictures(pdf, 0).mutool).box
  const [left, , right] = inked(pictures(await doc.saveBytes(), 0).mutool).box
  // The letters' feet point left; a line across them would reach past their heads too.
  assert.deepEqual([left < before[0], right], [true, before[2]])
})
