/*
 * Checks matching on plain strings, without a document. Each case runs matchesIn, puts the
 * replacements into the text and compares the whole result, so both places and replacements are
 * covered. The last test checks what patternError says.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type FindSpec, matchesIn, patternError } from './matching'

const WHOLE: Partial<FindSpec> = { whole: true }
const REGEX: Partial<FindSpec> = { regex: true }

/**
 * In a plain search "$&" is put in as typed. In a pattern "$3" without a third group becomes
 * nothing, and "q*", which matches only emptiness in "xyz", changes nothing.
 */
const CASES: [text: string, spec: Partial<FindSpec>, replace: string, expected: string][] = [
  ['über Ber. ber', { find: 'ber', ...WHOLE }, 'X', 'über X. X'],
  ['José José1 José', { find: 'José', ...WHOLE }, 'X', 'X José1 X'],
  ['a.b axb', { find: 'a.b' }, '$&', '$& axb'],
  ['Aa', { find: 'a', matchCase: true }, 'b', 'Ab'],
  ['12-34', { find: '(\\d+)-(\\d+)', ...REGEX }, '$2-$1 $3($&)', '34-12 (12-34)'],
  ['aber ber', { find: 'b\\w+', ...REGEX, ...WHOLE }, 'X', 'aber X'],
  ['one two', { find: ' two' }, '', 'one'],
  ['a  b', { find: '  ' }, ' ', 'a b'],
  ['a hyphen\u00adated eﬃcient word', { find: 'hyphenated efficient' }, 'good', 'a good word'],
  ['xyz', { find: 'q*', ...REGEX }, 'X', 'xyz']
]

for (const [text, spec, replace, expected] of CASES)
  test(`"${spec.find}" by "${replace}" makes "${text}" into "${expected}"`, () => {
    const full = { matchCase: false, whole: false, regex: false, find: '', ...spec }
    const found = matchesIn(text, full, replace)
    // Works from the last match to the first, so the places of the earlier ones still hold when a
    // replacement has another length.
    const made = found.reduceRight(
      (made, { start, end, by }) => made.slice(0, start) + by + made.slice(end),
      text
    )
    assert.equal(made, expected)
  })

test('an invalid pattern says why', () => {
  const spec = { find: '(a', matchCase: false, whole: true, regex: true }
  assert.match(patternError(spec), /^\/\(a\/.*[Uu]nterminated group/)
  assert.match(patternError({ ...spec, find: '([a' }), /[Uu]nterminated character class/)
  // The same characters are fine as plain text.
  assert.equal(patternError({ ...spec, regex: false }), '')
})
