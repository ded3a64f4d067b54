// Cutting text into the stretches that are shaped in one go: one font, one bidi level, one script.
import { bidiLevels, isRightToLeft } from '../../common/bidi'
import { needsShaping, scriptOf } from '../../common/scripts'

export interface Paragraph {
  /** In logical order. */
  text: string
  /** The bidi level of each UTF-16 code unit. */
  levels: Uint8Array
  rtl: boolean
}

/** Without `reorders` the text runs left to right as it is typed. */
export function paragraphOf(text: string, reorders = true): Paragraph {
  const rtl = reorders && isRightToLeft(text)
  return { text, rtl, levels: reorders ? bidiLevels(text, rtl) : new Uint8Array(text.length) }
}

interface Item<Font> {
  from: number
  to: number
  level: number
  font: Font
}

let graphemes: Intl.Segmenter | undefined

/** What a user takes for single characters: each letter together with its marks. */
export function graphemesOf(text: string): string[] {
  if (!needsShaping(text) && !/[\p{M}\p{Cf}]/u.test(text)) return Array.from(text)
  graphemes ??= new Intl.Segmenter()
  return Array.from(graphemes.segment(text), ({ segment }) => segment)
}

/** The items of a stretch, in logical order. `fontOf` is told the font of the grapheme before. */
export function itemize<Font>(
  { text, levels }: Paragraph,
  from: number,
  to: number,
  fontOf: (grapheme: string, before?: Font) => Font
): Item<Font>[] {
  const items: Item<Font>[] = []
  let at = from
  let script = ''
  for (const grapheme of graphemesOf(text.slice(from, to))) {
    const last = items.at(-1)
    const level = levels[at]
    const font = fontOf(grapheme, last?.font)
    // Spaces and punctuation belong to whatever script they stand in.
    const own = /\p{L}/u.test(grapheme) ? scriptOf(grapheme) : script
    if (last && last.font === font && last.level === level && own === (script || own))
      last.to += grapheme.length
    else items.push({ from: at, to: at + grapheme.length, level, font })
    at += grapheme.length
    script = own
  }
  return items
}
