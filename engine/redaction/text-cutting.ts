// Taking characters out of page content. What is left stays in its place: the gaps become steps.

import type { ContentScanner } from '../content/content-scanner'
import type { Glyph, GlyphPlace, ShownTexts } from '../content/glyph-places'
import { decimal, hexString } from '../file/pdf-syntax'
import { apply, invert, type Matrix } from '../matrix'
import {
  type Bounds,
  boundsOf,
  common,
  mapped,
  meet,
  type Polygon,
  rectangle,
  type Spot
} from '../polygons'

/**
 * Small letters stand between these heights. A character goes when more than a third of that is covered, so
 * that a line goes whole, or stays when an area only grazes it: it can still be read then.
 */
const LETTERS = { bottom: 0, top: 0.5 }
const LETTERS_PART = 0.3
/** It also goes when more than this part of its own height is covered. */
const HEIGHT_PART = 0.5
/** Both only if more than this part of its width is covered. */
const WIDTH_PART = 0.2
/** How wide a character is that has no ink and none behind it. */
const WIDTH = 0.5

const REPOSITIONING = new Set(['Td', 'TD', 'Tm', 'T*', 'BT', 'ET', "'", '"'])

export class TextCutter {
  /** Where the line stands since characters were taken out of it, without the steps that made up for them. */
  private gap: GlyphPlace | undefined
  private readonly removed: Set<Glyph>

  constructor(
    private readonly texts: ShownTexts,
    areas: Polygon[]
  ) {
    const glyphs = Array.from(texts.values()).flatMap(text =>
      text.filter(item => typeof item !== 'number')
    )
    this.removed = new Set(
      glyphs.filter((glyph, i) => isCovered(glyph, glyphs[i + 1]?.place, areas))
    )
  }

  /** The operation without the characters that go; null when it can stay as it is. */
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
          parts.push(decimal(stepBetween(this.gap, item.place)))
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

const originOf = ({ matrix }: GlyphPlace): Spot => [matrix[4], matrix[5]]

function isCovered(
  { place, font }: Glyph,
  next: GlyphPlace | undefined,
  areas: Polygon[]
): boolean {
  if (!place) return false
  const { matrix, size } = place
  const back = invert(matrix)
  if (!back.every(Number.isFinite)) return false
  const ink = boundsOf(place.ink.map(([x, y]) => apply(back, x, y)))
  const sides = ink.left < ink.right ? ink : { left: 0, right: widthOf(back, size, next) }
  const letters = { ...sides, bottom: size * LETTERS.bottom, top: size * LETTERS.top }
  const isUpright = !font.vertical && !font.drawn
  return areas.some(area => {
    const near = mapped(area, back)
    const isUnder = (box: Bounds, part: number) => {
      const [width, height] = coveredSides(box, near)
      return width > WIDTH_PART && height > part
    }
    return isUnder(ink, HEIGHT_PART) || (isUpright && isUnder(letters, LETTERS_PART))
  })
}

/** How much room a character takes: up to the next one, if that follows in the same line. */
function widthOf(back: Matrix, size: number, next: GlyphPlace | undefined): number {
  const [x, y] = next ? apply(back, ...originOf(next)) : [0, 0]
  return x > 0 && x < 3 * size && Math.abs(y) < size / 10 ? x : size * WIDTH
}

function coveredSides(box: Bounds, area: Polygon): [width: number, height: number] {
  if (!meet(box, boundsOf(area))) return [0, 0]
  const covered = boundsOf(common(rectangle(box), area))
  return [
    (covered.right - covered.left) / (box.right - box.left),
    (covered.top - covered.bottom) / (box.top - box.bottom)
  ]
}

/** The step in a text operator that leads from one place to the other. */
function stepBetween(from: GlyphPlace, to: GlyphPlace): number {
  const [a, b, c, d] = to.matrix
  const turn: Matrix = [a, b, c, d, from.matrix[4], from.matrix[5]]
  const [x, y] = apply(invert(turn), ...originOf(to))
  // Vertical writing goes down.
  const way = Math.abs(y) > Math.abs(x) ? y : x
  return to.size ? (-1000 * way) / to.size : 0
}
