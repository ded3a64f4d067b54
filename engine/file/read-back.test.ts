// What is written counts only once it has been read back.
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { fileOf } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { openHost } from '../testing'
import { toBytes, toText } from './pdf-syntax'
import { pageFacts, readBack } from './read-back'

const host = await openHost()
after(() => host.closeAll())

const FILE = fileOf([
  '<</Type/Catalog/Pages 2 0 R>>',
  '<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 99 99]>>',
  '<</Type/Page/Parent 2 0 R/Annots[<</Type/Annot/Subtype/Square/Rect[1 1 9 9]>>]>>',
  '<</Type/Page/Parent 2 0 R>>'
]) as Uint8Array<ArrayBuffer>
const changed = (from: string, to: string) =>
  toBytes(toText(FILE).replace(from, to.padEnd(from.length)))

const LOSSES: [lost: string, written: Uint8Array<ArrayBuffer>][] = [
  ['its end', FILE.slice(0, -40)],
  ['a page', changed('3 0 R 4 0 R]', '3 0 R]')],
  ['a page that is still listed', changed('4 0 obj', '9 0 obj')],
  ['a comment', changed('/Annots[<<', '/Notes[<<')]
]

for (const [lost, written] of LOSSES)
  test(`a result without ${lost} gives way to the next one, or fails`, () => {
    host.open('a', FILE)
    const expected = pageFacts(host, host.docPtr('a'))
    const save = (...ways: Uint8Array<ArrayBuffer>[]) =>
      readBack(
        host,
        '',
        expected,
        ways.map(way => () => way)
      )
    assert.equal(save(written, FILE), FILE)
    assert.throws(() => save(written), { code: 'unreadable' })
  })

test('a recovery copy is written even if nothing checks it', () => {
  host.open('a', FILE)
  OPS.rotatePages(host, 'a', [0], 1)
  assert.equal(host.open('a', host.save('a', { unchecked: true })).pages[0].rot, 1)
})
