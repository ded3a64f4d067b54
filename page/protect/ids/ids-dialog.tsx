// The dialog that lists the user's digital-ID files.
import { useEffect, useState } from 'preact/hooks'
import type { DigitalIdEntry } from '../../../host/contract'
import { app } from '../../core/app'
import { Button, Icon, Modal } from '../../core/controls'
import type { DialogProps } from '../../core/dialogs'
import { attempt } from '../../core/job'
import { velm } from '../../core/velm'
import { exportCertificate, idName, importId, trustCertificateFile } from './id-files'
import '../../core/controls/form.css'
import './certificates.css'

/**
 * Cancelling returns normally, so listAfter reloads the list in that case too, with the same
 * entries.
 */
async function deleteId(entry: DigitalIdEntry): Promise<void> {
  const question = `Delete ${idName(entry)}? Files you already signed stay signed, but you can no longer sign with it.`
  if (await app.confirm('Delete digital ID?', question, 'Delete', 'Cancel', true))
    await velm.idsDelete(entry.path)
}

/**
 * makeDigitalId stores both `selfSigned` and `created`, which gives "Made in Vellumora" and a date
 * in the user's local format. importId stores `imported` instead, and without `created` the origin
 * stands alone.
 */
function originOf({ meta }: DigitalIdEntry): string {
  const origin = meta.selfSigned ? 'Made in Vellumora' : 'Imported'
  return meta.created ? `${origin} · ${new Date(meta.created).toLocaleDateString()}` : origin
}

export function DigitalIdsDialog({ close }: DialogProps) {
  // Undefined until the first listing arrives. The empty row is then blank, and "You have no
  // digital IDs yet." waits until the list is known to be empty.
  const [ids, setIds] = useState<DigitalIdEntry[]>()
  // Runs the given work and then fetches the list again, so the dialog shows what the host now
  // keeps rather than a guess made here. If the work throws, the reload is skipped and the old
  // list stays. Called without work, it just loads.
  const listAfter = (work?: () => unknown) =>
    attempt(async () => {
      await work?.()
      setIds(await velm.idsList())
    })
  // Loads the list once, when the dialog appears. `void` discards the promise, because an effect
  // may return nothing but a cleanup function.
  useEffect(() => void listAfter(), [])

  // Trusting a certificate changes the settings and not the list of IDs, so that button uses plain
  // `attempt`, as exporting does. Making, importing and deleting go through listAfter.
  const footer = (
    <>
      <span class="form-extra">
        <Button
          label="Trust someone's certificate…"
          onClick={() => attempt(trustCertificateFile)}
        />
      </span>
      <Button label="Close" kind="main" focus onClick={close} />
    </>
  )
  return (
    <Modal title="Digital IDs" icon="id-card" size="mid" footer={footer} onClose={close}>
      <div class="form">
        <ul class="certificates">
          {!ids?.length && (
            <li class="certificates-empty">{ids && 'You have no digital IDs yet.'}</li>
          )}
          {ids?.map(entry => (
            <li key={entry.path} aria-label={idName(entry)}>
              <Icon name="id-card" size={24} />
              <div>
                <b translate={false}>{idName(entry)}</b>
                {entry.meta.email && <p translate={false}>{entry.meta.email}</p>}
                <p>{originOf(entry)}</p>
              </div>
              <Button
                label="Export certificate…"
                onClick={() => attempt(() => exportCertificate(entry))}
              />
              <Button label="Delete" onClick={() => listAfter(() => deleteId(entry))} />
            </li>
          ))}
        </ul>
        <div class="certificates-add">
          <Button
            label="Make a digital ID…"
            onClick={() => listAfter(() => app.dialog('make-id'))}
          />
          <Button label="Import…" onClick={() => listAfter(importId)} />
        </div>
      </div>
    </Modal>
  )
}
