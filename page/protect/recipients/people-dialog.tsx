// The dialog that chooses for whom a file is encrypted, and what each of them may do with it.
import { useEffect, useState } from 'preact/hooks'
import { fromBase64 } from '../../../common/crypto/bytes'
import { CMS_OIDS } from '../../../common/crypto/oids'
import {
  allowsUsage,
  displayName,
  KEY_USAGE,
  type ParsedCertificate,
  readCertificate
} from '../../../common/crypto/x509'
import type { DigitalIdEntry } from '../../../host/contract'
import { app } from '../../core/app'
import { Button, CheckBox, IconButton } from '../../core/controls'
import { FormDialog, Hint } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import { attempt } from '../../core/job'
import { basename } from '../../core/util'
import { velm } from '../../core/velm'
import { CERTIFICATE_FILTER, idName } from '../ids/id-files'
import type { Recipient } from './envelopes'
import { askForId } from './opening'
import { permsOf, type Rights } from './rights'
import './people-dialog.css'

/**
 * Collects the people a file will be encrypted for and hands them back as `Recipient`s, or nothing
 * when the dialog is dismissed. People come from certificate files, the user's digital IDs or the
 * Windows store, and all three ways end in `add`, which turns down unusable keys and merges
 * duplicates. The dialog holds the whole list as its state, while the rows hold none and report
 * changes upwards. Only on confirming do the ticked rights become permission bits, through
 * `permsOf`.
 */
interface CertPerson extends Rights {
  name: string
  cert: ParsedCertificate
  /** One of the user's own certificates. */
  mine: boolean
}

/**
 * The keys have to be those of `PERM_BITS` in rights.ts, since `permsOf` looks up each ticked
 * right by that name.
 */
const RIGHTS: [keyof Rights, string][] = [
  ['print', 'Print'],
  ['change', 'Change'],
  ['copy', 'Copy text'],
  ['comment', 'Comment and fill in']
]

export function CertEncryptDialog({ close }: DialogProps<Recipient[]>) {
  const [people, setPeople] = useState<CertPerson[]>([])
  const [ids, setIds] = useState<DigitalIdEntry[]>([])
  // Runs once, when the dialog opens. Until the list is there the buttons for the user's own IDs
  // are simply absent.
  useEffect(() => void attempt(async () => setIds(await velm.idsList())), [])

  const add = (cert: ParsedCertificate, mine: boolean) => {
    const name = displayName(cert.subject)
    // `makeEnvelope` wraps the content key with the recipient's RSA key, so any other kind of key
    // has to be refused here, before it reaches the list.
    if (cert.spkiAlg !== CMS_OIDS.rsa)
      return app.toast(
        `Files cannot be encrypted for ${name}: that certificate has no RSA key.`,
        'error'
      )
    // Others start without the right to change the file. With `mine` all four are ticked, which
    // makes `permsOf` return `FULL_RIGHTS`.
    const person = { name, cert, mine, print: true, change: mine, copy: true, comment: true }
    const isSame = (other: CertPerson) => other.cert.fingerprint === cert.fingerprint
    // The updater form matters: `addFiles` may add several people before the next render, and each
    // has to see those before it. A certificate already listed isn't added twice; if it turns out
    // to be the user's own, its row is only marked so and keeps the rights it had.
    setPeople(listed =>
      listed.some(isSame)
        ? listed.map(other => (isSame(other) && mine ? { ...other, mine } : other))
        : [...listed, person]
    )
  }
  const addFiles = async () => {
    const title = 'Choose certificate files'
    for (const path of await velm.openDialog({
      title,
      filters: [CERTIFICATE_FILTER],
      multi: true
    })) {
      // A file that holds no certificate costs one message, and the loop goes on to the next path.
      const cert = certificateIn(await velm.readFile(path))
      if (cert) add(cert, false)
      else app.toast(`${basename(path)} is not a certificate file.`, 'error')
    }
  }
  const addId = async (entry: DigitalIdEntry) => {
    const question = `Type the password for “${idName(entry)}” to read its certificate:`
    const id = await askForId(entry, 'Your digital ID', question)
    // `askForId` answers null for cancelled and the text 'skipped' for an empty password or a
    // broken ID, so being truthy isn't enough.
    if (id && id !== 'skipped') add(id.cert, true)
  }
  const addFromWindows = async () => {
    // Measured before the wait, while the clicked button still has the focus; the progress display
    // may take it away, and the menu would open elsewhere.
    const { left = 0, bottom = 0 } = document.activeElement?.getBoundingClientRect() ?? {}
    const items = (await app.working('Asking Windows', () => velm.winCerts())).map(entry => ({
      label: entry.friendly || entry.subject,
      // Parsed only when it is picked, so one unreadable certificate can't keep the others out of
      // the menu.
      run: () => attempt(() => add(readCertificate(fromBase64(entry.der)), true))
    }))
    if (items.length) app.openMenu(left, bottom, items)
    else app.toast('Windows has no certificates of yours.')
  }

  // Confirming is disabled while the list is empty, so `close` never gets an empty one from here.
  // The advice to add oneself is only a hint and stops nobody. The row handlers build new arrays
  // with `toSpliced`, as state must not be changed in place.
  return (
    <FormDialog
      title="Encrypt for people"
      icon="key-round"
      size="mid"
      ok="Encrypt"
      disabled={!people.length}
      extra={
        !people.some(({ mine }) => mine) && 'Add yourself too, or you cannot open the saved file.'
      }
      onOk={() => close(people.map(person => ({ cert: person.cert, perms: permsOf(person) })))}
      onClose={close}
    >
      <p>
        The saved file opens only for these people, with their own digital ID: no password to share.
        Get each person's certificate file (it is safe to send by email).
      </p>
      <ul class="recipients">
        {!people.length && <li class="recipients-empty">No one yet.</li>}
        {people.map((person, at) => (
          <PersonRow
            key={person.cert.fingerprint}
            person={person}
            onChange={changed => setPeople(people.toSpliced(at, 1, changed))}
            onRemove={() => setPeople(people.toSpliced(at, 1))}
          />
        ))}
      </ul>
      <div class="recipients-add">
        <Button label="Add a certificate file…" focus onClick={() => attempt(addFiles)} />
        {ids.map(entry => (
          <Button
            key={entry.path}
            label={`Add me: ${idName(entry)}`}
            onClick={() => attempt(() => addId(entry))}
          />
        ))}
        {app.info.platform === 'win32' && (
          <Button label="Add me from Windows…" onClick={() => attempt(addFromWindows)} />
        )}
      </div>
    </FormDialog>
  )
}

/**
 * Turns a parsing failure into null, so that `addFiles` can name the file in its message.
 */
function certificateIn(bytes: Uint8Array): ParsedCertificate | null {
  try {
    return readCertificate(bytes)
  } catch {
    return null
  }
}

interface PersonRowProps {
  person: CertPerson
  onChange: (person: CertPerson) => void
  onRemove: () => void
}

/**
 * Sends up a copy of the person with one right changed. A certificate that isn't meant for
 * encrypting keys gets a warning but stays in the list.
 */
function PersonRow({ person, onChange, onRemove }: PersonRowProps) {
  const { name, mine, cert } = person
  return (
    <li aria-label={name}>
      <b translate={mine}>{mine ? `${name} (you)` : name}</b>
      {RIGHTS.map(([right, label]) => (
        <CheckBox
          key={right}
          label={label}
          value={person[right]}
          onChange={on => onChange({ ...person, [right]: on })}
        />
      ))}
      <IconButton icon="x" label={`Remove ${name}`} onClick={onRemove} />
      {!allowsUsage(cert, KEY_USAGE.keyEncipherment) && (
        <Hint wrong>
          This certificate is meant for signing only. Its holder may not be able to open the file.
        </Hint>
      )}
    </li>
  )
}
