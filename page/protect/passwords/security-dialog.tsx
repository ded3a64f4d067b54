// The dialog that asks for a document's passwords and restrictions.
import { useState } from 'preact/hooks'
import { isTooLong, TOO_LONG } from '../../../common/permissions'
import { CheckBox } from '../../core/controls'
import { FormDialog, Hint, Row, Select, TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import { SavedChoices, type SavedChoicesWords } from '../saved-choices'
import {
  passwordStrength,
  permissionsOf,
  type SecurityChoice,
  type SecurityPreset
} from './choices'
import './security-dialog.css'

/**
 * The print, changes and copy values count for nothing until `limit` is on: permissionsOf returns
 * ALL_PERMS without looking at them.
 */
const FIRST: SecurityPreset = {
  openOn: true,
  limit: false,
  print: 'high',
  changes: 'fill',
  copy: false
}

/**
 * The promise about passwords holds because SavedChoices is handed only `setup`; what is typed
 * lives in separate state.
 */
const SETUPS: SavedChoicesWords = {
  label: 'Saved setups',
  use: 'Use a saved setup…',
  none: 'None saved yet',
  save: 'Save this setup…',
  question: ['Save security setup', 'Name for this setup (passwords are never saved):', 'Clients']
}

/**
 * The first item of each pair goes into the setup and picks the bits in permissionsOf, so it has
 * to be a key of PRINT_BITS.
 */
const PRINTING = [
  ['none', 'Not allowed'],
  ['low', 'Low quality only'],
  ['high', 'Allowed']
] as const

const CHANGES = [
  ['none', 'None'],
  ['fill', 'Filling in forms and signing'],
  ['comment', 'Commenting, filling in and signing'],
  ['most', 'Anything except taking pages out']
] as const

/**
 * Indexed by the score from passwordStrength, 0 to 5, so there must be six words, weakest first.
 */
const STRENGTHS = ['Very weak', 'Weak', 'Fair', 'Good', 'Strong', 'Very strong']

interface Typed {
  password: string
  again: string
}

/**
 * Both password groups start from this one object. Edits replace it with a new pair and must not
 * mutate it.
 */
const NOTHING_TYPED: Typed = { password: '', again: '' }

/**
 * Two empty fields match each other, so emptiness has to be ruled out separately.
 */
const isUsable = ({ password, again }: Typed) =>
  password !== '' && password === again && !isTooLong(password)

/**
 * Closes with a SecurityChoice, which addPassword then applies; nothing here touches the document.
 */
export function SecurityDialog({ close }: DialogProps<SecurityChoice>) {
  const [setup, setSetup] = useState(FIRST)
  const [user, setUser] = useState(NOTHING_TYPED)
  const [owner, setOwner] = useState(NOTHING_TYPED)
  // Merges into the setup of the current render. Changes that belong together must go in one call,
  // because a second call before the next render would start from the same old setup and drop the
  // first.
  const set = (change: Partial<SecurityPreset>) => setSetup({ ...setup, ...change })
  const { openOn, limit } = setup
  // Compared only when both groups are on, and not while the fields are empty, or the hint would
  // show before anything was typed.
  const isSame = openOn && limit && owner.password !== '' && owner.password === user.password
  // At least one group must be on, and each group that is on needs a usable password. With only
  // `openOn` set, whatever stands in the permissions fields is ignored.
  const isReady =
    (openOn || limit) && (!openOn || isUsable(user)) && (!limit || isUsable(owner)) && !isSame
  // Text typed into a group that was switched off again stays in its state, so it is left out
  // here. With `limit` off the answer has owner "" and all permissions.
  const answer = () =>
    close({
      user: openOn ? user.password : '',
      owner: limit ? owner.password : '',
      perms: permissionsOf(setup)
    })
  return (
    <FormDialog
      title="Protect with a password"
      icon="lock"
      size="mid"
      disabled={!isReady}
      onOk={answer}
      onClose={close}
    >
      <SavedChoices setting="securityPresets" words={SETUPS} current={setup} onUse={set} />
      <h3>
        <CheckBox
          label="Require a password to open the file"
          value={openOn}
          onChange={openOn => set({ openOn })}
        />
      </h3>
      <PasswordRows label="Password" typed={user} onChange={setUser} disabled={!openOn} focus />
      <h3>
        <CheckBox
          label="Limit printing, copying and changes"
          value={limit}
          onChange={limit => set({ limit })}
        />
      </h3>
      <PasswordRows
        label="Permissions password"
        typed={owner}
        onChange={setOwner}
        disabled={!limit}
      />
      {isSame && <Hint wrong>Use a different password from the one that opens the file.</Hint>}
      <Row label="Printing">
        <Select
          value={setup.print}
          options={PRINTING}
          disabled={!limit}
          onChange={print => set({ print })}
        />
      </Row>
      <Row label="Changes">
        <Select
          value={setup.changes}
          options={CHANGES}
          disabled={!limit}
          onChange={changes => set({ changes })}
        />
      </Row>
      <Row>
        <CheckBox
          label="Allow copying text and pictures"
          value={setup.copy}
          disabled={!limit}
          onChange={copy => set({ copy })}
        />
      </Row>
      <Hint>
        Vellumora uses AES-256, the strongest PDF encryption. If you forget the password, the file
        cannot be opened, so keep it somewhere safe. Restrictions are honored by well-behaved PDF
        programs but are not a guarantee.
      </Hint>
      {setup.limit && (
        <Hint>
          Once the file is closed, only the permissions password can take its security off again.
        </Hint>
      )}
    </FormDialog>
  )
}

/**
 * The parent owns the typed pair. Each edit hands back both fields, so that neither is lost.
 */
interface PasswordRowsProps {
  label: string
  typed: Typed
  onChange: (typed: Typed) => void
  disabled: boolean
  focus?: boolean
}

/**
 * The rows serve both groups. 'abcdefgh' scores 1 and is weak, 'Abcdefgh' scores 2 and is fair,
 * 'Abcdefg1' scores 3 and is good.
 */
function PasswordRows({ label, typed, onChange, disabled, focus }: PasswordRowsProps) {
  const { password, again } = typed
  const strength = passwordStrength(password)
  // Six scores share three tones: 0 and 1 are weak, 2 is fair, 3 to 5 are good.
  const tone = strength < 2 ? 'weak' : strength === 2 ? 'fair' : 'good'
  // A group that is off shows no errors, since its text will not be used.
  const tooLong = !disabled && isTooLong(password)
  // True as soon as the first field is filled and the second still empty, which marks the second
  // as wrong; the word 'Differs' waits until something is typed there.
  const differs = !disabled && again !== password
  return (
    <>
      <Row label={label}>
        <TextField
          secret
          value={password}
          wrong={tooLong}
          disabled={disabled}
          focus={focus}
          onChange={password => onChange({ password, again })}
        />
        <output class={`password-strength ${tone}`}>
          {password && !disabled && STRENGTHS[strength]}
        </output>
      </Row>
      <Row label="Type it again">
        <TextField
          secret
          label={`${label}: type it again`}
          value={again}
          wrong={differs}
          disabled={disabled}
          onChange={again => onChange({ password, again })}
        />
        <output class="password-strength weak">{again && differs && 'Differs'}</output>
      </Row>
      {tooLong && <Hint wrong>{TOO_LONG}</Hint>}
    </>
  )
}
