// Shapes that are made point by point, and the measurements that are such shapes.
import { ENDING, LINE, POLYGON, POLYLINE } from '../../../../common/annot-subtypes'
import type { Annot, Point } from '../../../../engine/types'
import { app } from '../../../core/app'
import { padRect, unitOf } from '../../../core/util'
import { registerTool, type Tool, toolInUse } from '../../../viewer/tools/tools'
import { MEASUREMENT_SHOWN_MS, measurement } from '../../measure/measurements'
import { measureFmt } from '../../measure/scale'
import { addDrawing, annotBase, outlineLook, props, selectComment } from '../../records'
import { boundsOf, pathLength, polygonArea } from './geometry'
import { type Placed, pointsTool } from './points-tool'
import { SketchDots, SketchLabel, svgLook, svgPoints } from './sketch'

/** `measures` is the intent of a tool that measures what its id says. */
function polygonTool(id: string, label: string, subtype: number, measures?: string): Tool {
  // Decides four things below: the fewest points, whether a click on the first point finishes,
  // whether area or length is measured, and which SVG element previews the shape.
  const closes = subtype === POLYGON

  // A line stores its two ends and their endings, the other shapes a list of vertices. Reading
  // `points[1]` is sound because a line has 2 as both its fewest and its most points.
  const geometry = (points: Point[]): Partial<Annot> => {
    if (subtype !== LINE) return { vertices: points }
    const { startArrow: start = ENDING.BUTT, endArrow: end = ENDING.BUTT } = props(id)
    return { linePoints: { start: points[0]!, end: points[1]! }, lineEndings: { start, end } }
  }

  // Runs once the points tool has let go of the shape, and only with at least `fewest` points, so
  // the geometry needs no check for too few.
  const add = async ({ doc, page, points }: Placed) => {
    // Asked for before the first await, since another tool may be chosen while the drawing is
    // being stored.
    const done = toolInUse()
    const look = props(id)
    // The bounds of the points leave out the thickness of the line and its endings, hence the
    // padding: a width of 2, or none given, makes it 3 * 2 + 4 = 10.
    const shape = annotBase(subtype, padRect(boundsOf(points), 3 * (look.width ?? 2) + 4), {
      ...outlineLook(look),
      ...geometry(points),
      ...(measures && {
        intent: measures,
        ...measurement(
          id,
          closes ? polygonArea(points) : pathLength(points),
          unitOf(doc.pages[page])
        )
      })
    })
    if (await addDrawing(doc, page, shape, `Add ${label.toLowerCase()}`))
      selectComment(doc, page, shape.id)
    if (measures)
      app.toast(`${shape.subject}: ${shape.contents}`, 'info', undefined, MEASUREMENT_SHOWN_MS)
    done()
  }

  const draw = ({ doc, page, points }: Placed, pointer: Point | null, ppp: number) => {
    // The pointer counts as the next point, so the label tells what the shape would measure after
    // a click there. `add` measures placed points only.
    const path = pointer ? [...points, pointer] : points
    const Outline = closes ? 'polygon' : 'polyline'
    const unit = unitOf(doc.pages[page])
    // Lengths scale with the unit, areas with its square: a 100 by 50 outline at unit 2 gives 5000
    // * 4 = 20000. Two points enclose nothing, so an area tool shows the length until there is a
    // third.
    const soFar = () =>
      closes && path.length >= 3
        ? measureFmt(polygonArea(path) * unit ** 2, true)
        : measureFmt(pathLength(path) * unit)
    return (
      <>
        <Outline points={svgPoints(path, ppp)} {...svgLook(props(id), ppp)} opacity={0.9} />
        <SketchDots points={points} ppp={ppp} />
        {measures && pointer && <SketchLabel at={pointer} ppp={ppp} text={soFar()} />}
      </>
    )
  }

  // With `most` at 2 a line finishes on its second click, and the points tool then ignores double
  // clicks.
  return pointsTool({
    id,
    label,
    hint:
      subtype === LINE
        ? 'Click the start, then the end, of what you are measuring.'
        : 'Click each corner. Double-click, press Enter or click the first point to finish.',
    fewest: closes ? 3 : 2,
    most: subtype === LINE ? 2 : undefined,
    closes,
    draw,
    done: add
  })
}

registerTool(polygonTool('polygon', 'Polygon', POLYGON))
registerTool(polygonTool('polyline', 'Connected lines', POLYLINE))
registerTool(polygonTool('distance', 'Distance', LINE, 'LineDimension'))
registerTool(polygonTool('perimeter', 'Perimeter', POLYLINE, 'PolyLineDimension'))
registerTool(polygonTool('area', 'Area', POLYGON, 'PolygonDimension'))
