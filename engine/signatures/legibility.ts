// The rule for what is laid over a signed page later: every signed mark can still be read, and no new ink
// stands in a line with signed ink. "In a line" means at its height, and so near that both read as one.
import { equal } from '../../common/crypto/bytes'
import type { PagePixels } from '../types'
import type { PageOverlays } from './changes'
import { brightnessOf, DARK, type Ink, inkOf, type Picture } from './ink'
import { Marks } from './marks'
import { type Layer, PIXELS_PER_POINT, type RevisionPage } from './revision-pictures'
import { around, merged, type PixelBox, within } from './shapes'

const points = (length: number) => Math.round(length * PIXELS_PER_POINT)
/** Strokes are thinner than this, and highlights are higher. */
const THICKEST_STROKE = points(6)
/** Of 255: what is fainter is no ink. In a noisy scan it is what the paper's noise makes so many times. */
const [FAINTEST, ABOVE_NOISE] = [20, 4]
/** Of 255: how much the shades of one colour differ. */
const SAME_COLOR = 16
const WIDEST_EDGE = points(8)
/** What keeps less of its contrast than this can't be read any more. */
const LEGIBLE = 0.25
/** How far around an addition the page matters, in pixels. */
const SURROUNDINGS = points(24)

/** Judges one page after the other signature's version of it, from the first signature to the last. */
export class LegibilityCheck {
  /** By page: a part in which the rule was broken. */
  private readonly broken = new Map<number, { part: PixelBox; pictures?: ChangedPart }>()

  /** Whether the additions keep the rule. */
  isKept(index: number, then: RevisionPage, now: RevisionPage, overlays: PageOverlays): boolean {
    // What hides a mark of one signed version mostly hides it of the next one, too.
    const known = this.broken.get(index)
    if (known) {
      const pictures = picturesOf(then, now, overlays, known.part)
      if (known.pictures && areAlike(pictures, known.pictures)) return false
      if (!isLegible(pictures, within(known.part, known.part))) {
        known.pictures = pictures
        return false
      }
    }
    const areas = merged([
      ...then.areasOf(overlays.before, SURROUNDINGS),
      ...now.areasOf(overlays.after, SURROUNDINGS)
    ])
    if (!areas.length) return true
    const whole = around(areas)
    const pictures = picturesOf(then, now, overlays, whole)
    const part = areas.find(area => !isLegible(pictures, within(area, whole)))
    if (part) this.broken.set(index, { part })
    return !part
  }
}

function picturesOf(
  then: RevisionPage,
  now: RevisionPage,
  { before, after, answers, ticks }: PageOverlays,
  part: PixelBox
): ChangedPart {
  const layerOf = (page: RevisionPage, annots: number[]) =>
    annots.length ? page.layerOf(annots, part) : undefined
  const all = layerOf(now, after)
  const someOf = (annots: number[]) => (annots.length === after.length ? all : layerOf(now, annots))
  return {
    signed: then.without(before, part),
    before: layerOf(then, before),
    after: all,
    free: someOf(after.filter(at => !answers.includes(at))),
    typed: someOf(answers.filter(at => !ticks.includes(at)))
  }
}

function areAlike(a: ChangedPart, b: ChangedPart): boolean {
  const isSame = (one?: Layer, other?: Layer) =>
    one && other
      ? equal(one.onWhite.data, other.onWhite.data) && equal(one.onBlack.data, other.onBlack.data)
      : one === other
  return (
    equal(a.signed.data, b.signed.data) &&
    (['before', 'after', 'free', 'typed'] as const).every(key => isSame(a[key], b[key]))
  )
}

/** Pictures of the same part of a page. */
interface ChangedPart {
  /** Without all that was added or changed. */
  signed: PagePixels
  /** What was added or changed, as it was when the page was signed and as it is now. */
  before?: Layer
  after?: Layer
  /** What may stand anywhere, and what was typed into a field that was there. */
  free?: Layer
  typed?: Layer
}

function isLegible({ signed, before, after, free, typed }: ChangedPart, area: PixelBox): boolean {
  const viewOf = (layer?: Layer): View => {
    const picture = pictureOf(signed, area, layer)
    return { ...picture, ...inkOf(picture, THICKEST_STROKE) }
  }
  const base = viewOf()
  const { w, h } = base
  const least = Math.max(FAINTEST, ABOVE_NOISE * medianOf(base.tint))
  const ink = base.tint.map(value => (value >= least ? 1 : 0))
  const marks = new Marks(ink, w, h)

  const [was, is] = [before ? viewOf(before) : base, after ? viewOf(after) : base]
  const hidden: number[] = []
  for (let at = 0; at < ink.length; at++)
    if (ink[at] && isVisible(base, was, at) !== isVisible(base, is, at)) hidden.push(at)
  if (marks.areHitBy(hidden)) return false

  const newIn = (layer: Layer) => {
    const view = layer === after ? is : viewOf(layer)
    const brightness = brightnessOf(view.channels)
    const isPale = (at: number) => brightness[at] >= DARK
    return view.tint.map((value, at) =>
      value >= least && !ink[at] && !(isPale(at) && isEdge(view, base, ink, at)) ? 1 : 0
    )
  }
  return (
    !(free && marks.areContinuedBy(newIn(free))) && !(typed && marks.areTouchedBy(newIn(typed)))
  )
}

interface View extends Picture, Ink {}

function isVisible(base: Ink, ink: Ink, at: number): boolean {
  const kind = base.shade[at] >= FAINTEST ? 'shade' : 'tint'
  return ink[kind][at] >= LEGIBLE * base[kind][at]
}

/**
 * Whether this is no stroke but the round end of a highlight, which goes on, if only behind signed ink, until
 * it is wide enough for paper.
 */
function isEdge(view: View, signed: View, ink: Uint8Array, at: number): boolean {
  return [-1, 1, -view.w, view.w].some(step => {
    for (let other = at + step, left = WIDEST_EDGE; left > 0; other += step, left--) {
      if (ink[other]) continue
      const isBetween = view.channels.every((channel, i) => {
        const [from, to] = [channel[other], signed.channels[i][at]].sort((a, b) => a - b)
        return channel[at] >= from - SAME_COLOR && channel[at] <= to + SAME_COLOR
      })
      const isNew = view.channels.some(
        (channel, i) => Math.abs(channel[other] - signed.channels[i][other]) > SAME_COLOR
      )
      if (!isBetween || !isNew) return false
      if (view.tint[other] < FAINTEST) return true
    }
    return false
  })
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
