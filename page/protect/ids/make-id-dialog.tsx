// The dialog that makes a self-signed digital ID.
import { useState } from 'preact/hooks'
import { app } from '../../core/app'
import { FormDialog, Hint, Row, Select, TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import { plural } from '../../core/util'
import { makeDigitalId } from './id-files'

/**
 * Select takes pairs of value and label; the value is the number that ends up in the `years`
 * state.
 */
const YEARS = [1, 2, 3, 5, 10].map(years => [years, plural(years, 'year')] as const)
/**
 * LENGTH spells out the same number in words, so change the two together.
 */
const SHORTEST_PASSWORD = 6
const LENGTH = 'At least 6 characters'

export function MakeIdDialog({ close }: DialogProps<{ path: string; password: string }>) {
  const [typed, setTyped] = useState({
    name: app.settings.author,
    email: '',
    org: '',
    unit: '',
    country: 'US',
    password: '',
    again: ''
  })
  const [years, setYears] = useState(5)
  const [isMaking, setMaking] = useState(false)
  const { name, password, again } = typed
  // The name must be more than spaces, while the password is compared exactly as typed: six spaces
  // would pass, five letters would not. Email, organization, department and country are not
  // checked here.
  const isReady = name.trim() && password.length >= SHORTEST_PASSWORD && password === again
  // While isMaking is set the OK button is off, so a second press can't start another ID. A falsy
  // result leaves the dialog open with its fields as they were, ready for another try.
  const make = async () => {
    setMaking(true)
    const made = await makeDigitalId({ ...typed, years })
    if (made) close(made)
    else setMaking(false)
  }
  // Builds the row for one text field of the state. The update starts from the latest state
  // instead of the one this render saw, so quick successive changes don't undo each other. `more`
  // goes straight to TextField.
  const text = (key: keyof typeof typed, label: string, more?: object) => (
    <Row label={label}>
      <TextField
        value={typed[key]}
        onChange={value => setTyped(now => ({ ...now, [key]: value }))}
        {...more}
      />
    </Row>
  )
  return (
    <FormDialog
      title="Make a digital ID"
      icon="id-card"
      size="mid"
      ok={isMaking ? 'Making…' : 'Make it'}
      disabled={!isReady || isMaking}
      onOk={make}
      onClose={close}
    >
      <Hint>
        A digital ID you make yourself proves a file was not changed after you signed. People who
        receive it can choose to trust your ID; for wider trust, get an ID from a certificate
        authority and import it.
      </Hint>
      {text('name', 'Name')}
      {text('email', 'Email')}
      {text('org', 'Organization', { placeholder: 'Optional' })}
      {text('unit', 'Department', { placeholder: 'Optional' })}
      <Row label="Country code">
        <input
          type="text"
          size={3}
          maxLength={2}
          aria-label="Country code"
          value={typed.country}
          onInput={event => setTyped({ ...typed, country: event.currentTarget.value })}
        />
      </Row>
      <Row label="Good for">
        <Select value={years} options={YEARS} onChange={setYears} />
      </Row>
      {text('password', 'Password', {
        secret: true,
        placeholder: LENGTH,
        wrong: !!password && password.length < SHORTEST_PASSWORD && LENGTH
      })}
      {text('again', 'Again', {
        secret: true,
        wrong: !!again && again !== password && 'This is another password.'
      })}
    </FormDialog>
  )
}
