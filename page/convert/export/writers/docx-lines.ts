// How high the lines of a Word document are. Wherever the fonts allow it, they grow with what somebody puts into them,
// such as a picture or larger text; an exact height would cut that off.
import type { StyledRun, TextLine } from '../../../../common/layout/model'
import type { Look } from '../../../../common/layout/source-types'
import { twips } from './docx-text'
import type { Faces } from './fonts'

/** The heights that fonts give a paragraph's lines by themselves. */
export interface NaturalLine {
  /** Of a line in the font of most of its text. */
  usual: number
  /** Of a line that has all of its fonts, and raised and lowered text. */
  most: number
  /** Else it may be less. */
  isKnown: boolean
  /** An exact height would cut it off. */
  hasPicture: boolean
}

/** Latin, Greek and Cyrillic letters and usual signs. Anything else may come from any font. */
const PLAIN = /^[\t\u0020-\u024f\u0370-\u04ff\u2010-\u203a\u20ac]*$/
/** In ems, above and below the baseline: what characters take at most that may come from any font. */
const HIGHEST = { ascent: 1.2, descent: 0.3 }
/** In ems of their own size: how far off the line raised and lowered text stands. */
const [RAISED, LOWERED] = [0.5, 0.22]

/** What a line's height depends on. */
type Piece = Pick<StyledRun, 'text' | 'look'> & Partial<Pick<StyledRun, 'script'>>

export function naturalLine(pieces: Piece[], faces: Faces): NaturalLine {
  let [above, below, usual, longest, isKnown, hasPicture] = [0, 0, 0, -1, true, false]
  for (const { text, look, script } of pieces) {
    if (look.picture) {
      const { h, drop } = look.picture
      above = Math.max(above, h - drop)
      below = Math.max(below, drop)
      hasPicture = true
      continue
    }
    const { size, height } = faces.of(look)
    const own = PLAIN.test(text) ? height : undefined
    isKnown &&= !!own
    const { ascent, descent } = own ?? HIGHEST
    above = Math.max(above, size * (ascent + (script === 'superscript' ? RAISED : 0)))
    below = Math.max(below, size * (descent + (script === 'subscript' ? LOWERED : 0)))
    if (text.length <= longest) continue
    longest = text.length
    usual = size * (ascent + descent)
  }
  const most = above + below
  return { usual: isKnown ? usual : most, most, isKnown, hasPicture }
}

/** A line without any text. Programs don't make it lower than its font. */
export const emptyLine = (look: Look, faces: Faces): NaturalLine => ({
  ...naturalLine([{ text: '', look }], faces),
  isKnown: false
})

/** A line that has other fonts in it, too, may be higher than the others by this share. */
const UNSEEN = 0.08
/** Lines that are closer than this share of their height hold nothing to read. */
const CLOSEST = 0.5

type Rule = 'atLeast' | 'auto' | 'exact'

function ruleOf(line: number, { usual, most, isKnown, hasPicture }: NaturalLine): Rule {
  if (hasPicture) return 'atLeast'
  if (line >= usual && most - line <= UNSEEN * usual) return 'atLeast'
  // A share of what the fonts need lets lines grow as well, but makes them unequal where their fonts are.
  const isEven = isKnown && most - usual <= UNSEEN * usual
  return isEven && line > CLOSEST * usual ? 'auto' : 'exact'
}

/** The `spacing` attributes of a paragraph whose lines are this high. */
export function lineXml(line: number, natural?: NaturalLine): string {
  const rule = natural ? ruleOf(line, natural) : 'exact'
  const height =
    rule === 'auto' ? Math.round((240 * line) / natural!.usual) : Math.max(20, twips(line))
  return ` w:line="${height}" w:lineRule="${rule}"`
}

/** By how much a paragraph gets higher than its lines are wanted, since some have other fonts in them. */
export function growthOf(
  lines: TextLine[],
  line: number,
  natural: NaturalLine,
  faces: Faces
): number {
  const rule = ruleOf(line, natural)
  if (rule === 'exact' || natural.most <= Math.max(line, natural.usual)) return 0
  const scale = rule === 'auto' ? line / natural.usual : 1
  return lines.reduce((sum, { cells }) => {
    const { most } = naturalLine(
      cells.flatMap(({ words }) => words),
      faces
    )
    return sum + Math.max(0, scale * most - line)
  }, 0)
}
