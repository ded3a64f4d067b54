// The rules of printed tables and forms: thin, straight and dark, with paper on both sides.
import { overlaps, padRect } from '../../common/rects'
import { type Mark, takeMarks } from './marks'

interface FoundRule extends Mark {
  isUpright: boolean
}

/** All in points: how far from a rule its paper is, unless a letter stands there, and how thick the rule may be. */
const BESIDE = [1.5, 2.5, 3.5]
const THICKEST = 3
/** The shortest rules. Strokes of letters are shorter, unless they are in large type: those meet no other rule. */
const ACROSS = 30
const DOWN = 14
const ALONE = 60
/** How much darker a rule is than the paper on both sides. */
const CONTRAST = 20
/** The same for pale rules, on the mean of so many points. What has darker pixels there are letters. */
const [PALE, BLOCK, LETTERS] = [6, 8, 75]
/** So much of a rule, in points, may be missing in a row. */
const FADED = 1
/** Rules that end closer to each other meet. */
const MEETS = 3

/** `scale` is in pixels per point, as the places of the rules are in pixels. */
export function findRules(luma: Uint8Array, width: number, scale: number): FoundRule[] {
  const height = luma.length / width
  const across = runsIn(luma, { length: width, count: height, step: 1, side: width }, ACROSS, scale)
  const down = runsIn(luma, { length: height, count: width, step: width, side: 1 }, DOWN, scale)
  const all = [across, down].flatMap((map, isUpright) => {
    // A crooked one is as thick as its pixels, not as its box.
    const thin = takeMarks(map, width).filter(
      ({ w, h, area }) => area / Math.max(w, h) <= THICKEST * scale
    )
    const rules = isUpright
      ? joined(thin, luma, 1, width, scale)
      : joined(thin, luma, width, 1, scale)
    return rules.map((mark): FoundRule => ({ ...mark, isUpright: isUpright === 1 }))
  })
  const meets = (rule: FoundRule) =>
    all.some(
      other => other.isUpright !== rule.isUpright && overlaps(padRect(rule, MEETS * scale), other)
    )
  return all.filter(rule => Math.max(rule.w, rule.h) >= ALONE * scale || meets(rule))
}

/**
 * Pale rules are found in pieces. Two that lie in one line are one rule if what is between them is darker than
 * the paper beside it, however little. `side` leads to the next line of pixels, and `step` along them.
 */
function joined(
  pieces: Mark[],
  luma: Uint8Array,
  side: number,
  step: number,
  scale: number
): Mark[] {
  const isUpright = step > 1
  const spanOf = ({ x, y, w, h }: Mark) =>
    isUpright ? { from: y, to: y + h, at: x + w / 2 } : { from: x, to: x + w, at: y + h / 2 }
  const beside = Math.round(BESIDE[1] * scale)
  const meanOf = (line: number, from: number, to: number) =>
    tonesOf(luma, line * side, from, to, step)[0]
  const isPale = (line: number, from: number, to: number) => {
    const tone = Math.min(...[-1, 0, 1].map(off => meanOf(line + off, from, to)))
    return [-beside, beside].every(off => meanOf(line + off, from, to) - tone > PALE)
  }
  const rules: Mark[] = []
  for (const piece of pieces.toSorted((a, b) => spanOf(a).from - spanOf(b).from)) {
    const { from, at } = spanOf(piece)
    const before = rules.findLast(rule => {
      const end = spanOf(rule)
      if (Math.abs(end.at - at) > scale || end.to > from) return false
      return from - end.to < 2 || isPale(Math.floor((at + end.at) / 2), end.to, from)
    })
    if (before) Object.assign(before, united(before, piece))
    else rules.push({ ...piece })
  }
  return rules
}

function united(a: Mark, b: Mark): Mark {
  const [x, y] = [Math.min(a.x, b.x), Math.min(a.y, b.y)]
  const [right, bottom] = [Math.max(a.x + a.w, b.x + b.w), Math.max(a.y + a.h, b.y + b.h)]
  return { x, y, w: right - x, h: bottom - y, area: a.area + b.area }
}

/** 1 for each pixel of the long thin runs of ink along `step`. */
function runsIn(
  luma: Uint8Array,
  { length, count, step, side }: { length: number; count: number; step: number; side: number },
  shortest: number,
  scale: number
): Uint8Array {
  const steps = BESIDE.map(points => Math.round(points * scale))
  const reach = Math.max(...steps)
  const [near, middle, far] = steps.map(step => step * side)
  const found = new Uint8Array(luma.length)
  for (let line = reach; line < count - reach; line++) {
    const start = line * side
    let [from, last] = [-1, -1]
    for (let i = 0; i <= length; i++) {
      const at = start + i * step
      const tone = luma[at] + CONTRAST
      const isDark =
        i < length &&
        (tone < luma[at - near] || tone < luma[at - middle] || tone < luma[at - far]) &&
        (tone < luma[at + near] || tone < luma[at + middle] || tone < luma[at + far])
      if (isDark) {
        if (from < 0) from = i
        last = i
      } else if (from >= 0 && (i === length || i - last > FADED * scale)) {
        if (last - from >= shortest * scale)
          for (let k = from; k <= last; k++) found[start + k * step] = 1
        from = -1
      }
    }
    const isPale = (from: number, to: number) => {
      const [tone, darkest] = tonesOf(luma, start, from, to, step)
      const beside = [-middle, middle].map(off => tonesOf(luma, start + off, from, to, step)[0])
      return Math.min(...beside) - tone > PALE && Math.max(...beside) - darkest < LETTERS
    }
    const block = Math.round(BLOCK * scale)
    for (let from = 0, end = 0; from + block <= length; from = end + block) {
      for (end = from; end + block <= length && isPale(end, end + block); ) end += block
      if (end - from >= shortest * scale)
        for (let k = from; k < end; k++) found[start + k * step] = 1
    }
  }
  return found
}

/** The mean and the darkest tone between two places of a line. */
function tonesOf(luma: Uint8Array, start: number, from: number, to: number, step: number) {
  let [sum, darkest] = [0, 255]
  for (let i = from; i < to; i++) {
    const tone = luma[start + i * step]
    sum += tone
    if (tone < darkest) darkest = tone
  }
  return [sum / (to - from), darkest]
}
