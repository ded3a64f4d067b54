// Removes glyphs from text-showing operators. TJ adjustments keep the remaining glyphs in place.

import { apply, invert, type Matrix } from '../../common/matrix'
import { shownPart } from '../content/clipped-text'
import type { ContentScanner } from '../content/content-scanner'
import type { Glyph, GlyphPosition, ShownTexts } from '../content/glyph-positions'
import { decimal, hexString } from '../file/pdf-syntax'
import {
  type Bounds,
  boundsOf,
  common,
  contains,
  coveredPart,
  grown,
  isInside,
  mapped,
  meet,
  type Polygon,
  rectangle,
  type Spot
} from '../polygons'
import type { Redacted } from './redact-content'

/**
 * The band from baseline to x-height, in ems. A glyph goes when about a third of the band is
 * covered, so a line goes whole, and stays when an area only grazes it and leaves it legible.
 */
const X_HEIGHT_BAND = { bottom: 0, top: 0.5 }
const BAND_PART = 0.3
/** It also goes when more than this part of its own height is covered. */
const HEIGHT_PART = 0.5
/** Both only if more than this part of its width is covered; marked words are covered whole, up to the next comma. */
const WIDTH_PART = 0.2
const WORD_WIDTH_PART = 0.4
/** Commas and full stops, which are no higher in ems, reach in under the last letter of a word, and stay with the others. */
const LOW = 0.25
/** Glyphs of this many times the height of marked words, with less than this part of them covered, aren't among them. */
const BEHIND = 2.5
const MOSTLY = 0.7
/** A glyph narrower than this, in ems, has no outline: it is blank, or its font is missing. */
const NO_INK = 0.001
/** A TJ adjustment from this size on parts two words. */
const WORD_GAP = -200
/** The advance, in ems, assumed for a blank glyph with no successor. */
const DEFAULT_ADVANCE = 0.5

const REPOSITIONING = new Set(['Td', 'TD', 'Tm', 'T*', 'BT', 'ET', "'", '"'])

export class TextCutter {
  /** The text position where removal began, until an adjustment has made up for the removed glyphs. */
  private gap: GlyphPosition | undefined

  constructor(
    private readonly texts: ShownTexts,
    private readonly removed: Set<Glyph>
  ) {}

  /** Removes the glyphs that lie in the areas, also those that do where others have them. */
  static under(
    texts: ShownTexts,
    redacted: Omit<Redacted, 'inPictures'>,
    elsewhere?: ShownTexts
  ): TextCutter {
    const covered = coveredGlyphs(texts, redacted)
    const also = elsewhere && coveredGlyphs(elsewhere, redacted)
    return new TextCutter(texts, new Set(glyphsOf(texts).filter((_, i) => covered[i] || also?.[i])))
  }

  /** The operation without the removed glyphs; null when it can stay as it is. */
  cut(scan: ContentScanner): { rest: string; taken: Glyph[]; left: boolean } | null {
    if (REPOSITIONING.has(scan.op)) this.gap = undefined
    const text = this.texts.get(scan.start)
    if (!text) return null
    const taken = text
      .filter(item => typeof item !== 'number')
      .filter(item => this.removed.has(item))
    if (!taken.length && !this.gap) return null
    const parts: string[] = []
    let codes = ''
    const flush = () => {
      if (codes) parts.push(hexString(codes))
      codes = ''
    }
    for (const item of text) {
      if (typeof item === 'number') {
        if (this.gap) continue
        flush()
        parts.push(decimal(item))
      } else if (this.removed.has(item)) this.gap ??= item.place
      else {
        if (this.gap && item.place) {
          flush()
          parts.push(decimal(adjustmentBetween(this.gap, item.place)))
          this.gap = undefined
        }
        codes += item.code
      }
    }
    flush()
    const line =
      scan.op === '"'
        ? `${scan.operand(2)} Tw ${scan.operand(1)} Tc T*`
        : scan.op === "'"
          ? 'T*'
          : ''
    const rest = `${line} ${parts.length ? `[${parts.join(' ')}] TJ` : ''}`.trim()
    return { rest, taken, left: parts.some(part => part.startsWith('<')) }
  }
}

const glyphsOf = (texts: ShownTexts) =>
  Array.from(texts.values()).flatMap(text => text.filter(item => typeof item !== 'number'))

/** Which of the glyphs lie in the areas. */
function coveredGlyphs(texts: ShownTexts, redacted: Omit<Redacted, 'inPictures'>): boolean[] {
  const { areas, onlyUnseen } = redacted
  const parts = onlyUnseen ? new Map<Glyph, Polygon[]>() : cutOffParts(texts)
  const bounds = areas.map(boundsOf)
  return glyphsOf(texts).map((glyph, i, glyphs) => {
    const cut = parts.get(glyph)
    return cut
      ? areas.some(area => cut.some(part => coveredPart(part, [area]) > HEIGHT_PART))
      : isCovered(glyph, glyphs[i + 1]?.place, redacted, bounds)
  })
}

const originOf = ({ matrix }: GlyphPosition): Spot => [matrix[4], matrix[5]]

function isCovered(
  { place, font }: Glyph,
  next: GlyphPosition | undefined,
  { areas, overWords, onlyUnseen }: Omit<Redacted, 'inPictures'>,
  bounds: Bounds[]
): boolean {
  if (!place) return false
  const { matrix, size } = place
  const back = invert(matrix)
  // Text squeezed to nothing can't be seen, but other programs still extract it.
  if (!size || !back.every(Number.isFinite))
    return areas.some(area => isInside(area, originOf(place)))
  const ink = boundsOf(place.ink.map(([x, y]) => apply(back, x, y)))
  const hasInk = ink.right - ink.left > Math.abs(size) * NO_INK
  const sides = hasInk ? ink : { left: 0, right: advanceOf(back, size, next) }
  const band = { ...sides, bottom: size * X_HEIGHT_BAND.bottom, top: size * X_HEIGHT_BAND.top }
  const isUpright = !font.vertical && !font.drawn
  // In vertical writing the origin is at the top centre of the em square.
  const emSquare = { left: -size / 2, right: size / 2, bottom: -size, top: 0 }
  const body = font.vertical && !hasInk ? emSquare : ink
  const wordPart = hasInk && ink.top < LOW * size ? MOSTLY : WORD_WIDTH_PART
  const corners = [body, band].flatMap(rectangle).map(([x, y]) => apply(matrix, x, y))
  const reach = grown(boundsOf(corners))
  return areas.some((area, i) => {
    // A page may have hundreds of marks, most of them elsewhere.
    if (!meet(reach, bounds[i])) return false
    const near = mapped(area, back)
    const isUnder = (box: Bounds, part: number) => {
      const [width, height] = coveredSides(box, near)
      return width > (overWords?.[i] ? wordPart : WIDTH_PART) && height > part
    }
    if (onlyUnseen) return rectangle(body).every(corner => isInside(near, corner))
    // Nothing that a box covers may stay below it, and beside the box the picture shows the letter.
    const middle: Spot = [(body.left + body.right) / 2, (body.bottom + body.top) / 2]
    if (place.isInvisible && isInside(near, middle)) return true
    if (overWords?.[i] && isBehind(rectangle(body), Math.abs(size), near)) return false
    return isUnder(body, HEIGHT_PART) || (isUpright && isUnder(band, BAND_PART))
  })
}

/** Whether a glyph is no part of the words that the area lies over, but stands behind them, as a watermark does. */
function isBehind(body: Polygon, size: number, area: Polygon): boolean {
  const sides = area.map(([x, y], i) => {
    const [nextX, nextY] = area[(i + 1) % area.length]
    return Math.hypot(nextX - x, nextY - y)
  })
  return size > BEHIND * Math.min(...sides) && coveredPart(body, [area]) < MOSTLY
}

/**
 * Of the glyphs that a clipping path cuts off, the part that it leaves. One that is hidden stands at the path's edge, and
 * where its whole word is hidden, also at its own place.
 */
function cutOffParts(texts: ShownTexts): Map<Glyph, Polygon[]> {
  const parts = new Map<Glyph, Polygon[]>()
  for (const text of texts.values()) {
    const words: Glyph[][] = [[]]
    for (const item of text)
      if (typeof item !== 'number' && hasInk(item)) words.at(-1)!.push(item)
      else if (typeof item !== 'number' || item <= WORD_GAP) words.push([])
    for (const word of words) {
      const isShown = word.some(
        ({ place }) => !place?.clip || meet(boundsOf(place.ink), place.clip)
      )
      for (const glyph of word) {
        const { ink, clip } = glyph.place!
        const box = boundsOf(ink)
        if (!clip || contains(clip, box)) continue
        const shown = rectangle(shownPart(box, clip))
        parts.set(glyph, isShown ? [shown] : [shown, rectangle(box)])
      }
    }
  }
  return parts
}

function hasInk({ place }: Glyph): boolean {
  const { left, right } = boundsOf(place?.ink ?? [])
  return right > left
}

/** A glyph's advance: the distance to the next glyph, if that is on the same line. */
function advanceOf(back: Matrix, size: number, next: GlyphPosition | undefined): number {
  const [x, y] = next ? apply(back, ...originOf(next)) : [0, 0]
  return x > 0 && x < 3 * size && Math.abs(y) < size / 10 ? x : size * DEFAULT_ADVANCE
}

function coveredSides(box: Bounds, area: Polygon): [width: number, height: number] {
  if (!meet(box, boundsOf(area))) return [0, 0]
  const covered = boundsOf(common(rectangle(box), area))
  return [
    (covered.right - covered.left) / (box.right - box.left),
    (covered.top - covered.bottom) / (box.top - box.bottom)
  ]
}

/** The TJ adjustment that moves the text position from one glyph origin to the other. */
function adjustmentBetween(from: GlyphPosition, to: GlyphPosition): number {
  const [a, b, c, d] = to.matrix
  const turn: Matrix = [a, b, c, d, from.matrix[4], from.matrix[5]]
  const [x, y] = apply(invert(turn), ...originOf(to))
  // Vertical writing goes down.
  const distance = Math.abs(y) > Math.abs(x) ? y : x
  return to.size && Number.isFinite(distance) ? (-1000 * distance) / to.size : 0
}
