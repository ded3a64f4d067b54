// Shapes that one drag makes: rectangle, oval, cloud, line and arrow.
import { BORDER, CIRCLE, ENDING, LINE, SQUARE } from '../../../../common/annot-subtypes'
import { padRect } from '../../../core/util'
import type { ToolEvent } from '../../../viewer/controller'
import { type Drag, dragRect, dragTool, svgRect } from '../../../viewer/tools/box-tool'
import { registerTool, type Tool, toolInUse } from '../../../viewer/tools/tools'
import {
  addDrawing,
  annotBase,
  drawState,
  type NewComment,
  outlineLook,
  props,
  selectComment
} from '../../records'
import { distance, squared, straightened } from './geometry'
import { svgLook, svgPoints } from './sketch'

/** A shorter drag was a slip of the hand. */
export const SHORTEST_DRAG_PX = 4

/**
 * Makes the handler for the end of a drag. `make` runs only after the drag has proved long enough,
 * and the shape is selected by its id only if `addDrawing` reports success.
 */
function adding(label: string, make: (drag: Drag) => NewComment) {
  return async (drag: Drag, { ppp }: ToolEvent) => {
    // The drag is in page units and `ppp` turns it into pixels: at 2 pixels per unit, 1.5 units
    // are 3 pixels and dropped, while 2 units are 4 and kept.
    if (distance(drag.from, drag.to) * ppp < SHORTEST_DRAG_PX) return
    const done = toolInUse()
    const shape = make(drag)
    if (await addDrawing(drag.doc, drag.page, shape, `Add ${label.toLowerCase()}`))
      selectComment(drag.doc, drag.page, shape.id)
    // The tool stays in use only when `toPage` and `lock` are both set; either one alone still
    // ends it.
    if (!(drawState.toPage && drawState.lock)) done()
  }
}

/**
 * `squared` takes the longer side for both: a drag from (0, 0) to (30, -10) ends at (30, -30).
 */
function shapeTool(id: string, label: string, subtype: number): Tool {
  return dragTool({
    id,
    label,
    cls: 'tool-cross',
    hint: 'Drag to draw. Hold Shift for a square or circle.',
    constrain: squared,
    draw(drag, ppp) {
      const box = svgRect(dragRect(drag), ppp)
      const look = svgLook(props(id), ppp)
      if (subtype === SQUARE)
        return <rect {...box} {...look} stroke-dasharray={id === 'cloud' ? '6 3' : undefined} />
      // An SVG ellipse wants its center and radii: a 40 by 30 box at (10, 20) gives center (30,
      // 35) and radii 20 and 15.
      const [rx, ry] = [box.width / 2, box.height / 2]
      return <ellipse cx={box.x + rx} cy={box.y + ry} rx={rx} ry={ry} {...look} />
    },
    done: adding(label, drag => {
      // A cloud is stored as a square with a cloudy border; the dashes appear only in the preview.
      // The style is set on a copy, which leaves the object from `props` unchanged.
      const look = id === 'cloud' ? { ...props(id), style: BORDER.CLOUDY } : props(id)
      return annotBase(subtype, dragRect(drag), outlineLook(look))
    })
  })
}

function lineTool(id: string, label: string): Tool {
  return dragTool({
    id,
    label,
    cls: 'tool-cross',
    hint: 'Drag to draw. Hold Shift for straight angles.',
    constrain: straightened,
    draw: ({ from, to }, ppp) => (
      <polyline points={svgPoints([from, to], ppp)} {...svgLook(props(id), ppp)} />
    ),
    done: adding(label, drag => {
      const look = props(id)
      const { width = 2, startArrow = ENDING.NONE, endArrow = ENDING.NONE } = look
      // A level line has bounds without height, so the padding gives it some: 3 * 2 + 2 = 8 at the
      // default width. The rectangle loses the direction of the drag, which `linePoints` keeps for
      // the endings.
      return annotBase(LINE, padRect(dragRect(drag), 3 * width + 2), {
        ...outlineLook(look),
        linePoints: { start: drag.from, end: drag.to },
        lineEndings: { start: startArrow, end: endArrow },
        ...(id === 'arrow' && { intent: 'LineArrow' })
      })
    })
  })
}

registerTool(shapeTool('rect', 'Rectangle', SQUARE))
registerTool(shapeTool('ellipse', 'Oval', CIRCLE))
registerTool(shapeTool('cloud', 'Cloud', SQUARE))
registerTool(lineTool('line', 'Line'))
// Differs from the line only in its id, which picks its own `props`, and with them any arrowheads,
// and adds the intent.
registerTool(lineTool('arrow', 'Arrow'))
