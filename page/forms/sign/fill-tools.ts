// The tools for forms without fields: check marks, crosses, dots and lines, and today's date.
import { BORDER, CIRCLE, ENDING, FREE_TEXT, INK, LINE } from '../../../common/annot-subtypes'
import type { Point, Rect } from '../../../engine/types'
import { annotBase, HELVETICA, type NewComment, selectComment } from '../../comments/records'
import { ontoPage } from '../../comments/tools/drawing/geometry'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { padRect } from '../../core/util'
import { boxTool } from '../../viewer/tools/box-tool'
import { registerTool, toolDone } from '../../viewer/tools/tools'
import { FILL_MARKS, type FillMark, markPick } from './fill-marks'
import '../../comments/tools/drawing/sketch.css'

const BLACK = '#000000'
/** A smaller drag is a click. */
const SMALLEST_DRAG = 4
/**
 * Keeps a steep drag, which has hardly any width, from leaving a line too short to see.
 */
const SHORTEST_LINE = 8
const LINE_WIDTH = 1.2
const DATE_SIZE = 11

/** Each stroke as x, y, x, y… in fractions of the mark's box. */
const STROKES = {
  check: [[0.08, 0.55, 0.38, 0.88, 0.94, 0.1]],
  cross: [
    [0.1, 0.1, 0.9, 0.9],
    [0.9, 0.1, 0.1, 0.9]
  ]
}

/**
 * A click centres the mark on the press. A dragged line stays level at the height of the press and
 * takes just its width from the drag. Other marks keep their proportions and follow the longer
 * side from the top left corner, so a drag of 30 by 10 gives a check of 30 by 30, reaching below
 * the dragged area.
 */
function markBox(mark: FillMark, dragged: Rect, pressed: Point): Rect {
  const { w, h } = FILL_MARKS[mark]
  const side = Math.max(dragged.w, dragged.h)
  if (side < SMALLEST_DRAG) return { x: pressed.x - w / 2, y: pressed.y - h / 2, w, h }
  if (mark === 'line')
    return { x: dragged.x, y: pressed.y - h / 2, w: Math.max(SHORTEST_LINE, dragged.w), h }
  return { ...dragged, w: (side * w) / h, h: side }
}

/**
 * Lines and strokes get a padded rectangle, because half their width lies outside the points they
 * run through and would be cut off at the edge.
 */
function markRecord(mark: FillMark, box: Rect): NewComment {
  const at = (x: number, y: number) => ({ x: box.x + x * box.w, y: box.y + y * box.h })
  const pen = { color: BLACK, strokeColor: BLACK, strokeStyle: BORDER.SOLID, opacity: 1 }
  if (mark === 'dot') return annotBase(CIRCLE, box, { ...pen, strokeWidth: 0.5 })
  if (mark === 'line')
    return annotBase(LINE, padRect(box, LINE_WIDTH), {
      ...pen,
      color: 'transparent',
      strokeWidth: LINE_WIDTH,
      linePoints: { start: at(0, 0.5), end: at(1, 0.5) },
      lineEndings: { start: ENDING.NONE, end: ENDING.NONE }
    })
  // Grows with the mark: 1.44 at a height of 12, 3.6 at 30, and never thinner than 1.
  const strokeWidth = Math.max(1, 0.12 * box.h)
  // An even index starts a point and takes the next number as its y; an odd one adds nothing. The
  // check's six numbers thus become three points.
  const inkList = STROKES[mark].map(stroke => ({
    points: stroke.flatMap((x, i) => (i % 2 ? [] : at(x, stroke[i + 1])))
  }))
  return annotBase(INK, padRect(box, strokeWidth), { ...pen, strokeWidth, inkList })
}

/**
 * Read at each call, so the hint and the name of the undo step follow the mark picked last.
 */
const markName = () => FILL_MARKS[markPick.mark].label.toLowerCase()

registerTool(
  boxTool({
    id: 'fill-mark',
    clickPlaces: true,
    label: 'Fill-in mark',
    cls: 'tool-cross',
    hint: () => `Click to place a ${markName()}. Drag to make it bigger.`,
    look: 'sketch-guide',
    done(dragged, _, { doc, page, from }) {
      const record = markRecord(markPick.mark, markBox(markPick.mark, dragged, from))
      return doc.addAnnot(page, record, null, `Add ${markName()}`)
    }
  })
)

async function addDate(doc: Doc, page: number, { x, y }: Point): Promise<void> {
  const contents = new Date().toLocaleDateString()
  // An estimate, as the text isn't measured: ten characters give 10 * 11 * 0.62 + 10 = 78.2. Short
  // dates get 64.
  const w = Math.max(64, contents.length * DATE_SIZE * 0.62 + 10)
  // The box is 16.5 high and starts 8.25 above the click, which centres the text on it vertically.
  // To the right it starts at the click itself.
  const box = ontoPage({ x, y: y - 0.75 * DATE_SIZE, w, h: 1.5 * DATE_SIZE }, doc.pages[page])
  const record = annotBase(FREE_TEXT, box, {
    contents,
    intent: 'FreeTextTypeWriter',
    fontFamily: HELVETICA,
    fontSize: DATE_SIZE,
    fontColor: BLACK,
    textAlign: 0,
    verticalAlign: 0,
    strokeWidth: 0,
    opacity: 1
  })
  selectComment(doc, page, (await doc.addAnnot(page, record, null, 'Add date')).id)
}

registerTool({
  id: 'fill-date',
  clickPlaces: true,
  label: 'Date',
  cls: 'tool-cross',
  hint: "Click where today's date should go. You can change the text afterwards.",
  down({ doc, i: page, x, y }) {
    // Put down before the date is added, which takes a while: a double click would otherwise place
    // two.
    toolDone()
    void attempt(() => addDate(doc, page, { x, y }))
    return false
  }
})
