// Freehand: the pencil, the highlighter pen and the eraser.
import { INK } from '../../../../common/annot-subtypes'
import type { Annot, Point } from '../../../../engine/types'
import type { Doc } from '../../../core/document/doc'
import { attempt } from '../../../core/job'
import { toE } from '../../../core/util'
import type { ToolEvent } from '../../../viewer/controller'
import { hasFreshPicture } from '../../../viewer/drawing/pictures'
import { isLocked, isShown } from '../../../viewer/tools/comment-picking'
import { registerTool, type Tool } from '../../../viewer/tools/tools'
import { addDrawing, annotBase, drawsIntoPage, MULTIPLY, props } from '../../records'
import { distance, inkBounds, pathsMeet, simplify } from './geometry'
import { svgLook, svgPoints } from './sketch'

/** The pointer goes this far before a stroke gets another point. */
const STEP_PX = 1.2
const THINNING = 0.35
/** A stroke that ends so soon after the last one belongs to the same drawing. */
const JOIN_MS = 1800
const ERASER_REACH_PX = 5

interface Stroke {
  doc: Doc
  page: number
  points: Point[]
  ppp: number
  stored?: boolean
}

interface StrokeTool extends Pick<Tool, 'id' | 'label' | 'hint' | 'deactivate'> {
  /** The SVG attributes of the line that follows the pointer. */
  look: (ppp: number) => object
  done: (stroke: Stroke) => Promise<void>
}

function strokeTool({ look, done, ...tool }: StrokeTool): Tool {
  let stroke: Stroke | null = null
  /** Ended strokes stay in sight until the page's picture has them. */
  let drying: Stroke[] = []
  /** Ended strokes are stored one after the other, as each builds on the page that the last one left. */
  let storing = Promise.resolve()
  return {
    ...tool,
    cls: 'tool-cross',
    down({ doc, i, x, y, ppp }) {
      stroke = { doc, page: i, points: [{ x, y }], ppp }
    },
    move(event) {
      if (event.i !== stroke?.page) return
      const { points } = stroke
      for (const point of passedPoints(event))
        if (distance(points.at(-1)!, point) * event.ppp >= STEP_PX) points.push(point)
      event.vc.emitPage(event.i)
    },
    up({ vc }) {
      const ended = stroke
      stroke = null
      if (!ended) return
      storing = storing.then(() => attempt(() => done(ended)))
      drying.push(ended)
      return storing.then(() => {
        ended.stored = true
        vc.emitPage(ended.page)
      })
    },
    deactivate() {
      stroke = null
      drying = []
      tool.deactivate?.()
    },
    overlay(doc, page, ppp) {
      const isHere = (stroke: Stroke) => stroke.doc === doc && stroke.page === page
      drying = drying.filter(
        ended => !ended.stored || (ended.doc === doc && !hasFreshPicture(doc, ended.page, ppp))
      )
      return [...drying, ...(stroke ? [stroke] : [])]
        .filter(isHere)
        .map(({ points }, i) => (
          <polyline key={i} class="sketch-stroke" points={svgPoints(points, ppp)} {...look(ppp)} />
        ))
    }
  }
}

/** The browser reports one move a frame; a pen or a quick mouse has passed more points than that. */
function passedPoints({ vc, i, x, y, e }: ToolEvent): Point[] {
  const moves = 'getCoalescedEvents' in e ? e.getCoalescedEvents().slice(0, -1) : []
  const hits = moves.map(move => vc.hit(move.clientX, move.clientY, true))
  return [...hits.flatMap(hit => (hit?.i === i ? { x: hit.x, y: hit.y } : [])), { x, y }]
}

function withStrokes(drawing: Annot, inkList: { points: Point[] }[]): Annot {
  const rect = toE(inkBounds(inkList, drawing.strokeWidth ?? 1))
  return { ...drawing, inkList, rect, modified: new Date() }
}

function penTool(id: string, label: string, hint: string, extra: Partial<Annot> = {}): Tool {
  let lastStroke: { doc: string; page: number; id: string; time: number } | null = null

  /** The drawing that a stroke ending now belongs to. */
  const unfinished = async (doc: Doc, page: number) => {
    const last = lastStroke
    if (drawsIntoPage() || last?.doc !== doc.id || last.page !== page) return
    if (Date.now() - last.time >= JOIN_MS) return
    return (await doc.annots(page)).find(annot => annot.id === last.id)
  }

  const store = async ({ doc, page, points: passed }: Stroke) => {
    const points = simplify(passed, THINNING)
    // A click leaves a dot.
    if (points.length === 1) points.push({ x: points[0]!.x + 0.5, y: points[0]!.y + 0.5 })
    const joined = await unfinished(doc, page)
    if (joined) {
      const longer = withStrokes(joined, [...(joined.inkList ?? []), { points }])
      await doc.updateAnnot(page, joined, longer, 'Draw')
      lastStroke = { doc: doc.id, page, id: joined.id, time: Date.now() }
      return
    }
    const { stroke, width = 2, opacity = 1 } = props(id)
    const drawing = annotBase(INK, inkBounds([{ points }], width), {
      inkList: [{ points }],
      color: stroke ?? undefined,
      strokeColor: stroke ?? undefined,
      strokeWidth: width,
      opacity,
      ...extra
    })
    if (await addDrawing(doc, page, drawing, 'Draw'))
      lastStroke = { doc: doc.id, page, id: drawing.id, time: Date.now() }
  }

  return strokeTool({
    id,
    label,
    hint,
    look: ppp => svgLook(props(id), ppp),
    done: store,
    deactivate() {
      lastStroke = null
    }
  })
}

/** Takes the whole of every stroke that the eraser's path touches. */
async function erase({ doc, page, points: path, ppp }: Stroke): Promise<void> {
  const thinned = simplify(path, THINNING)
  for (const drawing of await doc.annots(page)) {
    if (drawing.type !== INK || !drawing.inkList || isLocked(drawing) || !isShown(drawing)) continue
    const reach = ERASER_REACH_PX / ppp + (drawing.strokeWidth ?? 1)
    const kept = drawing.inkList.filter(({ points }) => !pathsMeet(points, thinned, reach))
    if (kept.length === drawing.inkList.length) continue
    if (kept.length) await doc.updateAnnot(page, drawing, withStrokes(drawing, kept), 'Erase')
    else await doc.deleteAnnots(page, [drawing], 'Erase')
  }
}

registerTool(
  penTool(
    'pencil',
    'Draw',
    'Draw with the mouse or a pen. Strokes made close together become one drawing.'
  )
)
registerTool(
  penTool('highlighter', 'Highlighter pen', 'Drag to highlight freehand.', {
    blendMode: MULTIPLY,
    intent: 'InkHighlight'
  })
)
registerTool(
  strokeTool({
    id: 'eraser',
    label: 'Eraser',
    hint: 'Drag across drawings to erase strokes.',
    look: () => ({ class: 'sketch-stroke erasing' }),
    done: erase
  })
)
