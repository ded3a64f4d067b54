// The tool that drags out a box on a page, for every feature that needs one.
import type { Point, Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { normRect } from '../../core/util'
import type { ToolEvent } from '../controller'
import type { Tool } from './tools'

/** A rectangle being dragged out on one page. */
export interface Drag {
  doc: Doc
  page: number
  from: Point
  to: Point
  /** Where the press was, in window pixels. */
  pressed: Point
}

interface BoxTool extends Omit<Tool, 'down' | 'move' | 'up' | 'overlay'> {
  /** Class of the rectangle while it is dragged. */
  look: string
  done: (rect: Rect, e: ToolEvent, drag: Drag) => unknown
}

/** A tool that drags out a rectangle on the page where it was pressed. */
export function boxTool({ look, done, ...tool }: BoxTool): Tool {
  let drag: Drag | null = null
  const rectOf = ({ from, to }: Drag) => normRect(from.x, from.y, to.x, to.y)
  return {
    ...tool,
    down({ doc, i, x, y, e }) {
      drag = { doc, page: i, from: { x, y }, to: { x, y }, pressed: { x: e.clientX, y: e.clientY } }
    },
    move({ vc, i, x, y }) {
      if (!drag || i !== drag.page) return
      drag.to = { x, y }
      vc.emitPage(i)
    },
    up(e) {
      if (!drag) return
      const ended = drag
      drag = null
      e.vc.emitPage(ended.page)
      return done(rectOf(ended), e, ended)
    },
    overlay(doc, page, ppp) {
      if (drag?.doc !== doc || drag.page !== page) return null
      const { x, y, w, h } = rectOf(drag)
      return <rect class={look} x={x * ppp} y={y * ppp} width={w * ppp} height={h * ppp} />
    }
  }
}
