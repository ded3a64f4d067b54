// Choosing for whom a document is encrypted when it is saved, and ending that.
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { mayBreakSignatures, removeSecurity } from '../../core/document/permissions'
import { Refusal } from '../../core/errors'
import { saveAction } from '../../core/files/saving'
import { plural } from '../../core/util'
import type { Recipient } from './envelopes'

/**
 * Puts a certificate lock on an open document, or takes it off; the file itself changes only when
 * it is saved. Both functions first check the rights, then ask about signatures where there are
 * any to break, and end in `doc.changeLock`, so either is a step that can be undone. Each closes
 * with a message that offers the save.
 */
export async function encryptForPeople(doc: Doc): Promise<void> {
  mustHaveAllRights(doc)
  // Encrypted but without a certificate lock means a password. A file that already has such a lock
  // passes, so its people can be chosen anew.
  if (doc.info!.encrypted && !doc.protection.lock)
    throw new Refusal(
      'This PDF has a password. Remove it first, then encrypt the file for people.',
      {
        label: 'Remove security',
        run: () => removeSecurity(doc),
        docId: doc.id
      }
    )
  const signed =
    'This document is signed. Encrypting it changes the file, so the signatures will show as changed. Encrypt it anyway?'
  const ask = () =>
    app.confirm('Encrypting breaks the signatures', signed, 'Encrypt', 'Cancel', true)
  if (doc.info!.signatureCount && !(await ask())) return
  const people = await app.dialog<Recipient[]>('cert-encrypt')
  // A dismissed dialog gives no list, and then the document's guard isn't even asked.
  if (!people?.length || !(await doc.guard())) return
  const { newLock } = await import('./envelopes')
  await doc.changeLock('Encrypt for people', { ...newLock(people), isOwn: true })
  app.toast(
    `The file will be encrypted for ${plural(people.length, 'person', 'people')} when you save it. Only they can open the saved file.`,
    'ok',
    saveAction(doc)
  )
}

export async function stopEncrypting(doc: Doc): Promise<void> {
  mustHaveAllRights(doc)
  // `openForMe` sets `signedFile` on a lock it has opened. One just made by `encryptForPeople` has
  // none, so lifting it asks nothing.
  if (doc.protection.lock?.signedFile && !(await mayBreakSignatures(doc))) return
  await doc.changeLock('Stop encrypting for people')
  app.toast('The file will be saved without encryption.', 'ok', saveAction(doc))
}

/** Whoever may change the encryption could give themselves every right. */
function mustHaveAllRights({ protection, info, name }: Doc): void {
  if (protection.lock && !info!.ownerUnlocked)
    throw new Refusal(
      `Your rights to ${name} are limited, so you cannot change or remove its encryption. Ask the person who sent it.`
    )
}
