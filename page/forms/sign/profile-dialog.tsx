// The dialog "My details".
import { useState } from 'preact/hooks'
import { app } from '../../core/app'
import { FormDialog, Hint, Row, TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import { attempt } from '../../core/job'
import { type Profile, profile } from './profile'

/**
 * The dialog shows its rows in this order. The third entry is the number of text lines, given just
 * for the address.
 */
const DETAILS: [key: keyof Profile, label: string, rows?: number][] = [
  ['name', 'Name'],
  ['initials', 'Initials'],
  ['company', 'Company'],
  ['address', 'Address', 3],
  ['email', 'Email'],
  ['phone', 'Phone']
]

/** The detail that was asked for and is `missing` gets the focus. */
export function ProfileDialog({ missing, close }: DialogProps<true> & { missing?: keyof Profile }) {
  // Edits stay in this state until Save, so closing the dialog drops them.
  const [details, setDetails] = useState(profile)
  const save = async () => {
    // Stored before the dialog closes, so whoever waits for its answer finds the new details in
    // place. If storing fails, the dialog stays open with what was typed.
    await app.setToolProps('profile', details)
    // `true` tells the caller that the details were saved, unlike a plain close.
    close(true)
    app.toast('Saved. Put them on forms from Fill & Sign > My details.', 'ok')
  }
  return (
    <FormDialog
      title="My details"
      icon="contact"
      ok="Save"
      onOk={() => attempt(save)}
      onClose={close}
    >
      <Hint>
        Kept on this computer only. Fill & Sign puts any of them on a form with one click.
      </Hint>
      {DETAILS.map(([key, label, rows]) => (
        <Row key={key} label={label}>
          <TextField
            rows={rows}
            focus={key === missing}
            value={details[key]}
            onChange={text => setDetails(now => ({ ...now, [key]: text }))}
          />
        </Row>
      ))}
    </FormDialog>
  )
}
