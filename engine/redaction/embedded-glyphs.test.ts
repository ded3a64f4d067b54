/*
 * Checks that cut-down font programs lose unwanted outlines while the rest keeps its place. One
 * test compares a TrueType font's glyph bytes before and after; the other builds a small Type 1
 * program and cuts it down twice. Both expect null where a wanted glyph can't be had.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { toBytes, toText } from '../file/pdf-syntax'
import { findFont } from '../testing'
import { readOffsets } from '../text/opentype/composites'
import { readTables, viewOf } from '../text/opentype/sfnt'
import { symbolGlyphs, trueTypeWith } from './glyph-outlines'
import { CHARSTRING, EEXEC, encrypted, type1With } from './type1-glyphs'

/** What the glyf table has for each glyph. */
function outlinesOf(program: Uint8Array): string[] {
  const tables = readTables(program)
  const [head, maxp] = ['head', 'maxp'].map(name => viewOf(tables.get(name)!))
  const isLong = head!.getInt16(50) === 1
  const offsets = readOffsets(tables.get('loca')!, maxp!.getUint16(4), isLong)
  // Offset i begins glyph i and offset i + 1 ends it, so without the first offset each end lines
  // up with its start.
  return offsets.slice(1).map((end, i) => toText(tables.get('glyf')!.subarray(offsets[i], end)))
}

test('a TrueType program keeps the glyphs of some codes, with the parts of accented ones', () => {
  const program = findFont('NotoSans-Regular.ttf')!
  const glyphsOf = (text: string) => [
    ...symbolGlyphs(
      program,
      Array.from(text, char => char.charCodeAt(0))
    )!
  ]
  const [before, after] = [program, trueTypeWith(program, glyphsOf('íH'))].map(outlinesOf)
  // Lookups that miss give glyph 0, which is kept in any case and says nothing of the letter.
  const isLeft = (text: string) =>
    glyphsOf(text)
      .filter(Boolean)
      .every(glyph => after![glyph] === before![glyph])
  // The last two were not asked for: they stay as components of í.
  for (const kept of ['í', 'H', 'ı', '´']) assert.ok(isLeft(kept), kept)
  for (const gone of 'RuthPavl') assert.ok(!isLeft(gone), gone)
  assert.equal(symbolGlyphs(program, [0xeeee]), null)
})

/** A Type 1 program whose glyphs have these charstrings. */
function type1(glyphs: Record<string, string>) {
  const names = Object.keys(glyphs)
  // Codes follow the order of the keys from 65, so u, the third, gets 67.
  const codes = names.map((name, i) => `dup ${65 + i} /${name} put\n`).join('')
  const clear = `%!PS-AdobeFont-1.0: Own\n/Encoding 256 array\n${codes}readonly def\ncurrentfile eexec\n`
  const entries = Object.entries(glyphs).map(([name, own]) => {
    // Encrypted here by itself and again with the whole section below; the number before RD counts
    // the encrypted form, lead bytes included.
    const charstring = encrypted(`\0\0\0\0${own}`, CHARSTRING)
    return `/${name} ${charstring.length} RD ${charstring} ND\n`
  })
  const secret = encrypted(`\0\0\0\0/CharStrings 4 dict dup begin\n${entries.join('')}end\n`, EEXEC)
  const lengths: [number, number] = [clear.length, secret.length]
  return { program: toBytes(`${clear}${secret}\n${'0'.repeat(64)}\ncleartomark`), lengths }
}

test('a Type 1 program keeps the named glyphs, unless one of them is made of others', () => {
  const outline = '\x8b\x8b\x0d\x0e'
  const { program, lengths } = type1({
    '.notdef': outline,
    R: outline,
    u: outline,
    iacute: '\x0c\x06'
  })
  const rest = type1With(program, lengths, new Set(['u']))!
  // An equal length keeps both entries of `lengths` true, so the next pass can use them again.
  assert.equal(rest.length, program.length)
  assert.match(toText(rest), /array\n\s+dup 67 \/u put\s+readonly/)
  assert.deepEqual(type1With(rest, lengths, new Set(['u'])), rest)
  // The first pass took R out, so it can't be had from what is left.
  assert.equal(type1With(rest, lengths, new Set(['R'])), null)
  assert.equal(type1With(program, lengths, new Set(['iacute'])), null)
})
