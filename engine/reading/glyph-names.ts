// What the names of glyphs say (Adobe Glyph List Specification, 2).
import { withPlainForms } from '../../common/words-pattern'
import { listedChar } from '../preflight/encodings'

/** What makes an "ł" of an "l". */
export const STROKE = '\u0335'

/** Old-style figures and small capitals, which Adobe and the makers of TeX's fonts have put there. */
export const PRIVATE_LETTERS = new Map([
  ...Array.from({ length: 10 }, (_, i): [string, string] => [
    String.fromCharCode(0xf643 + i),
    String(i)
  ]),
  ...Object.entries({
    '\uf6be': 'ȷ',
    '\uf6c4': 'г',
    '\uf6c5': 'б',
    '\uf6c6': 'д',
    '\uf6c7': 'п',
    '\uf6c8': 'т',
    '\uf6f9': 'ł',
    '\uf6fa': 'œ',
    '\uf6fd': 'š',
    '\uf6ff': 'ž'
  }),
  ...Array.from({ length: 0xdf }, (_, i): [string, string] => [
    String.fromCharCode(0xf721 + i),
    String.fromCharCode(0x21 + i)
  ])
])

/** Names that the Adobe Glyph List lacks, but TeX's fonts have. */
const TEX_NAMES = new Map(
  Object.entries({
    longs: 'ſ',
    angbracketleft: '⟨',
    angbracketright: '⟩',
    dotlessj: 'ȷ',
    suppress: STROKE
  })
)

/** The letters of a glyph by its name. */
export function lettersOf(name = ''): string | undefined {
  const parts = name.replace(/\..*/s, '').split('_')
  const chars = parts.map(part => {
    const [, units, point] = /^(?:uni((?:[\dA-F]{4})+)|u([\dA-F]{4,6}))$/.exec(part) ?? []
    const points = units?.match(/.{4}/g) ?? (point ? [point] : [])
    const spelt = points.map(hex => String.fromCodePoint(Number.parseInt(hex, 16) % 0x110000))
    return spelt.join('') || TEX_NAMES.get(part) || listedChar(part)
  })
  return chars.includes(undefined) ? undefined : withPlainForms(chars.join(''))
}
