// The fonts that stand for a PDF's own in an office file, with the size, scale and spacing that make
// lines break where they did.
import { fontKey } from '../../../../common/font-names'
import type { Look, PageSource, Word } from '../../../../engine/layout/source-types'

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
/** Advances of the characters from the space to "~" in the generic fonts, in thousandths of an em. */
const SERIF = {
  regular: [
    250, 333, 408, 500, 500, 833, 778, 180, 333, 333, 500, 564, 250, 333, 250, 278, 500, 500, 500,
    500, 500, 500, 500, 500, 500, 500, 278, 278, 564, 564, 564, 444, 921, 722, 667, 667, 722, 611,
    556, 722, 722, 333, 389, 722, 611, 889, 722, 722, 556, 722, 667, 556, 611, 722, 722, 944, 722,
    722, 611, 333, 278, 333, 469, 500, 333, 444, 500, 444, 500, 444, 333, 500, 500, 278, 278, 500,
    278, 778, 500, 500, 500, 500, 333, 389, 278, 500, 500, 722, 500, 500, 444, 480, 200, 480, 541
  ],
  bold: [
    250, 333, 555, 500, 500, 1000, 833, 278, 333, 333, 500, 570, 250, 333, 250, 278, 500, 500, 500,
    500, 500, 500, 500, 500, 500, 500, 333, 333, 570, 570, 570, 500, 930, 722, 667, 722, 722, 667,
    611, 778, 778, 389, 500, 778, 667, 944, 722, 778, 611, 778, 722, 556, 667, 722, 722, 1000, 722,
    722, 667, 333, 278, 333, 581, 500, 333, 500, 556, 444, 556, 444, 333, 500, 556, 278, 333, 556,
    278, 833, 556, 500, 556, 556, 444, 389, 333, 556, 500, 722, 500, 500, 444, 394, 220, 394, 520
  ],
  italic: [
    250, 333, 420, 500, 500, 833, 778, 214, 333, 333, 500, 675, 250, 333, 250, 278, 500, 500, 500,
    500, 500, 500, 500, 500, 500, 500, 333, 333, 675, 675, 675, 500, 920, 611, 611, 667, 722, 611,
    611, 722, 722, 333, 444, 667, 556, 833, 667, 722, 611, 722, 611, 500, 556, 722, 611, 833, 611,
    556, 556, 389, 278, 389, 422, 500, 333, 500, 500, 444, 500, 444, 278, 500, 500, 278, 278, 444,
    278, 722, 500, 500, 500, 500, 389, 389, 278, 500, 444, 667, 444, 444, 389, 400, 275, 400, 541
  ],
  boldItalic: [
    250, 389, 555, 500, 500, 833, 778, 278, 333, 333, 500, 570, 250, 333, 250, 278, 500, 500, 500,
    500, 500, 500, 500, 500, 500, 500, 333, 333, 570, 570, 570, 500, 832, 667, 667, 667, 722, 667,
    667, 722, 778, 389, 500, 667, 611, 889, 722, 722, 611, 722, 667, 556, 611, 722, 667, 889, 667,
    611, 611, 333, 278, 333, 570, 500, 333, 500, 500, 444, 500, 444, 333, 500, 556, 278, 278, 500,
    278, 778, 556, 500, 500, 500, 389, 389, 278, 556, 444, 667, 500, 444, 389, 348, 220, 348, 570
  ]
}
const SANS = {
  regular: [
    278, 278, 355, 556, 556, 889, 667, 191, 333, 333, 389, 584, 278, 333, 278, 278, 556, 556, 556,
    556, 556, 556, 556, 556, 556, 556, 278, 278, 584, 584, 584, 556, 1015, 667, 667, 722, 722, 667,
    611, 778, 722, 278, 500, 667, 556, 833, 722, 778, 667, 778, 722, 667, 611, 722, 667, 944, 667,
    667, 611, 278, 278, 278, 469, 556, 333, 556, 556, 500, 556, 556, 278, 556, 556, 222, 222, 500,
    222, 833, 556, 556, 556, 556, 333, 500, 278, 556, 500, 722, 500, 500, 500, 334, 260, 334, 584
  ],
  bold: [
    278, 333, 474, 556, 556, 889, 722, 238, 333, 333, 389, 584, 278, 333, 278, 278, 556, 556, 556,
    556, 556, 556, 556, 556, 556, 556, 333, 333, 584, 584, 584, 611, 975, 722, 722, 722, 722, 667,
    611, 778, 722, 278, 556, 722, 611, 833, 722, 778, 667, 778, 722, 667, 611, 722, 667, 944, 667,
    667, 611, 333, 278, 333, 584, 556, 333, 556, 611, 556, 611, 556, 333, 611, 611, 278, 278, 556,
    278, 889, 611, 611, 611, 611, 389, 556, 333, 611, 556, 778, 556, 556, 500, 389, 280, 389, 584
  ]
}
const MONO = Array<number>(95).fill(600)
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

function advancesOf({ generic, b, i }: Look): number[] {
  if (generic === 'mono') return MONO
  if (generic === 'sans') return b ? SANS.bold : SANS.regular
  return i ? (b ? SERIF.boldItalic : SERIF.italic) : b ? SERIF.bold : SERIF.regular
}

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
    return { family: isOwn ? common : GENERIC[look.generic], scale, size, spacing, isOwn }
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
