// Fractions, roots, sums and matrices within a line of text. Their parts stand above each other, which no text can say:
// each becomes one word at its place in the line, and in a copy with pictures it is shown as it is.
import type { Look } from '../../common/layout/source-types'
import { bottomOf, holdsCentre, overlaps, padRect, rightOf, unionRects } from '../../common/rects'
import type { Rect } from '../types'
import { AXIS, areLevel, gapBetween, isMath } from './formulas'
import type { Glyph } from './glyphs'

export interface FormulaInLine extends Rect {
  look: Look
  /** The line's baseline. */
  base: number
}

// Distances are in ems.
/** How far letters reach above and below their baseline, and those with a tail. */
const [ASCENT, DESCENT, TAIL] = [0.72, 0.04, 0.26]
const HAS_TAIL = /[gjpqyQβγζημξρςφχψ,;()[\]{}|/∂∫]/
/** The bar of a fraction is hardly longer than its longer part. */
const OVERHANG = 0.6
/** The parts of a fraction are centred no farther from its bar. */
const NEXT_TO_BAR = 0.95
/** Words of a fraction are no farther apart. Those above and below the rule between a table's headings are. */
const WITHIN = 0.7
/** What stands on the line is centred where a formula is. */
const SAME_MIDDLE = 0.2
/** The next word is no farther away, and neither is the next column of a matrix. */
const BESIDE = 1.6
/** Exponents, indices and limits are so much smaller than the line, and so close to what they belong to. */
const SMALLER = 0.85
const TOUCH = 0.2
/** In points: the pieces of one sign are no farther apart. */
const PIECES = 1
/** In points: slanted letters may reach out of their boxes. */
const MARGIN = 0.5
/** In points: no bar of a formula within a line is longer. */
const LONGEST_BAR = 200

interface Sign extends Rect {
  glyph: Glyph
  size: number
  base: number
}

function signOf(glyph: Glyph): Sign {
  const { text, x, w, base, ink, look } = glyph
  const top = ink?.top ?? base - ASCENT * look.size
  const bottom = ink?.bottom ?? base + (HAS_TAIL.test(text) ? TAIL : DESCENT) * look.size
  return { x, y: top, w, h: bottom - top, glyph, size: look.size, base }
}

const middleOf = ({ base, size }: Sign) => base - AXIS * size

interface Core {
  box: Rect
  /** A sign of the line that it stands in. */
  line?: Sign
}

/** The glyphs with one for each such formula in the place of its own. */
export function withFormulasInLine(
  glyphs: Glyph[],
  rules: Rect[]
): { glyphs: Glyph[]; formulas: FormulaInLine[] } {
  const formulas: FormulaInLine[] = []
  const bars = rules.filter(({ w, h }) => !h && w > 0 && w < LONGEST_BAR)
  const hasHighSigns = glyphs.some(({ ink }) => ink)
  if (!(bars.length || hasHighSigns) || !glyphs.some(isMath)) return { glyphs, formulas }
  const level = glyphs.filter(({ angle }) => !angle)
  if (!hasHighSigns && !hasFraction(bars, level)) return { glyphs, formulas }
  const signs = level.map(signOf)
  const coreOf = (box: Rect, middle: number): Core => ({ box, line: lineAt(box, middle, signs) })
  const fractions = bars.flatMap(bar => {
    const fraction = fractionAt(bar, signs)
    return fraction ? coreOf(fraction, bar.y) : []
  })
  const others = signs.filter(sign => !fractions.some(({ box }) => holdsCentre(box, sign)))
  const highSigns = inOnePiece(others.filter(({ glyph }) => glyph.ink)).map(sign => {
    const letter = others.find(other => isAccent(sign, other))
    if (letter) return { box: unionRects([sign, letter]), line: letter }
    const core = coreOf(rootAt(sign, bars, signs), middleOf(sign))
    const limits = others.filter(other => core.line && isLimit(other, sign, core.line))
    return { ...core, box: unionRects([core.box, ...limits]) }
  })
  if (!fractions.length && !highSigns.length) return { glyphs, formulas }
  const stands = new Map<Glyph, Glyph>()
  const taken = new Set<Glyph>()
  for (const { box: core, line } of grown([...fractions, ...highSigns], signs)) {
    if (!line) continue
    const inside = signs.filter(sign => holdsCentre(core, sign))
    const box = padRect(unionRects([core, ...inside]), MARGIN)
    const parts = inside.map(({ glyph }) => glyph)
    const [first] = parts
    if (!first || parts.some(glyph => taken.has(glyph))) continue
    for (const part of parts) taken.add(part)
    const look = { ...line.glyph.look }
    const { base } = line
    formulas.push({ ...box, look, base })
    const bar = bars.find(rule => holdsCentre(box, rule))
    stands.set(first, { ...first, text: textOf(parts, bar), x: box.x, w: box.w, base, look })
  }
  if (!formulas.length) return { glyphs, formulas }
  return {
    glyphs: glyphs.flatMap(glyph => stands.get(glyph) ?? (taken.has(glyph) ? [] : glyph)),
    formulas
  }
}

/** As one would type it: "1/2", "(a+b)/2". */
function textOf(parts: Glyph[], bar?: Rect): string {
  const write = (some: Glyph[]) => some.map(({ text }) => text).join('')
  const above = parts.filter(({ base }) => bar && base < bar.y)
  const below = parts.filter(({ base }) => bar && base > bar.y)
  if (!above.length || parts.some(({ ink }) => ink)) return write(parts)
  const asOne = (text: string) => (/^[\p{L}\d]+$/u.test(text) ? text : `(${text})`)
  return `${asOne(write(above))}/${asOne(write(below))}`
}

/** High braces are made of several signs above each other. */
function inOnePiece(signs: Sign[]): Sign[] {
  const merged: Sign[] = []
  for (const sign of signs.toSorted((a, b) => a.y - b.y)) {
    const isNext = (above: Sign) =>
      Math.abs(above.x - sign.x) < TOUCH * sign.size && Math.abs(sign.y - bottomOf(above)) < PIECES
    const above = merged.findIndex(isNext)
    if (above < 0) merged.push(sign)
    else {
      const whole = { ...sign, ...unionRects([merged[above]!, sign]) }
      merged[above] = { ...whole, base: whole.y + whole.h / 2 + AXIS * sign.size }
    }
  }
  return merged
}

/** Whether a sign is a wide hat or the like on a letter. */
const isAccent = (sign: Sign, letter: Sign): boolean =>
  !letter.glyph.ink &&
  sign.h < letter.h / 2 &&
  isAlong(sign, letter) &&
  Math.abs(letter.y - bottomOf(sign)) < TOUCH * letter.size

const isAlong = (bar: Rect, { x, w }: Pick<Rect, 'x' | 'w'>) =>
  x + w / 2 > bar.x && x + w / 2 < rightOf(bar)

/** Whether a rule is the bar of a fraction. Most only part or underline something, which the glyphs near them tell. */
function hasFraction(rules: Rect[], glyphs: Glyph[]): boolean {
  const isNear = (glyph: Glyph) =>
    rules.some(rule => isAlong(rule, glyph) && Math.abs(glyph.base - rule.y) < 2 * glyph.look.size)
  const near = glyphs.filter(isNear).map(signOf)
  return rules.some(rule => fractionAt(rule, near))
}

/** A fraction with the parts right above and below its bar. */
function fractionAt(bar: Rect, signs: Sign[]): Rect | undefined {
  const near = signs.filter(
    sign => isAlong(bar, sign) && Math.abs(middleOf(sign) - bar.y) < NEXT_TO_BAR * sign.size
  )
  // A line through words, or below them, has some that touch it.
  if (near.some(sign => Math.abs(middleOf(sign) - bar.y) < AXIS * sign.size)) return undefined
  const sides = [near.filter(({ base }) => base < bar.y), near.filter(({ base }) => base > bar.y)]
  const isOne = (side: Sign[]) =>
    side
      .toSorted((a, b) => a.x - b.x)
      .every(
        (sign, i, all) =>
          !i ||
          gapBetween(all[i - 1]!, sign) < WITHIN * sign.size ||
          [all[i - 1]!, sign].some(({ glyph }) => isMath(glyph))
      )
  if (!sides.every(side => side.length && isOne(side))) return undefined
  const widest = Math.max(...sides.map(side => unionRects(side).w))
  return bar.w - widest < 2 * OVERHANG * near[0]!.size ? unionRects([bar, ...near]) : undefined
}

/** A high sign, of a root with what stands below its bar. */
function rootAt(sign: Sign, bars: Rect[], signs: Sign[]): Rect {
  const reach = TOUCH * sign.size
  const bar = bars.find(
    ({ x, y }) => Math.abs(rightOf(sign) - x) < reach && Math.abs(sign.y - y) < reach
  )
  if (!bar) return sign
  const isBelow = (other: Sign) => middleOf(other) > bar.y && middleOf(other) < bottomOf(sign)
  return unionRects([bar, sign, ...signs.filter(other => isAlong(bar, other) && isBelow(other))])
}

/** Each formula with all that belongs to it. */
function grown(cores: Core[], signs: Sign[]): Core[] {
  let formulas = joined(cores)
  for (let free = signs, count = -1; count !== free.length; ) {
    count = free.length
    free = free.filter(sign => !formulas.some(({ box }) => holdsCentre(box, sign)))
    formulas = joined(
      formulas.map(({ box, line }) => {
        const parts = line ? free.filter(sign => belongsTo(box, sign, line)) : []
        return { box: unionRects([box, ...parts]), line }
      })
    )
  }
  return formulas
}

const isSmaller = (sign: Sign, line: Sign) => sign.size < SMALLER * line.size

/** Whether a sign stands above or below a sum. */
function isLimit(sign: Sign, sum: Sign, line: Sign): boolean {
  const room = Math.max(sum.y - bottomOf(sign), sign.y - bottomOf(sum))
  return isSmaller(sign, line) && isAlong(sum, sign) && room < TOUCH * line.size
}

/** Whether a sign beside a formula stands off the line, as limits and the cells of a matrix do. */
function belongsTo(box: Rect, sign: Sign, line: Sign): boolean {
  const isOnLine = Math.abs(sign.base - line.base) < line.size / 10
  const middle = middleOf(sign)
  if (isOnLine || sign.glyph.ink || middle < box.y || middle > bottomOf(box)) return false
  const reach = isSmaller(sign, line) ? TOUCH : BESIDE
  return sign.x > box.x && gapBetween(box, sign) < reach * line.size
}

/** The nearest sign on the line in whose middle a formula stands. The largest ones are no indices. */
function lineAt(box: Rect, middle: number, signs: Sign[]): Sign | undefined {
  const beside = signs.filter(
    sign =>
      !sign.glyph.ink &&
      !overlaps(box, sign) &&
      gapBetween(box, sign) < BESIDE * sign.size &&
      Math.abs(middleOf(sign) - middle) < SAME_MIDDLE * sign.size
  )
  const largest = Math.max(...beside.map(({ size }) => size))
  return beside
    .filter(({ size }) => size > SMALLER * largest)
    .sort((a, b) => gapBetween(box, a) - gapBetween(box, b))[0]
}

/** Those that touch or overlap each other, as one. */
function joined(cores: Core[]): Core[] {
  const formulas: Core[] = []
  for (const { box, line } of cores) {
    const touches = ({ box: other }: Core) =>
      areLevel(box, other) && gapBetween(box, other) < TOUCH * Math.min(box.h, other.h)
    const near = formulas.filter(touches)
    for (const other of near) formulas.splice(formulas.indexOf(other), 1)
    const lines = [line, ...near.map(other => other.line)]
    const largest = lines.reduce((a, b) => ((b?.size ?? 0) > (a?.size ?? 0) ? b : a))
    formulas.push({ box: unionRects([box, ...near.map(other => other.box)]), line: largest })
  }
  return formulas
}
