/*
 * Runs the accessibility check on generated PDFs opened through the app, then repairs what it
 * finds, undoes the repairs and makes engine calls fail. `open` puts a file into the host's files
 * and opens it; `check` and `failed` turn the document into rows or into short strings to compare.
 * The tests share one app, started before them, and their documents stay open until the hook at
 * the end closes them. A table of names tests the wording of field descriptions separately.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import '../../../tests/gestures'
import { judge, needs } from '../../../tests/judges'
import { LocalWorker, startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { runJob } from '../../core/job'
import { checkAccessibility } from './check'
import { describeFields, descriptionFrom, setTitleAndLanguage } from './describe'

const host = startPage()
await app.init()
after(async () => {
  // Loops over a copy, so closing may take documents out of the list.
  for (const doc of [...app.docs]) {
    doc.dirty = false
    await app.closeDoc(doc)
  }
})

/** A form whose name field has two widgets, with a button and a field that is described. */
async function open(pages: number): Promise<Doc> {
  // Named by page count, so each test needs a count of its own.
  const path = `/docs/${pages}.pdf`
  const bytes = await makePdf(Array(pages).fill({ text: ['Words'] }), pdf => {
    const form = pdf.getForm()
    const name = form.createTextField('person.firstName_2')
    for (const page of pdf.getPages().slice(0, 2)) name.addToPage(page, { y: 100 })
    form.createButton('send').addToPage('Send', pdf.getPage(0), { y: 200 })
  })
  host.files.set(path, bytes)
  await app.openPath(path)
  return app.doc!
}

const check = (doc: Doc) => runJob('Checking', job => checkAccessibility(doc, job))
/**
 * Takes in rows with a null `ok` too.
 */
const failed = async (doc: Doc) =>
  (await check(doc)).filter(({ ok }) => !ok).map(({ id, detail }) => `${id}: ${detail}`)

test('problems are named, and gone once they are put right', needs('pdfinfo'), async () => {
  // One page more than SHORT_FILE, so that missing bookmarks count as a problem.
  const doc = await open(21)
  const [title, lang, tagged, bookmarks, tooltips, ...others] = await failed(doc)
  assert.match(title, /^title: The file has no title/)
  assert.match(lang, /^lang:/)
  assert.match(tagged, /^tagged: The file has no tags/)
  assert.match(bookmarks, /^bookmarks: A 21-page file is easier/)
  assert.match(tooltips, /^tooltips: 1 field has no description/)
  assert.deepEqual(others, [])

  await setTitleAndLanguage(doc, { title: 'Année', lang: 'fr-FR' })
  // The field has widgets on two pages, but its name is handled once, at the first.
  assert.equal(await describeFields(doc), 1)
  assert.deepEqual(await failed(doc), [tagged, bookmarks])
  assert.match(judge('pdfinfo', await doc.engine.call('save', doc.id)), /Title: +Année/)
  const [field] = await doc.engine.call('fieldAnswers', doc.id)
  assert.equal(field.tooltip, 'Person first name')
  // Title and language were set in one change, so two undos take back both repairs.
  await doc.undo()
  await doc.undo()
  assert.deepEqual(await failed(doc), [title, lang, tagged, bookmarks, tooltips])
})

test('what cannot be checked has not passed', async () => {
  const doc = await open(2)
  const [worker] = [...LocalWorker.running].slice(-1)
  for (const op of ['readability', 'fieldAnswers']) worker.failing.add(op)
  const rows = (await check(doc)).filter(({ ok }) => ok === null)
  // Three rows rest on the readability answer, one on the fields.
  assert.deepEqual(
    rows.map(({ id }) => id),
    ['security', 'scanned', 'contrast', 'tooltips']
  )
  assert.equal(rows[3].detail, 'This could not be checked: fieldAnswers failed')
})

const NAMES = [
  ['first_name', 'First name'],
  ['firstName', 'First name'],
  ['task_1', 'Task'],
  ['address.line_2', 'Address line'],
  ['42', '']
]

for (const [name, description] of NAMES)
  test(`the field "${name}" is described as "${description}"`, () =>
    assert.equal(descriptionFrom(name), description))
