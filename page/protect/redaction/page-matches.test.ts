/*
 * Checks when matchPage calls a page unclear because its glyphs, read backwards, spell a typed
 * name that the page's text lacks. Each case pairs a page text with one glyph text, and all other
 * sources stay empty.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PageText } from '../../../engine/types'
import { matchPage } from './page-matches'
import { searchOf } from './patterns'

const NAME = 'רבקה לוינשטיין'
/**
 * Letters in the order in which a file may draw them from left to right; matchPage turns them back
 * before it searches.
 */
const TURNED = [...NAME].reverse().join('')

/** Of the page's text, a search finds the name only where that is right. */
const TEXTS: [text: string, glyphs: string, isUnclear: boolean][] = [
  ['ןיי רבקהבדל', TURNED, true],
  [NAME, TURNED, false],
  ['בדל', 'בדל', false]
]
for (const [text, glyphs, isUnclear] of TEXTS)
  test(`glyphs "${glyphs}" ${isUnclear ? 'hide' : 'do not hide'} a name from a page that says "${text}"`, () => {
    const [chars, none] = [[...text], []]
    const page = {
      chars,
      boxes: new Float32Array(4 * chars.length),
      flags: new Uint8Array(chars.length)
    } as Partial<PageText> as PageText
    // Without kinds or an expression of its own, the search has only the name to find.
    const list = { words: NAME, pats: [], custom: '' }
    const search = searchOf(list, { wholeWords: true, matchCase: false })!
    const texts = { annots: none, inner: none, unseen: none, parts: none, glyphs: [glyphs] }
    const flags = { isRecognized: false, hasFailed: false }
    assert.equal(matchPage(search, page, { ...texts, ...flags }, none).isUnclear, isUnclear)
  })
