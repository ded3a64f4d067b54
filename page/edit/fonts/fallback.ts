// Finding installed faces for the characters that none of the program's own fonts has.
import { isCjk, type Script, scriptOf } from '../../../common/scripts'
import type { SystemFontFace } from '../../../host/contract'
import type { Engine } from '../../core/document/engine-client'
import { velm } from '../../core/velm'
import { registerFace, systemFonts } from './fonts'
import { pickFace } from './matching'

/** The families that are tried first, in this order. */
const SCRIPT_FONTS: Partial<Record<Script, string>> = {
  devanagari:
    'Nirmala UI, Mangal, Aparajita, Kokila, Utsaah, Noto Sans Devanagari, Lohit Devanagari, FreeSans, FreeSerif',
  bengali:
    'Nirmala UI, Vrinda, Shonar Bangla, Noto Sans Bengali, Lohit Bengali, FreeSans, FreeSerif',
  gurmukhi: 'Nirmala UI, Raavi, Noto Sans Gurmukhi, Lohit Gurmukhi, FreeSans, FreeSerif',
  gujarati: 'Nirmala UI, Shruti, Noto Sans Gujarati, Lohit Gujarati, FreeSans, FreeSerif',
  oriya: 'Nirmala UI, Kalinga, Noto Sans Oriya, Lohit Odia, FreeSans',
  tamil: 'Nirmala UI, Latha, Vijaya, Noto Sans Tamil, Lohit Tamil, FreeSans, FreeSerif',
  telugu: 'Nirmala UI, Gautami, Vani, Noto Sans Telugu, Lohit Telugu, FreeSans',
  kannada: 'Nirmala UI, Tunga, Noto Sans Kannada, Lohit Kannada, FreeSans',
  malayalam: 'Nirmala UI, Kartika, Noto Sans Malayalam, Lohit Malayalam, FreeSans',
  sinhala: 'Nirmala UI, Iskoola Pota, Noto Sans Sinhala, FreeSans',
  thai: 'Leelawadee UI, Leelawadee, Tahoma, Noto Sans Thai, Loma, Garuda, FreeSerif',
  lao: 'Leelawadee UI, Lao UI, DokChampa, Noto Sans Lao, Phetsarath OT',
  tibetan: 'Microsoft Himalaya, Noto Sans Tibetan, Noto Serif Tibetan, Jomolhari',
  myanmar: 'Myanmar Text, Noto Sans Myanmar, Padauk',
  khmer: 'Khmer UI, Leelawadee UI, Noto Sans Khmer, Khmer OS'
}

/** Ideographs look different in each language; kana and Hangul tell which one a text is in. */
const CJK_FONTS: [RegExp, string][] = [
  [/[\u3040-\u30ff]/, 'Yu Gothic, Meiryo, MS Gothic, Hiragino Sans, Noto Sans CJK JP'],
  [/[\u1100-\u11ff\uac00-\ud7af]/, 'Malgun Gothic, Apple SD Gothic Neo, Noto Sans CJK KR'],
  [/./, 'Microsoft YaHei, SimSun, PingFang SC, Noto Sans CJK SC, Microsoft JhengHei']
]

const SYMBOL_FONTS = 'Segoe UI Symbol, Segoe UI, Noto Sans Symbols, Noto Sans Symbols2, DejaVu Sans'

/** Every face, the likeliest for these characters first. */
export function rankFaces(faces: SystemFontFace[], chars: string, bold: boolean): SystemFontFace[] {
  const scripts = new Set(Array.from(chars, scriptOf))
  const families = [
    ...Array.from(scripts, script => SCRIPT_FONTS[script] ?? []),
    isCjk(chars) ? CJK_FONTS.flatMap(([letters, list]) => (letters.test(chars) ? list : [])) : [],
    SYMBOL_FONTS
  ].flat()
  const preferred = families
    .flatMap(list => list.split(', '))
    .flatMap(family => pickFace(faces, family, bold, false) ?? [])
  // Only TrueType outlines can be embedded as shaped clusters.
  const distance = (face: SystemFontFace) =>
    Math.abs(face.weight - (bold ? 700 : 400)) + (face.italic ? 1000 : 0) + (face.ttf ? 0 : 2000)
  return [...new Set([...preferred, ...faces.toSorted((a, b) => distance(a) - distance(b))])]
}

/** The last answer: a header on every page asks the same each time. */
let latest: { key: string; faces: SystemFontFace[] } | undefined

/** Registers the installed faces that a text needs with the engine; answers their names. */
export async function fallbackFaces(
  engine: Engine,
  text: string,
  bold: boolean
): Promise<string[]> {
  const missing = await engine.call('missingCharacters', text)
  if (!missing) return []
  const key = `${bold} ${missing}`
  if (latest?.key !== key) {
    const ranked = rankFaces(await systemFonts(), missing, bold)
    latest = { key, faces: await velm.fontsCovering(missing, ranked) }
  }
  const names = await Promise.all(latest.faces.map(face => registerFace(engine, face)))
  return names.filter(name => name !== null)
}
