// Giving a document a password and restrictions, and taking them off. Both reach the file with the next
// save.
import { isOpeningEnough } from '../../../common/permissions'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { mayBreakSignatures } from '../../core/document/permissions'
import { Refusal } from '../../core/errors'
import { saveAction } from '../../core/files/saving'
import { stopEncrypting } from '../recipients/encrypting'
import type { SecurityChoice } from './choices'

const OWNER_NEEDED = 'needs the permissions (owner) password set by whoever protected the file.'

export async function addPassword(doc: Doc): Promise<void> {
  mustTakePassword(doc)
  if (!(await becomeOwner(doc, 'Changing security'))) return
  const choice = await app.dialog<SecurityChoice>('security', { doc })
  if (!choice) return
  await app.working('Encrypting', () => setPassword(doc, choice))
  const text = choice.user
    ? 'The password is set. Save the file to lock it.'
    : 'The restrictions are set. Save the file to apply them.'
  app.toast(text, 'ok', saveAction(doc))
}

function mustTakePassword(doc: Doc): void {
  if (doc.info!.signatureCount)
    throw new Refusal('This PDF has certificate signatures. Adding a password would break them.')
  if (doc.protection.lock)
    throw new Refusal(
      'This PDF is encrypted for people, and cannot have a password too. Use "Stop encrypting for people" first.'
    )
}

/** Replaces whatever password the document has, as one undo step. */
export async function setPassword(doc: Doc, { user, owner, perms }: SecurityChoice): Promise<void> {
  mustTakePassword(doc)
  // Without a permissions password, nobody knows the owner's.
  const ownerPassword = owner || (user && crypto.randomUUID())
  await doc.change('Add password', () => doc.encrypt(user, ownerPassword, perms))
}

export async function removeSecurity(doc: Doc): Promise<void> {
  if (doc.protection.lock) return stopEncrypting(doc)
  if (!doc.info!.encrypted) return app.toast('This PDF has no password or restrictions.')
  if (await takeOffPassword(doc))
    app.toast('Security will be removed when you save.', 'ok', saveAction(doc))
}

/** As one undo step. False: the user lacks the permissions password, or kept the signatures. */
export async function takeOffPassword(doc: Doc): Promise<boolean> {
  if (!(await becomeOwner(doc, 'Removing security')) || !(await mayBreakSignatures(doc)))
    return false
  await doc.change('Remove security', () => doc.decrypt())
  return true
}

/** Asks for the permissions password, if it is needed, until the engine takes it. False: given up. */
export async function becomeOwner(doc: Doc, purpose: string): Promise<boolean> {
  const { encrypted, ownerUnlocked, permissions } = doc.info!
  if (!encrypted || ownerUnlocked || isOpeningEnough(permissions, doc.protection.password))
    return true
  if (doc.unattended) throw new Refusal(`${purpose} ${OWNER_NEEDED}`)
  for (let wrong = ''; ; wrong = 'That is not the permissions password. ') {
    const question = `${wrong}${purpose} ${OWNER_NEEDED}`
    const password = await app.prompt('Permissions password', question, '', { type: 'password' })
    if (password === null) return false
    if (await doc.unlockOwner(password)) return true
  }
}
