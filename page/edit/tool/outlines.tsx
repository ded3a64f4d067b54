// What the edit tool draws over a page: block outlines, handles, snap guides and the frame.
import type { Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { areBlocksComing, blocksNow, type ContentBlock } from '../blocks/blocks'
import { handlesOf } from './drag-geometry'
import { frameOf } from './gestures'
import { editState } from './state'
import './outlines.css'

export function blockOutlines(doc: Doc, page: number, ppp: number) {
  // The edit state belongs to the active document, so its page numbers would mean nothing in
  // another one.
  if (doc !== app.doc) return null
  const isHere = editState.page === page
  const selected = new Set(isHere && !editState.editing ? editState.sels : [])
  // Until the pointer has gone far enough, there is no drag to draw, so a plain click doesn't
  // shift the outlines.
  const drag = isHere && editState.drag?.moved ? editState.drag : null
  const { w, h } = doc.pages[page]
  // Turns page units into pixels and leaves one pixel free on each side: a box 40 wide at 2 pixels
  // per unit gets an outline 82 wide.
  const outline = ({ x, y, w, h }: Rect) => ({
    x: x * ppp - 1,
    y: y * ppp - 1,
    width: w * ppp + 2,
    height: h * ppp + 2
  })
  // Shows blocks where a release would put them. A move shifts each by the snapped offset; a
  // resize or width drag has its new box in `nb`; with a frame, they stay where they are.
  const draggedBox = ({ box }: ContentBlock): Rect =>
    drag?.kind === 'move' ? { ...box, x: box.x + drag.dx, y: box.y + drag.dy } : (drag?.nb ?? box)
  const isHot = ({ id }: ContentBlock) => editState.hot === `${page}:${id}`
  // Shapes are outlined only under the pointer, and the block being edited not at all.
  const others = blocksNow(doc, page).filter(
    block =>
      !selected.has(block) &&
      block !== editState.editing?.block &&
      (block.kind !== 'path' || isHot(block))
  )
  // Stays undefined unless exactly one block is selected, so several blocks get outlines but no
  // handles.
  const [only] = selected.size === 1 ? selected : []
  const [handleW, handleH] = only?.kind === 'text' ? [6, 14] : [8, 8]
  return (
    <g class="edit-outlines">
      {(drag?.isWaiting || areBlocksComing(doc, page)) && (
        <rect class="busy-page" {...outline({ x: 0, y: 0, w, h })} />
      )}
      {others.map(block => (
        <rect
          key={block.id}
          class={`block block-${block.kind} ${isHot(block) ? 'hot' : ''}`}
          {...outline(block.box)}
        />
      ))}
      {[...selected].map(block => (
        <rect key={block.id} class="chosen" {...outline(draggedBox(block))} />
      ))}
      {only &&
        handlesOf(only, draggedBox(only)).map(({ x, y }, k) => (
          <rect
            key={k}
            class="handle"
            x={x * ppp - handleW / 2}
            y={y * ppp - handleH / 2}
            width={handleW}
            height={handleH}
            rx={only.kind === 'text' ? 3 : 0}
          />
        ))}
      {drag?.guides?.map(guide =>
        'x' in guide ? (
          <path key="x" class="guide" d={`M${guide.x * ppp} 0v${h * ppp}`} />
        ) : (
          <path key="y" class="guide" d={`M0 ${guide.y * ppp}h${w * ppp}`} />
        )
      )}
      {drag?.kind === 'marquee' && <rect class="frame" {...outline(frameOf(drag))} />}
    </g>
  )
}
