// A field's text on screen, set as its appearance stream sets it.
import type { ComponentChildren } from 'preact'
import { FIELD } from '../../../common/annot-subtypes'
import {
  autoFontSize,
  FIELD_LEADING,
  FIELD_PADDING,
  SMALLEST_FIELD_SIZE,
  statedFontSize
} from '../../../common/forms/field-layout'
import { FIELD_FLAGS, type FieldValue, type WidgetStyle } from '../../../common/forms/form-types'
import { shownValue } from '../../../common/forms/formats'
import type { FormField } from '../../../engine/types'
import type { FieldEdit } from './editing'
import { cssFont, textWidth } from './field-fonts'

/** A widget as its text sees it: `w` runs along the lines, which are turned clockwise on the page. */
interface TextBox extends WidgetStyle {
  w: number
  h: number
  turn: number
  ppp: number
}

export interface EditorProps {
  edit: FieldEdit
  field: FormField
  box: TextBox
  /** What the field holds, apart from the typing. */
  value: FieldValue
}

const has = (field: FormField, flag: number) => field.type === FIELD.TEXT && !!(field.flag & flag)

export const isMultiline = (field: FormField) => has(field, FIELD_FLAGS.MULTILINE)
export const isPassword = (field: FormField) => has(field, FIELD_FLAGS.PASSWORD)

/** The number of cells of a comb field; 0 for any other. */
export const cellsOf = (field: FormField): number =>
  has(field, FIELD_FLAGS.COMB) && !isMultiline(field) ? (field.maxLen ?? 0) : 0

function fontSize(field: FormField, box: TextBox, text: string): number {
  if (box.size) return statedFontSize(box.size, box.h - 2 * box.inset)
  const room = box.w - (cellsOf(field) ? 0 : 2 * (box.inset + FIELD_PADDING))
  const fitting = isMultiline(field) ? Number.POSITIVE_INFINITY : room / textWidth(box, text)
  return Math.max(SMALLEST_FIELD_SIZE, Math.min(autoFontSize(box.h), fitting))
}

/** Some programs make boxes for several lines that hold only one. */
export const holdsOneOfSeveralLines = (field: FormField, box: TextBox): boolean =>
  !isMultiline(field) && box.h - 2 * box.inset > 2 * FIELD_LEADING * fontSize(field, box, '')

/** Places its children inside the border, in the field's direction, font and colour. */
export function TextArea(
  props: Pick<EditorProps, 'field' | 'box'> & { text: string; children: ComponentChildren }
) {
  const { field, box, text, children } = props
  const { w, h, inset, ppp } = box
  const size = fontSize(field, box, text)
  const height = h - 2 * inset
  const line = isMultiline(field) ? Math.min(height, FIELD_LEADING * size) : height
  const style = {
    width: `${(cellsOf(field) ? w : w - 2 * inset) * ppp}px`,
    height: `${height * ppp}px`,
    rotate: `${box.turn}deg`,
    font: cssFont(box, size * ppp, line * ppp),
    color: box.color,
    textAlign: ['left', 'center', 'right'][box.align],
    '--field-padding': `${FIELD_PADDING * ppp}px`
  }
  return (
    <div class="field-area" style={style}>
      {children}
    </div>
  )
}

/** The cell in which a comb field's text begins. */
export const firstCell = (cells: number, length: number, align: number) =>
  Math.max(0, Math.floor(((cells - length) * align) / 2))

export function Comb({ cells, text, box }: { cells: number; text: string; box: TextBox }) {
  const chars = Array.from(text)
  const first = firstCell(cells, chars.length, box.align)
  const style = { '--comb-line': box.border || 'transparent' }
  return (
    <div class="field-comb" style={style} aria-hidden="true">
      {Array.from({ length: Math.min(cells, 500) }, (_, i) => (
        <span key={i}>{chars[i - first]}</span>
      ))}
    </div>
  )
}

export const masked = (field: FormField, text: string) =>
  isPassword(field) ? text.replace(/./gsu, '•') : text

/** As the appearance stream will have it, where a long answer to a field of one line goes on in the next one. */
function layoutOf(field: FormField, box: TextBox, text: string) {
  if (isMultiline(field)) return { whiteSpace: 'pre-wrap' }
  const room = box.w - 2 * (box.inset + FIELD_PADDING)
  const isCut = textWidth(box, text) * fontSize(field, box, text) > room
  if (!isCut || isPassword(field) || !holdsOneOfSeveralLines(field, box))
    return { whiteSpace: 'pre' }
  return {
    display: 'grid',
    alignContent: 'center',
    whiteSpace: 'pre-wrap',
    lineHeight: FIELD_LEADING
  }
}

/** An answer that is on its way into the page's picture. */
export function FieldText({ edit, field, box, value }: EditorProps) {
  const own = edit.logic.fields.get(field.name)
  const answer = own?.look.opts?.find(option => option.value === value)?.label ?? String(value)
  const cells = cellsOf(field)
  const formatted = shownValue(own?.fmt, answer)
  const text = masked(field, cells && formatted.length > cells ? answer : formatted)
  return (
    <TextArea field={field} box={box} text={text}>
      {cells ? (
        <Comb cells={cells} text={text} box={box} />
      ) : (
        <div class="field-control" style={layoutOf(field, box, text)}>
          {text}
        </div>
      )}
    </TextArea>
  )
}
