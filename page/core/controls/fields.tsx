// Choices and fields of dialogs and panes.
import { createContext } from 'preact'
import { useContext, useLayoutEffect, useRef, useState } from 'preact/hooks'
import './fields.css'

/** The label of the row in which a field stands. */
export const RowLabel = createContext<string | undefined>(undefined)

/** What screen readers call a field: its own label, or else that of its row. */
export function useFieldName(label?: string): string | undefined {
  const rowLabel = useContext(RowLabel)
  return label ?? rowLabel
}

/**
 * For a list that carries out what is chosen in it. Arrow keys and letters would choose at once, one
 * thing after the other; they open the list instead, and Enter chooses.
 */
export function openByKey(event: KeyboardEvent & { currentTarget: HTMLSelectElement }): void {
  const { key, ctrlKey, altKey, metaKey, currentTarget: list } = event
  const chooses = key.length === 1 || /^(Arrow|Page|Home|End)/.test(key)
  if (!chooses || ctrlKey || altKey || metaKey) return
  event.preventDefault()
  list.showPicker()
}

interface SegmentedProps<V extends string | number> {
  value: V
  options: readonly (readonly [value: V, label: string])[]
  onChange: (value: V) => void
  /** Names the choice for screen readers, unless its row's label does. */
  label?: string
  disabled?: boolean
}

/** One button for each option; the chosen one is marked. */
export function Segmented<V extends string | number>(props: SegmentedProps<V>) {
  const { value, options, onChange, disabled } = props
  const name = useFieldName(props.label)
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out as a row of buttons
    <div class="segmented" role="group" aria-label={name}>
      {options.map(([option, text]) => (
        <button
          key={option}
          type="button"
          class={option === value ? 'on' : ''}
          aria-pressed={option === value}
          disabled={disabled}
          onClick={() => onChange(option)}
        >
          {text}
        </button>
      ))}
    </div>
  )
}

interface CheckBoxProps {
  label: string
  value: boolean
  onChange: (value: boolean) => void
  disabled?: boolean
}

export function CheckBox({ label, value, onChange, disabled }: CheckBoxProps) {
  return (
    <label class={disabled ? 'check-box check-box-off' : 'check-box'}>
      <input
        type="checkbox"
        checked={value}
        disabled={disabled}
        onChange={event => onChange(event.currentTarget.checked)}
      />
      {label}
    </label>
  )
}

interface NumberFieldProps {
  value: number
  onChange: (value: number) => void
  min?: number
  max?: number
  step?: number
  /** Fractions are rounded: for counts and page numbers. */
  whole?: boolean
  /** Pixels; 60 unless given. */
  width?: number
  suffix?: string
  /** Names the field for screen readers, unless its row's label does. */
  label?: string
  title?: string
  disabled?: boolean
}

/** The number that a typed text gives, within its limits; null for text that is none. */
export function readNumber(text: string, min = -Infinity, max = Infinity): number | null {
  const number = Number.parseFloat(text)
  return Number.isNaN(number) ? null : Math.min(max, Math.max(min, number))
}

/** What a field says about a number beyond its limits. */
function limitsText(min?: number, max?: number): string {
  if (min === undefined) return max === undefined ? 'A number' : `At most ${max}`
  return max === undefined ? `At least ${min}` : `${min} to ${max}`
}

/**
 * A number as people type it, in the way in which the browser's fields write it: "1,5" is 1.5, but "1,000" a thousand.
 * Points alone part thousands only where there are several: the program itself writes a fraction behind a point.
 */
export function plainNumber(text: string): string {
  const typed = text.trim()
  if (/^[^\d.,]*[1-9]\d{0,2}(,\d{3})+(\.\d*)?[^\d.,]*$/.test(typed))
    return typed.replaceAll(',', '')
  const hasPoints = /^[^\d.,]*[1-9]\d{0,2}((\.\d{3})+,\d*|(\.\d{3}){2,})[^\d.,]*$/.test(typed)
  return (hasPoints ? typed.replaceAll('.', '') : typed).replace(',', '.')
}

/** What was typed into a number field up to its last comma or point, of which it can show only one. */
const typedBefore = new WeakMap<EventTarget, string>()

/** The arrow keys, the field's buttons, Undo and what is pasted put another number there. */
function forgetTyped(event: Event): void {
  const { inputType = 'other', data } = event as Partial<InputEvent>
  if (/^(other|history)/.test(inputType) || data?.includes('.'))
    typedBefore.delete(event.currentTarget!)
}

/** What stands in the field, with the commas and points as they were typed. */
function typedText(field: HTMLInputElement): string {
  const [whole = '', fraction] = field.value.split('.')
  if (fraction === undefined) return whole
  const typed = typedBefore.get(field) ?? '.'
  const isSame = typed.replace(/[.,]/g, '') === whole
  return (isSame ? typed : whole + typed.at(-1)) + fraction
}

/** The number in a field that listens with `takeComma`; "" for none. */
export const typedNumber = (field: HTMLInputElement): string => plainNumber(typedText(field))

/**
 * For number fields that take fractions: the browser drops a comma, unless it runs in a language that writes one, and
 * 1,5 would become 15. It also drops a second point.
 */
export function takeComma(event: InputEvent & { currentTarget: HTMLInputElement }): void {
  const { data, inputType, currentTarget: field } = event
  const isPasted = inputType === 'insertFromPaste' && data?.includes(',')
  if (!isPasted && data !== ',' && data !== '.') return
  event.preventDefault()
  const insert = (text: string) => document.execCommand('insertText', false, text)
  if (isPasted) {
    insert(plainNumber(data!))
    return
  }
  // What is selected goes.
  const before = String(getSelection()) ? '' : typedText(field)
  if (!/[.,]/.test(before)) insert('.')
  else if (typedBefore.has(field) && /^[-+]?[1-9]\d{0,2}([.,]\d{3})+$/.test(before)) {
    // The one before it has parted thousands.
    field.select()
    insert(`${before.replace(/[.,]/g, '')}.`)
  } else return
  typedBefore.set(field, before + data)
  field.addEventListener('input', forgetTyped, true)
}

export function NumberField(props: NumberFieldProps) {
  const { value, onChange, min, max, step = 1, width = 60, suffix, title, disabled } = props
  const name = useFieldName(props.label)
  const [text, setText] = useState(String(value))
  // The browser reports an edit that Enter has finished once more, on Enter or on leaving the box.
  const entered = useRef<string | null>(null)
  const isTyping = useRef(false)
  // At once: a number that changes with the field before it must show before the focus comes here and selects
  // it. What somebody is typing stays.
  useLayoutEffect(() => {
    if (!isTyping.current) setText(String(value))
  }, [value])

  const numberOf = (typed: string) => {
    const read = readNumber(typed, min, max)
    return props.whole && read !== null ? Math.round(read) : read
  }
  const field = useRef<HTMLInputElement>(null)
  const typed = isTyping.current && field.current ? typedNumber(field.current) : text
  const isWrong = typed !== '' && numberOf(typed) !== Number(typed)
  const finish = (typed: string) => {
    const number = numberOf(typed)
    isTyping.current = false
    typedBefore.delete(field.current!)
    setText(String(number ?? value))
    if (number !== null) onChange(number)
  }
  return (
    <span class="number-field">
      <input
        ref={field}
        type="number"
        value={text}
        min={min}
        max={max}
        step={step}
        style={{ width: `${width}px` }}
        aria-label={name}
        aria-invalid={isWrong}
        title={title}
        disabled={disabled}
        onBeforeInput={props.whole ? undefined : takeComma}
        onInput={event => {
          entered.current = null
          isTyping.current = true
          setText(event.currentTarget.value)
        }}
        onChange={event => {
          if (entered.current === null) finish(typedNumber(event.currentTarget))
          entered.current = null
        }}
        onBlur={({ currentTarget }) => {
          // Whoever types the old number again makes no change for the browser. The window may lose the focus, too.
          if (isTyping.current && document.activeElement !== currentTarget)
            finish(typedNumber(currentTarget))
        }}
        onKeyDown={event => {
          if (event.key !== 'Enter') return
          const typed = typedNumber(event.currentTarget)
          // The dialog doesn't go on with a number that nobody typed.
          if (numberOf(typed) !== Number(typed || Number.NaN)) event.preventDefault()
          finish(typed)
          entered.current = event.currentTarget.value
        }}
      />
      {suffix && <span class="number-field-suffix">{suffix}</span>}
      {isWrong && (
        <span class="field-wrong" role="alert">
          {limitsText(min, max)}
        </span>
      )}
    </span>
  )
}
