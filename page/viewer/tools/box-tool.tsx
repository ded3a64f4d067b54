// Tools that are dragged from one point of a page to another, for every feature that needs one.
import type { ComponentChild } from 'preact'
import type { Point, Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { normRect } from '../../core/util'
import type { ToolEvent } from '../controller'
import type { Tool } from './tools'

/** A drag on one page. */
export interface Drag {
  doc: Doc
  page: number
  from: Point
  to: Point
  /** Where the press was, in window pixels. */
  pressed: Point
}

type ToolRow = Omit<Tool, 'down' | 'move' | 'up' | 'overlay'>

interface DragTool extends ToolRow {
  /** Where the drag ends while Shift is held. */
  constrain?: (from: Point, to: Point) => Point
  /** SVG that shows the drag so far. */
  draw: (drag: Drag, ppp: number) => ComponentChild
  done: (drag: Drag, e: ToolEvent) => unknown
}

export const dragRect = ({ from, to }: Pick<Drag, 'from' | 'to'>): Rect =>
  normRect(from.x, from.y, to.x, to.y)

/** A tool that follows a drag on the page where it was pressed. Leaving the tool calls the drag off. */
export function dragTool({ constrain, draw, done, ...tool }: DragTool): Tool {
  let drag: Drag | null = null
  return {
    ...tool,
    down({ doc, i, x, y, e }) {
      drag = { doc, page: i, from: { x, y }, to: { x, y }, pressed: { x: e.clientX, y: e.clientY } }
    },
    move({ vc, i, x, y, e }) {
      if (!drag || i !== drag.page) return
      drag.to = constrain && e.shiftKey ? constrain(drag.from, { x, y }) : { x, y }
      vc.emitPage(i)
    },
    up(e) {
      if (!drag) return
      const ended = drag
      drag = null
      e.vc.emitPage(ended.page)
      return attempt(() => done(ended, e))
    },
    deactivate() {
      drag = null
      tool.deactivate?.()
    },
    overlay: (doc, page, ppp) => (drag?.doc === doc && drag.page === page ? draw(drag, ppp) : null)
  }
}

interface BoxTool extends ToolRow {
  /** Class of the rectangle while it is dragged. */
  look: string
  done: (rect: Rect, e: ToolEvent, drag: Drag) => unknown
}

/** A tool that drags out a rectangle. */
export function boxTool({ look, done, ...tool }: BoxTool): Tool {
  return dragTool({
    ...tool,
    draw: (drag, ppp) => <rect class={look} {...svgRect(dragRect(drag), ppp)} />,
    done: (drag, e) => done(dragRect(drag), e, drag)
  })
}

/** The attributes of an SVG rectangle over a page. */
export function svgRect({ x, y, w, h }: Rect, ppp: number) {
  return { x: x * ppp, y: y * ppp, width: w * ppp, height: h * ppp }
}
