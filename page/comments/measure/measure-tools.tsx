// Setting the scale from a known length, measuring angles and circles, and counting.
import { BORDER, CIRCLE, POLYLINE } from '../../../common/annot-subtypes'
import type { Point } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { padRect, unitOf } from '../../core/util'
import { dragTool } from '../../viewer/tools/box-tool'
import { registerTool, toolDone, toolInUse } from '../../viewer/tools/tools'
import { annotBase, type NewComment, outlineLook, props, RED, selectComment } from '../records'
import { angleAt, boundsOf, distance, pathLength } from '../tools/drawing/geometry'
import { pointsTool } from '../tools/drawing/points-tool'
import { SHORTEST_DRAG_PX } from '../tools/drawing/shape-tools'
import { SketchDots, SketchLabel, svgPoints } from '../tools/drawing/sketch'
import { MEASUREMENT_SHOWN_MS, measurement } from './measurements'
import { measureFmt, setScaleFromLength } from './scale'
import type { RealLength } from './scale-dialogs'

/**
 * In points on paper, after the page's unit has been applied, so it doesn't depend on the zoom.
 */
const SHORTEST_KNOWN_LENGTH = 2
/**
 * In page units, so a marker grows and shrinks with the page on screen.
 */
const MARKER_RADIUS = 7
const MARKER_LOOK = { fill: '#1565c0', stroke: '#0d47a1', width: 1, opacity: 0.85 }
const THIN_RED = { fill: 'none', stroke: RED, 'stroke-width': 1.5 }

/**
 * The square around a circle, made by padding an empty rectangle: centre 100, 50 and radius 7 give
 * a square from 93, 43 that is 14 wide and high.
 */
const around = (centre: Point, radius: number) => padRect({ ...centre, w: 0, h: 0 }, radius)

/** A solid, unfilled outline in the colour and width of another tool. */
function outlineOf(tool: string) {
  const { stroke, width } = props(tool)
  return outlineLook({ stroke, width, style: BORDER.SOLID })
}

async function addMeasured(doc: Doc, page: number, measured: NewComment, label: string) {
  // Taken before the wait, so that it belongs to the tool that drew the comment even if another
  // one is picked while the comment is being added.
  const done = toolInUse()
  await doc.addAnnot(page, measured, null, label)
  app.toast(`${measured.subject}: ${measured.contents}`, 'info', undefined, MEASUREMENT_SHOWN_MS)
  // Has to follow addAnnot, because there is nothing to select until the comment is in the
  // document.
  selectComment(doc, page, measured.id)
  done()
}

registerTool(
  pointsTool({
    id: 'calibrate',
    label: 'Set scale from a length',
    hint: 'Click both ends of something whose real length you know.',
    fewest: 2,
    most: 2,
    restarts: true,
    // Until the second click the pointer stands in for the missing end, so the line follows it.
    draw: ({ points }, pointer, ppp) => (
      <>
        <polyline
          class="sketch-guide bold"
          points={svgPoints(pointer ? [...points, pointer] : points, ppp)}
        />
        <SketchDots points={points} ppp={ppp} />
      </>
    ),
    async done({ doc, page, points }) {
      // Comes first so that the tool is finished on every way out: a line too short, a dialog
      // closed without an answer, or a scale that was set.
      toolDone()
      // Turns page units into points: a line of 100 on a page whose unit is 2 is 200 points long.
      const len = pathLength(points) * unitOf(doc.pages[page])
      if (len < SHORTEST_KNOWN_LENGTH) return
      const real = await app.dialog<RealLength>('measure-known', { len })
      if (!real) return
      // Awaited so that the message appears after the scale is in force, and not at all if setting
      // it fails.
      await setScaleFromLength(len, real.value, real.unit)
      app.toast(
        `Scale set: that line is ${real.value} ${real.unit}. New measurements use it.`,
        'ok'
      )
    }
  })
)

registerTool(
  pointsTool({
    id: 'angle',
    label: 'Angle',
    hint: 'Click a point on the first arm, then the corner, then a point on the second arm.',
    fewest: 3,
    most: 3,
    restarts: true,
    draw({ points }, pointer, ppp) {
      // The pointer counts as the next point. After two clicks it is the third, so the angle is
      // shown before the last click; with fewer there is no c and no label.
      const path = pointer ? [...points, pointer] : points
      const [a, corner, c] = path
      // The preview takes its text from the same function as the finished comment, so the two
      // agree.
      const text = c && measurement('angle', angleAt(a!, corner!, c)).contents
      return (
        <>
          <polyline points={svgPoints(path, ppp)} {...THIN_RED} />
          <SketchDots points={points} ppp={ppp} />
          {text && <SketchLabel at={corner!} ppp={ppp} text={text} />}
        </>
      )
    },
    done({ doc, page, points }) {
      const [a, corner, c] = points
      // The rectangle reaches 6 beyond the points, since a line drawn right at its edge would
      // stick out by part of its width. No page unit is passed, because an angle doesn't grow with
      // it.
      const angle = annotBase(POLYLINE, padRect(boundsOf(points), 6), {
        ...outlineOf('distance'),
        ...measurement('angle', angleAt(a!, corner!, c!)),
        vertices: points
      })
      return addMeasured(doc, page, angle, 'Measure an angle')
    }
  })
)

registerTool(
  dragTool({
    id: 'circle-measure',
    label: 'Circle',
    cls: 'tool-cross',
    hint: 'Drag from the center of the circle outward.',
    draw({ doc, page, from, to }, ppp) {
      const radius = distance(from, to)
      // Just for the label. The circle itself is drawn from the radius in page units.
      const onPaper = radius * unitOf(doc.pages[page])
      return (
        <>
          <circle cx={from.x * ppp} cy={from.y * ppp} r={radius * ppp} {...THIN_RED} />
          <polyline class="sketch-guide" points={svgPoints([from, to], ppp)} />
          <SketchLabel at={to} ppp={ppp} text={`r ${measureFmt(onPaper)}`} />
        </>
      )
    },
    done({ doc, page, from, to }, { ppp }) {
      const radius = distance(from, to)
      // Compared in screen pixels, so what counts as a slip of the hand is the same at any zoom: a
      // radius of 3 at 2 pixels per unit counts as 6.
      if (radius * ppp < SHORTEST_DRAG_PX) return
      // The radius goes in unscaled, as measurement applies the page's unit itself. Multiplying
      // here as well would apply it twice.
      const measured = measurement('circle', radius, unitOf(doc.pages[page]))
      const fields = { ...outlineOf('area'), ...measured }
      // The drag starts at the centre, so the square is twice the radius wide. Measuring the
      // circle again after a reshape relies on that and halves the size.
      const circle = annotBase(CIRCLE, around(from, radius), fields)
      return addMeasured(doc, page, circle, 'Measure a circle')
    }
  })
)

async function addMarker(doc: Doc, page: number, at: Point): Promise<void> {
  const comments = await doc.engine.call('allComments', doc.id)
  // Counts the markers in the whole document, not just on this page: with four there, the next is
  // number 5. The subject is what makes a comment a marker, so it must stay the one that
  // measurement gives.
  const number = comments.filter(({ subject }) => subject === 'Count').length + 1
  const fields = { ...outlineLook(MARKER_LOOK), ...measurement('count', number) }
  await doc.addAnnot(page, annotBase(CIRCLE, around(at, MARKER_RADIUS), fields), null, 'Count')
  // The tool may have been changed during the two waits, and the message would then show up under
  // another one.
  if (app.ui.tool !== 'count') return
  app.ui.message = `Counted ${number}. Click the next one, or press Esc to stop.`
  app.notify()
}

/** Markers are added one after the other, or quick clicks would get the same number. */
let counting = Promise.resolve()

registerTool({
  id: 'count',
  clickPlaces: true,
  label: 'Count',
  cls: 'tool-cross',
  hint: 'Click each thing to count. Press Esc when done.',
  down({ doc, i, x, y }) {
    // Each click joins the end of the chain and asks for the number when the marker before it is
    // done. The place is taken at the click, so moving on meanwhile doesn't shift the marker.
    counting = counting.then(() => attempt(() => addMarker(doc, i, { x, y })))
    return false
  },
  // Clears the running count. A marker that is finished later doesn't bring it back, as addMarker
  // checks the tool first.
  deactivate() {
    app.ui.message = ''
  }
})
