import assert from 'node:assert/strict'
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { addressedFile, addressHandlers, isTemp } from './addresses'
import { testFolder } from './testing'

const userData = join(testFolder(), 'userData')

const PLACES: [string, boolean][] = [
  ['temp/a.pdf', true],
  ['temp/in/a.pdf', true],
  ['temp', false],
  ['temp-2/a.pdf', false],
  ['temp/../a.pdf', false]
]
for (const [path, inside] of PLACES)
  test(`${path} is ${inside ? '' : 'not '}a temporary file`, () =>
    assert.equal(isTemp(`${userData}/${path}`), inside))

test('a downloaded font is found, whatever the capitals of its language', () => {
  process.env.VELLUMORA_NO_SYSTEM_CJK = '1'
  assert.equal(addressHandlers.cjkFont('kr'), false)
  const font = join(userData, 'fonts/cjk/NotoSansKR-Regular.otf')
  mkdirSync(dirname(font), { recursive: true })
  writeFileSync(font, '')
  assert.equal(addressHandlers.cjkFont('kr'), true)
  assert.equal(addressedFile('data', 'fonts%2Fcjk%2FNotoSansKR-Regular.otf'), font)
  assert.equal(addressedFile('temp', 'fonts/cjk/NotoSansKR-Regular.otf'), null)
})
