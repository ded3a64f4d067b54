// The kinds of fields that people can add.
import { FIELD } from '../../../common/annot-subtypes'
import type { IconName } from '../../core/controls/icons'

const kind = (type: number, label: string, base: string, w: number, h: number, icon: IconName) => {
  return { type, label, base, w, h, icon }
}

/** `base` begins the names of new fields; `w` and `h` are their usual size. */
export const FIELD_KINDS = {
  text: kind(FIELD.TEXT, 'Text field', 'Text', 160, 20, 'text-cursor-input'),
  date: kind(FIELD.TEXT, 'Date field', 'Date', 90, 20, 'calendar-days'),
  check: kind(FIELD.CHECKBOX, 'Check box', 'Check Box', 13, 13, 'square-check'),
  radio: kind(FIELD.RADIO, 'Radio button', 'Group', 13, 13, 'circle-dot'),
  combo: kind(FIELD.COMBO, 'Drop-down list', 'Dropdown', 140, 20, 'square-chevron-down'),
  list: kind(FIELD.LIST, 'List box', 'List Box', 140, 60, 'list'),
  sig: kind(FIELD.SIGNATURE, 'Signature field', 'Signature', 200, 50, 'signature'),
  button: kind(FIELD.BUTTON, 'Button', 'Button', 90, 24, 'mouse-pointer-click'),
  image: kind(FIELD.BUTTON, 'Picture field', 'Picture', 120, 90, 'image')
}

export type FieldKind = keyof typeof FIELD_KINDS

/** The first kind of this field type. */
export function kindOf(type: number): FieldKind | undefined {
  return (Object.keys(FIELD_KINDS) as FieldKind[]).find(key => FIELD_KINDS[key].type === type)
}

/** The group that the next radio button joins. */
export const lastRadio: { group: { doc: string; name: string } | null } = { group: null }

/** What the tool "Add field" draws. */
export const adding: { kind: FieldKind } = { kind: 'text' }
