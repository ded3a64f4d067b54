// The fonts that stand for a PDF's own in an office file, and how much narrower to set them so that
// lines break where they did.
import { fontKey } from '../../../../common/font-names'
import type { Look, PageSource } from '../../../../engine/layout/source-types'

const GENERIC = { serif: 'Times New Roman', sans: 'Arial', mono: 'Courier New' }

/** Families that come with office programs. Any other would be replaced by who knows what. */
const COMMON = new Map(
  `Arial, Arial Black, Arial Narrow, Aptos, Book Antiqua, Bookman Old Style, Calibri, Cambria, Candara,
  Century Gothic, Comic Sans MS, Consolas, Constantia, Corbel, Courier New, Garamond, Georgia, Impact,
  Lucida Console, Palatino Linotype, Segoe UI, Tahoma, Times New Roman, Trebuchet MS, Verdana`
    .split(/,\s+/)
    .map(family => [fontKey(family), family])
)

/** Advances of "a" to "z" in the regular generic fonts, in hundredths of an em. */
const ADVANCES = {
  serif: [
    44, 50, 44, 50, 44, 33, 50, 50, 28, 28, 50, 28, 78, 50, 50, 50, 50, 33, 39, 28, 50, 50, 72, 50,
    50, 44
  ],
  sans: [
    56, 56, 50, 56, 56, 28, 56, 56, 22, 22, 50, 22, 83, 56, 56, 56, 56, 33, 50, 28, 56, 50, 72, 50,
    50, 50
  ],
  mono: Array<number>(26).fill(60)
}
const BOLD_WIDER = 1.08
const ITALIC_SERIF_WIDER = 1.01
const NARROWEST = 70

export interface Face {
  family: string
  /** The width of its characters, in percent. */
  scale: number
}

export type FaceOf = (look: Look) => Face

export function facesOf(sources: PageSource[]): FaceOf {
  const widths = new Map<string, { own: number; generic: number }>()
  for (const { phrases } of sources)
    for (const { words } of phrases)
      for (const { text, w, look } of words) {
        if (!/^[a-z]{2,}$/.test(text)) continue
        const sum = widths.get(look.font) ?? { own: 0, generic: 0 }
        widths.set(look.font, sum)
        sum.own += w / look.size
        for (const letter of text)
          sum.generic += ADVANCES[look.generic][letter.charCodeAt(0) - 97] / 100
      }
  const faces = new Map<string, Face>()
  const choose = ({ font, generic, b, i }: Look): Face => {
    const common = COMMON.get(fontKey(font))
    if (common) return { family: common, scale: 100 }
    const sum = widths.get(font)
    const wider =
      generic === 'mono' ? 1 : b ? BOLD_WIDER : i && generic === 'serif' ? ITALIC_SERIF_WIDER : 1
    const scale = sum ? Math.round((100 * sum.own) / sum.generic / wider) : 100
    return { family: GENERIC[generic], scale: scale > 97 ? 100 : Math.max(NARROWEST, scale) }
  }
  return look => {
    if (!faces.has(look.font)) faces.set(look.font, choose(look))
    return faces.get(look.font)!
  }
}

/** Whether text of this colour can hardly be read on white. */
export const isPale = (color: string): boolean => /^([d-f].){3}$/.test(color)
