// The context menu of selected fields.
import { FIELD } from '../../../common/annot-subtypes'
import type { FieldWidget, Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { MenuItem } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { plural } from '../../core/util'
import {
  copyFieldsTo,
  deleteFields,
  duplicateField,
  type FieldGrid,
  fieldGrid
} from '../fields/new-fields'
import { aligned, centered, spaced } from './arranging'
import { type FieldBox, select, selectedBoxes, setFieldRects } from './boxes'

export function openSettings(doc: Doc, page: number, { widget }: FieldBox): void {
  void app.dialog('field-props', { doc, page, widget })
}

const selectedIds = (doc: Doc, page: number) => selectedBoxes(doc, page).map(({ id }) => id)

export function deleteSelected(doc: Doc, page: number): Promise<void> {
  const ids = selectedIds(doc, page)
  select(doc, page, [])
  return deleteFields(doc, page, ids)
}

/** One undo step. */
export function arrange(
  doc: Doc,
  page: number,
  label: string,
  place: (rects: Rect[]) => Rect[],
  continues = false
): Promise<void> {
  const boxes = selectedBoxes(doc, page)
  const rects = boxes.map(({ rect }) => rect)
  return attempt(
    () => rects.length && setFieldRects(doc, page, boxes, place(rects), label, continues)
  )
}

/** `clicked` is the field on which the menu was opened. */
export function fieldMenu(doc: Doc, page: number, clicked: FieldBox): MenuItem[] {
  const { widget } = clicked
  const boxes = selectedBoxes(doc, page)
  const several = boxes.length > 1
  const has = (...types: number[]) => boxes.some(box => types.includes(box.widget.field.type))
  return [
    { label: 'Properties…', icon: 'settings', run: () => openSettings(doc, page, clicked) },
    {
      label: 'Duplicate',
      icon: 'copy',
      disabled: several || has(FIELD.SIGNATURE, FIELD.BUTTON),
      run: () => attempt(async () => select(doc, page, [await duplicateField(doc, page, widget)]))
    },
    ...(several ? [{ label: 'Align', sub: alignMenu(doc, page, clicked.rect, boxes.length) }] : []),
    {
      label: 'Center on the page',
      run: () => arrange(doc, page, 'Center fields', rects => centered(rects, doc.pages[page].w))
    },
    {
      label: 'Copy to other pages…',
      // Buttons aren't copied, so there must be something else.
      disabled: has(FIELD.SIGNATURE) || boxes.every(box => box.widget.field.type === FIELD.BUTTON),
      run: () => attempt(() => copyToPages(doc, page))
    },
    {
      label: 'Make copies in a grid…',
      disabled: several || has(FIELD.BUTTON, FIELD.RADIO, FIELD.SIGNATURE),
      run: () => attempt(() => copyInGrid(doc, page, widget))
    },
    { sep: true },
    {
      label: several ? `Delete ${boxes.length} fields` : 'Delete',
      icon: 'trash',
      keys: 'Delete',
      run: () => attempt(() => deleteSelected(doc, page))
    }
  ]
}

function alignMenu(doc: Doc, page: number, { w, h }: Rect, count: number): MenuItem[] {
  const item = (label: string, step: string, place: (rects: Rect[]) => Rect[]) => {
    return { label, run: () => arrange(doc, page, step, place) }
  }
  const align = (label: string, axis: 'x' | 'y', part: number) =>
    item(label, 'Align fields', rects => aligned(rects, axis, part))
  const size = (label: string, same: Partial<Rect>) =>
    item(label, 'Size fields', rects => rects.map(rect => ({ ...rect, ...same })))
  const space = (label: string, axis: 'x' | 'y') =>
    item(label, 'Space fields evenly', rects => spaced(rects, axis))
  return [
    align('Left edges', 'x', 0),
    align('Right edges', 'x', 1),
    align('Centers, side to side', 'x', 0.5),
    align('Top edges', 'y', 0),
    align('Bottom edges', 'y', 1),
    align('Middles, up and down', 'y', 0.5),
    { sep: true },
    size('Same width', { w }),
    size('Same height', { h }),
    size('Same size', { w, h }),
    ...(count > 2
      ? [{ sep: true }, space('Space evenly across', 'x'), space('Space evenly down', 'y')]
      : [])
  ]
}

async function copyToPages(doc: Doc, page: number): Promise<void> {
  const ids = selectedIds(doc, page)
  const chosen = await app.dialog<{ pages: number[] }>('fields-copy-pages', { doc, page })
  if (!chosen) return
  const copies = await copyFieldsTo(doc, page, ids, chosen.pages)
  app.toast(`Copied to ${plural(chosen.pages.length, 'page')} (${plural(copies, 'field')}).`, 'ok')
}

async function copyInGrid(doc: Doc, page: number, widget: FieldWidget): Promise<void> {
  const grid = await app.dialog<FieldGrid>('fields-grid')
  if (!grid) return
  const copies = await fieldGrid(doc, page, widget, grid)
  if (copies) app.toast(`Made ${plural(copies, 'copy', 'copies')}.`, 'ok')
  else app.toast('The page has no room for a copy there.')
}
