import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { fileOf } from '../../tests/raw-pdf'
import { readableFile } from '../file/document-edit'
import { Ref } from '../file/pdf-syntax'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import { dictAt, textOf } from './field-tree'

const docs = await startDocuments()
after(() => docs.closeAll())

const SCRIPT = '/S/JavaScript/JS(getField\\("net"\\).value)'

test('scripts of the document, bookmarks and links follow a renamed field', () => {
  const form = fileOf([
    `<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>/OpenAction<<${SCRIPT}>>/Outlines 5 0 R/Names<</JavaScript<</Names[(a)<<${SCRIPT}>>(b)7 0 R]>>>>>>`,
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Annots[4 0 R<</Subtype/Link/Rect[0 0 9 9]/A<</S/ResetForm/Fields[(net)]>>>>]>>',
    '<</Subtype/Widget/Rect[20 20 80 40]/FT/Tx/T(net)>>',
    '<</First 6 0 R/Last 6 0 R/Count 1>>',
    '<</Parent 5 0 R/Title(Hide)/A<</S/Hide/T(net)>>>>',
    `<<${SCRIPT}>>`
  ])
  docs.open('doc', form)
  OPS.changeFields(docs, 'doc', new Map([['net', { name: 'sum' }]]))
  const file = readableFile(docs.get('doc'))
  const { catalog } = file
  const [, first, , second] = file.list(
    file.dict(file.dict(catalog.get('Names')).get('JavaScript')).get('Names')
  )
  const scripts = [catalog.get('OpenAction'), first, second].map(one => file.dict(one).get('JS'))
  const link = file.list(dictAt(file, 3).get('Annots'))[1]
  const reset = file.list(file.dict(file.dict(link).get('A')).get('Fields'))
  const hidden = file.items(file.dict(file.dict(new Ref(6)).get('A')).get('T'))
  assert.deepEqual(
    [...scripts, ...reset, ...hidden].map(value => textOf(file, value)),
    [...Array(3).fill('getField("sum").value'), 'sum', 'sum']
  )
})
