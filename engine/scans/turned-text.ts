// Text that runs aslant or on its side, beside text that doesn't: recognition passes it over, or reads it the wrong way
// round. Letters stand closest to those of their own word, which tells where their line runs. Cut out level, it is read.
import { clusters, holdsCentre, inTurnedRect, unionRects } from '../../common/rects'
import type { Point, Rect } from '../types'
import type { InkWord } from './ink-words'
import { netpbm } from './netpbm'
import type { LumaPicture } from './picture-to-read'

export interface TurnedText extends Point {
  /** Its picture, level; of text on its side the other way round, too. */
  ways: Uint8Array[]
  /** In pixels. */
  w: number
  h: number
  /** Clockwise degrees from the picture to the page, about the middle, which is at this point of the page's picture. */
  angle: number
}

/** In heights of a digit: of letters, however they are turned, between those of a word, and between lines. */
const LETTER = [0.45, 2.2]
const [BESIDE, BETWEEN] = [0.35, 1.2]
/** So many letters tell a direction, and so large a share of them must agree. */
const FEWEST = 6
/** More are a page of its own, and take long to compare. */
const MOST = 1000
const AGREEING = 0.5
/** In degrees: lines that are less crooked are read with the others, and how much the ways to the next letters differ. */
const [LEVEL, SPREAD] = [8, 14]
/** In heights of a digit: how much the letters of a line differ in height, and the paper round the text. */
const STEP = 0.2
const MARGIN = 1

/** The text among this ink that runs in another direction, and the ink that is none of it. `read` is what surely is level. */
export function turnedTexts(
  picture: LumaPicture,
  inks: InkWord[],
  digit: number,
  read: Rect[]
): { turned: TurnedText[]; level: InkWord[] } {
  const letters = inks
    .flatMap(({ marks }) => marks)
    .filter(({ w, h }) => Math.max(w, h) > LETTER[0] * digit && Math.max(w, h) < LETTER[1] * digit)
  const turned: TurnedText[] = []
  for (const { members } of clusters(letters, BETWEEN * digit)) {
    const { length } = members
    if (length < FEWEST || length > MOST) continue
    // A slanted letter or two may be read as others.
    const known = members.filter(letter => read.some(word => holdsCentre(word, letter)))
    const angle = 2 * known.length > length ? 0 : directionOf(members, digit)
    if (Math.abs(angle) < LEVEL) continue
    turned.push(cutOut(picture, members, angle, MARGIN * digit))
  }
  const isLevel = (ink: Rect) => {
    const { x, y } = middleOf(ink)
    return !turned.some(text => inTurnedRect(text, x, y))
  }
  return { turned, level: inks.filter(isLevel) }
}

const middleOf = ({ x, y, w, h }: Rect): Point => ({ x: x + w / 2, y: y + h / 2 })

/** From -90 to 90. */
const within = (degrees: number) => degrees - 180 * Math.round(degrees / 180)

/** Clockwise degrees; 0 where the letters don't agree. */
function directionOf(letters: Rect[], digit: number): number {
  const spots = letters.map(middleOf)
  const wayBetween = (a: number, b: number) =>
    within((Math.atan2(spots[b].y - spots[a].y, spots[b].x - spots[a].x) * 180) / Math.PI)
  const gapBetween = (a: Rect, b: Rect) =>
    Math.max(a.x - b.x - b.w, b.x - a.x - a.w, a.y - b.y - b.h, b.y - a.y - a.h)
  const ways = letters.flatMap((letter, i) => {
    let [next, least] = [-1, Number.POSITIVE_INFINITY]
    for (const [k, other] of letters.entries()) {
      const distance = Math.hypot(spots[k].x - spots[i].x, spots[k].y - spots[i].y)
      if (k !== i && distance < least && gapBetween(letter, other) < BESIDE * digit)
        [next, least] = [k, distance]
    }
    return next < 0 ? [] : wayBetween(i, next)
  })
  const near = (way: number) => ways.filter(other => Math.abs(within(other - way)) < SPREAD)
  const main = ways.reduce((best, way) => (near(way).length > near(best).length ? way : best), 0)
  if (near(main).length < Math.max(FEWEST, AGREEING * letters.length)) return 0
  // Where lines are looked at along their direction, the letters of each stand at one height.
  const evennessAt = (way: number) => {
    const [cos, sin] = [Math.cos((way * Math.PI) / 180), Math.sin((way * Math.PI) / 180)]
    const heights = new Map<number, number>()
    for (const { x, y } of spots) {
      const height = (y * cos - x * sin) / (STEP * digit)
      for (const step of [Math.floor(height), Math.ceil(height)])
        heights.set(step, (heights.get(step) ?? 0) + 1 - Math.abs(height - step))
    }
    return [...heights.values()].reduce((sum, count) => sum + count ** 2, 0)
  }
  const angles = Array.from({ length: 4 * SPREAD + 1 }, (_, i) => main - SPREAD + i / 2)
  const evenness = angles.map(evennessAt)
  const best = Math.max(...evenness)
  // The rings of a percent sign stand aslant, but its line doesn't.
  return evennessAt(0) < best ? within(angles[evenness.indexOf(best)]) : 0
}

function cutOut(
  { luma, w: width, h: height }: LumaPicture,
  letters: Rect[],
  angle: number,
  margin: number
): TurnedText {
  const [cos, sin] = [Math.cos((angle * Math.PI) / 180), Math.sin((angle * Math.PI) / 180)]
  const level = unionRects(
    letters.map(letter => {
      const { x, y } = middleOf(letter)
      const half = Math.max(letter.w, letter.h) / 2
      return { x: x * cos + y * sin - half, y: y * cos - x * sin - half, w: 2 * half, h: 2 * half }
    })
  )
  const [w, h] = [level.w, level.h].map(length => Math.round(length + 2 * margin))
  const middle = middleOf(level)
  const centre = { x: middle.x * cos - middle.y * sin, y: middle.x * sin + middle.y * cos }
  const data = new Uint8Array(w * h).fill(255)
  for (let row = 0, at = 0; row < h; row++)
    for (let column = 0; column < w; column++, at++) {
      const [dx, dy] = [column + 0.5 - w / 2, row + 0.5 - h / 2]
      const [x, y] = [centre.x + dx * cos - dy * sin - 0.5, centre.y + dx * sin + dy * cos - 0.5]
      const [left, top] = [Math.floor(x), Math.floor(y)]
      if (left < 0 || top < 0 || left > width - 2 || top > height - 2) continue
      const [right, low, from] = [x - left, y - top, top * width + left]
      const upper = luma[from] * (1 - right) + luma[from + 1] * right
      const lower = luma[from + width] * (1 - right) + luma[from + width + 1] * right
      data[at] = upper * (1 - low) + lower * low
    }
  const isOnItsSide = Math.abs(angle) > 45
  const ways = [data, ...(isOnItsSide ? [data.toReversed()] : [])]
  return { ways: ways.map(data => netpbm({ w, h, data })), w, h, angle, ...centre }
}
