// The rule for what is laid over a signed page later: every signed mark can still be read, and no new ink
// stands in a line with signed ink. "In a line" means at its height, and so near that both read as one.
import type { PagePixels } from '../types'
import type { PageOverlays } from './changes'
import { brightnessOf, DARK, groundOf, type Ink, inkOf, type Picture } from './ink'
import { LARGE_SPACE, Marks } from './marks'
import { type Layer, points, type RevisionPage } from './revision-pictures'
import {
  around,
  gapAcross,
  gapAlong,
  merged,
  type PixelBox,
  type Shape,
  shapesIn,
  within
} from './shapes'

/** Strokes are thinner than this, and highlights are higher. */
const THICKEST_STROKE = points(6)
/** Of 255: what is fainter is no ink. In a noisy scan it is what the paper's noise makes so many times. */
const [FAINTEST, ABOVE_NOISE] = [20, 4]
/** Of 255: how much the shades of one colour differ. */
const SAME_COLOR = 16
const WIDEST_EDGE = points(8)
/** Of 255: how much lighter something solid gets when it is covered. */
const OTHER_SHADE = 64
/** Of 255: what is darker can't be paper that was tinted. */
const PALE = 128
/** In pixels. */
const SMALLEST_PATCH = points(4) ** 2
/** What keeps less of its contrast than this can't be read any more. */
const LEGIBLE = 0.25
const SMALLEST_CARET = points(4)
/** Bold type of this height has thicker strokes. They are so thick, in heights of its letters. */
const [SMALLEST_LARGE, LARGE_STROKE] = [points(20), 0.3]
const LETTER = /[\p{L}:]/u
/** So many areas are looked at first. */
const NEWEST = 4
/** How far around an addition the page matters, in pixels. */
const SURROUNDINGS = points(24)

interface Broken {
  overlays: PageOverlays
  /** The additions in the part of the page where the rule was broken. */
  there: number[]
}

/** Judges the pages of one signature's version after the other's, from the first signature to the last. */
export class LegibilityCheck {
  /** By page: how the rule was broken last. */
  private readonly broken = new Map<number, Broken>()

  /** Whether the additions to a page keep the rule. `withPages` opens it as it was signed and as it is now. */
  isKept(
    index: number,
    overlays: PageOverlays,
    withPages: <T>(use: (then: RevisionPage, now: RevisionPage) => T) => T
  ): boolean {
    const known = this.broken.get(index)
    if (known && isStillBroken(known, overlays)) return false
    const there = withPages((then, now) => {
      const part = findBroken(then, now, overlays)
      return part && additionsIn(part, now, overlays)
    })
    if (there) this.broken.set(index, { overlays, there })
    return !there
  }
}

/** Whether the part shows the same as before, since what has been signed meanwhile lies elsewhere. */
const isStillBroken = ({ overlays, there }: Broken, later: PageOverlays) =>
  !overlays.before.length && !later.before.length && there.every(at => later.after.includes(at))

const additionsIn = (part: PixelBox, now: RevisionPage, { after }: PageOverlays) =>
  now
    .areasOf(after, 0)
    .filter(area => gapAlong(area, part) <= 0 && gapAcross(area, part) <= 0)
    .map(({ annot }) => annot)

function findBroken(
  then: RevisionPage,
  now: RevisionPage,
  overlays: PageOverlays
): PixelBox | undefined {
  const areas = merged([
    ...then.areasOf(overlays.before, SURROUNDINGS),
    ...now.areasOf(overlays.after, SURROUNDINGS)
  ])
  // The newest are new to the most signatures. Often there is no need to draw the others.
  for (let count = NEWEST; areas.length; count = areas.length) {
    const some = areas.splice(-count)
    const whole = around(some)
    const pictures = picturesOf(then, now, overlays, whole)
    const broken = some.findLast(area => !isLegible(pictures, within(area, whole)))
    if (broken) return broken
  }
  return undefined
}

function picturesOf(
  then: RevisionPage,
  now: RevisionPage,
  { before, after, answers, ticks, signatures, signed }: PageOverlays,
  part: PixelBox
): ChangedPart {
  const layerOf = (page: RevisionPage, annots: number[]) =>
    annots.length ? page.layerOf(annots, part) : undefined
  const all = layerOf(now, after)
  const someOf = (annots: number[]) => (annots.length === after.length ? all : layerOf(now, annots))
  return {
    signed: then.without(before, part),
    characters: wanted => then.characters(wanted).map(box => within(box, part)),
    before: layerOf(then, before),
    after: all,
    comments: someOf(after.filter(at => !answers.includes(at) && !signatures.includes(at))),
    signatures: someOf(signatures),
    signatureBoxes: then.areasOf(signed, 0).map(box => within(box, part)),
    typed: someOf(answers.filter(at => !ticks.includes(at)))
  }
}

/** Pictures of the same part of a page. */
interface ChangedPart {
  /** Without all that was added or changed. */
  signed: PagePixels
  /** Where its text has characters that match the pattern. */
  characters(wanted: RegExp): PixelBox[]
  /** What was added or changed, as it was when the page was signed and as it is now. */
  before?: Layer
  after?: Layer
  comments?: Layer
  signatures?: Layer
  /** What was typed into a field that was there. */
  typed?: Layer
  /** Where the earlier signatures are. Others may stand beside them. */
  signatureBoxes: PixelBox[]
}

function isLegible(pictures: ChangedPart, area: PixelBox): boolean {
  const { signed, before, after, comments, signatures, typed, signatureBoxes } = pictures
  const plain = pictureOf(signed, area)
  const plainInk = inkOf(plain, THICKEST_STROKE)
  const large = plainInk.paper.some(value => value < PALE)
    ? largeType(pictures.characters(/\S/).map(box => within(box, area)))
    : []
  const viewOf = (layer?: Layer): View => {
    const picture = layer ? pictureOf(signed, area, layer) : plain
    const ink = layer ? inkOf(picture, THICKEST_STROKE) : plainInk
    return { ...picture, ...withLargeType(ink, picture, large) }
  }
  const base = viewOf()
  const { w, h } = base
  const least = Math.max(FAINTEST, ABOVE_NOISE * medianOf(base.tint))
  const ink = base.tint.map(value => (value >= least ? 1 : 0))
  const marks = new Marks(ink, w, h, () =>
    pictures.characters(LETTER).map(box => within(box, area))
  )

  const [was, is] = [before ? viewOf(before) : base, after ? viewOf(after) : base]
  const hidden: number[] = []
  for (let at = 0; at < ink.length; at++)
    if (ink[at] && isVisible(base, was, at) !== isVisible(base, is, at)) hidden.push(at)
  if (marks.areHitBy(hidden)) return false
  const covered = solidsOnlyIn(was, is, PALE)
  if (covered && covered.reduce((sum, value) => sum + value, 0) > SMALLEST_PATCH) return false

  const boxes = signatureBoxes.map(box => within(box, area))
  const newIn = (layer: Layer) => {
    const view = layer === after ? is : viewOf(layer)
    const brightness = brightnessOf(view.channels)
    const isPale = (at: number) => brightness[at] >= DARK
    const isStroke = (at: number) =>
      view.tint[at] >= least && !(isPale(at) && isEdge(view, base, ink, at))
    const solids = solidsOnlyIn(view, base, DARK)
    return ink.map((value, at) => (!value && (isStroke(at) || solids?.[at]) ? 1 : 0))
  }
  const goOn = (layer: Layer) => {
    const fresh = newIn(layer)
    if (!marks.areContinuedBy(fresh)) return false
    const strokes = strokesIn(layer, area, least, large)
    return marks.areContinuedBy(fresh.map((value, at) => value & strokes[at]))
  }
  return (
    !(comments && goOn(comments)) &&
    !(signatures && marks.areContinuedBy(newIn(signatures), boxes)) &&
    !(typed && marks.areTouchedBy(newIn(typed)))
  )
}

interface View extends Picture, Ink {}

/** Where there may be strokes too thick for others, with the room beside them in which their line goes on. */
function largeType(characters: PixelBox[]): PixelBox[] {
  const large = characters.filter(({ top, bottom }) => bottom - top > SMALLEST_LARGE)
  return large.map(({ left, top, right, bottom }) => {
    const beside = Math.round(LARGE_SPACE * (bottom - top))
    return { left: left - beside, top, right: right + beside, bottom }
  })
}

function withLargeType(ink: Ink, picture: Picture, large: PixelBox[]): Ink {
  const { w, h } = picture
  const boxes = large.filter(box => box.left < w && box.right > 0 && box.top < h && box.bottom > 0)
  if (!boxes.length) return ink
  const highest = Math.max(...boxes.map(({ top, bottom }) => bottom - top))
  const thick = inkOf(picture, Math.round(LARGE_STROKE * highest))
  for (const { left, top, right, bottom } of boxes)
    for (let y = Math.max(0, top); y < Math.min(h, bottom); y++) {
      const [from, to] = [y * w + Math.max(0, left), y * w + Math.min(w, right)]
      for (const kind of ['shade', 'tint', 'paper'] as const)
        ink[kind].set(thick[kind].subarray(from, to), from)
    }
  return ink
}

/**
 * One byte for each pixel: whether a layer has strokes there, on white paper or on black, or something solid. An
 * even tint has none, although light text on a dark bar looks different through it.
 */
function strokesIn(
  { onWhite, onBlack }: Layer,
  area: PixelBox,
  least: number,
  large: PixelBox[]
): Uint8Array {
  const papers = [onWhite, onBlack].map(pixels => {
    const picture = pictureOf(pixels, area)
    return { ...picture, ...withLargeType(inkOf(picture, THICKEST_STROKE), picture, large) }
  })
  const [{ w, h, tint, paper }, black] = papers
  const strokes = tint.map((value, at) =>
    value >= least || black.tint[at] >= least || paper[at] < DARK ? 1 : 0
  )
  const { list, at: numbers } = shapesIn(strokes, w, h)
  const carets = [false, ...list.map(shape => isCaret(shape, strokes, w))]
  return strokes.map((value, at) => (carets[numbers[at]] ? 0 : value))
}

/** Whether a shape is the wedge that points from below at the place where words are to be inserted. */
function isCaret({ box }: Shape, mask: Uint8Array, w: number): boolean {
  const [width, height] = [box.right - box.left, box.bottom - box.top]
  if (height < SMALLEST_CARET || width < 0.75 * height || width > 1.5 * height) return false
  let last = 0
  for (let y = box.top; y < box.bottom; y++) {
    const row = mask.subarray(y * w + box.left, y * w + box.right)
    const [from, to] = [row.indexOf(1), row.lastIndexOf(1) + 1]
    const isEven = Math.abs(from - (width - to)) <= 1 && row.subarray(from, to).every(Boolean)
    // The blur of its foot may be narrower than the foot.
    const isFoot = y === box.bottom - 1 && last > 0.8 * width
    if (!isEven || (to - from < last && !isFoot)) return false
    if (y === box.top + Math.floor(height / 3) && to - from > width / 2) return false
    last = to - from
  }
  return last > 0.8 * width
}

/** One byte for each pixel: whether something thicker than strokes is there, such as a photo, but not in `other`. */
function solidsOnlyIn(view: View, other: View, darkest: number): Uint8Array | null {
  if (!view.paper.some(value => value < darkest)) return null
  const ground = groundOf(other, THICKEST_STROKE)
  return view.paper.map((value, at) =>
    value < darkest && ground[at] > value + OTHER_SHADE ? 1 : 0
  )
}

function isVisible(base: Ink, ink: Ink, at: number): boolean {
  const kind = base.shade[at] >= FAINTEST ? 'shade' : 'tint'
  return ink[kind][at] >= LEGIBLE * base[kind][at]
}

/**
 * Whether this is no stroke but the round end of a highlight, which goes on, if only behind signed ink, until
 * it is wide enough for paper.
 */
function isEdge(view: View, signed: View, ink: Uint8Array, at: number): boolean {
  for (const step of [-1, 1, -view.w, view.w])
    for (let other = at + step, left = WIDEST_EDGE; left > 0; other += step, left--) {
      if (ink[other]) continue
      if (!isPaler(view, signed, at, other)) break
      if (view.tint[other] < FAINTEST) return true
    }
  return false
}

/** Whether the other pixel has a new colour, and this one the same or a paler shade of it. */
function isPaler(view: View, signed: View, at: number, other: number): boolean {
  let isNew = false
  for (let i = 0; i < 3; i++) {
    const [channel, before] = [view.channels[i], signed.channels[i]]
    const [paper, color, value] = [before[at], channel[other], channel[at]]
    if (value < Math.min(paper, color) - SAME_COLOR) return false
    if (value > Math.max(paper, color) + SAME_COLOR) return false
    isNew ||= Math.abs(color - before[other]) > SAME_COLOR
  }
  return isNew
}

/** An area of the signed page with the layer on it. */
function pictureOf({ w, data }: PagePixels, area: PixelBox, layer?: Layer): Picture {
  const [width, height] = [area.right - area.left, area.bottom - area.top]
  const [red, green, blue] = [0, 1, 2].map(() => new Uint8Array(width * height))
  const [white, black] = [layer?.onWhite.data, layer?.onBlack.data]
  const valueAt = (at: number) =>
    white && black
      ? black[at] + ((data[at] * (white[at] - black[at]) * 257 + 32768) >> 16)
      : data[at]
  let isGrey = true
  for (let y = area.top, to = 0; y < area.bottom; y++)
    for (let x = area.left, at = 4 * (y * w + x); x < area.right; x++, to++, at += 4) {
      red[to] = valueAt(at)
      green[to] = valueAt(at + 1)
      blue[to] = valueAt(at + 2)
      isGrey &&= red[to] === green[to] && red[to] === blue[to]
    }
  return { w: width, h: height, channels: isGrey ? [red, red, red] : [red, green, blue] }
}

function medianOf(values: Uint8Array): number {
  const counts = new Uint32Array(256)
  for (const value of values) counts[value]++
  let [median, passed] = [0, counts[0]]
  while (passed < values.length / 2) passed += counts[++median]
  return median
}
