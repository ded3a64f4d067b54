import assert from 'node:assert/strict'
import { test } from 'node:test'
import { judge, judgeBytes, needs } from '../../../tests/judges'
import { barcodePdf, type CodeKind, drawCode, vcard } from './barcodes'
import { code128Values } from './symbologies'

const ASCII = String.fromCharCode(...Array.from({ length: 95 }, (_, i) => 32 + i))

const READ_BACK: [CodeKind, text: string, read?: string][] = [
  ['qr', 'Zoë 漢字 https://example.org/'],
  ['code128', ASCII],
  ['code128', '12345A9596979899'],
  ['code39', 'abcdefghijklmnopqrstuvwxyz', 'ABCDEFGHIJKLMNOPQRSTUVWXYZ'],
  ['code39', '0123456789-. $/+%'],
  ['ean13', '123-456 789012', '1234567890128'],
  ['ean13', '9780306406157'],
  ['ean13', '4006381333931']
]

for (const [kind, text, read = text] of READ_BACK)
  test(`a scanner reads ${kind} "${text.slice(0, 20)}"`, needs('pdftoppm', 'zbarimg'), async () => {
    const { bytes } = await barcodePdf(kind, text, { module: 2 })
    const picture = judgeBytes('pdftoppm', '-png', '-r', '216', bytes)
    // The file's name says nothing about its kind, so the scanner goes by its first bytes.
    assert.equal(judge('zbarimg', '-q', '--raw', '--nodbus', picture), `${read}\n`)
  })

const VALUES: [string, number[]][] = [
  ['HI345678', [104, 40, 41, 99, 34, 56, 78, 68, 106]],
  ['12345', [105, 12, 34, 100, 21, 54, 106]],
  ['AB12', [104, 33, 34, 17, 18, 19, 106]]
]

for (const [text, values] of VALUES)
  test(`Code 128 packs the digits of ${text}`, () => assert.deepEqual(code128Values(text), values))

const REFUSED: [CodeKind, string, RegExp][] = [
  ['code128', 'é', /common signs only/],
  ['code39', 'A*B', /capital letters/],
  ['ean13', '12345', /needs 12 digits/],
  ['ean13', '1234567890127', /right check digit/],
  ['qr', 'x'.repeat(3000), /too much text/]
]

for (const [kind, text, message] of REFUSED)
  test(`${kind} refuses "${text.slice(0, 13)}"`, () =>
    assert.throws(() => drawCode(kind, text), message))

test('codes have their quiet zones', () => {
  const sizes = [drawCode('qr', 'A'), drawCode('code128', 'HI345678'), drawCode('code39', 'A')]
  assert.deepEqual(
    sizes.map(({ w, h }) => `${w} ${h}`),
    ['58 58', '121 65', '62.5 65']
  )
})

test('a contact card has only the details that were given', () => {
  const card = vcard({ name: 'Ann B. Lee', org: 'Lee, Inc;', phone: '', email: 'a@b.c', url: '' })
  const lines = ['N:Lee;Ann B.;;;', 'FN:Ann B. Lee', 'ORG:Lee\\, Inc\\;', 'EMAIL:a@b.c']
  assert.equal(card, ['BEGIN:VCARD', 'VERSION:3.0', ...lines, 'END:VCARD'].join('\r\n'))
})
