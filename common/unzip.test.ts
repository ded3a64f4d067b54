import assert from 'node:assert/strict'
import { test } from 'node:test'
import { zipSync } from 'fflate'
import { TooLarge, unzip } from './unzip'

const MB = 1_000_000
const archive = () =>
  zipSync({ 'a.xml': new Uint8Array(MB).fill(7), b: [new Uint8Array(5), { level: 0 }] })

test('the wanted files come out whole', () => {
  const files = unzip(archive(), () => true, 2 * MB)
  assert.deepEqual(
    Array.from(files, ([name, { length }]) => [name, length]),
    [
      ['a.xml', MB],
      ['b', 5]
    ]
  )
  assert.deepEqual([...unzip(archive(), name => name === 'b', 9).keys()], ['b'])
})

test('what unpacks to more than the limit is refused, whatever its headers say', () => {
  const bomb = archive()
  const entry = Buffer.from(bomb).indexOf('PK\x01\x02')
  new DataView(bomb.buffer).setUint32(entry + 24, 100, true)
  assert.throws(() => unzip(bomb, () => true, MB / 2), TooLarge)
})
