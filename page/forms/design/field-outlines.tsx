// The fields of a page while the form is designed: named boxes, with handles on the selected one.
import type { Rect } from '../../../engine/types'
import { cornersOf } from '../../edit/tool/drag-geometry'
import { svgRect } from '../../viewer/tools/box-tool'
import type { FieldBox } from './boxes'
import './field-outlines.css'

const HANDLE_PX = 8

/** `selected` has the rectangles of the selected fields by id, as they are being dragged. */
export function fieldOutlines(boxes: FieldBox[], ppp: number, selected = new Map<string, Rect>()) {
  const [only] = selected.size === 1 ? selected.values() : []
  return (
    <g class="field-outlines">
      {boxes.map(({ id, widget, rect }) => {
        const box = svgRect(selected.get(id) ?? rect, ppp)
        const { name } = widget.field
        return (
          <g key={id} class={selected.has(id) ? 'chosen' : undefined}>
            <rect {...box} />
            {box.height >= 11 && box.width > 24 && (
              // An inner svg cuts a long name off at the box's edge.
              <svg {...box} aria-hidden="true">
                <text x={3} y={Math.min(box.height - 3, 12)}>
                  {name.length > 40 ? `${name.slice(0, 38)}…` : name}
                </text>
              </svg>
            )}
          </g>
        )
      })}
      {only &&
        cornersOf(only).map(({ x, y }, corner) => (
          <rect
            key={corner}
            class="handle"
            x={x * ppp - HANDLE_PX / 2}
            y={y * ppp - HANDLE_PX / 2}
            width={HANDLE_PX}
            height={HANDLE_PX}
          />
        ))}
    </g>
  )
}
