import assert from 'node:assert/strict'
import { test } from 'node:test'
import { xfaField, xfaPdf } from '../../tests/xfa'
import { acroForm } from '../fields/field-tree'
import { readableFile } from '../file/document-edit'
import { toBytes } from '../file/pdf-syntax'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { xfaChange } from './xfa-changes'

const docs = await startDocuments()

/** The packets of the document after saving and opening it again, joined. */
function savedXml(): string {
  docs.open('saved', docs.get('doc').save())
  const file = readableFile(docs.get('saved'))
  const streams = file.items(acroForm(file).get('XFA')).filter(part => file.stream(part))
  return new TextDecoder().decode(toBytes(file.joined(streams)))
}
const savedData = () => /<form1>(.*)<\/form1>/s.exec(savedXml())?.[1]

const bind = (match: string, ref = '') => `<bind match="${match}" ref="${ref}"/>`
const subform = (name: string, inner: string) => `<subform name="${name}">${inner}</subform>`
const A = xfaField('A')

// The answer to `path` is "x".
const BINDINGS: [what: string, body: string, data: string, path: string, after: string][] = [
  ['a missing node', subform('S', A), '<B>1</B>', 'S[0].A[0]', '<B>1</B><S><A>x</A></S>'],
  ['a repeated row', subform('R', A), '<R/>', 'R[2].A[0]', '<R/><R/><R><A>x</A></R>'],
  [
    'subforms without data',
    subform('P', bind('none') + A) + subform('Q', bind('none') + A),
    '<A>1</A><A>2</A>',
    'Q[0].A[0]',
    '<A>1</A><A>x</A>'
  ],
  [
    'a hidden namesake',
    A.replace('<field', '<field presence="hidden"') + A,
    '',
    'A[0]',
    '<A/><A>x</A>'
  ],
  [
    'references',
    subform('S', bind('dataRef', '$record.list.item[*]') + xfaField('A', bind('dataRef', '$.id'))),
    '<list><item id="1"/><item id="2"/></list>',
    'S[1].A[0]',
    '<list><item id="1"/><item id="x"/></list>'
  ],
  [
    'a global field',
    subform('S', xfaField('A', bind('global'))),
    '<T><A>1</A></T>',
    'S[0].A[0]',
    '<T><A>x</A></T>'
  ],
  ['rich text', xfaField('Größe'), '<Größe><body/></Größe>', 'Größe[0]', '<Größe>x</Größe>']
]

for (const [what, body, data, path, after] of BINDINGS)
  test(`an answer finds its place in the data: ${what}`, () => {
    docs.open('doc', xfaPdf(body, { data }))
    OPS.setXfaAnswers(docs, 'doc', [{ path: `form1[0].${path}`, value: 'x', touched: true }])
    assert.equal(savedData(), after)
  })

test('untouched answers complete the data, and change nothing that it has', () => {
  docs.open('doc', xfaPdf(A + xfaField('B'), { data: '<A>1.50</A>' }))
  const answers = ['A', 'B'].map(path => ({ path, value: '1.5', touched: false }))
  OPS.setXfaAnswers(docs, 'doc', answers)
  assert.equal(savedData(), '<A>1.50</A><B>1.5</B>')
  const { length } = docs.get('doc').written()
  OPS.setXfaAnswers(docs, 'doc', answers)
  assert.equal(docs.get('doc').written().length, length)
})

for (const single of [false, true])
  test(`a form without data gets some, in ${single ? 'its one stream' : 'a packet'}`, () => {
    docs.open('doc', xfaPdf(A, { single }))
    for (const value of ['first', '<$& 李>'])
      OPS.setXfaAnswers(docs, 'doc', [{ path: 'A', value, touched: true }])
    assert.match(
      savedXml(),
      /<\/template>\s*<xfa:datasets [^>]*><xfa:data><form1><A>&lt;\$&amp; 李&gt;<\/A><\/form1><\/xfa:data><\/xfa:datasets>\s*<\/xdp:xdp\n>$/
    )
  })

test('an ordinary form that carries XFA gets the template’s words for a check box', () => {
  const items = '<items><text>yes</text><text>no</text></items>'
  const name = 'form1[0].#subform[0].A[0]'
  const widget = `/FT/Btn/T(${name})/AS/Off/AP<</N<</1 5 0 R>>>>`
  docs.open('doc', xfaPdf(`<subform>${xfaField('A', items)}</subform>`, { data: '', widget }))
  const saved = ['1', 'Off'].map(state => {
    OPS.fillFields(docs, 'doc', new Map([[name, state]]))
    OPS.copyAnswersToXfa(docs, 'doc', [name])
    return savedData()
  })
  assert.deepEqual(saved, ['<A>yes</A>', '<A>no</A>'])
})

test('new fields and new names end the XFA that comes with an ordinary form, for it has no such fields', () => {
  const formType = (change: () => unknown) => {
    docs.open('doc', xfaPdf(A, { data: '', widget: '/FT/Tx/T(A)' }))
    change()
    return OPS.info(docs, 'doc').formType
  }
  const rename = () => OPS.changeFields(docs, 'doc', new Map([['A', { name: 'B' }]]))
  const move = () => OPS.changeFields(docs, 'doc', new Map([['A', { tooltip: 'B' }]]))
  const copy = () => OPS.duplicatePages(docs, 'doc', [0])
  assert.deepEqual([rename, copy, move].map(formType), [1, 1, 3])
})

/** As iText writes a form that it has filled in. */
const rewritten = A.replace('<font size="10pt" typeface="Arial"/>', () => {
  return '<font typeface="Arial" size="10pt"></font><!-- by another program -->'
})

const LATER: [body: string, data: string, change: string][] = [
  [rewritten, '<A>1</A><A/>', 'upkeep'],
  [rewritten, '<A>1</A><A>new</A>', 'answers'],
  [rewritten.replace('10pt', '1pt'), '<A>1</A><A/>', 'form'],
  [A, '<A>1</A><A>new</A><B/>', 'answers'],
  [A, '<A>2</A><A/>', 'signedAnswers'],
  [A, '', 'signedAnswers'],
  [A + A, '<A>1</A><A/>', 'form']
]

for (const [body, data, change] of LATER)
  test(`after a signature, the data "${data}" counts as ${change}${body === A ? '' : ', in a form written anew'}`, () => {
    docs.open('signed', xfaPdf(A, { data: '<A>1</A><A/>' }))
    docs.open('doc', xfaPdf(body, { data }))
    assert.equal(xfaChange(readableFile(docs.get('signed')), readableFile(docs.get('doc'))), change)
  })
