/*
 * Runs collect on small PDFs made in memory and compares the rows of its table. The helper stores
 * the bytes under one path in the test host and returns the first row below the heading. Boxes are
 * laid out by text row, so a test names the lines it wants instead of coordinates.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { makePdf } from '../../../tests/pdf'
import type { Job } from '../../core/job'
import { host, openFile } from '../../protect/testing'
import { collect } from './collect'

const job: Job = { step() {}, signal: new AbortController().signal }
/** The first line of a page of `makePdf` stands at 72 points, the next ones 18 points apart. */
const line = (row: number, count = 1, x = 0) => ({
  name: 'Value',
  x,
  y: 58 + 18 * row,
  w: 400,
  h: 18 * count
})

/**
 * Page 4 is the fifth, more than these files have, so the last page is read.
 */
async function valuesOf(bytes: Uint8Array, ...boxes: ReturnType<typeof line>[]) {
  host.files.set('/a.pdf', bytes)
  const { table } = await collect({ boxes, page: 4, files: ['/a.pdf'], ocr: false }, job)
  return table[1]
}

test('a box gives its lines as one, from the last page where the file is shorter', async () => {
  const pdf = await makePdf(
    [{ text: ['Wrong'] }, { text: ['Invoice 17', 'Total', '12.50'] }],
    doc => {
      const page = doc.getPage(1)
      for (const [x, text] of [
        [72, 'Two'],
        [120, 'words']
      ] as const)
        page.drawText(text, { x, y: 792 - 72 - 3 * 18, size: 12 })
    }
  )
  // Row 1 with a count of 2 covers 76 to 112 points from the top, so two lines become "Total
  // 12.50". Row 9 is below the text and gives an empty value.
  const row = await valuesOf(pdf, line(0), line(1, 2), line(3), line(9))
  assert.deepEqual(row, ['a.pdf', 'Invoice 17', 'Total 12.50', 'Two words', ''])
})

test('answers in form fields are values too, those that are not saved yet included', async () => {
  const form = await makePdf([{ text: ['Name:'] }], pdf => {
    const field = pdf.getForm().createTextField('name')
    field.setText('Jane')
    field.addToPage(pdf.getPage(0), { x: 150, y: 792 - 76, width: 200, height: 16 })
  })
  // Starting at 140 leaves out the label, while the field's centre, at 250, is inside.
  const boxes = [line(0, 1, 140)]
  assert.deepEqual(await valuesOf(form, ...boxes), ['a.pdf', 'Jane'])
  const doc = (await openFile(form))!
  await doc.fillIn('Fill in', () =>
    doc.engine.call('fillFields', doc.id, new Map([['name', 'Joe']]))
  )
  const spec = { boxes, page: 0, files: [doc.path!], ocr: false }
  // The file still says Jane. Passing the open document makes collect read its unsaved answer.
  assert.equal((await collect(spec, job, doc)).table[1]![1], 'Joe')
})

test('a file that cannot be read has a row without values', async () => {
  assert.deepEqual(await valuesOf(new Uint8Array(9), line(0)), ['a.pdf (could not be read)', ''])
})
