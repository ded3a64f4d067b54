// What every reader understands in the same way, and what only some forgive.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { strictEnd } from './strict-syntax'

// biome-ignore format: one kind a row
const STRICT = [
  '12 0 R', '12\n0\nR', '093 0 R', '[6 0 R/F1 7]', '-1', '0.5', '.5', '5.', '-.002', '0.00000000000000006123233995736766', '0000035145', 'true', 'null',
  '/F1', '/ABCDEF+Noto#20Sans', '/a#c3#a4', '<</Name/>>', '<</V /\n/AS /Off>>',
  '()', '(a (nested) one)', '(\\\\\\(\\)\\n\\0\\101)', '(broken\\\r\nline)', '<>', '<48 65\n6c>',
  '<</A[<<>>[]]/B(x)/C<00>>>'
]

// biome-ignore format: one kind a row
const LOOSE = [
  '6.0 0 R', '6 0.0 R', '+6 0 R', '0 0 R', '6 0R', '6 %\n0 R', '6\v0 R', '6\xa00 R', '6 0 Rx',
  '+6', '--6', '6e0', '6-1', '1.2.3', '.', '99999999999', `0.${'0'.repeat(99)}1`, 'True', 'nul', '16#ff',
  '/F1#00', '/F1#00x', '/F#31', '/F#3', '/F#zz', '/F1\0', '/F1\v', '/', `/${'x'.repeat(300)}`,
  '(\\q)', '(\\400)', '(a\rb)', '(never closed', '<abc>', '<zz>', '<41',
  '<</A 1/A 1>>', '<</A 1/#41 1>>', '<</A 1/ 2>>', '<</A>>', '<<1 2>>', '<</A 1', '[1', '[1}]', '[%\n]',
  `${'['.repeat(99)}${']'.repeat(99)}`
]

for (const text of STRICT)
  test(`strict: ${JSON.stringify(text)}`, () => assert.equal(strictEnd(text, 0), text.length))
for (const text of LOOSE)
  test(`not strict: ${JSON.stringify(text.slice(0, 40))}`, () =>
    assert.notEqual(strictEnd(text, 0), text.length))
