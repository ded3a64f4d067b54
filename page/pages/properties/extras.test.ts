import '../../window/file-hooks'
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PERM } from '../../../common/permissions'
import { toBytes, toText } from '../../../engine/file/pdf-syntax'
import { findFont } from '../../../engine/testing'
import { judge, judgeBytes, needs } from '../../../tests/judges'
import { startPage } from '../../../tests/page'
import { fileOf, stream } from '../../../tests/raw-pdf'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { readExtras, saveXmp, writeDescription, writeExtras } from './extras'
import { allowedUses, readFonts } from './facts'

const host = startPage()
await app.init()

const XMP = '<x:xmpmeta>Grüße</x:xmpmeta>'
const WITHOUT_INFO = fileOf([
  '<</Type/Catalog/Pages 2 0 R/Lang(de)/Metadata 4 0 R/ViewerPreferences<</FitWindow true>>>>',
  '<</Type/Pages/Count 1/Kids[3 0 R]>>',
  '<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 6 0 R/Resources<</XObject<</X 7 0 R>>>>>>',
  stream(toText(new TextEncoder().encode(XMP)), '/Type/Metadata/Subtype/XML'),
  '<</Title(Old)/Case#20no(7)/Gone(x)/Gr#C3#B6#C3#9Fe<FEFF03A9>/Copies 3/Kind/Draft>>',
  stream('/X Do'),
  stream(
    'BT /F 9 Tf (a) Tj ET',
    '/Subtype/Form/BBox[0 0 99 99]/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>>>'
  )
])
const FILE = toBytes(toText(WITHOUT_INFO).replace('/Root', '/Info 5 0 R/Root'))
const CUSTOM = Object.entries({ 'Case no': '7', Gone: 'x', Größe: 'Ω' })

const open = async (bytes: Uint8Array, password?: string) =>
  (await app.openBytes(bytes.slice(), 'a.pdf', '/in/a.pdf', password))!
const saved = (doc: Doc) => doc.engine.call('save', doc.id)

for (const password of ['', 'secret'])
  test(`only what was changed is written, password "${password}"`, needs('qpdf'), async () => {
    const encrypt = ['--encrypt', password, password, '256', '--']
    const doc = await open(password ? judgeBytes('qpdf', ...encrypt, FILE, '-') : FILE, password)
    const before = { custom: new Map(CUSTOM), lang: 'de', direction: 'L2R', xmp: XMP }
    assert.deepEqual(await readExtras(doc), before)

    const typed = { 'Case no': '7', Größe: '大', ' a b/c ': 'new', Title: 'Wrong' }
    await writeExtras(doc, { custom: new Map(Object.entries(typed)), lang: ' ', direction: 'R2L' })
    const bytes = await saved(doc)
    assert.equal(toText(bytes).includes('/Encrypt'), !!password)
    const objects = judge('qpdf', '--json', `--password=${password}`, bytes).replace(/\s+/g, ' ')
    for (const entry of [
      '"/Title": "u:Old"',
      '"/Case no": "u:7"',
      '"/Größe": "u:大"',
      '"/a_b_c": "u:new"',
      '"/Copies": 3',
      '"/Kind": "/Draft"',
      '"/Direction": "/R2L", "/FitWindow": true'
    ])
      assert.ok(objects.includes(entry), entry)
    assert.doesNotMatch(objects, /\/Gone|\/Lang/)

    await writeExtras(doc, { direction: 'L2R' })
    assert.equal((await readExtras(doc)).direction, 'L2R')
    await doc.undo()
    await doc.undo()
    assert.deepEqual(await readExtras(doc), before)
  })

test('what stays the same makes no undo step; a new title makes one', async () => {
  const doc = await open(FILE)
  await writeDescription(doc, { title: 'Old', author: '' })
  await writeExtras(doc, { custom: new Map(CUSTOM), lang: 'de', direction: 'L2R' })
  assert.equal(doc.dirty, false)
  await writeDescription(doc, { title: 'New' })
  assert.deepEqual([doc.info?.metadata.title, doc.undoLabel], ['New', 'Change properties'])
  assert.deepEqual((await readExtras(doc)).custom, new Map(CUSTOM))
  await doc.undo()
  assert.deepEqual([doc.info?.metadata.title, doc.canUndo], ['Old', false])
})

test('an entry that is not text is not written over', async () => {
  const doc = await open(FILE)
  await assert.rejects(writeExtras(doc, { custom: new Map([['Copies', 'x']]) }), /already uses/)
  assert.deepEqual([...(await readExtras(doc)).custom], CUSTOM)
})

test('a file without an information dictionary gets one', async () => {
  const doc = await open(WITHOUT_INFO)
  const custom = new Map([['Client', 'Ann']])
  await writeExtras(doc, { custom })
  assert.deepEqual((await readExtras(await open(await saved(doc)))).custom, custom)
})

test('the XMP record is saved as UTF-8', async () => {
  host.bridge.saveDialog = async () => '/out/a.xmp'
  await saveXmp(await open(FILE))
  assert.equal(new TextDecoder().decode(host.files.get('/out/a.xmp')), XMP)
})

test('fonts inside form XObjects are listed', async () => {
  const fonts = await readFonts(await open(FILE), new AbortController().signal)
  assert.deepEqual(fonts, [['Courier', 'Not embedded']])
})

test('an embedded subset is known by its tag', async () => {
  const program = toText(findFont('LiberationSans-Regular.ttf')!)
  const file = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]/Resources<</Font<</F 5 0 R>>>>>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R>>',
    stream('BT /F 9 Tf (a) Tj ET'),
    '<</Type/Font/Subtype/TrueType/BaseFont/ABCDEF+Sans/FontDescriptor<</Flags 32/FontFile2 6 0 R>>>>',
    stream(program)
  ])
  const fonts = await readFonts(await open(file), new AbortController().signal)
  assert.deepEqual(fonts, [['Sans', 'Embedded subset']])
})

test('each permission bit shows as the uses that it allows', async () => {
  const info = { ...(await open(FILE)).info!, encrypted: true, ownerUnlocked: false }
  const uses = (permissions: number) =>
    allowedUses({ ...info, securityRevision: 6, permissions }).flatMap(([use, on]) =>
      on ? use : []
    )
  assert.deepEqual(uses(PERM.print), ['Printing'])
  assert.deepEqual(uses(PERM.accessibility), ['Screen readers'])
  assert.deepEqual(uses(PERM.copy), ['Copying', 'Screen readers'])
})
