// The widgets of a page as somebody who fills them in meets them.
import { FIELD } from '../../../common/annot-subtypes'
import { FIELD_FLAGS, type FormLogic, type WidgetStyle } from '../../../common/forms/form-types'
import type { FieldWidget } from '../../../engine/types'
import { fromE } from '../../core/util'

export const isFillable = ({ field }: FieldWidget): boolean =>
  field.type > 0 && !(field.flag & FIELD_FLAGS.READONLY)

/** Whether it is filled in through an editor. */
export const hasEditor = (widget: FieldWidget): boolean =>
  isFillable(widget) && [FIELD.TEXT, FIELD.COMBO, FIELD.LIST].includes(widget.field.type)

/** Whether people type into it, if only a choice that isn't listed. */
export const takesText = (widget: FieldWidget): boolean => {
  const { type, flag } = widget.field
  return (
    hasEditor(widget) &&
    (type === FIELD.TEXT || (type === FIELD.COMBO && !!(flag & FIELD_FLAGS.EDIT)))
  )
}

export const labelOf = ({ field }: FieldWidget): string => field.alternateName?.trim() || field.name

/** The widgets by rows ("R") or columns ("C"); for any other /Tabs, in the order of the page's /Annots. */
export function tabOrder(widgets: FieldWidget[], tabs?: string): FieldWidget[] {
  if (tabs !== 'R' && tabs !== 'C') return widgets
  const [across, along, size] =
    tabs === 'R' ? (['y', 'x', 'h'] as const) : (['x', 'y', 'w'] as const)
  const placed = widgets.map(widget => ({ widget, ...fromE(widget.rect) }))
  const lines: (typeof placed)[] = []
  for (const one of placed.sort((a, b) => a[across] - b[across])) {
    const [first] = lines.at(-1) ?? []
    if (first && one[across] - first[across] <= Math.min(one[size], first[size]) / 2)
      lines.at(-1)!.push(one)
    else lines.push([one])
  }
  return lines.flatMap(line => line.sort((a, b) => a[along] - b[along]).map(one => one.widget))
}

export const isChosen = ({ field, exportValue }: FieldWidget): boolean =>
  field.value === exportValue

/** Those that Tab stops at: of a group of radio buttons only the chosen one, or else the first. */
export function tabStops(widgets: FieldWidget[]): FieldWidget[] {
  const stops = new Map<string, FieldWidget>()
  for (const widget of widgets) {
    const key = widget.field.type === FIELD.RADIO ? `group ${widget.field.name}` : widget.id
    if (!stops.has(key) || isChosen(widget)) stops.set(key, widget)
  }
  const all = new Set(stops.values())
  return widgets.filter(widget => all.has(widget))
}

/** Of its field's widgets, the one in its place. */
export function styleOf(logic: FormLogic, widget: FieldWidget): WidgetStyle | undefined {
  const { x, y } = widget.rect.origin
  const distance = ({ rect }: WidgetStyle) => Math.hypot(rect.x - x, rect.y - y)
  return logic.widgets
    .get(widget.field.name)
    ?.filter(({ page }) => page === widget.pageIndex)
    .sort((a, b) => distance(a) - distance(b))[0]
}
