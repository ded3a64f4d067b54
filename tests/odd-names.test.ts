// A file that names everything as the members that every JavaScript object has.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { OPS } from '../engine/ops'
import { startDocuments } from '../engine/testing'
import { toMarkdown } from '../page/convert/export/writers/markdown'
import { unpack } from '../page/convert/layout/unpack'
import { groupBlocks } from '../page/edit/blocks/grouping'
import { fileOf, stream } from './raw-pdf'

const NAMES = ['constructor', '__proto__', 'toString', 'hasOwnProperty']
const each = (write: (name: string, i: number) => string) => NAMES.map(write).join('\n')
const [WIDGETS, NOTES, TAGS] = [7, 11, 15]

/** Each is an operator, a resource, a blend mode, a field, a kind of annotation, a tag and a place. */
const content = each(
  (name, i) => `/${name} <</MCID ${i}>> BDC q ${name} /${name} gs /${name} cs 0 sc /${name} ri
    BT /${name} 12 Tf 72 ${700 - 40 * i} Td (Line ${i}) Tj ET Q EMC
    q 20 0 0 20 300 ${700 - 40 * i} cm /${name} Do Q`
)
const resources = `<</Font<<${each(name => `/${name} 5 0 R`)}>>/XObject<<${each(name => `/${name} 6 0 R`)}>>
  /ExtGState<<${each(name => `/${name}<</BM/${name}>>`)}>>/ColorSpace<<${each(name => `/${name}/DeviceGray`)}>>>>`
const FILE = fileOf([
  `<</Type/Catalog/Pages 2 0 R/PageMode/toString/OpenAction[3 0 R/constructor]
    /AcroForm<</Fields[${each((_, i) => `${WIDGETS + i} 0 R`)}]/DR ${resources}${each(name => `/${name} 1`)}>>
    /Names<</Dests<</Names[${each(name => `(${name})[3 0 R/${name}]`)}]>>>>
    /StructTreeRoot<</K[${each((_, i) => `${TAGS + i} 0 R`)}]>>>>`,
  '<</Type/Pages/Kids[3 0 R]/Count 1>>',
  `<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Contents 4 0 R/Resources ${resources}
    /Annots[${each((_, i) => `${WIDGETS + i} 0 R ${NOTES + i} 0 R`)}]/Group<</S/Transparency/CS/constructor>>>>`,
  stream(content),
  '<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/constructor>>',
  stream('0 g 0 0 1 1 re f', '/Type/XObject/Subtype/Form/BBox[0 0 1 1]'),
  ...NAMES.map(
    (name, i) => `<</Type/Annot/Subtype/Widget/FT/Tx/T(${name})/DA(/${name} 12 Tf 0 g)
      /Rect[72 ${400 - 30 * i} 300 ${420 - 30 * i}]/P 3 0 R>>`
  ),
  ...NAMES.map(
    (name, i) => `<</Type/Annot/Subtype/${name}/Rect[400 ${40 * i} 420 ${40 * i + 20}]>>`
  ),
  ...NAMES.map((name, i) => `<</Type/StructElem/S/${name}/Pg 3 0 R/K ${i}>>`)
])

const docs = await startDocuments()

async function markdownOf(id: string): Promise<string> {
  const source = await OPS.pageSource(docs, id, 0, { answers: true })
  return toMarkdown([unpack(source)]).join('')
}

const STEPS: [what: string, run: () => unknown][] = [
  ['arranged', () => OPS.arrangeObjects(docs, 'a', 0, [0], 'front')],
  [
    'edited',
    () => {
      const blocks = groupBlocks(OPS.objects(docs, 'a', 0))
      const block = blocks.find(({ text }) => text === 'Line 1')!
      return OPS.rewriteBlock(docs, 'a', 0, block, { runs: [{ text: 'Changed' }] })
    }
  ],
  ['filled in', () => OPS.fillFields(docs, 'a', new Map(NAMES.map(name => [name, `my ${name}`])))],
  ['turned grey', () => OPS.grayscale(docs, 'a')],
  ['cleaned', () => OPS.sanitize(docs, 'a', { meta: true, hiddenText: true, scripts: true })]
]

test('names that every object has are names like any other', async () => {
  docs.open('a', FILE)
  for (const [what, run] of STEPS) await assert.doesNotReject(async () => run(), what)
  const saved = await OPS.save(docs, 'a')
  docs.open('b', saved)
  const text = await markdownOf('b')
  for (const words of ['Line 0', 'Changed', 'Line 2', 'Line 3', ...NAMES.map(name => `my ${name}`)])
    assert.ok(text.replaceAll('\\', '').includes(words), `${words} in ${text}`)
  assert.deepEqual(
    OPS.namedDests(docs, 'b').map(({ name }) => name),
    NAMES.toSorted()
  )
})
