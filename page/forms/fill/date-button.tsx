// The calendar beside a date field. The field itself stays text, in its own pattern.
import { useRef } from 'preact/hooks'
import { fmtDate, parseDate } from '../../../common/forms/dates'
import { Icon } from '../../core/controls'
import { setTyped } from './editing'
import type { EditorProps } from './field-text'

type Props = Pick<EditorProps, 'edit' | 'value'> & { pattern: string }

export function DateButton({ edit, value, pattern }: Props) {
  const picker = useRef<HTMLInputElement>(null)
  const date = parseDate(String(edit.typed ?? value), pattern)
  return (
    <>
      <button
        type="button"
        class="field-calendar"
        tabIndex={-1}
        aria-label="Choose a date"
        data-tip="Choose a date"
        onClick={() => picker.current?.showPicker()}
      >
        <Icon name="calendar-days" />
      </button>
      <input
        ref={picker}
        type="date"
        class="field-picker"
        tabIndex={-1}
        aria-label="Calendar"
        value={date ? fmtDate(date, 'yyyy-mm-dd').padStart(10, '0') : ''}
        onChange={({ currentTarget }) => {
          const picked = parseDate(currentTarget.value)
          // The calendar also reports each month that is leafed through, so it doesn't commit.
          setTyped(edit, picked ? fmtDate(picked, pattern) : '')
        }}
      />
    </>
  )
}
