// Changing what a field is and how it looks. Only what differs is written: all else in its dictionaries
// stays, and so does the appearance that another program gave it.
import { FIELD } from '../../common/annot-subtypes'
import type {
  FieldChanges,
  FieldFont,
  FieldLook,
  FieldScripts
} from '../../common/forms/form-types'
import { FIELD_FLAGS } from '../../common/forms/form-types'
import { readInput } from '../../common/forms/formats'
import { operands } from '../../common/operands'
import { parseHexColor } from '../colour/hex-color'
import { changeCatalog } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { textString } from '../file/pdf-syntax'
import { actionDict, readAction } from './button-actions'
import { renameField } from './field-names'
import { readScripts, writeScripts } from './field-scripts'
import {
  acroForm,
  dictAt,
  type Entries,
  type Field,
  fieldEntry,
  flagsOf,
  isChoice,
  isToggle,
  isTyped,
  numberOf,
  setEntries,
  setFieldEntry,
  setInheritable,
  textOf
} from './field-tree'
import { storedValue, storeValue, valueFor } from './field-values'
import { fieldLook } from './form-logic'
import type { Form } from './open-form'
import {
  defaultAppearance,
  FILL_COLOR,
  FONT_SELECTION,
  HIDDEN,
  NO_VIEW,
  PRINT
} from './widget-look'

const { RADIO, PUSHBUTTON, COMBO, MULTILINE, PASSWORD, COMB } = FIELD_FLAGS
/** The flags that make a field the kind it is. */
const KIND_FLAGS = RADIO | PUSHBUTTON | COMBO
/**
 * A change to one of these makes the same value look different, so the field has to be drawn anew.
 */
const APPEARANCE_FLAGS = MULTILINE | PASSWORD | COMB

/**
 * The bits that each choice sets in a widget's /F. A widget with none of the three is shown on
 * screen but left out of print.
 */
const VISIBILITY = { visible: PRINT, hidden: HIDDEN, noprint: 0, 'hidden-print': NO_VIEW | PRINT }

const FONT_RESOURCES: Record<FieldFont, [resource: string, baseFont: string]> = {
  Helvetica: ['Helv', '/Helvetica'],
  Times: ['TiRo', '/Times-Roman'],
  Courier: ['Cour', '/Courier']
}

/**
 * Compares the JSON texts, so lists and nested objects count by content. The order of keys matters
 * too, and a key that is undefined equals a missing one.
 */
const differ = (a: unknown, b: unknown) => JSON.stringify(a) !== JSON.stringify(b)

/** Whoever checks the signature would take any such change for tampering. */
export function mustBeUnsigned(file: EditedFile, field: Field): void {
  // A signature field without /Contents in its value is still unsigned and may be changed.
  if (field.type === FIELD.SIGNATURE && file.dict(fieldEntry(file, field, 'V')).has('Contents'))
    throw new Error(`${field.name} is signed, so its place, name and look cannot be changed.`)
}

/** Answers the field as it is now, and whether it has to be drawn anew. */
export function applyChanges(form: Form, given: Field, changes: FieldChanges) {
  const { file } = form
  const { name = given.name, tooltip, scripts, action, value } = changes
  // Comes before the first write, so a refusal leaves the field as it was.
  if (name !== given.name || changes.look) mustBeUnsigned(file, given)
  const field = name === given.name ? given : renameField(form, given, name)
  if (tooltip !== undefined && tooltip !== textOf(file, fieldEntry(file, field, 'TU')))
    setFieldEntry(file, field, 'TU', tooltip ? textString(tooltip) : undefined)
  // Both calls stand in a list, not in an "or", because each has to do its writing whatever the
  // other answers.
  const stale = [changeRules(file, field, changes), changeLook(file, field, changes.look ?? {})]
  if (scripts && isTyped(field)) {
    const before = readScripts(file, field)
    stale.push(differ(before.fmt, scripts.fmt))
    // Text counts as freshly typed only if no known format or calculation governed it before.
    if (!before.fmt && !before.calc) storeTyped(file, field, scripts)
    writeScripts(file, field, scripts)
    // Read back from the file, so that the form holds what the written scripts mean, not what was
    // asked for.
    form.scripts.set(field.name, readScripts(file, field))
  }
  if (action && field.type === FIELD.BUTTON) {
    const current = readAction(form, field).action ?? { kind: 'none' }
    if (differ(current, action))
      for (const { num } of field.widgets) setEntries(file, num, { A: actionDict(form, action) })
  }
  // Follows the change of options, which may store a choice itself, so a value given along with
  // new options has the last word.
  const stored = value === undefined ? null : valueFor(file, field, value)
  if (stored !== null && differ(stored, storedValue(file, field))) {
    storeValue(file, field, stored)
    stale.push(isTyped(field))
  }
  return { field, isStale: stale.includes(true) }
}

/** Once a field has a number format, what was typed before counts as if it had been typed now. */
function storeTyped(file: EditedFile, field: Field, { fmt }: FieldScripts): void {
  const typed = storedValue(file, field)
  if (field.type !== FIELD.TEXT || !fmt || !('sep' in fmt) || Array.isArray(typed)) return
  const input = readInput({ fmt }, typed)
  if ('raw' in input && input.raw !== typed) storeValue(file, field, input.raw)
}

function changeRules(file: EditedFile, field: Field, { flags, maxLen }: FieldChanges): boolean {
  const current = flagsOf(file, field)
  // The bits that decide the kind come from the field, the others from the caller: flags of 0
  // clear multiline, but a combo box stays a combo box.
  const wanted = flags === undefined ? current : (flags & ~KIND_FLAGS) | (current & KIND_FLAGS)
  if (wanted !== current) setFieldEntry(file, field, 'Ff', String(wanted))
  const limit = numberOf(file, fieldEntry(file, field, 'MaxLen'))
  const hasOtherLimit = field.type === FIELD.TEXT && maxLen !== undefined && maxLen !== limit
  // A limit of 0 removes the entry, also where it was inherited, so that no ancestor's limit takes
  // effect instead.
  if (hasOtherLimit) setInheritable(file, field, 'MaxLen', maxLen ? String(maxLen) : undefined)
  // The exclusive or leaves just the bits that changed. A new limit alters the drawing only in a
  // comb field, which divides its width into that many cells.
  return !!((wanted ^ current) & APPEARANCE_FLAGS) || (hasOtherLimit && !!(wanted & COMB))
}

function changeLook(file: EditedFile, field: Field, wanted: Partial<FieldLook>): boolean {
  const current = fieldLook(file, field)
  const applies: Record<string, boolean> = {
    check: isToggle(field),
    caption: field.type === FIELD.BUTTON,
    opts: isChoice(field),
    dv: field.type === FIELD.TEXT,
    align: isTyped(field)
  }
  // Keeps what is given, suits the type and differs from the present look. A key that isn't listed
  // above, such as the fill, suits every type.
  const changed: Partial<FieldLook> = Object.fromEntries(
    Object.entries(wanted).filter(
      ([key, value]) =>
        value !== undefined &&
        applies[key] !== false &&
        differ(value, current[key as keyof FieldLook])
    )
  )
  // The default value and the visibility leave the appearance as it is, so they are kept out of
  // what counts as drawn.
  const { align, opts, dv, hidden, ...drawn } = changed
  if (align !== undefined) setFieldEntry(file, field, 'Q', String(align))
  if (dv !== undefined) setInheritable(file, field, 'DV', dv ? textString(dv) : undefined)
  if (opts) changeOptions(file, field, opts)
  changeTextStyle(file, field, changed)
  for (const { num } of field.widgets) changeWidget(file, num, changed)
  return align !== undefined || !!opts || Object.keys(drawn).length > 0
}

function changeOptions(file: EditedFile, field: Field, opts: NonNullable<FieldLook['opts']>): void {
  // The old options must be read before /Opt is replaced, as they lead from a stored value to its
  // label.
  const before = fieldLook(file, field).opts ?? []
  const entries = opts.map(({ value, label }) =>
    value !== label ? [value, label].map(textString) : textString(label)
  )
  setFieldEntry(file, field, 'Opt', entries)
  // A choice stays chosen while its label or its export value does.
  const chosen = [storedValue(file, field)].flat().flatMap(value => {
    // If the option "Red" goes from export value 1 to 2, a stored 1 finds the label Red and
    // becomes 2. If instead its label becomes "Crimson", the value 1 still matches. With neither
    // left, the choice is dropped.
    const label = before.find(option => option.value === value)?.label
    // A value that was no option before, such as text typed into a combo box, stays as it is.
    if (label === undefined) return value || []
    const kept = opts.find(one => one.label === label) ?? opts.find(one => one.value === value)
    return kept?.value || []
  })
  storeValue(file, field, chosen.length > 1 ? chosen : (chosen[0] ?? ''))
}

const components = (color: string) => operands(...parseHexColor(color).map(byte => byte / 255))

/** Font, size and colour in the default appearance strings. */
function changeTextStyle(
  file: EditedFile,
  field: Field,
  { font, size, color }: Partial<FieldLook>
) {
  // A size of 0 is a real wish, text sized to fit, so only undefined means no change.
  if (!font && size === undefined && !color) return
  const resource = font && `/${provideFont(file, font)}`
  // A widget's own /DA would hide the field's, so those are changed as well. The set below keeps a
  // field that is its own widget from being changed twice.
  const widgets = field.widgets.map(({ num }) => num).filter(num => dictAt(file, num).has('DA'))
  for (const num of new Set([...field.nums, ...widgets])) {
    let da = defaultAppearance(file, num)
    // A string that selects no font gets Helvetica in automatic size, so that the replacement
    // below has something to match.
    if (!FONT_SELECTION.test(da)) da = `/${provideFont(file, 'Helvetica')} 0 Tf ${da || '0 g'}`
    // What isn't given keeps its old part: size 9 alone turns "/Helv 12 Tf 0 g" into "/Helv 9 Tf 0
    // g".
    da = da.replace(FONT_SELECTION, (_, name, old) => `${resource ?? name} ${size ?? old} Tf`)
    if (color) da = `${da.replace(FILL_COLOR, '').trim()} ${components(color)} rg`
    setEntries(file, num, { DA: textString(da) })
  }
}

/** Makes sure that the form's default resources have the font; answers its resource name. */
export function provideFont(file: EditedFile, font: FieldFont): string {
  const [resource, BaseFont] = FONT_RESOURCES[font]
  // A font already there under this name is used as it is, so repeated calls add no further
  // objects.
  if (file.dict(file.dict(acroForm(file).get('DR')).get('Font')).has(resource)) return resource
  const dict = { Type: '/Font', Subtype: '/Type1', BaseFont, Encoding: '/WinAnsiEncoding' }
  const ref = file.add(dictionary(dict))
  changeCatalog(file, ['AcroForm', 'DR', 'Font'], fonts => fonts.set(resource, ref))
  return resource
}

function changeWidget(file: EditedFile, num: number, changed: Partial<FieldLook>): void {
  // A toggle's check mark and a button's caption share the entry /CA. The filter by type lets
  // through no more than one of them.
  const { hidden, borderW, borderS, fill, border, rot, check, caption = check } = changed
  if (hidden) {
    // Clears the three visibility bits before setting the wanted ones, so that printing doesn't
    // linger on a hidden widget. All other flags stay.
    const others = numberOf(file, dictAt(file, num).get('F')) & ~(HIDDEN | PRINT | NO_VIEW)
    setEntries(file, num, { F: String(others | VISIBILITY[hidden]) })
  }
  const [bs, mk]: Entries[] = [{}, {}]
  if (borderW !== undefined) bs.W = operands(borderW)
  // Only a dashed border has a dash pattern; any other style removes the one left from before.
  if (borderS) Object.assign(bs, { S: `/${borderS}`, D: borderS === 'D' ? ['3'] : undefined })
  // An empty colour removes the entry, which leaves the background transparent.
  if (fill !== undefined) mk.BG = fill ? components(fill).split(' ') : undefined
  if (border !== undefined) mk.BC = border ? components(border).split(' ') : undefined
  if (rot !== undefined) mk.R = rot ? String(rot) : undefined
  if (caption !== undefined) mk.CA = textString(caption)
  // Skipped when empty, because setting entries along a path creates the dictionary even if
  // nothing goes into it.
  if (Object.keys(bs).length) setEntries(file, num, bs, 'BS')
  if (Object.keys(mk).length) setEntries(file, num, mk, 'MK')
}
