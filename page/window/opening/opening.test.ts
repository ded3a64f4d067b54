import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { PERM } from '../../../common/permissions'
import { startPage } from '../../../tests/page'
import '../../../tests/gestures'
import { toBytes, toText } from '../../../engine/file/pdf-syntax'
import { makePdf } from '../../../tests/pdf'
import { fileOf, stream } from '../../../tests/raw-pdf'
import { app } from '../../core/app'
import { Doc } from '../../core/document/doc'
import { messagesOf } from '../../core/document/messages'
import { defaultSettings } from '../../core/settings'
import { deleteFields } from '../../forms/fields/new-fields'
import { registerTool, setTool } from '../../viewer/tools/tools'
import { checkOpened } from './checks'
import './hooks'

const { bridge } = startPage()
const fonts = new Set<string>()
bridge.cjkFont = async code => fonts.has(code)

beforeEach(() => {
  app.settings = { ...defaultSettings }
})

interface Parts {
  catalog?: string
  page?: string
  content?: string
  /** Numbered from 5. */
  objects?: string[]
}

async function open({ catalog = '', page = '', content = '', objects = [] }: Parts): Promise<Doc> {
  const doc = new Doc()
  await doc.open(
    fileOf([
      `<</Type/Catalog/Pages 2 0 R${catalog}>>`,
      '<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 200 300]>>',
      `<</Type/Page/Parent 2 0 R/Contents 4 0 R${page}>>`,
      stream(content),
      ...objects
    ])
  )
  return doc
}
const messages = async (parts: Parts) => {
  const doc = await open(parts)
  await checkOpened(doc)
  return messagesOf(doc).map(({ id, text }) => `${id}: ${text}`)
}

const claim = (xmp: string): Parts => ({ catalog: '/Metadata 5 0 R', objects: [stream(xmp)] })
const ATTRIBUTES = claim('<rdf:Description pdfaid:part="2" pdfaid:conformance=\'b\'/>')
const IMAGE =
  '/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray'
const picture = (content: string): Parts => ({
  page: '/Resources<</XObject<</I 5 0 R>>/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>>>',
  content,
  objects: [stream('x', IMAGE)]
})
const field = (entries: string) => `<</Type/Annot/Subtype/Widget/Rect[0 0 9 9]/P 3 0 R${entries}>>`
const JAPANESE: Parts = {
  page: '/Resources<</Font<</F 5 0 R>>>>',
  content: 'BT /F 20 Tf 20 100 Td <82a0> Tj ET',
  objects: [
    '<</Type/Font/Subtype/Type0/BaseFont/Gothic/Encoding/90ms-RKSJ-H/DescendantFonts[6 0 R]>>',
    '<</Type/Font/Subtype/CIDFontType2/BaseFont/Gothic/CIDSystemInfo<</Registry(Adobe)/Ordering(Japan1)/Supplement 2>>/FontDescriptor 7 0 R>>',
    '<</Type/FontDescriptor/FontName/Gothic/Flags 4>>'
  ]
}

const CASES: [name: string, Parts, RegExp | null][] = [
  ['an archival file', ATTRIBUTES, /^pdfa: .*PDF\/A-2B,.* open read-only/],
  ['a claim in elements', claim('<pdfaid:part> 4 </pdfaid:part>'), /^pdfa: .*PDF\/A-4,/],
  ['a scanned page', picture('200 0 0 300 0 0 cm /I Do'), /^scan: /],
  ['a small picture', picture('90 0 0 90 0 0 cm /I Do'), null],
  ['a picture under text', picture('q 200 0 0 300 0 0 cm /I Do Q BT /F 9 Tf (a) Tj ET'), null],
  [
    'a form',
    {
      catalog: '/AcroForm<</Fields[5 0 R 6 0 R 7 0 R]>>',
      page: '/Annots[5 0 R 6 0 R 7 0 R]',
      objects: [
        field('/FT/Tx/T(a)'),
        field('/FT/Tx/T(b)/Ff 1'),
        field(`/FT/Btn/T(c)/Ff ${1 << 16}`)
      ]
    },
    /^form: This PDF is a form with 1 field to fill in\.$/
  ],
  ['a 3D model', { page: '/Annots[<</Type/Annot/Subtype/3D/Rect[0 0 9 9]>>]' }, /^media: /],
  ['Japanese text without its font', JAPANESE, /^cjk: Some text in this PDF is in Japanese/]
]

for (const [name, parts, expected] of CASES)
  test(`${name} gets ${expected ? 'its' : 'no'} message`, async () => {
    const found = await messages(parts)
    assert.equal(found.length, expected ? 1 : 0, found.join('\n'))
    if (expected) assert.match(found[0]!, expected)
  })

const PAGES = toText(
  fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 9 9]>>',
    '<</Type/Page/Parent 2 0 R>>',
    '<</Type/Page/Parent 2 0 R>>'
  ])
)
const INCOMPLETE: [name: string, file: string, expected: string][] = [
  ['whole', PAGES, ''],
  ['cut off', PAGES.slice(0, PAGES.indexOf('4 0 obj')), 'The end of this file is missing'],
  ['without a page', PAGES.replace('4 0 R]', '9 0 R]'), 'some of its pages are missing'],
  [
    'without an object',
    PAGES.replace('/Pages 2', '/Lang 9 0 R/Pages 2'),
    'parts of it are missing'
  ],
  ['with a wrong offset only', PAGES.replace(/startxref\n\d+/, 'startxref\n1'), '']
]

for (const [name, file, expected] of INCOMPLETE)
  test(`a file ${name} ${expected ? 'says so' : 'opens without a word'}`, async () => {
    const doc = new Doc()
    await doc.open(toBytes(file))
    await checkOpened(doc)
    const [text = ''] = messagesOf(doc).map(message => message.text)
    assert.equal(text.includes(expected) && !!text, !!expected)
  })

test('a font on this computer shows the text, so nothing is said', async () => {
  fonts.add('JP')
  assert.deepEqual(await messages(JAPANESE), [])
  fonts.clear()
})

test('an archival file is changed only after a question, which comes once', async () => {
  const doc = await open(ATTRIBUTES)
  await checkOpened(doc)
  const change = () => doc.change('Change', async () => {}, [])
  const answer = async (yes: boolean) => {
    while (!app.dialogs.length) await new Promise(setImmediate)
    app.closeDialog(app.dialogs[0]!, yes)
  }
  await Promise.all([assert.rejects(change()), answer(false)])
  assert.deepEqual([doc.canUndo, messagesOf(doc).length], [false, 1])
  await Promise.all([change(), answer(true)])
  await change()
  assert.deepEqual([doc.undoStack.length, messagesOf(doc).length], [2, 0])
})

test('without the message bar an archival file is still locked, and nothing else is said', async () => {
  app.settings.messageBar = false
  const doc = await open({ ...ATTRIBUTES, page: '/Annots[<</Subtype/3D/Rect[0 0 9 9]>>]' })
  await checkOpened(doc)
  assert.deepEqual([doc.locked, messagesOf(doc).length], ['pdfa', 1])
  app.settings.pdfaReadOnly = false
  assert.deepEqual(await messages(ATTRIBUTES), [])
})

test('the limits of a protected file are named', async () => {
  const limits = async (permissions: number) => {
    const doc = await open({})
    Object.assign(doc.info!, { encrypted: true, ownerUnlocked: false, permissions })
    Object.assign(doc.info!, { securityRevision: 6 })
    await checkOpened(doc)
    const text = messagesOf(doc)[0]?.text
    await doc.refreshInfo()
    doc.touch()
    assert.deepEqual(messagesOf(doc), [], 'the message goes with the protection')
    return text?.replace('The author of this PDF does not allow ', '')
  }
  assert.equal(await limits(PERM.modify | PERM.annotate), 'printing or copying text.')
  assert.equal(await limits(PERM.annotate), 'printing, copying text or changes.')
  assert.equal(await limits(-1), undefined)
})

test('the message on a form counts the fields that are left', async () => {
  const doc = await open({
    catalog: '/AcroForm<</Fields[5 0 R 6 0 R]>>',
    page: '/Annots[5 0 R 6 0 R]',
    objects: [field('/FT/Tx/T(a)'), field('/FT/Tx/T(b)')]
  })
  await checkOpened(doc)
  const says = async (expected: RegExp | undefined) => {
    const isSo = () => {
      const text = messagesOf(doc)[0]?.text
      return expected ? expected.test(text ?? '') : !text
    }
    while (!isSo()) await new Promise(resolve => setTimeout(resolve, 5))
  }
  await says(/with 2 fields/)
  const [first, second] = await doc.engine.call('fields', doc.id)
  await deleteFields(doc, 0, [first!.id])
  await says(/with 1 field /)
  await deleteFields(doc, 0, [second!.id])
  await says(undefined)
})

test('the old XFA part of an ordinary form goes, and comes back with Undo', async () => {
  const doc = await open({
    catalog: '/AcroForm<</Fields[6 0 R]/XFA 5 0 R>>',
    page: '/Annots[6 0 R]',
    objects: [stream('<xdp/>'), field('/FT/Tx/T(a)')]
  })
  await checkOpened(doc)
  const [message] = messagesOf(doc)
  assert.deepEqual([doc.info?.formType, message?.id], [3, 'xfa'])
  await message!.actions[0]!.run()
  assert.deepEqual([doc.info?.formType, messagesOf(doc)], [1, []])
  await doc.undo()
  assert.equal(doc.info?.formType, 3)
})

test('a document opens for reading while the last one is being edited', async () => {
  registerTool({ id: 'editing', label: 'Edit', bar: true })
  setTool('editing')
  const doc = await app.openBytes(await makePdf([{}]), 'a.pdf')
  assert.equal(app.ui.tool, 'select')
  await app.closeDoc(doc!, false)
})
