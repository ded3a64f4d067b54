// The encodings of simple fonts (ISO 32000-1, 9.6.6 and annex D): from codes to glyph names to characters.
import { byName } from '../../common/by-name'
import type { EditedFile } from '../file/edited-file'
import type { PdfDict } from '../file/pdf-syntax'
import { WIN_ANSI_SHOWN, WIN_ANSI_SIGNS } from '../text/win-ansi'
import { nameOf } from './copy'

const range = (first: number, last: number) =>
  Array.from({ length: last - first + 1 }, (_, i) => String.fromCharCode(first + i)).join('')

const letters = (first: string, last: string) =>
  [...range(first.charCodeAt(0), last.charCodeAt(0))].join(' ')

/** Characters, and their names in the Adobe Glyph List. */
const NAMED: [chars: string, names: string][] = [
  [
    range(32, 126),
    `space exclam quotedbl numbersign dollar percent ampersand quotesingle parenleft parenright asterisk
    plus comma hyphen period slash zero one two three four five six seven eight nine colon semicolon less
    equal greater question at ${letters('A', 'Z')} bracketleft backslash bracketright asciicircum
    underscore grave ${letters('a', 'z')} braceleft bar braceright asciitilde`
  ],
  [
    WIN_ANSI_SIGNS,
    `Euro quotesinglbase florin quotedblbase ellipsis dagger daggerdbl circumflex perthousand Scaron
    guilsinglleft OE Zcaron quoteleft quoteright quotedblleft quotedblright bullet endash emdash tilde
    trademark scaron guilsinglright oe zcaron Ydieresis`
  ],
  [
    range(160, 255),
    `nbspace exclamdown cent sterling currency yen brokenbar section dieresis copyright ordfeminine
    guillemotleft logicalnot sfthyphen registered macron degree plusminus twosuperior threesuperior acute
    mu paragraph periodcentered cedilla onesuperior ordmasculine guillemotright onequarter onehalf
    threequarters questiondown Agrave Aacute Acircumflex Atilde Adieresis Aring AE Ccedilla Egrave Eacute
    Ecircumflex Edieresis Igrave Iacute Icircumflex Idieresis Eth Ntilde Ograve Oacute Ocircumflex Otilde
    Odieresis multiply Oslash Ugrave Uacute Ucircumflex Udieresis Yacute Thorn germandbls agrave aacute
    acircumflex atilde adieresis aring ae ccedilla egrave eacute ecircumflex edieresis igrave iacute
    icircumflex idieresis eth ntilde ograve oacute ocircumflex otilde odieresis divide oslash ugrave uacute
    ucircumflex udieresis yacute thorn ydieresis`
  ],
  [
    'ﬁﬂ⁄ıŁł˚˘˙˝˛ˇ−‒≠∞≤≥∂∑∏π∫\u2126√≈∆◊\uf8ff',
    `fi fl fraction dotlessi Lslash lslash ring breve dotaccent hungarumlaut ogonek caron minus figuredash
    notequal infinity lessequal greaterequal partialdiff summation product pi integral Omega radical
    approxequal Delta lozenge apple`
  ]
]

const GLYPH_NAMES = new Map(
  NAMED.flatMap(([chars, names]) => names.split(/\s+/).map((name, i) => [chars[i], name] as const))
)
const CHARS = new Map(Array.from(GLYPH_NAMES, ([char, name]) => [name, char])).set('middot', '·')

/** The characters of the codes from 32 on; "\0" where there is none. */
const ENCODINGS = byName<string>({
  WinAnsiEncoding: range(32, 126) + WIN_ANSI_SHOWN,
  MacRomanEncoding: `${range(32, 126)}\0ÄÅÇÉÑÖÜáàâäãåçéèêëíìîïñóòôöõúùûü†°¢£§•¶ß®©™´¨≠ÆØ∞±≤≥¥µ∂∑∏π∫ªº\u2126æø¿¡¬√ƒ≈∆«»… ÀÃÕŒœ–—“”‘’÷◊ÿŸ⁄¤‹›ﬁﬂ‡·‚„‰ÂÊÁËÈÍÎÏÌÓÔ\uf8ffÒÚÛÙıˆ˜¯˘˙˚¸˝˛ˇ`,
  StandardEncoding:
    range(32, 126).replace("'", '’').replace('`', '‘').padEnd(129, '\0') +
    "¡¢£⁄¥ƒ§¤'“«‹›ﬁﬂ_–†‡·_¶•‚„”»…‰_¿_`´ˆ˜¯˘˙¨_˚¸_˝˛ˇ—________________Æ_ª____ŁØŒº_____æ___ı__łøœß".replaceAll(
      '_',
      '\0'
    )
})

/** By code; undefined where a code has no glyph. */
export type GlyphNames = (string | undefined)[]

function baseNames(encoding: string): GlyphNames {
  const chars = ENCODINGS.get(encoding) ?? ''
  return Array.from({ length: 256 }, (_, code) => GLYPH_NAMES.get(chars[code - 32]))
}

export const winAnsiNames = (): GlyphNames => baseNames('WinAnsiEncoding')

export function glyphNamesOf(file: EditedFile, font: PdfDict): GlyphNames {
  const encoding = file.dict(font.get('Encoding'))
  const base = nameOf(file, encoding.get('BaseEncoding') ?? font.get('Encoding'))
  const isTrueType = nameOf(file, font.get('Subtype')) === 'TrueType'
  const builtIn = isTrueType ? 'WinAnsiEncoding' : 'StandardEncoding'
  return withDifferences(file, font, baseNames(ENCODINGS.has(base) ? base : builtIn))
}

/** Puts the names that a font's /Differences array has into these. */
export function withDifferences(file: EditedFile, font: PdfDict, names: GlyphNames): GlyphNames {
  let code = 0
  for (const item of file.list(file.dict(font.get('Encoding')).get('Differences'))) {
    const name = nameOf(file, item)
    if (!name) code = Number(file.resolve(item))
    else if (code < 256) names[code++] = name === '.notdef' ? undefined : name
  }
  return names
}

/** The character of one of the Latin glyph names. */
export const listedChar = (name = ''): string | undefined => CHARS.get(name)

/** The character of a name such as "uni0416". */
export function spelledChar(name = ''): string | undefined {
  const digits = /^uni([0-9A-F]{4})$/.exec(name)?.[1]
  return digits && String.fromCharCode(Number.parseInt(digits, 16))
}
