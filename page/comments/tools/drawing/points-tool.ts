// A tool that collects points on one page, click by click, with a rubber band to the pointer.
import type { ComponentChild } from 'preact'
import type { Point } from '../../../../engine/types'
import type { Doc } from '../../../core/document/doc'
import { attempt } from '../../../core/job'
import type { Tool } from '../../../viewer/tools/tools'
import { distance } from './geometry'

/** A click this close to the first point closes an outline. */
const CLOSING_PX = 8
/** The two presses of a double click may lie this far apart. */
const DOUBLE_CLICK_PX = 4

export interface Placed {
  doc: Doc
  page: number
  points: Point[]
}

interface PointsTool extends Pick<Tool, 'id' | 'label' | 'hint'> {
  fewest: number
  /** It ends by itself with so many points. */
  most?: number
  closes?: boolean
  /** A press on another page begins anew there; else it is ignored. */
  restarts?: boolean
  draw: (placed: Placed, pointer: Point | null, ppp: number) => ComponentChild
  done: (placed: Placed) => unknown
}

export function pointsTool(row: PointsTool): Tool {
  const { fewest, most, closes, restarts, draw, done, ...tool } = row
  let placed: Placed | null = null
  let pointer: Point | null = null

  const drop = () => {
    placed?.doc.touch()
    placed = pointer = null
  }
  const finish = () => {
    const ended = placed
    drop()
    if (ended && ended.points.length >= fewest) void attempt(() => done(ended))
  }

  return {
    ...tool,
    cls: 'tool-cross',
    loose: true,
    down({ doc, vc, i: page, x, y, ppp }) {
      if (placed?.doc !== doc || (restarts && placed.page !== page)) drop()
      placed ??= { doc, page, points: [] }
      if (placed.page !== page) return false
      const { points } = placed
      const isClosed =
        closes && points.length >= fewest && distance(points[0]!, { x, y }) * ppp <= CLOSING_PX
      if (!isClosed) points.push({ x, y })
      if (isClosed || points.length === most) finish()
      else vc.emitPage(page)
      return false
    },
    hover({ doc, vc, i, x, y }) {
      if (placed?.doc === doc && placed.page === i) {
        pointer = { x, y }
        vc.emitPage(i)
      }
      return 'crosshair'
    },
    dbl({ ppp }) {
      if (!placed || most) return
      const [before, last] = placed.points.slice(-2)
      if (last && distance(before!, last) * ppp <= DOUBLE_CLICK_PX) placed.points.pop()
      finish()
    },
    key({ key }, doc) {
      // With no shape under way, Escape leaves this tool as it does every other.
      if (placed?.doc !== doc) return false
      if (key === 'Enter') finish()
      else if (key === 'Escape') drop()
      else if (key === 'Backspace') {
        placed.points.pop()
        if (placed.points.length) doc.touch()
        else drop()
      } else return false
      return true
    },
    deactivate: drop,
    overlay: (doc, page, ppp) =>
      placed?.doc === doc && placed.page === page ? draw(placed, pointer, ppp) : null
  }
}
