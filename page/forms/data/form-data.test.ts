import assert from 'node:assert/strict'
import { test } from 'node:test'
import { FIELD } from '../../../common/annot-subtypes'
import { FIELD_FLAGS, type FieldFormat, type NewField } from '../../../common/forms/form-types'
import type { FieldWidget } from '../../../engine/types'
import { judge, needs } from '../../../tests/judges'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { makePng } from '../../../tests/picture-files'
import { fileOf, stream } from '../../../tests/raw-pdf'
import { app } from '../../core/app'
import { Doc } from '../../core/document/doc'
import { toggle } from '../fill/answers'
import { buttonClick } from '../fill/buttons'
import { clearForm, fillFields, flattenForm, valuesByName } from '../logic/values'
import { collectData } from './collect'
import { parseFormData, writeFormData } from './data-files'
import { exportFormData, formValues, importFormData } from './exchange'
import { copyName, type MergedCopy, mailMerge, matchColumns, mergeIntoOne } from './mail-merge'
import { maySave } from './required'

const host = startPage()
await app.init()
const encode = (text: string) => new TextEncoder().encode(text)
const job = { signal: new AbortController().signal, step() {} }
const notice = () => app.toasts.at(-1)!.text

async function formOf(fields: Partial<NewField>[]): Promise<Doc> {
  const doc = new Doc()
  await doc.open(await makePdf([{}]))
  const usual = (i: number) => ({ page: 0, rect: { x: 20, y: 20 + 22 * i, w: 150, h: 20 } })
  const specs = fields.map((own, i) => ({ name: '', type: FIELD.TEXT, ...usual(i), ...own }))
  await doc.engine.call('addFields', doc.id, specs)
  return doc
}

async function importFile(doc: Doc, path: string) {
  host.bridge.openDialog = async () => [path]
  await importFormData(doc)
}

const opts = ['Red', 'Green', 'Blue'].map(label => ({ label, value: label[0] }))
const doc = await formOf([
  { name: 'address.city' },
  { name: '12', flags: FIELD_FLAGS.MULTILINE },
  { name: 'formula' },
  { name: 'secret', flags: FIELD_FLAGS.NOEXPORT, value: 'hush' },
  { name: 'size', type: FIELD.CHECKBOX, state: 'S' },
  { name: 'size', type: FIELD.CHECKBOX, state: 'L' },
  { name: 'news', type: FIELD.CHECKBOX },
  { name: 'colors', type: FIELD.LIST, flags: FIELD_FLAGS.MULTISELECT, look: { opts } },
  { name: 'send', type: FIELD.BUTTON }
])
doc.setFile('/form.pdf')
const ANSWERS = new Map([
  ['address.city', `"Café" (a\\b), <&'>`],
  ['12', 'two\r\nlines\tand a tab'],
  ['formula', '=1+1;@A1'],
  ['size', 'L'],
  ['news', 'Off'],
  ['colors', 'Red, Blue']
])

for (const extension of ['xfdf', 'fdf', 'json', 'csv', 'txt'])
  test(`export, clear and import restore a form through ${extension}`, async () => {
    await fillFields(doc, ANSWERS)
    const path = `/data.${extension.toUpperCase()}`
    host.bridge.saveDialog = async () => path
    await exportFormData(doc)
    assert.equal(notice(), `Exported 6 fields to ${path.slice(1)}.`)
    await clearForm(doc)
    await fillFields(doc, new Map([['news', 'Yes']]))
    await importFile(doc, path)
    assert.deepEqual([...(await formValues(doc))], [...ANSWERS])
  })

test('clearing a form empties its picture fields, too, and Undo brings the picture back', async () => {
  const doc = await formOf([
    { name: 'name', value: 'Ann' },
    { name: 'photo', type: FIELD.BUTTON, action: { kind: 'image' } }
  ])
  const [, photo] = await doc.engine.call('fields', doc.id)
  const picture = { data: makePng(2, 2, () => [255, 0, 0, 255]), mime: 'image/png' }
  await doc.engine.call('putFieldPicture', doc.id, 0, photo.id, picture)
  const filled = async () => [
    (await valuesByName(doc)).get('name'),
    await doc.engine.call('filledPictures', doc.id)
  ]
  await clearForm(doc)
  assert.deepEqual(await filled(), ['', []])
  await doc.undo()
  assert.deepEqual(await filled(), ['Ann', ['photo']])
})

test('amounts in a data file mean what their writer meant, and a form’s own stay the same', async () => {
  const fmt: FieldFormat = { kind: 'number', dec: 3, sep: 2, neg: 0, cur: ' €', pre: false }
  const doc = await formOf(['a', 'b', 'c'].map(name => ({ name, scripts: { fmt } })))
  const files: [written: string[], stored: string[]][] = [
    [
      ['1.250', '50,50 €', '1.125'],
      ['1250', '50.5', '1125']
    ],
    [
      ['1.125', '1250.5', '-3'],
      ['1.125', '1250.5', '-3']
    ]
  ]
  for (const [written, stored] of files) {
    host.files.set('/own.csv', encode(`a;b;c\n${written.join(';')}\n`))
    await importFile(doc, '/own.csv')
    assert.deepEqual([...(await valuesByName(doc)).values()], stored)
  }
})

test('whoever types an amount is told once which totals only a script would work out', async () => {
  const scripted = (text: string) => `<</S/JavaScript/JS(${text})>>`
  const script = scripted('event.value = this.getField("price").value * 2;')
  const sum = scripted('AFSimple_Calculate("SUM", new Array ("price"));')
  const showing = scripted('event.target.hidden = this.getField("price").value == "";')
  const doc = new Doc()
  await doc.open(
    fileOf([
      '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R 5 0 R 6 0 R 7 0 R]/DA(/Helv 0 Tf 0 g)>>>>',
      '<</Type/Pages/Kids[3 0 R]/Count 1>>',
      '<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Annots[4 0 R 5 0 R 6 0 R 7 0 R]>>',
      '<</Subtype/Widget/Rect[20 20 80 40]/FT/Tx/T(price)>>',
      `<</Subtype/Widget/Rect[20 50 80 70]/FT/Tx/T(total)/V(10)/AA<</C${script}>>>>`,
      `<</Subtype/Widget/Rect[20 80 80 99]/FT/Tx/T(hidden)/F 6/AA<</C${sum}/V${showing}>>>>`,
      `<</Subtype/Widget/Rect[90 80 99 99]/FT/Tx/T(shown)/F 4/AA<</C${sum}/V${showing}>>>>`
    ])
  )
  const said = []
  for (const answer of ['soon', '7', '8']) {
    app.toasts.length = 0
    await fillFields(doc, new Map([['price', answer]]))
    said.push(app.toasts.map(({ text }) => text.split(': ')[1]).join())
  }
  assert.deepEqual(said, ['', 'total, hidden.', ''])
})

const WRITTEN: [extension: string, name: string, value: string, part: string][] = [
  ['fdf', 'a', 'Yes', '\n<< /T (a) /V /Yes >>\n] /F (f.pdf) >> >>\n'],
  ['fdf', 'a(', 'Café😀', '/T (a\\() /V <FEFF00430061006600e9d83dde00>'],
  ['xfdf', 'a.b', "<'", '\n<field name="a.b"><value>&lt;&#39;</value></field>\n</fields>\n'],
  ['csv', 'a', '=1', "a\r\n'=1\r\n"],
  ['txt', 'a', 'Oak, J.', 'a\r\n"Oak, J."\r\n']
]

for (const [extension, name, value, part] of WRITTEN)
  test(`${value} in ${extension}`, () =>
    assert.ok(writeFormData(new Map([[name, value]]), extension, 'f.pdf').includes(part)))

const READ: [extension: string, text: string, values: object][] = [
  [
    'fdf',
    '%FDF-1.2\n1 0 obj <</FDF<</Fields[<</Kids[<</V(x (y) \\351)/T(b)>> 2 0 R]/T(a)>>]>>>> endobj 2 0 obj <</T(c)/V[(1)(2)]/Kids[2 0 R]>> endobj',
    { 'a.b': 'x (y) é', 'a.c': ['1', '2'] }
  ],
  [
    'xml',
    '<x:xfdf><x:fields><x:field name="a"><x:field name="b"><x:value>1</x:value></x:field></x:field></x:fields></x:xfdf>',
    { 'a.b': '1' }
  ],
  ['json', '{"a": {"b": 1}, "c": null, "d": [true]}', { 'a.b': '1', c: '', d: ['true'] }],
  ['csv', '\ufeffa,,b\n\n1,2\n3,4,5', { a: '1', b: '' }],
  ['txt', 'a\tb\r\n\t\r\n', { a: '', b: '' }]
]

for (const [extension, text, values] of READ)
  test(`reading another program’s ${extension}`, async () =>
    assert.deepEqual(
      Object.fromEntries(
        extension === 'fdf'
          ? await doc.engine.call('fdfValues', encode(text))
          : parseFormData(encode(text), extension)
      ),
      values
    ))

const USELESS: [name: string, text: string, said: RegExp][] = [
  ['cut.json', '{"formula": "x', /^Vellumora could not read that file\./],
  ['cut.xfdf', '<xfdf><fields><field name="formula"><value>x</value></field>', /^None of the/],
  ['cut.fdf', '%FDF-1.2\n1 0 obj <</FDF<</Fields[<</T(formula)/V(x', /^None of the/],
  ['cut.csv', 'formula,size\r\n', /^None of the/],
  ['other.json', '{"another": "x"}', /^None of the/]
]

host.expectError(/Unterminated string in JSON/)

for (const [name, text, said] of USELESS)
  test(`${name} gets a sentence and changes nothing`, async () => {
    const { edits } = doc
    host.files.set(name, encode(text))
    await importFile(doc, name)
    assert.match(notice(), said)
    assert.equal(doc.edits, edits)
  })

test('saving names the empty required fields, until the user saves anyway', async t => {
  const form = await formOf([...'abcdefghijk'].map(name => ({ name, flags: FIELD_FLAGS.REQUIRED })))
  const answers = [false, true]
  const { mock } = t.mock.method(app, 'confirm', async () => answers.shift())
  assert.equal(await maySave(form), true)
  await fillFields(form, new Map(Object.entries({ a: 'x', b: ' ' })))
  assert.deepEqual(
    [await maySave(form), await maySave(form), await maySave(form)],
    [false, true, true]
  )
  const question = 'These fields must be filled in: b, c, d, e, f, g, h, i and 2 more. Save anyway?'
  assert.deepEqual(
    mock.calls.map(call => call.arguments[1]),
    [question, question]
  )
})

test("a form's own button doesn't send it while required fields are empty, unless the user agrees", async t => {
  const action = { kind: 'email', to: 'a@example.org' } as const
  const fields = [{ name: 'a', flags: FIELD_FLAGS.REQUIRED }]
  const form = await formOf([...fields, { name: 'send', type: FIELD.BUTTON, action }])
  const sent: string[] = []
  Object.assign(host.bridge, {
    tempPath: async () => '/temp',
    email: async ({ to }: { to: string }) => ({ via: String(sent.push(to)) })
  })
  const answers = [false, true]
  const { mock } = t.mock.method(app, 'confirm', async () => answers.shift())
  const button = (await form.annots(0)).find(
    annot => 'field' in annot && (annot as FieldWidget).field.name === 'send'
  )
  for (const count of [0, 1]) {
    await buttonClick(form, 0, button as FieldWidget)
    assert.equal(sent.length, count)
  }
  assert.equal(mock.calls[0].arguments[1], 'These fields must be filled in: a. Send anyway?')
})

test('columns are matched in any script, and copies get names of their own', () => {
  const headings = ['', 'Город', 'First Name', 'Имя']
  assert.deepEqual(
    [...matchColumns(['first_name', 'имя', '名前', '_'], headings).values()],
    [2, 3, -1, -1]
  )
  const taken = new Set<string>()
  assert.deepEqual(
    ['Oak', 'oak', 'Oak', 'A/B: final.', ' . '].map((cell, row) => copyName(cell, row, taken)),
    ['Oak', 'oak_', 'Oak__', 'A_B_ final', '5']
  )
})

const euros: FieldFormat = { kind: 'number', dec: 2, sep: 2, neg: 0, cur: '', pre: true }
const letter = await formOf([
  { name: 'name' },
  { name: 'day', scripts: { fmt: { kind: 'date', fmt: 'dd.mm.yyyy' } } },
  { name: 'price', scripts: { fmt: euros } },
  { name: 'twice', scripts: { fmt: euros, calc: { expr: 'price * 2' } } }
])
const merge = {
  rows: [
    ['Ann', '2024-03-05', '1.125'],
    ['Bob', 'soon']
  ],
  columns: new Map(Object.entries({ name: 0, day: 1, price: 2, twice: -1 })),
  nameCol: 0,
  flatten: false,
  isWorkbook: true
}

test('merged copies are formatted and calculated, and can be collected again', async () => {
  const before = await valuesByName(letter)
  const keep = ({ name, bytes }: MergedCopy) => host.files.set(`/out/${name}.pdf`, bytes)
  await mailMerge(letter, merge, job, keep)
  assert.deepEqual([await valuesByName(letter), letter.dirty], [before, false])
  host.files.set('/plain.pdf', await makePdf([{}]))
  host.files.set('/broken.pdf', encode('%PDF-'))
  const paths = ['/broken.pdf', '/out/Ann.pdf', '/plain.pdf', '/out/Bob.pdf']
  const { rows, skipped } = await collectData(paths, job)
  assert.deepEqual(rows, [
    ['File', 'name', 'day', 'price', 'twice'],
    ['Ann.pdf', 'Ann', '05.03.2024', '1.125', '2.25'],
    ['Bob.pdf', 'Bob', 'soon', '', '0']
  ])
  assert.deepEqual(skipped, ['/broken.pdf', '/plain.pdf'])
})

test('collected answers are numbers where the form calculates with them, and else as typed', async () => {
  const form = await formOf([
    { name: 'flat', value: '1.20' },
    { name: 'paid', value: '12.500' },
    { name: 'day', value: '3.10', scripts: { fmt: { kind: 'date', fmt: 'd.m' } } },
    { name: 'price', value: '0.998', scripts: { fmt: euros } },
    { name: 'extra', value: '1.200' },
    { name: 'total', scripts: { fmt: euros, calc: { op: 'SUM', fields: ['price', 'extra'] } } }
  ])
  await fillFields(form, new Map([['price', '0.998']]))
  host.files.set('/typed.pdf', await form.saveBytes())
  const { rows, numberAt } = await collectData(['/typed.pdf'], job)
  assert.deepEqual(
    rows[1]!.map((text, column) => numberAt(1, column)?.value ?? text),
    ['typed.pdf', '1.20', '12.500', '3.10', 0.998, 1200, 1200.998]
  )
})

test('the amounts of a CSV file mean what they mean in its country, whatever the field shows', async () => {
  const dollars: FieldFormat = { ...euros, sep: 0 }
  const form = await formOf([
    { name: 'price', scripts: { fmt: dollars } },
    { name: 'share', scripts: { fmt: { kind: 'percent', dec: 1, sep: 0 } } }
  ])
  const prices = ['1.250,00 €', '1.200', '-980,50', 'free']
  const sums: string[] = []
  await mailMerge(
    form,
    {
      rows: prices.map(price => [price, '12,5 %']),
      columns: new Map(Object.entries({ price: 0, share: 1 })),
      nameCol: -1,
      flatten: false
    },
    job,
    async ({ bytes }) => {
      const copy = new Doc()
      await copy.open(bytes)
      sums.push([...(await valuesByName(copy)).values()].join(' '))
    }
  )
  assert.deepEqual(sums, ['1250 0.125', '1200 0.125', '-980.5 0.125', 'free 0.125'])
})

test('a workbook’s number stays the same in a field without a format, and in the total that uses it', async () => {
  const form = await formOf([
    { name: 'weight' },
    { name: 'sum', scripts: { fmt: euros, calc: { op: 'SUM', fields: ['weight'] } } }
  ])
  const columns = new Map([['weight', 0]])
  const table = { rows: [['1.125']], columns, nameCol: -1, flatten: false, isWorkbook: true }
  await mailMerge(form, table, job, async ({ bytes }) => {
    const copy = new Doc()
    await copy.open(bytes)
    assert.deepEqual([...(await valuesByName(copy)).values()], ['1,125', '1.125'])
  })
})

test('an import keeps the totals of the file, and works out those that it lacks', async () => {
  const form = await formOf([
    { name: 'a' },
    ...['given', 'lacking'].map(name => ({ name, scripts: { calc: { expr: 'a * 2' } } }))
  ])
  host.files.set('sums.json', encode('{"a": 2, "given": 5, "lacking": ""}'))
  await importFile(form, 'sums.json')
  assert.deepEqual([...(await valuesByName(form)).values()], ['2', '5', '4'])
})

for (const flatten of [false, true])
  test(
    `each copy in one PDF keeps its answers${flatten ? ', flattened' : ''}`,
    needs('pdftotext'),
    async () => {
      const { bytes } = (await mergeIntoOne(letter, { ...merge, flatten }, job))!
      const pages = judge('pdftotext', '-raw', bytes, '-').split('\f', 2)
      assert.deepEqual(
        pages.map(page => page.trim().split('\n').join(' ')),
        ['Ann 05.03.2024 1,13 2,25', 'Bob soon 0,00']
      )
      const one = new Doc()
      await one.open(bytes)
      assert.equal((await valuesByName(one)).size, flatten ? 0 : 8)
    }
  )

test('Cancel ends a merge after the row at hand', async () => {
  const control = new AbortController()
  const names: string[] = []
  await mailMerge(letter, merge, { ...job, signal: control.signal }, ({ name }) => {
    names.push(name)
    control.abort()
  })
  assert.deepEqual(names, ['Ann'])
})

/** Each label is the next option's export value. */
const months = ['1', '2', '3'].map((label, i) => ({ label, value: String(i) }))
const twins = ['a', 'b'].map(value => ({ label: 'Other', value }))
const people = ['Oak', 'Oak, J.', 'Elm'].map(label => ({ label, value: label }))
const choices = await formOf([
  { name: 'month', type: FIELD.COMBO, look: { opts: months } },
  { name: 'twin', type: FIELD.COMBO, look: { opts: twins } },
  { name: 'who', type: FIELD.LIST, flags: FIELD_FLAGS.MULTISELECT, look: { opts: people } }
])
choices.setFile('/choices.pdf')
const storedIn = async ({ engine, id }: Doc) =>
  (await engine.call('fieldAnswers', id)).map(({ value }) => value)

for (const extension of ['xfdf', 'csv'])
  test(`choices whose labels mislead come back through ${extension}`, async () => {
    const chosen = { month: '1', twin: 'b', who: ['Oak, J.', 'Elm'] }
    await fillFields(choices, new Map(Object.entries(chosen)))
    host.bridge.saveDialog = async () => `/choices.${extension}`
    await exportFormData(choices)
    await clearForm(choices)
    await importFile(choices, `/choices.${extension}`)
    assert.deepEqual(await storedIn(choices), Object.values(chosen))
  })

test('a merge chooses by label, and tells the answers that it left out', async () => {
  const columns = new Map(Object.entries({ month: 0, who: 1 }))
  const copies: MergedCopy[] = []
  await mailMerge(choices, { ...merge, columns, rows: [['2', 'Nobody']] }, job, copy =>
    copies.push(copy)
  )
  const copy = new Doc()
  await copy.open(copies[0].bytes)
  assert.deepEqual([(await valuesByName(copy)).get('month'), copies[0].leftOut], ['2', ['who']])
})

test('an import leaves the locked fields of a signed form alone', async () => {
  const form = await formOf([
    { name: 'sum', flags: FIELD_FLAGS.READONLY, value: '5' },
    { name: 'note' }
  ])
  form.info!.signatureCount = 1
  host.files.set('late.json', encode('{"sum": "500", "note": "Paid"}'))
  await importFile(form, 'late.json')
  assert.deepEqual(await storedIn(form), ['5', 'Paid'])
  assert.match(notice(), /^Filled 1 field .* 1 read-only field/)
})

for (const [signatureCount, sum] of [
  [0, '500'],
  [1, '5']
] as const)
  test(`a merge ${signatureCount ? 'spares' : 'fills'} read-only fields with ${signatureCount} signatures`, async () => {
    const form = await formOf([
      { name: 'sum', flags: FIELD_FLAGS.READONLY, value: '5' },
      { name: 'note' }
    ])
    form.info!.signatureCount = signatureCount
    const columns = new Map(Object.entries({ sum: 0, note: 1 }))
    const copy = new Doc()
    await mailMerge(form, { ...merge, columns, rows: [['500', 'Paid']] }, job, ({ bytes }) =>
      copy.open(bytes)
    )
    assert.deepEqual(await storedIn(copy), [sum, 'Paid'])
  })

/** One text field, whose appearance stream says "Old". */
async function fieldOf(entries: string, formEntries = ''): Promise<Doc> {
  const fonts = '<</Font<</Helv<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>'
  const form = new Doc()
  await form.open(
    fileOf([
      `<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]/DR${fonts}${formEntries}>>>>`,
      '<</Type/Pages/Kids[3 0 R]/Count 1>>',
      '<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 300]/Annots[4 0 R]>>',
      `<</Subtype/Widget/FT/Tx/T(a)/F 4/DA(/Helv 12 Tf 0 g)/AP<</N 5 0 R>>${entries}>>`,
      stream('BT /Helv 12 Tf 2 5 Td (Old) Tj ET', `/Subtype/Form/BBox[0 0 99 20]/Resources${fonts}`)
    ])
  )
  return form
}

test('flattening keeps the formats of a NeedAppearances form', needs('pdftotext'), async () => {
  const format = '/AA<</F<</S/JavaScript/JS(AFPercent_Format(0, 0);)>>>>'
  const form = await fieldOf(`/Rect[9 9 108 29]/V(0.15)${format}`, '/NeedAppearances true')
  await flattenForm(form)
  assert.equal(judge('pdftotext', await form.saveBytes(), '-').trim(), '15%')
})

test('Undo gives a field its rich text back', needs('qpdf'), async () => {
  const form = await fieldOf('/Rect[9 9 108 29]/Ff 33554432/V(Old)/RV(<b>Old</b>)')
  const isRich = async () => judge('qpdf', '--json', await form.saveBytes()).includes('<b>Old</b>')
  await fillFields(form, new Map([['a', 'New']]))
  await form.undo()
  assert.equal(await isRich(), true)
  await form.redo()
  assert.equal(await isRich(), false)
})

test('a field that is lower than its letters gets smaller ones', needs('qpdf'), async () => {
  const form = await fieldOf('/Rect[9 9 108 13]')
  await fillFields(form, new Map([['a', 'New']]))
  const file = judge('qpdf', '--qdf', await form.saveBytes(), '-')
  assert.deepEqual(file.match(/[\d.]+(?= Tf(?! 0 g))/g), ['5'])
})

test('a click chooses its own button, and the answer is collected as the form names it', async () => {
  const button = (parent: number, state: string) =>
    `<</Subtype/Widget/Parent ${parent} 0 R/Rect[9 9 29 29]/AS/Off/AP<</N<</${state} 9 0 R/Off 9 0 R>>>>>>`
  const form = fileOf([
    '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R 7 0 R]>>>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 300]/Annots[5 0 R 6 0 R 8 0 R]>>',
    // The second button's state is the first one's answer.
    '<</FT/Btn/Ff 49152/T(persons)/Opt[(1)(2)]/Kids[5 0 R 6 0 R]>>',
    button(4, '0'),
    button(4, '1'),
    '<</FT/Btn/T(news)/Opt[(Please)]/Kids[8 0 R]>>',
    button(7, '0')
  ])
  const clicked = new Doc()
  await clicked.open(form)
  await toggle(clicked, 'persons', '1')
  await toggle(clicked, 'news', '0')
  host.files.set('/clicked.pdf', await clicked.saveBytes())
  const { rows } = await collectData(['/clicked.pdf'], job)
  assert.deepEqual(rows, [
    ['File', 'persons', 'news'],
    ['clicked.pdf', '2', 'Please']
  ])
  await toggle(clicked, 'news', '0')
  assert.equal((await formValues(clicked)).get('news'), 'Off')
})
