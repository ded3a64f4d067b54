/*
 * Drives the form designer as a user would, with commands, pointer gestures, keys and dialogs on
 * small generated PDFs, and checks the places, names, notices and undo steps that result. Every
 * test opens its own document into the shared `doc`, which the helpers read and the hook after
 * each test disposes of. Edits may still be running when a gesture returns, so results are read
 * through `boxes`, which waits for them first. The later tests skip the pointer and send drafts of
 * a field's settings through `changesOf` and `changeFields`, then read them back.
 */
import assert from 'node:assert/strict'
import { afterEach, test } from 'node:test'
import { FIELD } from '../../../common/annot-subtypes'
import { FIELD_FLAGS, type FieldChanges, type FieldScripts } from '../../../common/forms/form-types'
import { click, drag, settle } from '../../../tests/gestures'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { application, printedForm } from '../../../tests/printed-form'
import { app } from '../../core/app'
import { run } from '../../core/commands'
import { Doc } from '../../core/document/doc'
import '../../viewer/tools/select-tool'
import { currentTool, setTool } from '../../viewer/tools/tools'
import { changeFields } from '../fields/field-settings'
import { createField } from '../fields/new-fields'
import { readLogic } from '../logic/form-logic'
import { boxesOn, select } from './boxes'
import './commands'
import {
  calculationProblem,
  changesOf,
  type Draft,
  readDraft,
  withFlag
} from './dialogs/field-draft'
import { fieldMenu } from './field-menu'

startPage()

let doc: Doc
async function open(bytes = makePdf([{ size: [400, 400] }])) {
  doc = new Doc()
  await doc.reload(await doc.open(await bytes))
  app.docs = [doc]
  app.active = 0
}
afterEach(() => {
  setTool('select')
  return doc.dispose()
})

/**
 * boxesOn answers at once from what is loaded, so pending edits and the page's annotations are
 * awaited before it is called.
 */
async function boxes() {
  await settle(doc)
  await doc.annots(0)
  return boxesOn(doc, 0)
}
const places = async () => (await boxes()).map(({ rect: { x, y, w, h } }) => [x, y, w, h].join(' '))
const names = async () => (await boxes()).map(({ widget }) => widget.field.name)

/**
 * Calls the tool's key handler directly. The fake target answers `closest` with true, which passes
 * the handler's test that the key was pressed over the pages.
 */
function press(key: string, more = {}) {
  const event = { key, target: { closest: () => true }, ...more }
  return currentTool()!.key!(event as unknown as KeyboardEvent, doc)
}

/** Three text fields, in "Prepare form". */
async function openThree() {
  // Each field made here adds an undo step, so tests that look at the undo stack skip the first
  // three.
  await open()
  for (const [x, y, w, h] of [
    [10, 10, 100, 20],
    [40, 50, 60, 10],
    [200, 200, 40, 40]
  ])
    await createField(doc, 0, 'text', { x, y, w, h })
  await run('form-design')
  return boxes()
}

test('a printed form becomes named fields in reading order, in one undo step', async () => {
  await open(printedForm(application, application))
  await run('form-detect')
  assert.equal(app.ui.tool, 'form-design')
  // The notice counts both copies of the form. One copy has 8 text fields, so 16 in all, and its
  // three "Smoker" buttons count as one group.
  assert.equal(
    app.toasts.at(-1)!.text,
    'Made 16 text fields, 2 date fields, 2 box-per-letter fields, 2 check boxes, 2 groups of round buttons, 2 signature fields. Check them, then rename or delete as needed.'
  )
  // Only the first page is listed: 15 boxes, because each radio button is a box of its own under
  // the shared name.
  assert.equal(
    (await names()).join(),
    'Full name,Date of birth,Address,Address 2,Address 3,Postal code,Smoker,Smoker,Smoker,Send me news,Item 1,Amount 1,Item 2,Amount 2,Signature'
  )
  const [, date, , , , comb, radio] = (await boxes()).map(({ widget }) => widget.field)
  assert.deepEqual(
    [date.alternateName, radio.alternateName],
    ['Date of birth (mm/dd/yyyy)', 'Smoker: Yes, No, Maybe']
  )
  assert.deepEqual([comb.flag, comb.maxLen], [FIELD_FLAGS.COMB, 9])
  const { fields, widgets } = await readLogic(doc)
  assert.equal(String(widgets.get('Smoker')!.map(({ state }) => state)), 'Yes,No,Maybe')
  // The same label on the second page gets a number, so "Date of birth 1" is the date field there.
  assert.deepEqual(fields.get('Date of birth 1')!.fmt, { kind: 'date', fmt: 'mm/dd/yyyy' })

  // A second run finds nothing and returns before it makes any fields. It therefore adds no undo
  // step, and the single undo below takes back the first run.
  await run('form-detect')
  assert.match(app.toasts.at(-1)!.text, /did not find blanks/)
  await doc.undo()
  // The label prints no date pattern, so the order of day and month follows the locale.
  app.info.locale = 'en-AU'
  await run('form-detect')
  app.info.locale = 'en-US'
  const british = (await readLogic(doc)).fields.get('Date of birth 1')!.fmt
  assert.deepEqual(british, { kind: 'date', fmt: 'dd/mm/yyyy' })
  await doc.undo()
  assert.equal((await readLogic(doc)).fields.size, 0)
})

test('a click puts a field of the usual size inside the page; quick radio buttons are one group', async () => {
  await open()
  await run('field-text')
  await click(doc, [390, 100])
  // A field 160 wide placed at x = 390 would pass the edge of the 400-wide page, so it is pushed
  // left to 240. Its height of 20 is centred on the click: 100 - 10 = 90.
  assert.deepEqual(await places(), ['240 90 160 20'])
  await run('field-radio')
  // Both clicks are sent without waiting for the first to finish, and must still land in one
  // group. Running the command again before the next pair is what makes those Group2.
  await Promise.all([click(doc, [10, 200]), click(doc, [40, 200])])
  for (let i = 0; i < 2; i++) await run('field-radio')
  await click(doc, [10, 300], [40, 300])
  assert.deepEqual(await names(), ['Text1', 'Group1', 'Group1', 'Group2', 'Group2'])
  setTool('select')
  assert.equal(doc.designForms, false)
})

test('drags move the selection, and a corner flips the box without making it tiny', async () => {
  await openThree()
  // A move of one unit stays under the click threshold, so this only selects the first field. The
  // press with Shift then adds the second one.
  await drag(doc, [
    [50, 20],
    [51, 20]
  ])
  await drag(doc, [[70, 55]], { shiftKey: true })
  await drag(doc, [
    [70, 55],
    [80, 75]
  ])
  await click(doc, [220, 220])
  // The corner at 240, 240 is pulled past the opposite corner at 200, 200. The width becomes 200 -
  // 150 = 50. The height would be only 2, so it is raised to 6, measured up from the fixed edge:
  // 200 - 6 = 194.
  await drag(doc, [
    [240, 240],
    [150, 198]
  ])
  assert.deepEqual(await places(), ['20 30 100 20', '50 70 60 10', '150 194 50 6'])
  assert.deepEqual(
    doc.undoStack.slice(3).map(({ label }) => label),
    ['Move field', 'Resize field']
  )
})

test('no quick key press is lost, and a held key is one undo step', async () => {
  await openThree()
  await click(doc, [50, 20])
  // Shift makes the step 10, so y goes from 10 to 20. This press is an undo step of its own, which
  // the undo further down must leave in place.
  press('ArrowDown', { shiftKey: true })
  for (let i = 0; i < 30; i++) {
    press('ArrowLeft', { repeat: i > 0 })
    // Settling now and then mixes presses that arrive during a pending edit with presses that
    // arrive after it. All 30 must count: 10 - 30 = -20, which also shows that a field may leave
    // the page.
    if (i % 10 === 5) await settle(doc)
  }
  assert.equal((await places())[0], '-20 20 100 20')
  await doc.undo()
  assert.equal((await places())[0], '10 20 100 20')
  press('Delete')
  assert.deepEqual(await names(), ['Text2', 'Text3'])
  // The deletion emptied the selection, so the key is not handled and stays free for others.
  assert.equal(press('Delete'), false)
})

/**
 * Expected places of the three fields from openThree, with the second one clicked. Right edges
 * meet at the rightmost, 240. Middles meet at 125, halfway between 10 and 240. "Same size" takes
 * the clicked field's 60 by 10. Even spacing shares the free 160 as two gaps of 80, so the second
 * field starts at 30 + 80 = 110. Centering moves the group as a whole: it is 230 wide, so it
 * starts at (400 - 230) / 2 = 85.
 */
const ARRANGED = {
  'Right edges': ['140 10 100 20', '180 50 60 10', '200 200 40 40'],
  'Middles, up and down': ['10 115 100 20', '40 120 60 10', '200 105 40 40'],
  'Same size': ['10 10 60 10', '40 50 60 10', '200 200 60 10'],
  'Space evenly down': ['10 10 100 20', '40 110 60 10', '200 200 40 40'],
  'Center on the page': ['85 10 100 20', '115 50 60 10', '275 200 40 40']
}

for (const [label, expected] of Object.entries(ARRANGED))
  test(`"${label}"`, async () => {
    const all = await openThree()
    // Selected in reverse, so that a result which depended on the order of selection would show
    // up.
    select(doc, 0, all.map(({ id }) => id).reverse())
    const items = fieldMenu(doc, 0, all[1]).flatMap(item => item.sub ?? item)
    await items.find(item => item.label === label)!.run!()
    assert.deepEqual(await places(), expected)
  })

test('editing the choices leaves the export values of the other lines alone', async () => {
  await open()
  await createField(doc, 0, 'combo', { x: 10, y: 10, w: 100, h: 20 })
  // Two awkward lines: an empty export value, and a label that itself contains the bar that
  // separates a label from its value.
  const opts = [
    { label: 'Choose one', value: '' },
    { label: 'This | that', value: 'both' }
  ]
  const saved = async (changes: FieldChanges) => {
    await changeFields(doc, 'Change field', new Map([[(await names())[0], changes]]))
    return readDraft(doc, (await boxes())[0].widget)
  }
  const read = await saved({ look: { opts } })
  const edited = { ...read.draft, choices: `${read.draft.choices}\nNew` }
  const { look } = (await saved(changesOf(read, edited, FIELD.COMBO))).draft
  assert.deepEqual(look.opts, [...opts, { label: 'New', value: 'New' }])
})

test('a grid that has no room says so', async () => {
  const [first] = await openThree()
  // Not awaited here, because the command waits for its dialog. Closing the dialog with the answer
  // below lets it go on. The second column would start at 10 + 100 + 300 = 410, beyond the page
  // width of 400.
  const making = fieldMenu(doc, 0, first).find(item => item.label?.includes('grid'))!.run!()
  app.closeDialog(app.dialogs.at(-1)!, { rows: 1, cols: 2, gapX: 300, gapY: 0 })
  await making
  assert.match(app.toasts.at(-1)!.text, /no room/)
})

test('a formula is typed with the names as they stand, and names the circle that it would close', async () => {
  await open()
  const rect = { x: 10, y: 10, w: 100, h: 20 }
  for (const _ of ['Unit price', 'R&D (net)', 'Total']) await createField(doc, 0, 'text', rect)
  const read = async (index: number) => readDraft(doc, (await boxes())[index].widget)
  // The changes are keyed by the name from before the edit, since the edit may be a new name.
  const set = async (index: number, edits: Partial<Draft>) => {
    const before = await read(index)
    const changes = changesOf(before, { ...before.draft, ...edits }, FIELD.TEXT)
    await changeFields(doc, 'Change field', new Map([[before.draft.name, changes]]))
  }
  for (const [i, name] of ['Unit price', 'R&D (net)', 'Total'].entries()) await set(i, { name })
  const typed = { expr: '(Unit price + R&D (net)) × 1,5' }
  await set(2, { calc: typed })
  // Setting the price recalculates the total: the other field is empty and counts as 0, so (4 + 0)
  // * 1.5 = 6.
  await set(0, { value: '4' })
  const total = await read(2)
  assert.deepEqual(total.draft.calc, { expr: '(Unit price + R&D (net)) * 1.5' })
  assert.equal(total.draft.value, '6')
  // A draft that nobody edited must give no changes at all, or merely confirming the settings
  // would write to the file.
  assert.deepEqual(changesOf(total, total.draft, FIELD.TEXT), {})

  const price = await read(0)
  const problem = (expr: string) => calculationProblem(price, { ...price.draft, calc: { expr } })
  assert.equal(
    problem('Total / 2'),
    'These fields would wait for each other: Unit price uses Total, Total uses Unit price.'
  )
  assert.match(problem('R&D (net) ÷'), /not complete yet.* after "÷"/)
  assert.equal(problem('R&D (net) ÷ 2'), '')
})

test('the settings write only what was edited, and read it back', async () => {
  await open()
  const rect = { x: 10, y: 10, w: 100, h: 20 }
  for (const kind of ['date', 'combo'] as const) await createField(doc, 0, kind, rect)
  const edited = async (index: number, edits: Partial<Draft>) => {
    const { widget } = (await boxes())[index]
    const before = await readDraft(doc, widget)
    const changes = changesOf(before, { ...before.draft, ...edits }, widget.field.type)
    await changeFields(doc, 'Change field', new Map([[before.draft.name, changes]]))
    return { changes, read: await readDraft(doc, (await boxes())[index].widget) }
  }
  assert.deepEqual((await edited(0, { name: ' Born ' })).changes, { name: 'Born' })
  assert.equal((await edited(0, { fmt: undefined })).read.draft.fmt, undefined)
  const fmt = { kind: 'number', dec: 2, sep: 2, neg: 0, cur: '', pre: true } as const
  const amount = await edited(0, { fmt, value: '1.250,50' })
  // The number is typed the way its format shows it, saved with a plain decimal point, and shown
  // again with a comma.
  assert.deepEqual([amount.changes.value, amount.read.draft.value], ['1250.5', '1250,5'])
  // Outer spaces, the empty line and the third part are dropped, while the bar without spaces
  // around it comes back as typed.
  const { read } = await edited(1, { choices: ' Large | L | x\n\nS|M ' })
  assert.equal(read.draft.choices, 'Large | L\nS|M')
  const noFormula: FieldScripts = { calc: { expr: ' ' } }
  assert.deepEqual(changesOf(read, { ...read.draft, ...noFormula }, FIELD.TEXT), {})
  const { COMB, MULTILINE, PASSWORD, REQUIRED } = FIELD_FLAGS
  // One box per character can't go with several lines or a password, so switching it on clears
  // both and keeps the unrelated flag.
  assert.equal(withFlag(MULTILINE | PASSWORD | REQUIRED, COMB, true), COMB | REQUIRED)
})
