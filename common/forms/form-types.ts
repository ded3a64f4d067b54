// What page and engine tell each other about an interactive form (ISO 32000-1, 12.7).
import type { XfaFormat } from './xfa/values'

/** Field flags (/Ff), tables 221, 226, 228 and 230. */
export const FIELD_FLAGS = {
  READONLY: 1,
  REQUIRED: 2,
  NOEXPORT: 4,
  MULTILINE: 1 << 12,
  PASSWORD: 1 << 13,
  NO_TOGGLE_TO_OFF: 1 << 14,
  RADIO: 1 << 15,
  PUSHBUTTON: 1 << 16,
  COMBO: 1 << 17,
  EDIT: 1 << 18,
  SORT: 1 << 19,
  MULTISELECT: 1 << 21,
  NOSPELL: 1 << 22,
  NOSCROLL: 1 << 23,
  COMB: 1 << 24,
  COMMIT: 1 << 26
}

export type FieldFormat =
  | { kind: 'number'; dec: number; sep: number; neg: number; cur: string; pre: boolean }
  | { kind: 'percent'; dec: number; sep: number }
  | { kind: 'date' | 'time'; fmt: string }
  | { kind: 'special'; n: number }

export type CalcOp = 'SUM' | 'PRD' | 'AVG' | 'MIN' | 'MAX'
export type Calculation = { op: CalcOp; fields: string[] } | { expr: string }

/** What the recognised scripts of a field mean. */
export interface FieldScripts {
  fmt?: FieldFormat
  range?: { min?: number; max?: number }
  calc?: Calculation
}

export type ButtonAction =
  | { kind: 'none' | 'print' | 'image' }
  /** Without `fields`, all of them; with `exclude`, all but these. */
  | { kind: 'reset'; fields?: string[]; exclude?: boolean }
  | { kind: 'url'; url: string }
  | { kind: 'page'; page: number }
  | { kind: 'email'; to: string }
  | { kind: 'show'; fields: string[]; hide: boolean }

export interface ChoiceOption {
  /** The export value. */
  value: string
  label: string
}

export type FieldFont = 'Helvetica' | 'Times' | 'Courier'
export type FieldVisibility = 'visible' | 'hidden' | 'noprint' | 'hidden-print'

/** The settings of a field and its first widget. Colours are "#rrggbb", or "" for none. */
export interface FieldLook {
  /** 0 left, 1 centre, 2 right. */
  align: number
  font: FieldFont
  /** 0 fits the text to the box. */
  size: number
  color: string
  fill: string
  border: string
  borderW: number
  /** "S" solid, "D" dashed, "B" bevelled, "I" inset, "U" underline. */
  borderS: string
  hidden: FieldVisibility
  /** Degrees, anticlockwise. */
  rot: number
  /** The ZapfDingbats character of a check box or radio button. */
  check: string
  caption: string
  opts?: ChoiceOption[]
  /** The value after the form is reset by one of its buttons. */
  dv: string
}

export interface FieldLogic extends FieldScripts {
  /** The field has scripts that weren't recognised. */
  js?: boolean
  /** Its value is worked out, or shown, by a script that wasn't recognised, and so isn't. */
  isLeftToScript?: boolean
  /** A signature field that holds a signature. */
  signed?: boolean
  /** How many fields signing this one makes read-only. */
  locks?: number
  action?: ButtonAction
  /** A push button leads into this file, which may be an attached one. */
  otherFile?: string
  look: FieldLook
}

/** In page points, from the top left of the page as it shows. */
interface WidgetRect {
  x: number
  y: number
  w: number
  h: number
}

/** Where a widget is and how its text is set, for an editor that must look the same. */
export interface WidgetStyle
  extends Pick<FieldLook, 'align' | 'font' | 'size' | 'color' | 'fill' | 'border' | 'rot'> {
  page: number
  rect: WidgetRect
  bold: boolean
  italic: boolean
  /** The room that the border takes on each side. */
  inset: number
  /** The on state of a check box or radio button, and the answer that it stands for. */
  state: string
  answer: string
  /** It shows, and isn't read-only. */
  isFillable: boolean
}

export interface FormLogic {
  /** The terminal fields by fully qualified name, in the form's order. */
  fields: Map<string, FieldLogic>
  /** The calculation order. */
  co: string[]
  /** By page: its /Tabs, such as "R" for rows. */
  tabs: Map<number, string>
  widgets: Map<string, WidgetStyle[]>
}

/**
 * A field's value as the file stores it: the text, the on state or "Off", or the export value of a
 * choice. Several choices of a list box are an array.
 */
export type FieldValue = string | string[]

/** A field with its answer. */
export interface FieldAnswer {
  name: string
  tooltip: string
  /** One of `FIELD`. */
  type: number
  flags: number
  value: FieldValue
  /** The answer as people read it: the labels of choices joined by ", ", and "" for "Off". */
  text: string
  /** As data files name it. It differs from `text` only for buttons that stand for the same answer. */
  exported: string
}

/** What filling in has done. */
export interface FillResult {
  /** The fields that changed, calculated ones too, with their values before and after. */
  before: Map<string, FieldValue>
  after: Map<string, FieldValue>
  /** The rich text (/RV) that changed fields had before. */
  richTexts: Map<string, string>
  /** The given fields that hold the given value now, changed or not. */
  filled: string[]
  /** The pages that look different. */
  pages: number[]
  /** Characters of the answers that don't show, because no font has them. */
  unshown: string[]
}

/** Only what differs from the field as it is gets written. */
export interface FieldChanges {
  name?: string
  tooltip?: string
  flags?: number
  /** 0 for no limit. */
  maxLen?: number
  value?: FieldValue
  look?: Partial<FieldLook>
  /** All three: what is missing here is removed from the field. */
  scripts?: FieldScripts
  action?: ButtonAction
}

export interface NewField extends FieldChanges {
  /** A name that is taken gives that field one more widget, as for the buttons of a radio group. */
  name: string
  /** One of `FIELD`. */
  type: number
  page: number
  rect: WidgetRect
  /** The on state of a check box or radio button. */
  state?: string
}

/** Whether a list of names takes in this field: a name also stands for the fields below it. */
export const isAmong = (name: string, names: string[]): boolean =>
  names.some(other => name === other || name.startsWith(`${other}.`))

/** What the data of an XFA form hold for a field, where the renderer doesn't tell it as it stands. */
export interface XfaStored {
  value: string
  /** Of a field that holds more than text. */
  format?: XfaFormat
}

/** The answer to a field of an XFA form. */
export interface XfaAnswer {
  /** The field's SOM expression: "form1[0].Address[0].City[0]". */
  path: string
  value: string
  /** What the data already says of an untouched field stays as it is. */
  touched: boolean
}
