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
    const [side, step] = isUpright ? [1, width] : [width, 1]
    return joined(thin, luma, side, step, scale).map(
      (mark): FoundRule => ({
        ...followed(mark, luma, side, step, scale),
        isUpright: isUpright === 1
      })
    )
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
    toneOf(luma, line * side + from * step, to - from, step)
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

/** In points: rules are followed so far at once, half of which may be missing, as where others cross them. */
const PACE = 3

/** A rule that isn't quite level goes on in the next line of pixels, however short what is left of it there. */
function followed(rule: Mark, luma: Uint8Array, side: number, step: number, scale: number): Mark {
  const isUpright = step > 1
  const [pace, block] = [PACE, BLOCK].map(points => Math.round(points * scale))
  const beside = BESIDE.map(points => Math.round(points * scale) * side)
  const isRun = (at: number) => {
    let count = 0
    for (let i = 0; i < pace; i++) if (isDark(luma, at + i * step, beside)) count++
    return 2 * count >= pace
  }
  const lines = { side, middle: beside[1], step }
  const isPaleRun = (at: number) => isPale(luma, at, block, lines)
  const [from, to] = isUpright ? [rule.y, rule.y + rule.h] : [rule.x, rule.x + rule.w]
  const [first, last] = isUpright ? [rule.x, rule.x + rule.w] : [rule.y, rule.y + rule.h]
  const length = isUpright ? luma.length / step : side
  const endOf = (end: number, way: number) => {
    let near = Array.from({ length: last - first }, (_, i) => first + i)
    for (;;) {
      const found = [isRun, isPaleRun].flatMap((goesOn, i) => {
        const count = i ? block : pace
        const at = way > 0 ? end : end - count
        if (at < 0 || at + count > length) return []
        const line = near
          .flatMap(line => [line, line - 1, line + 1])
          .find(line => goesOn(line * side + at * step))
        return line === undefined ? [] : { line, count }
      })
      if (!found.length) return end
      near = [found[0].line]
      end += way * found[0].count
    }
  }
  const [start, end] = [endOf(from, -1), endOf(to, 1)]
  return isUpright ? { ...rule, y: start, h: end - start } : { ...rule, x: start, w: end - start }
}

/** Whether a pixel is darker than what lies beside it on both sides, at one of these distances each. */
function isDark(luma: Uint8Array, at: number, [near, middle, far]: number[]): boolean {
  const tone = luma[at] + CONTRAST
  return (
    (tone < luma[at - near] || tone < luma[at - middle] || tone < luma[at - far]) &&
    (tone < luma[at + near] || tone < luma[at + middle] || tone < luma[at + far])
  )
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
  const beside = steps.map(step => step * side)
  const lines = { side, middle: beside[1], step }
  const found = new Uint8Array(luma.length)
  for (let line = reach; line < count - reach; line++) {
    const start = line * side
    let [from, last] = [-1, -1]
    for (let i = 0; i <= length; i++) {
      const at = start + i * step
      if (i < length && isDark(luma, at, beside)) {
        if (from < 0) from = i
        last = i
      } else if (from >= 0 && (i === length || i - last > FADED * scale)) {
        if (last - from >= shortest * scale)
          for (let k = from; k <= last; k++) found[start + k * step] = 1
        from = -1
      }
    }
    const block = Math.round(BLOCK * scale)
    for (let from = 0, end = 0; from + block <= length; from = end + block) {
      end = from
      while (end + block <= length && isPale(luma, start + end * step, block, lines)) end += block
      if (end - from >= shortest * scale)
        for (let k = from; k < end; k++) found[start + k * step] = 1
    }
  }
  return found
}

/** Whether so many pixels from one on are a little darker than the paper, and no letters. */
function isPale(
  luma: Uint8Array,
  at: number,
  count: number,
  { side, middle, step }: { side: number; middle: number; step: number }
): boolean {
  const tone = toneOf(luma, at, count, step)
  if ([-middle, middle].some(off => toneOf(luma, at + off, count, step) - tone <= PALE))
    return false
  for (let i = 0; i < count; i++) {
    const own = at + i * step
    // Where another rule crosses, all is dark. The edges of an "l" are as pale as a rule, so its middle tells.
    const paper = Math.max(luma[own - middle], luma[own + middle])
    if (paper - Math.min(luma[own - side], luma[own], luma[own + side]) >= LETTERS) return false
  }
  return true
}

/** The mean tone of so many pixels from one on. */
function toneOf(luma: Uint8Array, at: number, count: number, step: number): number {
  let sum = 0
  for (let i = 0; i < count; i++) sum += luma[at + i * step]
  return sum / count
}
