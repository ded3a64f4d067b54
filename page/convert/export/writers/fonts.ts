// The fonts that stand for a PDF's own in an office file, with the size, scale and spacing that make
// lines break where they did.
import { fontKey } from '../../../../common/font-names'
import type { Look, PageSource, Word } from '../../../../common/layout/source-types'

const GENERIC = { serif: 'Times New Roman', sans: 'Arial', mono: 'Courier New' }

/** Families that come with office programs. Any other would be replaced by who knows what. */
const COMMON = new Map(
  `Arial, Arial Black, Arial Narrow, Aptos, Book Antiqua, Bookman Old Style, Calibri, Cambria, Candara,
  Century Gothic, Comic Sans MS, Consolas, Constantia, Corbel, Courier New, Garamond, Georgia, Impact,
  Lucida Console, Palatino Linotype, Segoe UI, Tahoma, Times New Roman, Trebuchet MS, Verdana`
    .split(/,\s+/)
    .map(family => [fontKey(family), family])
)

/** These, or fonts with the same widths, are on every computer. */
const EVERYWHERE = Object.values(GENERIC)

/** In ems: how far the lines of a font reach above and below the baseline. */
const HEIGHTS: Record<string, { ascent: number; descent: number }> = {
  Arial: { ascent: 0.938, descent: 0.212 },
  Calibri: { ascent: 0.971, descent: 0.25 },
  Cambria: { ascent: 0.95, descent: 0.222 },
  'Courier New': { ascent: 0.833, descent: 0.3 },
  Georgia: { ascent: 0.917, descent: 0.219 },
  'Segoe UI': { ascent: 1.079, descent: 0.251 },
  Tahoma: { ascent: 1, descent: 0.207 },
  'Times New Roman': { ascent: 0.934, descent: 0.216 },
  'Trebuchet MS': { ascent: 0.939, descent: 0.222 },
  Verdana: { ascent: 1.005, descent: 0.21 }
}
/**
 * The advances of the characters from the space to "~" in the generic fonts, in thousandths of an em:
 * regular, bold, italic, and bold italic. The build reads them from the fonts that the program brings.
 */
declare const GENERIC_ADVANCES: Record<Look['generic'], number[][]>
/** In percent. */
const NARROWEST = 70
const WIDEST = 130
/** In ems: the spacing makes up for no greater difference between two fonts. */
const MOST_MISSING = 0.04
/** A scale this close to 100 is left to the spacing. */
const NEARLY_FULL = 2
/** Where no more characters than this show it, a look's spacing says little. */
const LEAST_SAMPLE = 8

interface Face {
  family: string
  /** How high it makes its lines, where that is known. */
  height?: { ascent: number; descent: number }
  /** The width of its characters, in percent. */
  scale: number
  /** In points; office files take half points only. */
  size: number
  /** What comes after each character: twentieths of a point, as office files take them. */
  spacing: number
}

export interface Faces {
  of(look: Look): Face
  /** How wide a word is in its face, without the face's spacing. */
  widthOf(word: Word): number
  /** The width of a space. */
  spaceOf(look: Look): number
}

const advancesOf = ({ generic, b, i }: Look): number[] => GENERIC_ADVANCES[generic][+b + 2 * +i]

/** A text's width in the generic font of its look, in ems; null with characters of other scripts. */
function genericWidth(text: string, look: Look): number | null {
  const advances = advancesOf(look)
  let sum = 0
  for (let i = 0; i < text.length; i++) {
    const advance = advances[text.charCodeAt(i) - 32]
    if (advance === undefined) {
      // An accent adds nothing to its letter's width.
      const plain = text.normalize('NFD').replace(/\p{M}/gu, '')
      return plain === text ? null : genericWidth(plain, look)
    }
    sum += advance
  }
  return sum / 1000
}

/** Whether the widths of a family's own characters can be had on this computer. */
function isInstalled(family: string): boolean {
  const canvas = 'OffscreenCanvas' in globalThis && new OffscreenCanvas(1, 1).getContext('2d')
  if (!canvas || EVERYWHERE.includes(family)) return true
  const widthIn = (fonts: string) => {
    canvas.font = `100px ${fonts}`
    return canvas.measureText('The quick brown fox').width
  }
  return ['monospace', 'serif'].some(other => widthIn(`"${family}", ${other}`) !== widthIn(other))
}

interface Tally {
  /** As set, and as its characters' own advances add up. */
  set: number
  own: number
  generic: number
  gaps: number
  count: number
}

/** The characters of a script overlap, which is no spacing that another font could have. */
const naturalWidth = ({ own, set, gaps }: Tally) => (own - set > 0.05 * gaps ? set : own)

export function facesOf(sources: PageSource[]): Faces {
  const byFont = new Map<string, Tally>()
  const byLook = new Map<string, Tally>()
  const fontOf = ({ font, stretch }: Look) => `${font} ${stretch ?? ''}`
  const keyOf = (look: Look) => `${fontOf(look)} ${look.size}`
  const tallyOf = (tallies: Map<string, Tally>, key: string) => {
    const known = tallies.get(key)
    const tally = known ?? { set: 0, own: 0, generic: 0, gaps: 0, count: 0 }
    if (!known) tallies.set(key, tally)
    return tally
  }
  let last: { look: Look; tallies: Tally[] } | undefined
  for (const { phrases } of sources)
    for (const { words } of phrases)
      for (const { text, w, advance, look } of words) {
        // Leader dots and letterspaced signs have gaps of their own.
        const generic = /^[A-Za-z\d]{2,}$/.test(text) && !look.invisible && genericWidth(text, look)
        if (!generic) continue
        if (look !== last?.look)
          last = { look, tallies: [tallyOf(byFont, fontOf(look)), tallyOf(byLook, keyOf(look))] }
        for (const tally of last.tallies) {
          tally.set += w / look.size
          tally.own += advance / look.size
          tally.generic += generic
          tally.gaps += text.length - 1
          tally.count += text.length
        }
      }
  const installed = new Map<string, boolean>()
  const faces = new Map<string, Face & { isOwn: boolean }>()
  const choose = (look: Look) => {
    const common = COMMON.get(fontKey(look.font))
    if (common && !installed.has(common)) installed.set(common, isInstalled(common))
    const isOwn = !!common && installed.get(common)!
    const font = byFont.get(fontOf(look))
    const ratio = isOwn
      ? (look.stretch ?? 100)
      : font
        ? (100 * naturalWidth(font)) / font.generic
        : 100
    const isFull = Math.abs(ratio - 100) <= NEARLY_FULL
    const scale = isFull ? 100 : Math.max(NARROWEST, Math.min(WIDEST, Math.round(ratio)))
    // Very narrow fonts, such as scripts, are set smaller rather than squeezed beyond reading.
    const shrink = isOwn ? 1 : Math.min(1, ratio / NARROWEST)
    const size = Math.max(1, Math.round(2 * look.size * shrink) / 2)
    const tally = byLook.get(keyOf(look))
    let spacing = 0
    if (tally && tally.gaps >= LEAST_SAMPLE) {
      const natural = isOwn ? (100 * tally.own) / (look.stretch ?? 100) : tally.generic
      // What the PDF adds between characters, and what makes up for another size or font.
      const width = isOwn ? tally.own : naturalWidth(tally)
      const added = ((tally.set - width) * look.size) / tally.gaps
      const missing = (width * look.size - (natural * size * scale) / 100) / tally.count
      const most = MOST_MISSING * look.size
      spacing = Math.round(20 * (added + Math.max(-most, Math.min(most, missing)))) / 20
    }
    const family = isOwn ? common : GENERIC[look.generic]
    return { family, height: HEIGHTS[family], scale, size, spacing, isOwn }
  }
  // A page's words share their looks.
  const known = new Map<Look, Face & { isOwn: boolean }>()
  const faceOf = (look: Look) => {
    const same = known.get(look)
    if (same) return same
    const key = keyOf(look)
    const face = faces.get(key) ?? choose(look)
    faces.set(key, face)
    known.set(look, face)
    return face
  }
  return {
    of: faceOf,
    widthOf({ text, advance, look }) {
      if (look.picture) return look.picture.w
      const { isOwn, scale, size } = faceOf(look)
      const generic = isOwn ? null : genericWidth(text, look)
      const own = (100 * advance) / look.size / (look.stretch ?? 100)
      return (generic ?? own) * size * (generic === null && !isOwn ? 1 : scale / 100)
    },
    spaceOf(look) {
      const { scale, size } = faceOf(look)
      return (advancesOf(look)[0] * size * scale) / 100_000
    }
  }
}

/** Whether text of this colour can hardly be read on white. */
export const isPale = (color: string): boolean => /^([d-f].){3}$/.test(color)
