// Drawings: rectangles, ovals, polygons, lines and ink.

import { CIRCLE, SQUARE } from '../../../common/annot-subtypes'
import { dictionary, type EditedFile } from '../../file/edited-file'
import type { PdfEngine } from '../../pdf-engine'
import type { Annot, EngineRect, PageBox, Point } from '../../types'
import type { Appearance } from '../appearance'
import { cornersOf, rectAround } from '../stored-geometry'
import {
  centresAlong,
  centresAround,
  cloudPath,
  curlRadius,
  ellipsePath,
  rectanglePath
} from './clouds'
import { captionOf, withLeaders } from './dimension-lines'
import { grownBy, type Paint, paintOf, pathThrough, plotter, union } from './drawing'
import { endingAt, type PlacedEnding } from './line-endings'

/** A rectangle or an oval, which fills its /Rect but for the margins in /RD. */
export function drawBox(annot: Annot): Appearance {
  const { rect, type, cloudyBorderIntensity: cloudy } = annot
  const { width, setup, paint } = paintOf(annot)
  const plot = plotter(rect)
  const isOval = type === CIRCLE
  const box = within(rect, marginsOf(annot))
  if (cloudy) {
    const radius = Math.min(curlRadius(cloudy), (rect.size.width + rect.size.height) / 8)
    const [upperLeft, upperRight, lowerLeft, lowerRight] = cornersOf(box)
    const centres = isOval
      ? centresAround(box, radius)
      : centresAlong([upperLeft, upperRight, lowerRight, lowerLeft], radius)
    return { rect, content: [setup, '1 j', cloudPath(centres, radius, plot), paint].join('\n') }
  }
  const { width: across, height: down } = box.size
  const outline = grownBy(box, -Math.min(width, across, down) / 2)
  const path = isOval ? ellipsePath(outline, plot) : rectanglePath(outline, plot)
  return { rect, content: [setup, path, paint].join('\n') }
}

/** The room that a cloud's curls need around its outline; undefined for other borders. */
export function cloudMargins({
  type,
  rect,
  cloudyBorderIntensity: cloudy,
  strokeWidth = 1
}: Annot): PageBox | undefined {
  if (!cloudy || (type !== SQUARE && type !== CIRCLE)) return undefined
  const { width, height } = rect.size
  const margin = Math.min(curlRadius(cloudy) + strokeWidth / 2, width / 3, height / 3)
  return { left: margin, top: margin, right: margin, bottom: margin }
}

/** Those of other programs may be too narrow for our curls, which would be cut off. */
function marginsOf(annot: Annot): PageBox | undefined {
  const [given, needed] = [annot.rectangleDifferences, cloudMargins(annot)]
  if (!given || !needed) return given ?? needed
  const wider = (side: keyof PageBox) => Math.max(given[side], needed[side])
  return {
    left: wider('left'),
    top: wider('top'),
    right: wider('right'),
    bottom: wider('bottom')
  }
}

export function within({ origin, size }: EngineRect, margins?: PageBox): EngineRect {
  if (!margins) return { origin, size }
  const { left, top, right, bottom } = margins
  return {
    origin: { x: origin.x + left, y: origin.y + top },
    size: {
      width: Math.max(0, size.width - left - right),
      height: Math.max(0, size.height - top - bottom)
    }
  }
}

export function drawPolygon(annot: Annot): Appearance {
  const { vertices = [], cloudyBorderIntensity: cloudy } = annot
  const look = paintOf(annot)
  if (vertices.length < 2) return { rect: annot.rect, content: '' }
  const radius = cloudy ? curlRadius(cloudy) : 0
  const rect = holding(annot.rect, vertices, radius + look.width / 2)
  const plot = plotter(rect)
  const path = cloudy
    ? cloudPath(centresAlong(vertices, radius), radius, plot)
    : pathThrough(vertices, plot)
  return { rect, content: [look.setup, '1 j', path, look.paint].join('\n') }
}

/** A line, or several that are connected, with their endings. */
export function drawLines(annot: Annot, file: EditedFile, engine: PdfEngine): Appearance {
  const { linePoints, lineEndings, vertices, dimension } = annot
  const measured = linePoints && withLeaders([linePoints.start, linePoints.end], dimension)
  const points = measured?.line ?? vertices ?? []
  // The inside colour fills the endings only.
  const look = paintOf({ ...annot, color: undefined })
  if (points.length < 2) return { rect: annot.rect, content: '' }
  const endings = [
    endingAt(lineEndings?.start, points[0], points[1], look.width),
    endingAt(lineEndings?.end, points.at(-1)!, points.at(-2)!, look.width)
  ].filter(ending => ending !== null)
  const caption = measured && captionOf(annot, measured.line, engine)
  const leaders = measured?.leaders ?? []
  const inked = holding(annot.rect, [...points, ...leaders.flat()], look.width / 2)
  // A pointed corner reaches as far beyond its point as the line is wide.
  const reach = [...endings.flatMap(ending => ending.points), ...(caption?.corners ?? [])]
  const rect = reach.length ? holding(inked, reach, look.width) : inked
  const plot = plotter(rect)
  const paths = [...(caption?.pieces ?? [points]), ...leaders].map(path => pathThrough(path, plot))
  const line = [look.setup, '1 j', ...paths, look.stroke].join('\n')
  const fill = paintOf({ ...annot, strokeDashArray: undefined })
  const content = [line, ...paintEndings(endings, fill, plot)]
  if (!caption) return { rect, content: content.join('\n') }
  const resources = dictionary({ Font: caption.resources(file) })
  return { rect, content: [...content, caption.content(plot)].join('\n'), resources }
}

function paintEndings(
  endings: PlacedEnding[],
  { setup, paint, stroke }: Paint,
  plot: ReturnType<typeof plotter>
): string[] {
  if (!endings.length) return []
  const paths = endings.map(
    ({ points, isClosed }) => `${pathThrough(points, plot)} ${isClosed ? paint : stroke}`
  )
  return [`${setup} [] 0 d 0 j`, ...paths]
}

export function drawInk(annot: Annot): Appearance {
  const { inkList = [] } = annot
  const strokes = inkList.map(({ points }) => points).filter(points => points.length)
  const { width, setup, stroke } = paintOf({ ...annot, color: undefined })
  if (!strokes.length) return { rect: annot.rect, content: '' }
  const rect = holding(annot.rect, strokes.flat(), width / 2)
  const plot = plotter(rect)
  // A dot is a line to where it began: round caps make it show.
  const paths = strokes.map(points =>
    pathThrough(points.length > 1 ? points : [points[0], points[0]], plot)
  )
  return {
    rect,
    content: [`${setup} 1 J 1 j`, ...paths.map(path => `${path} ${stroke}`)].join('\n')
  }
}

/** The rectangle, larger where the ink around these points needs it: an appearance is clipped to it. */
const holding = (rect: EngineRect, points: Point[], margin: number) =>
  union(rect, rectAround(points, margin))
