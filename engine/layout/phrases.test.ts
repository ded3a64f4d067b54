/*
 * Feeds phrasesOf hand-made glyphs, without any PDF, and checks how they are grouped into phrases
 * and in what order their words come. The order of the glyphs in the list is the order of reading,
 * which in these tests often differs from their order from left to right.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Glyph } from './glyphs'
import { phrasesOf } from './phrases'

const look = { font: 'Naskh', generic: 'serif' as const, size: 10, b: false, i: false, color: '' }

test('a long number in right-to-left text is no gap between columns', () => {
  // In logical order: a word at the right, the number to its left, and another word left of that.
  const glyphs = [...'رقم'].map((text, i) => ({ text, x: 195 - 5 * i }))
  // The number fills 147 to 182, only 3 points from the words on both sides. Yet its first digit
  // comes 38 points left of the letter read before it, which could pass for a gap.
  glyphs.push(...[...'1234567'].map((text, i) => ({ text, x: 147 + 5 * i })))
  glyphs.push(...[...'عبر'].map((text, i) => ({ text, x: 139 - 5 * i })))
  // The first digit and the first letter of the last word, the two glyphs that begin a new word.
  const spaced = new Set([glyphs[3], glyphs[10]])
  const phrases = phrasesOf(
    glyphs.map((glyph, at): Glyph => {
      const space = spaced.has(glyph) ? 'guessed' : null
      return { ...glyph, w: 5, base: 100, angle: 0, look, at, space }
    }),
    [],
    []
  )
  const texts = phrases.map(({ words }) => words.map(({ text }) => text).join(' '))
  assert.deepEqual(texts, ['رقم 1234567 عبر'])
})

test('the groups of a number that come from the right are read from the left', () => {
  // The group read first stands at the right, from 118, and the one read second ends at 115.
  const glyphs = [...'007'].map((text, i) => ({ text, x: 118 + 5 * i }))
  glyphs.push(...[...'125'].map((text, i) => ({ text, x: 100 + 5 * i })))
  const [phrase] = phrasesOf(
    glyphs.map(
      (glyph, at): Glyph => ({
        ...glyph,
        w: 5,
        base: 100,
        angle: 0,
        look,
        at,
        space: at === 3 ? 'real' : null
      })
    ),
    [],
    []
  )
  assert.deepEqual(
    phrase.words.map(({ text }) => text),
    ['125', '007']
  )
})

test('words of a scan that were read last are no part of a column at their right', () => {
  const words: [text: string, x: number][] = [
    ['7%', 410],
    ['42', 268],
    ['pcs', 300],
    ['bolt', 100],
    ['Hex', 80]
  ]
  // Only a word's first glyph has a space before it. Hex ends at 92 and bolt starts at 100, so
  // they join, though bolt was read first.
  const glyphs = words.flatMap(([text, x]) =>
    [...text].map((text, i) => ({ text, x: x + 4 * i, space: i ? null : ('real' as const) }))
  )
  const phrases = phrasesOf(
    glyphs.map((glyph, at): Glyph => ({ ...glyph, w: 4, base: 100, angle: 0, look, at })),
    [],
    []
  )
  const texts = phrases.map(({ words }) => words.map(({ text }) => text).join(' '))
  assert.deepEqual(texts, ['7%', '42', 'pcs', 'Hex bolt'])
})

test('a price stands on the line of its euros, though its raised cents have more digits', () => {
  const cents = { ...look, size: 8 }
  // The two cents outnumber the one digit of the euros, so a plain majority would give base 96 and
  // size 8.
  const [phrase] = phrasesOf(
    [...'249'].map(
      (text, at): Glyph => ({
        text,
        x: 100 + 5 * at,
        w: 5,
        base: at ? 96 : 100,
        angle: 0,
        look: at ? cents : look,
        at,
        space: null
      })
    ),
    [],
    []
  )
  assert.deepEqual([phrase!.base, phrase!.size], [100, 10])
})
