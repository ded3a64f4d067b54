// The tabs General, Look and Options of a field's settings.
import { FIELD } from '../../../../common/annot-subtypes'
import { CHECK_STYLES } from '../../../../common/forms/field-layout'
import { type FieldLook, FIELD_FLAGS as FLAGS } from '../../../../common/forms/form-types'
import { CheckBox, ColorButton, NumberField, Segmented } from '../../../core/controls'
import { Hint, Row, Select, TextField } from '../../../core/controls/form'
import { sortChoices, type TabProps, withFlag } from './field-draft'
import { SelectRow } from './parts'

/**
 * The first of each pair is what the draft's `look.hidden` holds; the second is only shown.
 */
const VISIBILITIES = [
  ['visible', 'On screen and when printed'],
  ['noprint', 'On screen only (not printed)'],
  ['hidden-print', 'Printed only (hidden on screen)'],
  ['hidden', 'Hidden']
] as const
const TURNS = [0, 90, 180, 270].map(degrees => [degrees, `${degrees}°`] as const)
/**
 * The keys are the values stored in `look.borderS`, and the menu lists them in the order written
 * here.
 */
const BORDER_STYLES = Object.entries({
  S: 'Solid',
  D: 'Dashed',
  B: 'Raised',
  I: 'Sunken',
  U: 'Underline only'
})
/**
 * Gives the widths 1, 2 and 3. A field may have another width, for which LookTab adds an entry.
 */
const BORDER_WIDTHS = ['Thin', 'Medium', 'Thick'].map((label, i) => [i + 1, label] as const)
const FONTS = [
  ['Helvetica', 'Helvetica (Arial)'],
  ['Times', 'Times'],
  ['Courier', 'Courier']
] as const
/**
 * The index is the stored value, so the order matters: 0 is left, 1 center, 2 right.
 */
const ALIGNMENTS = ['Left', 'Center', 'Right'].map((label, i) => [i, label] as const)

/**
 * Merges the patch into the whole look, because `edit` is handed a complete `look`. The draft is
 * the one from the current render, so two calls in a row would both start from the same look and
 * the second would undo the first. Values that change together belong in one patch, as with the
 * border's colour and width.
 */
const lookEditor =
  ({ draft, edit }: TabProps) =>
  (patch: Partial<FieldLook>) =>
    edit({ look: { ...draft.look, ...patch } })

/** Makes the check boxes of field flags. An `inverse` one is ticked while its flag is clear. */
const flagBoxes =
  ({ draft: { flags }, edit }: TabProps) =>
  (label: string, flag: number, { inverse = false, disabled = false } = {}) => (
    <CheckBox
      label={label}
      value={!!(flags & flag) !== inverse}
      disabled={disabled}
      onChange={on => edit({ flags: withFlag(flags, flag, on !== inverse) })}
    />
  )

/**
 * Holds the settings that every kind of field has. Each control writes straight into the draft
 * through `edit`; only the hint under the name depends on the type, since a shared name groups
 * radio buttons but makes other fields share a value.
 */
export function GeneralTab(props: TabProps) {
  const { widget, draft, edit } = props
  // Made anew on each render, so that both helpers work from the current draft and not from an
  // older one.
  const [setLook, flag] = [lookEditor(props), flagBoxes(props)]
  return (
    <>
      <Row label="Name">
        <TextField focus value={draft.name} onChange={name => edit({ name })} />
        <Hint>
          {widget.field.type === FIELD.RADIO
            ? 'Radio buttons with the same name are one group: choosing one clears the others.'
            : 'Exported form data uses this name. Fields with the same name share one value.'}
        </Hint>
      </Row>
      <Row label="Tooltip">
        <TextField
          placeholder="Shown when someone points at the field"
          value={draft.tooltip}
          onChange={tooltip => edit({ tooltip })}
        />
      </Row>
      <SelectRow
        label="Shown"
        options={VISIBILITIES}
        value={draft.look.hidden}
        onChange={hidden => setLook({ hidden })}
      />
      <Row label="Turned">
        <Segmented options={TURNS} value={draft.look.rot} onChange={rot => setLook({ rot })} />
      </Row>
      <Row>
        <div class="radio-group">
          {flag('Required', FLAGS.REQUIRED)}
          {flag('Read only', FLAGS.READONLY)}
          {flag('Leave out of exported data', FLAGS.NOEXPORT)}
        </div>
      </Row>
    </>
  )
}

/**
 * Shows only the rows that make sense for the field's type. A signature has no colours, though it
 * keeps its border style and width, and a button has no text colour but has a caption. Font and
 * alignment are for text, combo and list fields, and the check style is for check boxes and radio
 * buttons.
 */
export function LookTab(props: TabProps) {
  const { look } = props.draft
  const { type } = props.widget.field
  const setLook = lookEditor(props)
  // A width outside the three usual ones gets its own entry at the top of the menu, so that the
  // current value can be shown and isn't lost: 0 reads "None" and 5 reads "5 pt".
  const hasOwnWidth = !BORDER_WIDTHS.some(([width]) => width === look.borderW)
  const ownWidth = [look.borderW, look.borderW ? `${look.borderW} pt` : 'None'] as const
  // A border of no width wouldn't show its new colour.
  const setBorder = (border: string | null) =>
    setLook(border ? { border, borderW: look.borderW || 1 } : { border: '' })
  return (
    <>
      {type !== FIELD.SIGNATURE && (
        <Row label="Colors">
          <ColorButton
            label="Fill"
            allowNone
            value={look.fill}
            onPick={fill => setLook({ fill: fill ?? '' })}
          />
          <ColorButton label="Border" allowNone value={look.border} onPick={setBorder} />
          {type !== FIELD.BUTTON && (
            <ColorButton
              label="Text"
              value={look.color || '#000000'}
              onPick={color => setLook({ color: color ?? '#000000' })}
            />
          )}
        </Row>
      )}
      <Row label="Border">
        <Select
          label="Border style"
          options={BORDER_STYLES}
          value={look.borderS}
          onChange={borderS => setLook({ borderS })}
        />
        <Select
          label="Border width"
          options={hasOwnWidth ? [ownWidth, ...BORDER_WIDTHS] : BORDER_WIDTHS}
          value={look.borderW}
          onChange={borderW => setLook({ borderW })}
        />
      </Row>
      {[FIELD.TEXT, FIELD.COMBO, FIELD.LIST].includes(type) && (
        <>
          <Row label="Font">
            <Select options={FONTS} value={look.font} onChange={font => setLook({ font })} />
            <NumberField
              label="Font size"
              min={0}
              max={72}
              suffix="pt"
              value={look.size}
              onChange={size => setLook({ size })}
            />
            <span class="field-aside">0 fits the box</span>
          </Row>
          <Row label="Alignment">
            <Segmented
              options={ALIGNMENTS}
              value={look.align}
              onChange={align => setLook({ align })}
            />
          </Row>
        </>
      )}
      {(type === FIELD.CHECKBOX || type === FIELD.RADIO) && (
        <Row label="Check style">
          <Segmented
            options={CHECK_STYLES.map(({ char, label }) => [char, label] as const)}
            value={look.check || (type === FIELD.RADIO ? 'l' : '4')}
            onChange={check => setLook({ check })}
          />
        </Row>
      )}
      {type === FIELD.BUTTON && (
        <Row label="Label">
          <TextField value={look.caption} onChange={caption => setLook({ caption })} />
        </Row>
      )}
    </>
  )
}

/**
 * Text fields are sorted out first, then whatever is neither a radio button nor a check box goes
 * to the choices. Those two have nothing to edit here, so they only get a hint with their exported
 * value.
 */
export function OptionsTab(props: TabProps) {
  const { field, id } = props.widget
  if (field.type === FIELD.TEXT) return <TextOptions {...props} />
  if (field.type !== FIELD.RADIO && field.type !== FIELD.CHECKBOX)
    return <ChoiceOptions {...props} />
  // Without an exported value, a radio button shows its widget id and a check box shows "Yes".
  return (
    <Hint>
      {field.type === FIELD.RADIO
        ? `Each button in a group stands for one answer. Its value is its name in exported data: ${props.exported || id}.`
        : `Exported data gives the check box's value when it is checked: ${props.exported || 'Yes'}.`}
    </Hint>
  )
}

/**
 * The flags and the character limit depend on each other here: one box per character needs a
 * limit, so its check box stays disabled until there is one. Spelling and overflow are stored as
 * prohibitions, so their boxes are ticked while the flag is clear.
 */
function TextOptions(props: TabProps) {
  const { draft, edit } = props
  const { flags, maxLen } = draft
  const flag = flagBoxes(props)
  // Lets the starting text be typed as the field will take it: masked for a password, and in two
  // rows when several lines are allowed.
  const shape = { secret: !!(flags & FLAGS.PASSWORD), rows: flags & FLAGS.MULTILINE ? 2 : 1 }
  // Going back to 0 also clears the flag for one box per character, which would have no number of
  // boxes to draw. Both values go in one edit, so the draft never holds that flag without a limit.
  // Any other limit leaves the flags as they are.
  const setLimit = (maxLen: number) => edit({ maxLen, flags: maxLen ? flags : flags & ~FLAGS.COMB })
  return (
    <>
      <Row label="Starting text">
        <TextField {...shape} value={draft.value} onChange={value => edit({ value })} />
      </Row>
      <Row label="Value when cleared">
        <TextField
          placeholder="(empty)"
          value={draft.look.dv}
          onChange={dv => lookEditor(props)({ dv })}
        />
      </Row>
      <Row label="Most characters">
        <NumberField whole min={0} max={10_000} width={70} value={maxLen} onChange={setLimit} />
        <span class="field-aside">0 means no limit</span>
      </Row>
      <Row>
        <div class="radio-group">
          {flag('Several lines', FLAGS.MULTILINE)}
          {flag('Password (hide what is typed)', FLAGS.PASSWORD)}
          {flag('Check spelling', FLAGS.NOSPELL, { inverse: true })}
          {flag('Allow more text than fits', FLAGS.NOSCROLL, { inverse: true })}
          {flag(`One box per character (${maxLen || 'set Most characters'})`, FLAGS.COMB, {
            disabled: maxLen <= 0
          })}
        </div>
      </Row>
    </>
  )
}

/**
 * Serves both the combo and the list. They share the choices and the sorting, and differ in one
 * flag: a combo may accept a typed answer, a list may allow several choices.
 */
function ChoiceOptions(props: TabProps) {
  const { widget, draft, edit } = props
  const flag = flagBoxes(props)
  // Ticking the box sorts the lines right away, in the same edit as the flag. Clearing it removes
  // only the flag: the earlier order isn't kept, so the lines stay sorted. Lines typed later go
  // into the draft as they are, without being sorted here.
  const setSorted = (on: boolean) => {
    const choices = on ? sortChoices(draft.choices) : draft.choices
    edit({ flags: withFlag(draft.flags, FLAGS.SORT, on), choices })
  }
  return (
    <>
      <Row label="Choices">
        <TextField rows={6} value={draft.choices} onChange={choices => edit({ choices })} />
        <Hint>
          One choice per line, in the order they should appear. To export a different value, write
          it after a bar: <code>Large | L</code>
        </Hint>
      </Row>
      <Row>
        <div class="radio-group">
          {widget.field.type === FIELD.COMBO
            ? flag('People can type their own answer', FLAGS.EDIT)
            : flag('More than one can be chosen', FLAGS.MULTISELECT)}
          <CheckBox
            label="Sort the choices"
            value={!!(draft.flags & FLAGS.SORT)}
            onChange={setSorted}
          />
          {flag('Save the choice at once', FLAGS.COMMIT)}
        </div>
      </Row>
    </>
  )
}
