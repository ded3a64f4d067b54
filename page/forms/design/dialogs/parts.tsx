// What the dialogs for designing a form share.
import { useEffect, useState } from 'preact/hooks'
import { app } from '../../../core/app'
import { CheckBox } from '../../../core/controls'
import { Hint, Row, Select } from '../../../core/controls/form'
import './dialogs.css'

/** What a dialog needs before it can show. When that fails, the user is told and the dialog closes. */
export function useRead<Value>(read: () => Promise<Value>, close: () => void): Value | undefined {
  const [value, setValue] = useState<Value>()
  useEffect(() => {
    read().then(setValue, failure => {
      app.error(failure)
      close()
    })
  }, [])
  return value
}

interface SelectRowProps<Value> {
  label: string
  value: Value
  options: readonly (readonly [Value, string])[]
  onChange: (value: Value) => void
}

export function SelectRow<Value extends string | number>(props: SelectRowProps<Value>) {
  return (
    <Row label={props.label}>
      <Select {...props} />
    </Row>
  )
}

interface NameListProps {
  names: string[]
  chosen: string[]
  onChange: (chosen: string[]) => void
}

/** Fields to tick. A chosen name that no field has shows too, so that it can be taken out. */
export function NameList({ names, chosen, onChange }: NameListProps) {
  const [all] = useState(() => [...new Set([...names, ...chosen])])
  if (!all.length) return <Hint>This form has no other fields.</Hint>
  return (
    <div class="field-names" translate={false}>
      {all.map(name => (
        <CheckBox
          key={name}
          label={name}
          value={chosen.includes(name)}
          onChange={on => onChange(on ? [...chosen, name] : chosen.filter(one => one !== name))}
        />
      ))}
    </div>
  )
}
