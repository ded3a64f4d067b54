// Rows of the Options page that show one setting and save it.
import type { ComponentChildren } from 'preact'
import { app, type Settings } from '../../core/app'
import { CheckBox } from '../../core/controls'
import { Row, Select } from '../../core/controls/form'
import { attempt } from '../../core/job'

export const save = (patch: Partial<Settings>) => attempt(() => app.saveSettings(patch))

/** The settings that hold such a value. */
type KeyOf<Value> = {
  [Key in keyof Settings]-?: Settings[Key] extends Value ? Key : never
}[keyof Settings]

interface TickProps {
  of: KeyOf<boolean>
  label: string
}

export function Tick({ of, label }: TickProps) {
  return <CheckBox label={label} value={app.settings[of]} onChange={on => save({ [of]: on })} />
}

interface ChoiceProps<Key extends KeyOf<string | number>> {
  of: Key
  label: string
  options: readonly (readonly [value: NonNullable<Settings[Key]>, label: string])[]
  /** What stands behind the list. */
  children?: ComponentChildren
}

export function Choice<Key extends KeyOf<string | number>>(props: ChoiceProps<Key>) {
  const { of, label, options, children } = props
  return (
    <Row label={label}>
      <Select
        value={app.settings[of] as NonNullable<Settings[Key]> & (string | number)}
        options={options as readonly (readonly [string | number, string])[]}
        onChange={value => save({ [of]: value })}
      />
      {children}
    </Row>
  )
}

interface SectionProps {
  title: string
  /** The search finds the section by these, too. */
  words?: string
  children: ComponentChildren
}

export function Section({ title, words, children }: SectionProps) {
  return (
    <section class="form" data-words={words}>
      <h2>{title}</h2>
      {children}
    </section>
  )
}
