/*
 * Checks when hasLost and mayHide report that a phone number or an address may have been missed.
 * The tables pair a line with the expected answer, and each row becomes a test of its own. Beside
 * the misread samples stand harmless lookalikes, which must not raise a warning.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PageText } from '../../../engine/types'
import type { TextRange } from '../../core/document/text-geometry'
import { hasLost, mayHide } from './unsure-words'

/** Its words have no places. */
const textOf = (text: string) =>
  ({ chars: [...text], flags: new Uint8Array(text.length) }) as Partial<PageText> as PageText
const rangeOf = (text: string, part: string): TextRange => [
  text.indexOf(part),
  text.indexOf(part) + part.length
]

/**
 * "Tel. 415 55 0110" has 9 digits, enough for the least of 7, while "Tel. 12" has 2. The stray
 * letter in "b55" doesn't cut the figures short, since only three letters in a row do.
 */
const LINES: [line: string, found: string, isLost: boolean][] = [
  ['Tel. 415 55 0110', '', true],
  ['Tel. (212) 55,5 0195', '', true],
  ['Tel. +1 312 b55 0153', '', true],
  ['Tel. 415-555-0110', '415-555-0110', false],
  ['Tel. 12', '', false],
  ['Total 1,415,550,110', '', false]
]

for (const [line, found, isLost] of LINES)
  test(`"${line}" ${isLost ? 'hides' : 'hides no'} phone number${found && ' beside the found one'}`, () => {
    // The line above shifts the places, so ranges must count from the start of the text.
    const text = `Ann Lee\n${line}\nSales`
    assert.equal(hasLost(textOf(text), found ? [rangeOf(text, found)] : [], ['phone']), isLost)
  })

const WORDS: [line: string, isLost: boolean][] = [
  ['write to ann.leefpost.example.', true],
  ['see www.post.example.com or http://a.post.example/b.c.d', false],
  ['version 1.2.3, e.g. this one', false]
]
for (const [line, isLost] of WORDS)
  test(`"${line}" ${isLost ? 'hides' : 'hides no'} address`, () =>
    assert.equal(hasLost(textOf(line), [], ['email']), isLost))

test('an address that has lost its sign may stay, however sure recognition is of its letters', () => {
  const text = 'ann.leefpost.example'
  const unsure = [{ range: rangeOf(text, text), text, conf: 60 }]
  // A confidence of 60 is above the limit of 50, yet addresses count at any confidence. A found
  // range over the word settles it, and for "iban" 60 is sure enough.
  assert.equal(mayHide(null, [], [], unsure, ['email']), true)
  assert.equal(mayHide(null, [[0, text.length]], [], unsure, ['email']), false)
  assert.equal(mayHide(null, [], [], unsure, ['iban']), false)
})
