/*
 * Runs PDF name matching, style picking and fallback ranking over one small list of faces. No font
 * files are read, since these functions look only at the names, weight and flags of a face.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SystemFontFace } from '../../../host/contract'
import { rankFaces } from './fallback'
import { matchPdfFont, pickFace } from './matching'

const face = (family: string, ps: string) => {
  const [bold, italic] = [ps.includes('Bold'), ps.includes('Italic')]
  return {
    family,
    ps,
    full: '',
    bold,
    italic,
    weight: bold ? 700 : 400,
    ttf: true
  } as SystemFontFace
}
const FACES = [
  face('Arial', 'Arial-BoldItalicMT'),
  face('Arial', 'ArialMT'),
  face('Arial', 'Arial-BoldMT'),
  face('Times New Roman', 'TNR-Bold'),
  face('Noto Sans CJK SC', 'SC'),
  face('Noto Sans CJK JP', 'JP'),
  face('Tahoma', 'Tahoma')
]

/**
 * A row without a name expects no face. TimesNewRomanPSMT is cut to TimesNewRoman, whose only face
 * here is bold, and an exact style is required. A bare subset tag leaves an empty name, which
 * gives up before the family is tried.
 */
const MATCHES: [name: string, family: string, style: string, ps: string | undefined][] = [
  ['ABCDEF+ArialMT', '', '', 'ArialMT'],
  ['ArialMT', '', 'bold', 'Arial-BoldMT'],
  ['Arial,BoldItalic', '', 'bold italic', 'Arial-BoldItalicMT'],
  ['TimesNewRomanPS-BoldMT', '', 'bold', 'TNR-Bold'],
  ['TimesNewRomanPSMT', '', '', undefined],
  ['F1', 'Tahoma', '', 'Tahoma'],
  ['ABCDEF+', 'Tahoma', '', undefined]
]
for (const [name, family, style, ps] of MATCHES)
  test(`the PDF font ${name} ${style} matches ${ps ?? 'nothing'}`, () => {
    const found = matchPdfFont(
      FACES,
      name,
      family,
      style.includes('bold'),
      style.includes('italic')
    )
    assert.equal(found?.ps, ps)
  })

test('a missing style is stood in for by one with the same slant', () => {
  assert.equal(pickFace(FACES, 'arial', false, true)?.ps, 'Arial-BoldItalicMT')
  assert.equal(pickFace(FACES, 'arial', false, true, true), null)
})

test('fallback starts with the fonts made for the language, then upright regular ones', () => {
  const first = (text: string) => rankFaces(FACES, text, false)[0].ps
  // Kana puts the Japanese list ahead of the Chinese one. None of the symbol families is in the
  // list, so ⌘ falls to the first upright regular face.
  assert.deepEqual(['中', '中か', 'ไ', '⌘'].map(first), ['SC', 'JP', 'Tahoma', 'ArialMT'])
})
