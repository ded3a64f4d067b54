// Text markup and redaction marks, drawn along the text that they mark.

import { HIGHLIGHT, REDACTION, SQUIGGLY, STRIKEOUT } from '../../../common/annot-subtypes'
import type { Point } from '../../types'
import type { Appearance, DrawnAnnot } from '../appearance'
import { cornersOf, type Quad, rectAround } from '../stored-geometry'
import { isVisible, pathThrough, plotter, setColor } from './drawing'

const RED = '#ff0000'
const LINE_WIDTH = 1
/** Of the waves under a text: how long half a wave is, and how high. */
const WAVE = 2
const MOST_WAVES = 2000

export function drawMarkup(annot: DrawnAnnot): Appearance {
  const { type, segmentRects = [], color } = annot
  // A redaction mark's other colour is that of the area once the words are gone.
  const { strokeColor = type === REDACTION ? RED : color } = annot
  const given = annot.quads ?? segmentRects.map(cornersOf)
  const quads = given.length ? given : [cornersOf(annot.rect)]
  const lines = quads.map(quad => lineOver(type, quad))
  // Readers clip an appearance to /Rect, and some programs mark no more than the line itself.
  const rect = rectAround(quads.flat(), quads.some(isThin) ? LINE_WIDTH / 2 : 0)
  if (!isVisible(strokeColor)) return { rect, content: '' }
  const plot = plotter(rect)
  const paths = lines.map(points => pathThrough(points, plot))
  if (type === HIGHLIGHT)
    return {
      rect,
      content: [setColor(strokeColor, 'rg'), ...paths.map(path => `${path} h`), 'f'].join('\n'),
      blend: 'Multiply'
    }
  const setup = `${setColor(strokeColor, 'RG')} ${LINE_WIDTH} w`
  const paint = type === REDACTION ? 's' : 'S'
  return { rect, content: [setup, ...paths.map(path => `${path} ${paint}`)].join('\n') }
}

const isThin = ([upperLeft, , lowerLeft]: Quad) => distance(upperLeft, lowerLeft) < 2 * LINE_WIDTH

const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y)

/** What is painted for one piece of a line of text. */
function lineOver(type: number, quad: Quad): Point[] {
  const [upperLeft, upperRight, lowerLeft, lowerRight] = quad
  if (type === HIGHLIGHT) return [upperLeft, upperRight, lowerRight, lowerLeft]
  const height = distance(upperLeft, lowerLeft) || 1
  const length = distance(lowerRight, lowerLeft) || 1
  /** `along` and `up` from the lower left corner, in points. */
  const at = (along: number, up: number): Point => ({
    x: mixed(lowerLeft.x, lowerRight.x, upperLeft.x, along / length, up / height),
    y: mixed(lowerLeft.y, lowerRight.y, upperLeft.y, along / length, up / height)
  })
  if (type === REDACTION) {
    const inset = Math.min(LINE_WIDTH, length, height) / 2
    const [right, top] = [length - inset, height - inset]
    return [at(inset, inset), at(right, inset), at(right, top), at(inset, top)]
  }
  const level = type === STRIKEOUT ? height / 2 : Math.min(LINE_WIDTH, height / 2)
  if (type !== SQUIGGLY) return [at(0, level), at(length, level)]
  const steps = Math.min(MOST_WAVES, Math.max(1, Math.round(length / WAVE)))
  const [trough, crest] = [LINE_WIDTH / 2, Math.min(WAVE + LINE_WIDTH / 2, height)]
  return Array.from({ length: steps + 1 }, (_, i) =>
    at((i / steps) * length, i % 2 ? trough : crest)
  )
}

const mixed = (from: number, right: number, up: number, along: number, above: number) =>
  from + along * (right - from) + above * (up - from)
