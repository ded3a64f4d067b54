/*
 * Checks page labels in small PDFs built by the tests, seen in three ways: as ranges, as the label
 * of each page and through qpdf. The first test writes labels and takes them away again, the
 * second reads a number tree whose entries are out of order or beyond the pages.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { judge, needs } from '../../tests/judges'
import { fileOf } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { LabelRange } from './page-labels'

const docs = await startDocuments()
const COUNT = 7

test('page labels are written, read again and shown, also by others', needs('qpdf'), () => {
  const kids = Array.from({ length: COUNT }, (_, i) => `${i + 3} 0 R`)
  docs.open(
    'a',
    fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      `<</Type/Pages/Count ${COUNT}/Kids[${kids.join(' ')}]/MediaBox[0 0 200 300]>>`,
      ...kids.map(() => '<</Type/Page/Parent 2 0 R>>')
    ])
  )
  const ranges: LabelRange[] = [
    { start: 0, style: 'r', prefix: '', first: 1 },
    { start: 2, style: 'D', prefix: 'Ä-', first: 9 },
    { start: 4, style: '', prefix: 'Map', first: 1 },
    { start: 5, style: 'A', prefix: '', first: 26 }
  ]
  // Given in reverse, to show that `start` settles the order and not the list.
  OPS.setPageLabels(docs, 'a', ranges.toReversed())
  assert.deepEqual(OPS.pageLabels(docs, 'a'), ranges)
  const labels = () =>
    docs
      .get('a')
      .info()
      .pages.map(({ label }) => label)
  // The range at 2 counts 9, 10; an empty style leaves the prefix alone; letters go on from Z, the
  // 26th, to AA.
  assert.deepEqual(labels(), ['i', 'ii', 'Ä-9', 'Ä-10', 'Map', 'Z', 'AA'])
  const told = JSON.parse(judge('qpdf', '--json=2', '--json-key=pagelabels', OPS.save(docs, 'a')))
  assert.equal(told.pagelabels[1].label['/P'], 'u:Ä-')

  OPS.setPageLabels(docs, 'a', [])
  assert.deepEqual([OPS.pageLabels(docs, 'a'), labels().at(-1)], [[], String(COUNT)])
})

test('ranges that label no page are left out, and the others are in order', () => {
  // With two pages, -1 and 9 lie outside, and 1 is listed before 0.
  const labels = '<</Nums[1<</S/D>>0<</S/r>>-1<</S/A>>9<</S/D>>]>>'
  docs.open(
    'a',
    fileOf([
      `<</Type/Catalog/Pages 2 0 R/PageLabels ${labels}>>`,
      '<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 200 300]>>',
      '<</Type/Page/Parent 2 0 R>>',
      '<</Type/Page/Parent 2 0 R>>'
    ])
  )
  const ranges = OPS.pageLabels(docs, 'a').map(({ start, style }) => `${start} ${style}`)
  assert.deepEqual(ranges, ['0 r', '1 D'])
})
