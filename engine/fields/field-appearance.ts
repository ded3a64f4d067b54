// The appearance streams of widgets (ISO 32000-1, 12.7.3.3). PDFium's own know no display formats, and
// no script but Latin.
import { FIELD } from '../../common/annot-subtypes'
import {
  autoFontSize,
  CHECK_STYLES,
  FIELD_LEADING,
  FIELD_PADDING,
  SMALLEST_FIELD_SIZE,
  statedFontSize
} from '../../common/forms/field-layout'
import { FIELD_FLAGS } from '../../common/forms/form-types'
import { shownValue } from '../../common/forms/formats'
import { operands } from '../../common/operands'
import { dictionary, type EditedFile } from '../file/edited-file'
import { encodeName, type PdfValue, type Ref } from '../file/pdf-syntax'
import { appearanceText } from '../text/appearance-fonts'
import { AppearanceText, type AppearanceTextSpec, type Area } from '../text/appearance-text'
import { fontsFor } from './field-fonts'
import { freeState } from './field-names'
import {
  dictAt,
  type Field,
  fieldEntry,
  flagsOf,
  isToggle,
  isTyped,
  nameText,
  numberOf,
  setEntries,
  type Widget
} from './field-tree'
import { answerText, OFF, onStateOf, optionsOf, statesOf, storedValue } from './field-values'
import type { FileForm } from './open-form'
import {
  appearanceStream,
  fillColor,
  frameContent,
  type WidgetBox,
  widgetBox
} from './widget-frame'
import type { WidgetLook } from './widget-look'

/** Behind the chosen rows of a list box. */
const SELECTION = '0.6 0.757 0.855 rg'
/** More cells than this are thinner than a line. */
const MOST_CELLS = 500

/** Draws these widgets of the field anew. */
export function drawField(form: FileForm, field: Field, widgets = field.widgets): void {
  const { file } = form
  for (const { num, page } of widgets) {
    if (isSigned(file, field)) continue
    const normal = appearanceOf(form, field, num, widgetBox(file, num))
    setEntries(file, num, { AP: dictionary({ N: normal }) })
    form.redrawn.add(page)
  }
}

const isSigned = (file: EditedFile, field: Field) =>
  field.type === FIELD.SIGNATURE && !!fieldEntry(file, field, 'V')

/** Shows the value that the field has now. Buttons keep the look that their author gave them. */
export function showValue(form: FileForm, field: Field): void {
  const isBare = (widget: Widget) => isTyped(field) || lacksAppearance(form, field, widget)
  drawField(form, field, field.widgets.filter(isBare))
  for (const { page } of field.widgets) form.redrawn.add(page)
}

/** Whether it has none for the state that it shows, or would show when it is on. */
export function lacksAppearance({ file }: FileForm, field: Field, { num }: Widget): boolean {
  if (isToggle(field)) return !file.stream(statesOf(file, num).get(onStateOf(file, num)))
  return !file.stream(file.dict(dictAt(file, num).get('AP')).get('N'))
}

/** The least that the proportions of a look have in common with those of its box. */
const LEAST_LIKENESS = 0.8

/** Whether a button's look for "on" would be stretched: LaTeX writes placeholders, which readers replace. */
export function isMisshapen({ file }: FileForm, { num }: Widget): boolean {
  const look = file.dict(statesOf(file, num).get(onStateOf(file, num)))
  if (!look.has('BBox')) return false
  const { left, bottom, right, top } = file.box(look.get('BBox'))
  const { w, h } = widgetBox(file, num)
  const fits = (shape: number) => Math.min(shape, 1 / shape) >= LEAST_LIKENESS
  const [own, wanted] = [(right - left) / (top - bottom), w / h]
  return !fits(own / wanted) && !fits(own * wanted)
}

/** Without /AS, readers don't agree on whether a button is on. */
export function nameStates(file: EditedFile, field: Field): void {
  const value = storedValue(file, field)
  for (const { num } of field.widgets) {
    if (dictAt(file, num).has('AS')) continue
    const isOnlyOne = field.widgets.length === 1 && !statesOf(file, num).size
    const on = isOnlyOne && value !== OFF ? encodeName(String(value)) : onStateOf(file, num)
    setEntries(file, num, { AS: `/${value === nameText(on) ? on : OFF}` })
  }
}

/** The on state to draw. The buttons of a radio group each need one of their own. */
function drawnState(file: EditedFile, field: Field, num: number): string {
  const isKnown =
    statesOf(file, num).size || file.resolve(dictAt(file, num).get('AS')) !== `/${OFF}`
  return isKnown || field.type !== FIELD.RADIO ? onStateOf(file, num) : freeState(file, field)
}

function appearanceOf(form: FileForm, field: Field, num: number, box: WidgetBox): PdfValue {
  if (isToggle(field)) return toggleStates(form, field, num, box)
  if (field.type === FIELD.LIST) return listAppearance(form, field, box)
  if (field.type === FIELD.BUTTON) return buttonAppearance(form, num, box)
  if (isTyped(field)) return valueAppearance(form, field, box)
  return appearanceStream(form.file, box, frameContent(box))
}

function valueAppearance(form: FileForm, field: Field, box: WidgetBox): Ref {
  const { file } = form
  const flags = field.type === FIELD.TEXT ? flagsOf(file, field) : 0
  const answer = answerText(file, field, storedValue(file, field))
  const formatted = shownValue(form.scripts.get(field.name)?.fmt, answer)
  const maxLen = numberOf(file, fieldEntry(file, field, 'MaxLen'))
  const wraps = !!(flags & FIELD_FLAGS.MULTILINE)
  const cells = flags & FIELD_FLAGS.COMB && !wraps && maxLen <= MOST_CELLS ? maxLen : 0
  // Nine cells have room for nine digits, but not for their dashes.
  const shown = cells && formatted.length > cells ? answer : formatted
  const text = flags & FIELD_FLAGS.PASSWORD ? shown.replace(/./gsu, '•') : shown
  const isLine = field.type === FIELD.TEXT && !(flags & (FIELD_FLAGS.PASSWORD | FIELD_FLAGS.COMB))
  const spec = {
    wraps: wraps || (isLine && ('if too long' as const)),
    cells: text.length <= cells ? cells : 0,
    align: box.look.align
  }
  return textAppearance(form, box, frameContent(box, { cells }), text, spec)
}

interface TextLayout extends Pick<AppearanceTextSpec, 'cells' | 'align'> {
  wraps?: boolean | 'if too long'
}

function textAppearance(
  form: FileForm,
  box: WidgetBox,
  frame: string,
  given: string,
  { wraps, cells, align }: TextLayout
): Ref {
  if (!given) return appearanceStream(form.file, box, `${frame}/Tx BMC\nEMC`)
  const { w, h, look } = box
  const hasLines = wraps === true
  const text = appearanceText(hasLines ? given : given.replace(/[\r\n]+/g, ' '))
  const fonts = fontsFor(form, look, text)
  const side = cells ? 0 : look.inset + FIELD_PADDING
  const area: Area = [side, look.inset, w - 2 * side, h - 2 * look.inset]
  const fitting = () =>
    Math.max(SMALLEST_FIELD_SIZE, Math.min(autoFontSize(h), area[2] / fonts.width(text)))
  const size = statedFontSize(look.size, area[3]) || (hasLines ? 0 : fitting())
  // Many one-line fields are flagged as having several lines.
  const isTall = hasLines && area[3] >= FIELD_LEADING * size
  // And others have room for several, where a long answer would be cut off.
  const isCut = fonts.width(text) * size > area[2] && area[3] >= 2 * FIELD_LEADING * size
  const layout = { text, size, cells, align, wraps: hasLines || (!!wraps && isCut) }
  const set = (vertical: number) => new AppearanceText(area, { ...layout, vertical }, fonts)
  const middle = set(1)
  const laid = isTall || (layout.wraps && middle.extent().h > area[3]) ? set(0) : middle
  const content = frame + variableText(box, textObject(box, laid.contents))
  return appearanceStream(form.file, box, content, dictionary({ Font: fonts.resources(form.file) }))
}

const textObject = ({ look }: WidgetBox, lines: string[]) =>
  `BT\n${fillColor(look.inks.text) || '0 g'}\n${lines.join('\n')}\nET`

/** The part of an appearance that other readers replace when the value changes, clipped to the border. */
function variableText({ w, h, look: { inset } }: WidgetBox, content: string): string {
  const clip = `${operands(inset, inset, w - 2 * inset, h - 2 * inset)} re W n`
  return `/Tx BMC\nq\n${clip}\n${content}\nQ\nEMC`
}

function listAppearance(form: FileForm, field: Field, box: WidgetBox): Ref {
  const { file } = form
  const { w, h, look } = box
  const size = look.size || autoFontSize(h)
  const side = look.inset + FIELD_PADDING
  const area: Area = [side, look.inset, w - 2 * side, h - 2 * look.inset]
  const options = optionsOf(file, field)
  const chosen = [storedValue(file, field)].flat()
  const inSight = Math.max(1, Math.floor(area[3] / (FIELD_LEADING * size)))
  const first = options.findIndex(({ value }) => chosen.includes(value))
  const stated = Math.max(0, numberOf(file, fieldEntry(file, field, 'TI')))
  const showsChoice = first < 0 || (first >= stated && first < stated + inSight)
  const top = showsChoice ? stated : Math.max(0, Math.min(first, options.length - inSight))
  const rows = options.slice(top, top + inSight + 1)
  const text = rows.map(({ label }) => appearanceText(label.replace(/[\r\n]+/g, ' ')))
  const fonts = fontsFor(form, look, text.join(' '))
  const laid = new AppearanceText(area, { text, size, align: look.align }, fonts)
  const marks = rows.map(({ value }, row) => {
    const [, y, , height] = laid.row(row)
    return chosen.includes(value) ? `${SELECTION} ${operands(0, y, w, height)} re f\n` : ''
  })
  const content = variableText(box, marks.join('') + textObject(box, laid.contents))
  const resources = dictionary({ Font: fonts.resources(file) })
  return appearanceStream(file, box, frameContent(box) + content, resources)
}

function markIn({ type }: Field, { check }: WidgetLook) {
  const isRadio = type === FIELD.RADIO
  const char = /^[!-~]/.exec(check)?.[0] ?? (isRadio ? 'l' : '4')
  return { char, round: isRadio && char === 'l' }
}

/** Gives a button that only has a look for when it is on its frame. */
export function drawOffState({ file, redrawn }: FileForm, field: Field, widget: Widget): void {
  const { num, page } = widget
  const states = statesOf(file, num)
  if (!states.size || file.stream(states.get(OFF))) return
  const box = widgetBox(file, num)
  const off = appearanceStream(file, box, frameContent(box, markIn(field, box.look)))
  setEntries(file, num, { [OFF]: off }, 'AP', 'N')
  redrawn.add(page)
}

function toggleStates({ file }: FileForm, field: Field, num: number, box: WidgetBox): PdfValue {
  const { w, h, look } = box
  const { char, round } = markIn(field, look)
  const frame = frameContent(box, { round })
  const size = (round ? 0.6 : 0.8) * Math.min(w, h)
  const advance = (size * (CHECK_STYLES.find(style => style.char === char)?.advance ?? 800)) / 1000
  const at = operands((w - advance) / 2, (h - 0.7 * size) / 2)
  const shown = `/ZaDb ${operands(size)} Tf ${at} Td (${char.replace(/[()\\]/, '\\$&')}) Tj`
  const ZaDb = dictionary({ Type: '/Font', Subtype: '/Type1', BaseFont: '/ZapfDingbats' })
  const resources = dictionary({ Font: dictionary({ ZaDb }) })
  nameStates(file, field)
  const on = drawnState(file, field, num)
  return new Map([
    [on, appearanceStream(file, box, frame + textObject(box, [shown]), resources)],
    [OFF, appearanceStream(file, box, frame)]
  ])
}

function buttonAppearance(form: FileForm, num: number, box: WidgetBox): Ref {
  const { file } = form
  const mk = file.dict(dictAt(file, num).get('MK'))
  const icon = mk.get('I')
  if (!icon || !file.stream(icon) || !numberOf(file, mk.get('TP')))
    return textAppearance(form, box, frameContent(box), box.look.caption, { align: 1 })
  const { left, bottom, right, top } = file.box(file.dict(icon).get('BBox'))
  const scale = Math.min(box.w / (right - left || 1), box.h / (top - bottom || 1))
  const [x, y] = [(box.w - scale * (left + right)) / 2, (box.h - scale * (bottom + top)) / 2]
  const content = `q ${scale.toFixed(6)} 0 0 ${scale.toFixed(6)} ${operands(x, y)} cm /Icon Do Q`
  const resources = dictionary({ XObject: dictionary({ Icon: icon }) })
  return appearanceStream(file, box, frameContent(box) + content, resources)
}
