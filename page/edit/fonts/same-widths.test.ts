/*
 * Runs faceAsWide once for each row of a table and checks which face it picks. The host's width
 * search is replaced by the row's own list of faces, so what is tested is the choice among equally
 * wide faces and not the measuring.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SystemFontFace } from '../../../host/contract'
import { startPage } from '../../../tests/page'
import { faceAsWide } from './same-widths'

const { bridge } = startPage()

const face = (family: string, bold = false, italic = false) =>
  ({ family, bold, italic }) as SystemFontFace
const [LATIN_MODERN, NIMBUS, NIMBUS_BOLD, LIBERATION] = [
  face('LM Roman 10'),
  face('Nimbus Roman'),
  face('Nimbus Roman', true),
  face('Liberation Serif')
]
const NIMBUS_ITALIC = face('Nimbus Roman', false, true)
/**
 * The bold Nimbus has to be here: the row that asks for bold names no bold face as equally wide,
 * so its answer can come only from this list.
 */
const ALL = [LATIN_MODERN, LIBERATION, NIMBUS, NIMBUS_BOLD]

// biome-ignore format: one case a row
const FOUND: [name: string, asWide: SystemFontFace[], bold: boolean, found: SystemFontFace | null, letters?: string][] = [
  ['CMR10', [LATIN_MODERN], false, LATIN_MODERN],
  ['', [LATIN_MODERN], false, LATIN_MODERN],
  ['NimbusRomNo9L-Regu', [LIBERATION, NIMBUS_ITALIC, NIMBUS], false, NIMBUS],
  ['NimbusRomNo9L-Regu', [LIBERATION, NIMBUS], true, NIMBUS_BOLD],
  // The program has a font of its own for these.
  ['ABCDEF+TimesNewRomanPSMT', [NIMBUS, LIBERATION], false, null],
  ['CMR10', [], false, null],
  // So few letters tell nothing.
  ['CMR10', [LATIN_MODERN], false, null, 'so']
]

for (const [font, asWide, bold, found, letters = 'some words'] of FOUND)
  test(`“${letters}” in ${font || 'a font without a name'}${bold ? ', made bold,' : ''} gets ${found?.family ?? 'a standard font'}`, async () => {
    bridge.fontsAsWide = async () => asWide
    // Repeated letters count once: “some words” gives 8 entries and “so” gives 2. The widths
    // differ by 0.02, because equal ones would pass for a typewriter font. The entry added below
    // holds the row's own index, which gives each row another cache key in faceAsWide.
    const advances = [...new Set(letters)].map((char, i): [string, number] => [char, 0.4 + i / 50])
    // No font was asked about before.
    advances.push([font, FOUND.findIndex(row => row[0] === font && row[1] === asWide)])
    const like = { font, bold: false, italic: false }
    assert.equal(await faceAsWide(ALL, like, { bold, italic: false, advances }), found)
  })
