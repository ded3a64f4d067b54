// What each choice takes out of a file, and what it leaves.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { judgeBytes, needs } from '../../tests/judges'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { SlimChoices } from './slimming'

const docs = await startDocuments()

const SCRIPT = '<</S/JavaScript/JS(SCRIPT)>>'
const file = (name: string) => `<</Type/Filespec/F(${name})/EF<</F 9 0 R>>>>`
const annot = (entries: string) => `<</Type/Annot/Rect[0 0 9 9]${entries}>>`

const FILE = fileOf([
  `<</Type/Catalog/Pages 2 0 R/OpenAction[3 0 R/FitH 7]/Outlines 5 0 R/Metadata 7 0 R/AA<</WC ${SCRIPT}>>
    /AcroForm<</Fields[8 0 R]>>/Names<</JavaScript<</Names[(a) ${SCRIPT}]>>/EmbeddedFiles<</Names[(a) ${file('FILE')}]>>>>>>`,
  '<</Type/Pages/Count 1/Kids[3 0 R]>>',
  `<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 4 0 R/Thumb 10 0 R/AF[${file('FILE')}]/PieceInfo<</X<</Private(PRIVATE)>>>>
    /AA<</O ${SCRIPT}/C<</S/URI/URI(ACTION)>>>>
    /Annots[8 0 R ${annot('/Subtype/Link/A<</S/URI/URI(LINK)>>')}${annot(`/Subtype/FileAttachment/FS ${file('FILE')}`)}${annot('/Subtype/Text/Contents(NOTE)')}]>>`,
  stream('0 0 9 9 re f'),
  '<</Type/Outlines/First 6 0 R/Last 6 0 R/Count 1>>',
  '<</Title(BOOKMARK)/Parent 5 0 R/Dest[3 0 R/Fit]>>',
  stream('XMP', '/Type/Metadata/Subtype/XML'),
  annot(`/Subtype/Widget/FT/Tx/T(FIELD)/AA<</C ${SCRIPT}>>`),
  stream('FILE', '/Type/EmbeddedFile'),
  stream('THUMB', '/Width 1/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8'),
  '(UNUSED)'
])

const WORDS =
  'SCRIPT ACTION OpenAction LINK FILE NOTE BOOKMARK FIELD XMP PRIVATE THUMB UNUSED'.split(' ')

const GONE: Record<keyof SlimChoices, string[]> = {
  unused: ['UNUSED'],
  thumbs: ['THUMB'],
  scripts: ['SCRIPT'],
  metadata: ['XMP', 'PRIVATE'],
  bookmarks: ['BOOKMARK'],
  links: ['LINK'],
  attachments: ['FILE']
}

const none = Object.fromEntries(
  Object.keys(GONE).map(kind => [kind, false])
) as unknown as SlimChoices

for (const [kind, words] of Object.entries(GONE))
  test(`"${kind}" takes away ${words.join(' and ')}, and nothing else`, needs('qpdf'), async () => {
    docs.open('a', FILE)
    await OPS.slimDown(docs, 'a', { ...none, [kind]: true })
    const saved = judgeBytes('qpdf', '--qdf', '--no-original-object-ids', docs.get('a').save(), '-')
    // A changed file is saved without what nothing leads to.
    const expected = WORDS.filter(word => !words.includes(word) && word !== 'UNUSED')
    assert.deepEqual(
      WORDS.filter(word => saved.includes(word)),
      expected
    )
  })

test('the report accounts for every byte', async () => {
  docs.open('a', FILE)
  const { total, parts } = await OPS.spaceReport(docs, 'a', {})
  assert.equal(total, FILE.length)
  assert.equal(
    parts.reduce((sum, { bytes }) => sum + bytes, 0),
    total
  )
  assert.deepEqual(
    parts.map(({ kind }) => kind),
    ['rest', 'metadata', 'attachments', 'content']
  )
})
