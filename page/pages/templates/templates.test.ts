import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PDFDocument } from '@cantoo/pdf-lib'
import { judge, needs } from '../../../tests/judges'
import { templatePdf } from './template-pdf'
import { TEMPLATES } from './templates'

async function fieldNames(bytes: Uint8Array): Promise<string[]> {
  const form = (await PDFDocument.load(bytes)).getForm()
  return form.getFields().map(field => field.getName())
}

test(
  'every template makes a sound file whose field names never repeat',
  needs('qpdf'),
  async () => {
    for (const [id] of TEMPLATES) {
      const bytes = await templatePdf(id, { paper: 'A4', pages: 2 })
      judge('qpdf', '--check', bytes)
      const names = await fieldNames(bytes)
      assert.equal(new Set(names).size, names.length, id)
    }
  }
)

test('fields are named after their labels and rows', async () => {
  const toDo = await fieldNames(await templatePdf('todo', { pages: 0 }))
  assert.deepEqual([toDo.length, ...toDo.slice(-2)], [50, 'done_1_25', 'task_25'])
  const slip = await fieldNames(await templatePdf('permission', { pages: 2 }))
  assert.deepEqual(slip.slice(-2), ['notes_medicines_allergies_other_p2', 'permission_given_p2'])
})

test(
  'a calendar goes on into the next year, from any day of the month',
  needs('pdftotext'),
  async () => {
    const bytes = await templatePdf('month', { pages: 3, month: new Date(2023, 11, 31) })
    const text = judge('pdftotext', '-layout', bytes, '-')
    assert.deepEqual(text.match(/\w+ 20\d\d/g), ['December 2023', 'January 2024', 'February 2024'])
    assert.match(text, /^\s*25 +26 +27 +28 +29\s*$/m)
  }
)
