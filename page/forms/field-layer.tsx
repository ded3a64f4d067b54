// Form fields on a page: where they are, and what a click on one does.

import { FIELD, WIDGET } from '../../common/annot-subtypes'
import type { FieldWidget } from '../../engine/types'
import { app } from '../core/app'
import { annotRect } from '../viewer/controller'
import type { LayerProps } from '../viewer/overlay/layers'
import { place } from '../viewer/overlay/place'
import { rectsPath } from '../viewer/tools/comment-handles'
import { isShown } from '../viewer/tools/comment-picking'
import { activateField } from './fill'

const READ_ONLY = 1
const REQUIRED = 2

export function FieldLayer({ doc, page, ppp, annots }: LayerProps) {
  const fields = annots.filter(
    (annot): annot is FieldWidget => annot.type === WIDGET && 'field' in annot && isShown(annot)
  )
  const open = fields.filter(({ field }) => !(field.flag & READ_ONLY))
  if (!open.length) return null
  const required = open.filter(({ field }) => field.flag & REQUIRED)
  return (
    <>
      {app.settings.highlightFields && (
        <svg class="page-marks" aria-hidden="true">
          <path class="mark-field" d={rectsPath(open.map(annotRect), ppp)} />
          <path class="mark-field-required" d={rectsPath(required.map(annotRect), ppp)} />
        </svg>
      )}
      {open.map(widget => {
        const { x, y, w, h } = annotRect(widget)
        const name = widget.field.alternateName || widget.field.name
        return (
          <button
            key={widget.id}
            type="button"
            class={widget.field.type === FIELD.TEXT ? 'page-field page-field-text' : 'page-field'}
            title={name}
            aria-label={name}
            style={place(x * ppp, y * ppp, w * ppp, h * ppp)}
            onClick={() => {
              activateField(doc, page, widget).catch(error => app.error(error))
            }}
          />
        )
      })}
    </>
  )
}
