// The dialog "Sign with a certificate": the digital ID, and all that the signature will say and show.
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks'
import type { FieldAnswer } from '../../../common/forms/form-types'
import type { FieldWidget } from '../../../engine/types'
import { app } from '../../core/app'
import { Button, CheckBox } from '../../core/controls'
import { FormDialog, Hint, Row, Select, TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { codeOf, sentenceOf } from '../../core/errors'
import { attempt } from '../../core/job'
import { plural } from '../../core/util'
import { isWrongPassword } from '../ids/pkcs12'
import { signaturePicture } from './box-preview'
import { IdSelect, useIdChoice } from './id-choice'
import { LookRows } from './look-rows'
import { lockableFields, type SignRequest } from './sign-request'
import './sign-dialog.css'

/**
 * Suggestions for a text field, so the signer can also type something else.
 */
const SIGN_REASONS = [
  'I am the author of this document',
  'I approve this document',
  'I have reviewed this document',
  'I agree to the terms of this document',
  'I attest to the accuracy of this document'
]

/**
 * The number goes into the request as it is, except 0, which `requestFor` turns into undefined.
 */
const CERTIFY = [
  [0, 'No, just sign'],
  [2, 'Certify: allow only filling in and signing'],
  [3, 'Certify: also allow comments'],
  [1, 'Certify: allow no changes']
] as const

/**
 * These serve as the defaults and as the type of what is kept. `requestFor` writes the same seven
 * keys by hand, so a new one has to be added there as well or it won't be remembered.
 */
const REMEMBERED = {
  reason: 'I approve this document',
  location: '',
  contact: '',
  show: { name: true, date: true, reason: true, location: false },
  pic: '',
  logo: '',
  tsa: ''
}

/** These go online, replace a file or restrict others, so they are chosen anew each time. */
const THIS_TIME = {
  invisible: false,
  stamps: false,
  ltv: false,
  certify: 0 as (typeof CERTIFY)[number][0],
  lockFields: false,
  /** The names of the fields that stay open. */
  spared: [] as string[],
  overwrite: false
}

type Choices = typeof REMEMBERED & typeof THIS_TIME
/**
 * The choices whose value has a given type. `Keys<boolean>` gives `invisible`, `stamps`, `ltv`,
 * `lockFields` and `overwrite`, so `tick` can't be handed a text choice, nor `text` a tick.
 */
type Keys<Value> = {
  [Key in keyof Choices]: Choices[Key] extends Value ? Key : never
}[keyof Choices]

const SERVER = /^https?:\/\/\S+$/i
const NO_SERVER =
  'Type the address of the time-stamp server, such as https://… (your workplace or certificate provider gives it).'

interface SignDialogProps extends DialogProps<SignRequest> {
  doc: Doc
  /** The empty signature field that was clicked. */
  widget?: FieldWidget
  /** How many fields signing that one makes read-only. */
  locks?: number
}

/**
 * Collects the choices and closes with a finished `SignRequest`; the signing itself is up to
 * whoever opened the dialog. The ID is opened here, so that a wrong password can be corrected
 * without losing the other entries.
 */
export function SignDialog({ doc, widget, locks = 0, close }: SignDialogProps) {
  const ids = useIdChoice()
  const { chosen } = ids
  // `THIS_TIME` is spread last, so its values win over anything stored under the same names. The
  // function form reads the settings just once, on the first render.
  const [choices, setChoices] = useState<Choices>(() => ({
    ...app.toolProps('sign-digital', REMEMBERED),
    ...THIS_TIME
  }))
  const [fields, setFields] = useState<FieldAnswer[]>()
  const [isOpening, setOpening] = useState(false)
  const [problem, setProblem] = useState<unknown>()
  const secret = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const read = async () => setFields(await lockableFields(doc))
    // Fields that were read are kept. If reading failed, an empty list takes their place, because
    // the dialog renders nothing while `fields` is undefined; it then opens without the choice to
    // lock fields.
    void attempt(read).then(() => setFields(known => known ?? []))
  }, [])
  // The password field exists only for an ID from a file. With a Windows certificate, or no ID at
  // all, `secret` is empty and nothing happens.
  const focusPassword = () => {
    const field = secret.current?.querySelector('input')
    field?.focus()
    field?.select()
  }
  // The buttons that bring the first ID go away with the focus on them.
  useLayoutEffect(focusPassword, [!chosen])

  // Merges into the newest state rather than the one of this render, so two patches in a row both
  // count.
  const set = (patch: Partial<Choices>) => setChoices(now => ({ ...now, ...patch }))
  const sign = async () => {
    setOpening(true)
    // Takes the old message off the page. Once the dialog has redrawn without it, the next failure
    // mounts a new `Problem`, which scrolls into view again.
    setProblem(undefined)
    try {
      // Neither assertion can fail: the main button is disabled without an ID, and the dialog
      // isn't shown before `fields` is set. Failures to open the ID, to check the server, to read
      // the picture or to store the choices all end in the catch below.
      close(await requestFor(await chosen!.open(ids.password), choices, fields!))
    } catch (failure) {
      setProblem(failure)
      // Done on failure only. After a success the button stays disabled, so a second press can't
      // send another request while the dialog goes away.
      setOpening(false)
      // The text is selected too, so typing replaces the wrong password. Other failures leave the
      // focus where it is.
      if (isWrongPassword(failure)) focusPassword()
    }
  }
  // `more` is spread last, so a caller can add to the field's properties or override them.
  const text = (key: Keys<string>, label: string, more: object) => (
    <Row label={label}>
      <TextField value={choices[key]} onChange={typed => set({ [key]: typed })} {...more} />
    </Row>
  )
  const tick = (key: Keys<boolean>, label: string) => (
    <CheckBox label={label} value={choices[key]} onChange={on => set({ [key]: on })} />
  )

  // Has to stay below the hooks, which must run in the same order on every render. Waiting for
  // both lists keeps rows from jumping in after the dialog is up.
  if (!ids.isListed || !fields) return null
  // A clicked field already has its place and an invisible signature needs none, so in both cases
  // no placing step follows.
  const next = widget || choices.invisible ? 'Sign' : 'Next: place it'
  return (
    <FormDialog
      title="Sign with a certificate"
      icon="file-key"
      size="mid"
      ok={isOpening ? 'Opening…' : next}
      disabled={!chosen || isOpening}
      onOk={sign}
      onClose={close}
    >
      {!chosen ? (
        <>
          <p>
            You need a <b>digital ID</b> (a certificate) to sign this way. You can make your own in
            a moment, or import one your workplace or a certificate authority gave you.
          </p>
          <div class="sign-buttons">
            <Button label="Make a digital ID…" focus onClick={ids.make} />
            <Button label="Import a .pfx or .p12 file…" onClick={ids.importFile} />
          </div>
        </>
      ) : (
        <>
          <Row label="Digital ID">
            <IdSelect ids={ids} />
            <Button label="New…" onClick={ids.make} />
            <Button label="Import…" onClick={ids.importFile} />
          </Row>
          <Row label={chosen.inWindows ? '' : 'Password'}>
            {chosen.inWindows ? (
              <Hint>
                Windows makes this signature. If the certificate is on a smart card or token,
                Windows asks for its PIN in its own window.
              </Hint>
            ) : (
              <div class="sign-password" ref={secret}>
                <TextField
                  label="Password"
                  secret
                  focus
                  value={ids.password}
                  onChange={ids.setPassword}
                />
              </div>
            )}
            {!!problem && <Problem text={sentenceOf(problem)} />}
          </Row>
          {text('reason', 'Reason', { suggestions: SIGN_REASONS })}
          {text('location', 'Location', { placeholder: 'Optional, such as a city' })}
          {text('contact', 'Contact', { placeholder: 'Optional email or phone' })}
          <Row>
            <div class="sign-ticks">
              {!widget && tick('invisible', 'Invisible signature (no box on the page)')}
              {tick(
                'stamps',
                'Add a trusted time from a time-stamp server (goes online when you sign)'
              )}
              {choices.stamps && (
                <div class="form sign-nested">
                  {text('tsa', 'Server', {
                    placeholder: 'https://… from your workplace or certificate provider',
                    wrong: codeOf(problem) === 'no-server' && !SERVER.test(choices.tsa.trim())
                  })}
                </div>
              )}
              {tick(
                'ltv',
                'Add long-term validation, so the signature can be checked for years (goes online)'
              )}
            </div>
          </Row>
          {!choices.invisible && (
            <LookRows
              look={choices}
              who={ids.who || 'the name in your digital ID'}
              onChange={set}
            />
          )}
          {!doc.info?.signatureCount && (
            <Row label="Certify">
              <Select
                value={choices.certify}
                options={CERTIFY}
                onChange={certify => set({ certify })}
              />
            </Row>
          )}
          {(fields.length > 0 || doc.path) && (
            <Row>
              <div class="sign-ticks">
                {fields.length > 0 &&
                  tick(
                    'lockFields',
                    'Lock the form fields, so nobody can change the answers after I sign'
                  )}
                {choices.lockFields && fields.length > 1 && (
                  <FieldList
                    fields={fields}
                    spared={choices.spared}
                    onChange={spared => set({ spared })}
                  />
                )}
                {doc.path &&
                  tick('overwrite', `Save over ${doc.name} (otherwise a signed copy is saved)`)}
              </div>
            </Row>
          )}
          {locks > 0 && (
            <Hint>
              {`Signing here also locks ${plural(locks, 'form field')}, as the author of this form has set it.`}
            </Hint>
          )}
          <Hint>
            Signing saves the file. Changes after signing are kept as additions, so the signature
            still shows exactly what was signed.
          </Hint>
        </>
      )}
    </FormDialog>
  )
}

/** Checks and remembers the choices. */
async function requestFor(
  id: SignRequest['id'],
  choices: Choices,
  fields: FieldAnswer[]
): Promise<SignRequest> {
  const { show, pic, logo, invisible, stamps, ltv, certify, lockFields, spared, overwrite } =
    choices
  // Trimmed once here, so the check, the settings and the request see the same text. The names on
  // the left must keep the order of the keys.
  const [reason, location, contact, tsa] = (['reason', 'location', 'contact', 'tsa'] as const).map(
    key => choices[key].trim()
  )
  // Comes before anything is stored, so an address that fails the check while time stamps are on
  // isn't remembered. The code lets the dialog mark the server field, and that mark goes as soon
  // as the typed address passes `SERVER`.
  if (stamps && !SERVER.test(tsa)) throw Object.assign(new Error(NO_SERVER), { code: 'no-server' })
  // Uses the name from the opened ID, not the one in the preview, which may still be a placeholder
  // when the password hasn't been read. An invisible signature skips this, so a missing logo file
  // can't stop it.
  const image = invisible ? undefined : await signaturePicture(choices, id.name)
  const says = { reason, location, contact, show }
  // Runs before the signature is made, so the choices are kept even if placing or signing is
  // called off later. The address is stored with time stamps off too, ready for the next time.
  await app.setToolProps('sign-digital', { ...says, pic, logo, tsa })
  // With fields A, B and C and B spared, `lockOnly` is A and C. With nothing spared it is
  // undefined and `lockFields` stands alone; with every field spared it is an empty list, which is
  // not the same as undefined.
  const locked = fields.map(({ name }) => name).filter(name => !spared.includes(name))
  return {
    ...says,
    id,
    invisible,
    image,
    overwrite,
    certify: certify || undefined,
    lockFields,
    lockOnly: spared.length ? locked : undefined,
    tsa: stamps ? tsa : undefined,
    ltv
  }
}

/** The dialog may be scrolled to its end when the main button is pressed. */
function Problem({ text }: { text: string }) {
  const line = useRef<HTMLDivElement>(null)
  // Runs on mounting only, so a redraw with the same problem doesn't pull the dialog back while
  // the user scrolls. `nearest` moves nothing when the line is already in view.
  useLayoutEffect(() => void line.current!.scrollIntoView({ block: 'nearest' }), [])
  return (
    <div class="sign-problem" ref={line}>
      <Hint wrong>{text}</Hint>
    </div>
  )
}

interface FieldListProps {
  fields: FieldAnswer[]
  spared: string[]
  onChange: (spared: string[]) => void
}

/**
 * The ticks show the opposite of what is stored: a ticked field will be locked, while `spared`
 * names those that stay open. So "All" passes an empty list and "None" passes every name. Keeping
 * the exceptions makes locking everything the starting point.
 */
function FieldList({ fields, spared, onChange }: FieldListProps) {
  const names = fields.map(({ name }) => name)
  // Named for the fields left open; the set spares a search through the list for each box.
  const open = new Set(spared)
  return (
    <div class="sign-nested sign-ticks">
      <div class="sign-fields" translate={false}>
        {names.map(name => (
          <CheckBox
            key={name}
            label={name}
            value={!open.has(name)}
            onChange={on => onChange(on ? spared.filter(own => own !== name) : [...spared, name])}
          />
        ))}
      </div>
      <div class="sign-buttons">
        <Button label="All" onClick={() => onChange([])} />
        <Button label="None" onClick={() => onChange(names)} />
        {`${names.length - spared.length} of ${names.length} fields will be locked`}
      </div>
    </div>
  )
}
