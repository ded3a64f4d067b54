/*
 * Builds a font with outlineFont, shapes Devanagari text with it through Face, and tells by the
 * advances which glyphs came out.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { LINE, MOVE } from '../../content/objects/path-points'
import { findFont } from '../../testing'
import { Face } from './face'
import { outlineFont } from './outline-font'

const glyph = (char: string, advance: number) => {
  const corner = (x: number, y: number, type = LINE) => ({ type, x, y, close: false })
  return { char, advance, points: [corner(0, 0, MOVE), corner(0.2, 0), corner(0.2, 0.5)] }
}

test('syllables have their own form, and their letters none where they stand in another one', () => {
  // The vowel sign of "ki" is drawn before its letter.
  const font = outlineFont(
    [glyph('A', 0.6)],
    [glyph('क', 0.5), glyph('कि', 0.7), glyph('क्षि', 0.9)]
  )
  // Browsers shape CFF fonts, which the program itself never does.
  const face = Object.assign(new Face(findFont, font), { isCff: false })
  // Glyph 0 goes by name, since its advance of 500 is also that of क.
  const advancesOf = (text: string) =>
    face
      .shape(text, 0, text.length, false)
      .flatMap(({ glyphs }) => glyphs.map(({ id }) => (id ? face.advanceOf(id) : 'missing')))
  assert.deepEqual(advancesOf('ककिक्षि'), [500, 700, 900])
  // Both letters are in the font only as parts of longer forms, and no form fits these two alone,
  // so each ends as glyph 0.
  assert.deepEqual(advancesOf('षि'), ['missing', 'missing'])
})
