// What dialogs that ask for options are laid out with, so that they all look and behave alike. Not in
// the kit's index: it loads with the first such dialog.
import type { ComponentChildren } from 'preact'
import { useId, useRef } from 'preact/hooks'
import { basename, type LengthUnit, UNIT_PT } from '../util'
import { Button } from './button'
import { NumberField, openByKey, RowLabel, useFieldName } from './fields'
import { Modal, type ModalProps } from './modal'
import './form.css'

interface FormDialogProps extends Omit<ModalProps, 'footer'> {
  /** The main button's label. */
  ok?: string
  /** The other button's label. */
  cancel?: string
  /** The main button, or Enter in a field. */
  onOk: () => unknown
  /** Enter in a field, where that does something else than the main button. */
  onEnter?: () => unknown
  disabled?: boolean
  danger?: boolean
  /** Buttons or a remark at the footer's left end. */
  extra?: ComponentChildren
}

/** A dialog of rows, with Cancel and a main button. */
export function FormDialog(props: FormDialogProps) {
  const { ok = 'OK', cancel = 'Cancel', onOk, disabled, danger, extra, children, ...modal } = props
  // Enter commits a number field first, which draws the dialog anew.
  const latest = useRef(props)
  latest.current = props
  const enter = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.isComposing || event.defaultPrevented) return
    // An open list keeps its keys to itself.
    if (!(event.target as Element).matches('input, select')) return
    event.preventDefault()
    if (latest.current.onEnter) latest.current.onEnter()
    else if (!latest.current.disabled) latest.current.onOk()
  }
  return (
    <Modal
      {...modal}
      footer={
        <>
          {extra && <span class="form-extra">{extra}</span>}
          <Button label={cancel} onClick={modal.onClose} />
          <Button label={ok} kind={danger ? 'danger' : 'main'} disabled={disabled} onClick={onOk} />
        </>
      }
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it hears the keys of its fields */}
      <div class="form" onKeyDown={enter}>
        {children}
      </div>
    </Modal>
  )
}

/**
 * A label and its controls, inside an element of the class "form". The labels of all rows line up. A field
 * without a label of its own has the row's; further ones in the same row need their own.
 */
export function Row({ label, children }: { label?: string; children: ComponentChildren }) {
  const id = useId()
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't share its parent's columns
    <div class="form-row" role="group" aria-labelledby={id}>
      <span id={id}>{label}</span>
      <div>
        <RowLabel.Provider value={label}>{children}</RowLabel.Provider>
      </div>
    </div>
  )
}

/** A line of explanation, or of what is wrong with the input. */
export function Hint({ wrong, children }: { wrong?: boolean; children: ComponentChildren }) {
  return (
    <p class={wrong ? 'form-hint form-wrong' : 'form-hint'} role={wrong ? 'alert' : undefined}>
      {children}
    </p>
  )
}

/** The files that were chosen for a job. */
export function FileList({ label, paths }: { label: string; paths: string[] }) {
  return (
    <ul class="form-files" aria-label={label}>
      {paths.map(path => (
        <li key={path} data-tip={path} translate={false}>
          {basename(path)}
        </li>
      ))}
      {!paths.length && <li class="form-hint">No files yet.</li>}
    </ul>
  )
}

interface FieldProps<Value> {
  value: Value
  onChange: (value: Value) => void
  /** Names the field for screen readers, unless its row's label does. */
  label?: string
  disabled?: boolean
}

interface ChoiceProps<Value> extends FieldProps<Value> {
  options: readonly (readonly [value: Value, label: string])[]
  /** Whether the label of a value is a name, which no translation touches. */
  isName?: (value: Value) => boolean
  /** What is chosen is carried out, and the list goes back to what it was. */
  acts?: boolean
}

export function Select<Value extends string | number>(props: ChoiceProps<Value>) {
  const { value, options, onChange, disabled, isName, acts } = props
  const name = useFieldName(props.label)
  return (
    <select
      value={String(value)}
      aria-label={name}
      disabled={disabled}
      onKeyDown={acts ? openByKey : undefined}
      onChange={event => {
        const [chosen] = options[event.currentTarget.selectedIndex]!
        if (acts) event.currentTarget.value = String(value)
        onChange(chosen)
      }}
    >
      {options.map(([option, text]) => (
        <option key={option} value={String(option)} translate={!isName?.(option)}>
          {text}
        </option>
      ))}
    </select>
  )
}

interface TextFieldProps extends FieldProps<string> {
  placeholder?: string
  /** The tooltip. */
  title?: string
  /** Why the text can't be used as it stands; true when the dialog says so elsewhere. */
  wrong?: boolean | string
  /** More than one makes it a text area. */
  rows?: number
  /** A password: it shows as dots. */
  secret?: boolean
  /** Texts that the field offers. */
  suggestions?: string[]
  /** Takes the focus when its dialog opens. */
  focus?: boolean
}

export function TextField(props: TextFieldProps) {
  const { value, onChange, disabled, placeholder, title, wrong, rows = 1 } = props
  const { secret, suggestions, focus } = props
  const name = useFieldName(props.label)
  const listId = useId()
  const reasonId = useId()
  const shared = {
    class: 'text-field',
    value,
    placeholder,
    title,
    disabled,
    'aria-label': name,
    'aria-invalid': !!wrong,
    'aria-describedby': typeof wrong === 'string' ? reasonId : undefined,
    'data-focus': focus || undefined,
    onInput: (event: { currentTarget: { value: string } }) => onChange(event.currentTarget.value)
  }
  return (
    <>
      {rows > 1 ? (
        <textarea rows={rows} {...shared} />
      ) : secret ? (
        <input type="password" autocomplete="off" {...shared} />
      ) : (
        <input type="text" list={suggestions && listId} {...shared} />
      )}
      {typeof wrong === 'string' && (
        <span class="field-wrong" role="alert" id={reasonId}>
          {wrong}
        </span>
      )}
      {suggestions && (
        <datalist id={listId}>
          {suggestions.map(text => (
            <option key={text} value={text} />
          ))}
        </datalist>
      )}
    </>
  )
}

interface SliderProps extends FieldProps<number> {
  min: number
  max: number
  step?: number
  /** Stands behind the number: "%". */
  suffix?: string
}

export function Slider({ value, onChange, label, suffix = '', ...range }: SliderProps) {
  const name = useFieldName(label)
  return (
    <span class="slider">
      <input
        type="range"
        {...range}
        value={value}
        aria-label={name}
        onInput={event => onChange(event.currentTarget.valueAsNumber)}
      />
      <output>
        {value}
        {suffix}
      </output>
    </span>
  )
}

interface LengthFieldProps extends FieldProps<number> {
  unit: LengthUnit
  /** How many are shown; 2 unless given. */
  decimals?: number
  /** In the unit. */
  step?: number
  min?: number
  max?: number
}

const LENGTH_STEPS: Record<LengthUnit, number> = { in: 0.05, mm: 1, cm: 0.1, pt: 1 }

/** A length that is typed in the user's unit; its value and limits are in points. */
export function LengthField(props: LengthFieldProps) {
  const { value, onChange, unit, min, max, step, decimals = 2, ...field } = props
  // Sixteenths of an inch need four decimals.
  const precision = unit === 'in' && step && !Number.isInteger(step * 100) ? 10_000 : 10 ** decimals
  const inUnit = (points: number) => Math.round((points / UNIT_PT[unit]) * precision) / precision
  return (
    <NumberField
      {...field}
      value={inUnit(value)}
      min={min === undefined ? min : inUnit(min)}
      max={max === undefined ? max : inUnit(max)}
      step={step ?? LENGTH_STEPS[unit]}
      width={76}
      suffix={unit}
      // What is shown is rounded: only a real edit changes the length.
      onChange={typed => typed !== inUnit(value) && onChange(typed * UNIT_PT[unit])}
    />
  )
}
