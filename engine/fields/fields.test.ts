/*
 * Runs the form operations end to end on PDFs built in memory and checks what can be read, seen or
 * saved afterwards. The tests share one set of documents and open theirs under the id "doc", so a
 * test has to open its own file before it uses the helpers, which act on whatever is open there.
 * Values go in through operations such as filling, restoring and clearing, and come back as field
 * records, rendered pixels, extracted text or saved bytes. Some files are made with pdf-lib,
 * others written object by object where exact entries matter.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { PDFName, PDFString } from '@cantoo/pdf-lib'
import { FIELD } from '../../common/annot-subtypes'
import {
  FIELD_FLAGS,
  type FieldChanges,
  type FieldValue,
  type NewField
} from '../../common/forms/form-types'
import { makePdf } from '../../tests/pdf'
import { unlike } from '../../tests/pictures'
import { fileOf, stream } from '../../tests/raw-pdf'
import { textIfString } from '../file/pdf-syntax'
import { findAnnot } from '../media/media-annots'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

/** Two pages of fields: "name" and "town" stand on both, "pay" has three buttons. */
const FORM = await makePdf([{}, {}], doc => {
  const form = doc.getForm()
  const [first, second] = doc.getPages()
  // These boxes count y from the bottom of the page, as pdf-lib does; RECT and the rectangles
  // given to the operations count it from the top.
  const at = (x: number, y: number, width = 100, height = 20) => ({ x, y, width, height })
  const name = form.createTextField('name')
  name.addToPage(first, at(50, 700))
  name.addToPage(second, at(50, 700))
  form.createCheckBox('news').addToPage(first, at(50, 660, 20))
  const pay = form.createRadioGroup('pay')
  pay.addOptionToPage('card', first, at(50, 620, 20))
  pay.addOptionToPage('cash', first, at(80, 620, 20))
  pay.addOptionToPage('bill', second, at(50, 620, 20))
  const town = form.createDropdown('town')
  town.addOptions(['Rome', 'Oslo', 'Bonn'])
  town.addToPage(first, at(50, 580))
  town.addToPage(second, at(50, 580))
  const days = form.createOptionList('days')
  days.addOptions(['Mon', 'Tue', 'Wed'])
  days.enableMultiselect()
  days.addToPage(first, at(50, 480, 100, 80))
})

/**
 * Puts the saved bytes in place of the open document, so what is read next has been through the
 * file.
 */
const reopen = () => docs.open('doc', docs.get('doc').save())
/**
 * Takes the first widget of that name, which is enough because all widgets of a field share its
 * value. An unknown name throws.
 */
const storedIn = (name: string) =>
  OPS.fields(docs, 'doc').find(w => w.field.name === name)!.field.value
const chosen = (name: string) =>
  OPS.fields(docs, 'doc')
    .find(w => w.field.name === name)!
    .field.options!.flatMap(option => (option.isSelected ? [option.label] : []))
/**
 * Gives places in the list of all the document's widgets, not places within the group.
 */
const pressed = () =>
  OPS.fields(docs, 'doc').flatMap((w, i) =>
    w.field.name === 'pay' && w.exportValue === w.field.value ? [i] : []
  )

/** Dark pixels where a field stands. */
function ink(page: number, x: number, y: number, w = 100, h = 20): number {
  // Turns a box measured from the bottom into one from the top and takes 2 off each side, where a
  // border would count as ink. For y 700 and h 20 on a page 792 high, the result starts at 72 + 2
  // = 74 and is 16 high.
  const rect = { x: x + 2, y: 792 - y - h + 2, w: w - 4, h: h - 4 }
  const { data } = OPS.render(docs, 'doc', page, { scale: 1, rect })
  return data.filter(part => part < 128).length
}

/**
 * Values go in as people would write them and are matched to choices, unlike with restoreFields,
 * which stores them as they are.
 */
const fill = (values: Record<string, FieldValue>) =>
  OPS.fillFields(docs, 'doc', new Map(Object.entries(values)))
const change = (name: string, changes: FieldChanges) =>
  OPS.changeFields(docs, 'doc', new Map([[name, changes]]))
const RECT = { x: 50, y: 72, w: 100, h: 20 }
/**
 * Each spec overrides the defaults, so two specs without names would both be called "new". The ids
 * come back in the order of the specs.
 */
const add = (...specs: Partial<NewField>[]) =>
  OPS.addFields(
    docs,
    'doc',
    specs.map(spec => ({ name: 'new', type: FIELD.TEXT, page: 0, rect: RECT, ...spec }))
  )

test('fields are filled by name, wherever they stand', () => {
  docs.open('doc', FORM)
  const { filled, pages } = fill({
    name: 'Zoë',
    news: 'yes',
    town: 'Oslo',
    days: 'Mon, Wed',
    other: 'x'
  })
  // "other" names no field and is passed over without an error. Both pages are reported since
  // "name" and "town" have a widget on each.
  assert.deepEqual(
    [filled, pages],
    [
      ['name', 'news', 'town', 'days'],
      [0, 1]
    ]
  )
  reopen()
  assert.deepEqual([storedIn('name'), storedIn('news'), storedIn('town')], ['Zoë', 'Yes', 'Oslo'])
  assert.deepEqual(chosen('days'), ['Mon', 'Wed'])
  for (const page of [0, 1])
    for (const y of [700, 580]) assert.ok(ink(page, 50, y) > 20, `page ${page + 1} at ${y}`)
})

test('a check box takes any yes or no', () => {
  docs.open('doc', FORM)
  const NO = ['No', 'false', '0', '', ' nein ', 'Non', 'nej', 'FALSCH', 'aus', '0,00', '–']
  // The box is ticked before each word for no; otherwise it would still be off from the last one
  // and the word would prove nothing. "x" is neither a state nor a no, so it ticks the only state
  // there is, "Yes".
  const states = NO.flatMap(no =>
    ['x', no].map(news => {
      fill({ news })
      return storedIn('news')
    })
  )
  assert.deepEqual(
    states,
    NO.flatMap(() => ['Yes', 'Off'])
  )
})

/**
 * In the first row "0" doesn't match the export value "Ja". As the box has an export value of its
 * own, its state "0" isn't compared either, so "0" is read as a no and gives Off. In the second,
 * "ja" matches "Ja" whatever the capitals and stores the state "0".
 */
const TICKS: [entries: string, states: string[], answer: string, stored: string][] = [
  // The state is a mere number where the export value has a name.
  ['/Opt[(Ja)]', ['0'], '0', 'Off'],
  ['/Opt[(Ja)]', ['0'], 'ja', '0'],
  ['', ['Nein'], 'nein', 'Nein'],
  ['/Ff 49152', ['Ja', 'Nein'], 'nein', 'Nein'],
  ['/Ff 49152/Opt[(ja)(nein)]', ['0', '1'], 'Nein', '1'],
  ['/Ff 49152', ['Ja', 'Nein'], 'non', 'Off']
]
/** Opens a form with one field, "b", that has a button for each of these on states. */
function openButtons(entries: string, states: string[]): void {
  // Objects are numbered by their place in the list from 1, so the field is 4 and its buttons
  // start at 5. Adding an object before them shifts every reference. For the states, only the
  // names under /N count, not the appearances they point to.
  const kids = states.map((_, i) => `${5 + i} 0 R`).join(' ')
  docs.open(
    'doc',
    fileOf([
      '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>',
      '<</Type/Pages/Kids[3 0 R]/Count 1>>',
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 300]/Annots[${kids}]>>`,
      `<</FT/Btn/T(b)${entries}/Kids[${kids}]>>`,
      ...states.map(
        state =>
          `<</Subtype/Widget/Parent 4 0 R/Rect[9 9 29 29]/AS/Off/AP<</N<</${state} 9 0 R/Off 9 0 R>>>>>>`
      )
    ])
  )
}

test('a button whose own value is the answer counts before any yes or no', () => {
  for (const [entries, states, answer, stored] of TICKS) {
    openButtons(entries, states)
    fill({ b: answer })
    // An empty value counts as off too.
    assert.equal(storedIn('b') || 'Off', stored, `${answer} in ${states} ${entries}`)
  }
})

/**
 * In the first row the second button is on, with the state "1" and the export value "Mr". The
 * third button's export value is "1", so exporting the bare state would turn on the wrong button
 * when the form is filled in again.
 */
const CHOSEN: [options: string, state: string, text: string, exported: string][] = [
  ['(Mrs)(Mr)(1)', '1', 'Mr', 'Mr'],
  // Both buttons say the same, so only the state tells which is on.
  ['(Mrs)(Mrs)', '1', 'Mrs', '1'],
  ['(Mrs)', '1', '1', '1'],
  ['', '2', '2', '2']
]
for (const [options, state, text, exported] of CHOSEN)
  test(`the choice of a radio group is told by its export value, and filled in by it again: "${options}"`, () => {
    // There are three buttons whatever the options, so a button beyond the end of /Opt answers
    // with its own state.
    openButtons(`/Ff 49152/Opt[${options}]`, ['0', '1', '2'])
    // The state is set directly, because fill would compare "1" with the export values first and
    // pick the third button in the first row.
    OPS.restoreFields(docs, 'doc', new Map([['b', state]]))
    const [answer] = OPS.fieldAnswers(docs, 'doc')
    assert.deepEqual([answer.value, answer.text, answer.exported], [state, text, exported])
    // The group is turned off in between, so that the exported text alone has to find the button
    // again.
    fill({ b: 'Off' })
    fill({ b: exported })
    assert.equal(storedIn('b'), state)
  })

test('the answers of a LaTeX form are read, and other programs get the states that it has', () => {
  // The backslashes and digits are literally part of the state's name. They spell the UTF-16 byte
  // order mark and then two bytes for each letter, which read as "Mr" and "Dr".
  const [mr, dr] = ['M', 'D'].map(letter => `\\376\\377\\000${letter}\\000r`)
  openButtons('/Ff 49152', [mr, dr])
  fill({ b: 'Dr' })
  const [answer] = OPS.fieldAnswers(docs, 'doc')
  // The value stays the raw state and only the text is decoded. Without /Opt, the export is the
  // raw state as well.
  assert.deepEqual([answer.value, answer.text, answer.exported], [dr, 'Dr', dr])
})

test('one radio button of a group is on, or none; it is chosen by state or by export value', () => {
  docs.open('doc', FORM)
  const places = OPS.fields(docs, 'doc').flatMap((w, i) => (w.field.name === 'pay' ? [i] : []))
  // "0" is no export value here, so it is matched as a state; "bill" is matched as an export value
  // and gives the state of the third button.
  fill({ pay: '0' })
  fill({ pay: 'bill' })
  assert.deepEqual(pressed(), [places[2]])
  // An answer that matches no button and is no word for no changes nothing, so the name is missing
  // from the filled ones.
  assert.deepEqual(fill({ pay: 'nothing like it' }).filled, [])
  fill({ pay: 'Off' })
  assert.deepEqual(pressed(), [])
})

test('a cleared form is empty, and comes back from what clearing told', () => {
  docs.open('doc', FORM)
  fill({ name: 'x', news: 'x', pay: '1', town: 'Bonn', days: ['Mon', 'Tue'] })
  const answers = OPS.fieldAnswers(docs, 'doc')
  const { before } = OPS.clearForm(docs, 'doc')
  reopen()
  assert.deepEqual([storedIn('name'), storedIn('news'), storedIn('town')], ['', 'Off', ''])
  assert.deepEqual([chosen('days'), pressed()], [[], []])
  // The combo box is measured over 60 of its 100 units, so that anything drawn at its right end
  // doesn't count as text.
  for (const page of [0, 1]) assert.deepEqual([ink(page, 50, 700), ink(page, 50, 580, 60)], [0, 0])
  OPS.restoreFields(docs, 'doc', before)
  assert.deepEqual(OPS.fieldAnswers(docs, 'doc'), answers)
})

test('answers that are taken back leave the file as it was', () => {
  docs.open('doc', FORM)
  // Only the first step changes "news" and "town". The later ones find them equal already, so what
  // they tell to put back is the name alone.
  const steps = ['A', 'Ann', 'A'].map(name => fill({ name, news: 'x', town: 'Bonn' }))
  // The last step has to go first: a filling can be cut off the file only while it is the latest
  // and its old values are the ones asked for.
  for (const { before } of steps.toReversed()) {
    // As the window does in between.
    OPS.fields(docs, 'doc')
    OPS.render(docs, 'doc', 0, { scale: 0.2, annots: true })
    OPS.restoreFields(docs, 'doc', before)
  }
  // Equal bytes show that the fillings were cut off, not undone by further updates at the end of
  // the file.
  assert.deepEqual(docs.get('doc').save(), FORM)
  OPS.restoreFields(docs, 'doc', steps[0].after)
  assert.deepEqual([storedIn('name'), storedIn('town')], ['A', 'Bonn'])
})

test('a text that is no option can be typed into a combo box, not into a list', () => {
  docs.open('doc', FORM)
  // A combo box stores a text that matches no option as it is; a list gives null for it, and the
  // field is left alone.
  assert.deepEqual(fill({ town: 'Elsewhere', days: 'Sunday' }).filled, ['town'])
  assert.deepEqual([storedIn('town'), chosen('days')], ['Elsewhere', []])
})

test('new fields of every kind are there after saving', async () => {
  docs.open('doc', await makePdf([{}]))
  const opts = ['a', 'b'].map(label => ({ label, value: label }))
  const types = Object.values(FIELD)
  const look = { opts, size: 10.5, color: '#ff0000' }
  // The dot in the names puts all the fields into one group, "all", which the name clashes below
  // rely on.
  const ids = add(...types.map(type => ({ type, name: `all.kind${type}`, look, value: 'b' })))
  reopen()
  const made = OPS.fields(docs, 'doc').map(({ id, field }) => [id, field.name, field.type])
  assert.deepEqual(
    made,
    types.map((type, i) => [ids[i], `all.kind${type}`, type])
  )
  assert.deepEqual([chosen('all.kind4'), chosen('all.kind5')], [['b'], ['b']])
  const style = findAnnot(docs.get('doc'), 0, ids[5]).annot.get('DA')
  assert.equal(textIfString(style), '/Helv 10.5 Tf 1 0 0 rg')
  // The group's own name, the name of a field in it and a name below such a field are all refused.
  for (const name of ['all', 'all.kind2', 'all.kind2.below'])
    assert.throws(() => add({ name }), /already named all/)
})

test('radio buttons of one name are a group, and another joins it by taking the name', async () => {
  docs.open('doc', await makePdf([{}]))
  const radio = (name: string) => ({ name, type: FIELD.RADIO })
  add(radio('pay'), radio('pay'), radio('other'))
  // The button that joins needs a state that the group doesn't have yet, or two buttons would go
  // on together. "Choice3" can be filled in only if it got one.
  change('other', { name: 'pay' })
  fill({ pay: 'Choice3' })
  reopen()
  const states = OPS.fields(docs, 'doc').map(({ exportValue }) => exportValue)
  assert.deepEqual([states, pressed()], [['Choice1', 'Choice2', 'Choice3'], [2]])
})

test('copies on other pages share the value and stay on the page', async () => {
  // The second page is 120 wide, so a box from 50 to 150 would stick out. The copy moves left to
  // 120 - 100 = 20 and keeps its y.
  docs.open('doc', await makePdf([{}, { size: [120, 400] }]))
  const ids = add({}, { name: 'button', type: FIELD.BUTTON })
  assert.equal(OPS.copyWidgets(docs, 'doc', 0, ids, [1]), 1)
  fill({ new: 'Twice' })
  assert.equal(OPS.pageFields(docs, 'doc', 0)[0].id, ids[0])
  assert.deepEqual(OPS.pageFields(docs, 'doc', 1)[0].rect.origin, { x: 20, y: 72 })
  OPS.flattenFields(docs, 'doc')
  assert.deepEqual(OPS.fields(docs, 'doc'), [])
  assert.deepEqual(OPS.extractText(docs, 'doc', [0, 1]), ['Twice', 'Twice'])
})

test('a field on a rotated page is read as the page is displayed', async () => {
  const draw = async (rotate: number) => {
    // The page is square, so that turning it leaves the picture's size alone and the pictures can
    // be compared.
    docs.open('doc', await makePdf([{ rotate, size: [400, 400] }]))
    const [id] = add({ value: 'First' })
    OPS.setWidgetRects(docs, 'doc', 0, new Map([[id, { x: 30, y: 50, w: 120, h: 30 }]]))
    fill({ new: 'Second' })
    return OPS.render(docs, 'doc', 0, { scale: 2 })
  }
  const upright = await draw(0)
  // Without something black in the first picture, four blank pages would pass as alike.
  assert.ok(upright.data.includes(0))
  for (const rotate of [90, 180, 270]) assert.ok(unlike(upright, await draw(rotate)) < 0.02)
})

test('fields of other programs keep their look when only their rules change', () => {
  docs.open('doc', FORM)
  const before = OPS.render(docs, 'doc', 0, { scale: 2 })
  // Each look is handed back just as it was read, so the flag is the only real change.
  for (const [name, { look }] of OPS.formLogic(docs, 'doc').fields)
    change(name, { look, flags: FIELD_FLAGS.READONLY })
  const kinds = OPS.fields(docs, 'doc').map(({ field }) => `${field.type}${field.flag & 1}`)
  // Each entry is the field's type followed by its read-only bit: "61" is type 6 with the bit set.
  assert.deepEqual([...new Set(kinds)], ['61', '21', '31', '41', '51'])
  assert.equal(unlike(before, OPS.render(docs, 'doc', 0, { scale: 2 })), 0)
})

test('a choice is stored by its export value and shown by its label', async () => {
  const pdf = await makePdf([{}], doc => {
    const list = doc.getForm().createDropdown('size')
    list.addToPage(doc.getPage(0), { x: 50, y: 700, width: 100, height: 20 })
    // An option is a pair, the export value before the label. It is written into the dictionary
    // directly, as addOptions takes plain texts.
    const options = [['S-1', 'Small'].map(text => PDFString.of(text))]
    list.acroField.dict.set(PDFName.of('Opt'), doc.context.obj(options))
  })
  docs.open('doc', pdf)
  fill({ size: 'Small' })
  assert.equal(storedIn('size'), 'S-1')
  const opts = [
    { label: 'Größe 漢', value: 'G' },
    { label: 'Small', value: 'S-2' }
  ]
  change('size', { look: { opts } })
  // The options now give "Small" the export value "S-2", and the stored "S-1" has to follow, or
  // nothing would be selected.
  assert.deepEqual([storedIn('size'), chosen('size')], ['S-2', ['Small']])
  OPS.flattenFields(docs, 'doc')
  assert.deepEqual(OPS.extractText(docs, 'doc', [0]), ['Small'])
})

// The names cover no change at all, a new name in the same group, one outside any group and one in
// a new group.
for (const name of ['person.name', 'person.nick', 'alias', 'other.name'])
  test(`a field of a group is renamed to ${name}`, async () => {
    const pdf = await makePdf([{}], doc => {
      for (const own of ['name', 'age']) {
        const field = doc.getForm().createTextField(`person.${own}`)
        field.addToPage(doc.getPage(0), { x: 50, y: 700, width: 100, height: 20 })
      }
    })
    docs.open('doc', pdf)
    fill({ 'person.name': 'Ann' })
    change('person.name', { name })
    assert.throws(() => change(name, { name: 'person.age' }), /already named person.age/)
    reopen()
    const left = OPS.fields(docs, 'doc').map(w => [w.field.name, w.field.value])
    assert.deepEqual(left, [
      [name, 'Ann'],
      ['person.age', '']
    ])
  })

test('a manual tab order sorts the widgets, and replaces one by rows', () => {
  docs.open('doc', FORM)
  OPS.setTabOrder(docs, 'doc', [0, 1], 'R')
  // Widgets that the manual order doesn't name come after the named ones, in the order they had.
  OPS.setTabOrder(docs, 'doc', [0], 'manual', new Map([[0, ['days', 'news']]]))
  const names = OPS.pageFields(docs, 'doc', 0).map(({ field }) => field.name)
  assert.deepEqual(names, ['days', 'news', 'name', 'pay', 'pay', 'town'])
  assert.deepEqual([...OPS.formLogic(docs, 'doc').tabs], [[1, 'R']])
})

// The same letter is escaped once as a single Latin-1 byte and once as two UTF-8 bytes; both have
// to read as "ä".
for (const state of ['M#e4nnlich', 'M#c3#a4nnlich'])
  test(`a button whose state is called /${state} can be on`, () => {
    const look = stream('0 0 9 9 re f', '/Type/XObject/Subtype/Form/BBox[0 0 9 9]')
    const button = `/FT/Btn/T(sex)/V/${state}/AS/${state}/AP<</N<</${state} 4 0 R>>>>`
    const pdf = fileOf([
      '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]>>>>',
      '<</Type/Pages/Kids[3 0 R]/Count 1>>',
      '<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Annots[5 0 R]>>',
      look,
      `<</Type/Annot/Subtype/Widget/Rect[9 9 29 29]${button}>>`
    ])
    docs.open('doc', pdf)
    const [{ field, exportValue }] = OPS.fields(docs, 'doc')
    assert.deepEqual([field.value, exportValue], ['Männlich', 'Männlich'])
  })

test('a long answer goes on in the next line where a field of one line has room for several', () => {
  docs.open('doc', FORM)
  add(
    { name: 'tall', rect: { x: 50, y: 72, w: 100, h: 60 }, look: { size: 10 } },
    { name: 'low', rect: { x: 200, y: 72, w: 100, h: 20 }, look: { size: 10 } }
  )
  const long = 'Please ring my deputy, who has the only key'
  fill({ tall: long, low: long })
  const lines = (x: number, top: number, h: number) => {
    // With a height of 5, ink looks at a strip 1 unit high, at top + row, so this goes down the
    // field row by row.
    const rows = Array.from({ length: h }, (_, row) => ink(0, x, 792 - top - row - 3, 100, 5) > 0)
    // A line of text begins at an inked row that has no inked row above it: blank, ink, ink,
    // blank, ink makes two.
    return rows.filter((isInk, i) => isInk && !rows[i - 1]).length
  }
  assert.deepEqual([lines(50, 74, 56), lines(200, 74, 16)], [3, 1])
})
