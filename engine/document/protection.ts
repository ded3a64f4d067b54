// Passwords and permissions of the document. They reach the file when it is saved next.
import { isOpeningEnough, isTooLong, TOO_LONG } from '../../common/permissions'
import { fullSave } from '../file/full-save'
import { compacted } from '../file/loaded-file'
import { mustSayAllOf } from '../file/read-back'
import { SavedFile } from '../file/saved-file'
import { passwordEncryption } from '../file/security-handler'
import type { EngineHost } from '../host'

/** Replaces whatever protection the document has. Without an owner's password, nobody is the owner. */
export function encrypt(
  host: EngineHost,
  id: string,
  userPassword: string,
  ownerPassword: string,
  permissions: number
): true {
  mustOwn(host, id)
  // PDFium would read a password only up to such a character, which can't be typed anyway.
  const [user, stated] = [userPassword, ownerPassword].map(text => text.replaceAll('\0', ''))
  const owner = stated || (user && crypto.randomUUID())
  if (!owner) throw new Error('Vellumora could not protect the document with that password.')
  if ([user, owner].some(isTooLong)) throw new Error(TOO_LONG)
  const plain = new SavedFile(compacted(host, host.version(id), host.peek(id).pw, true))
  const bytes = fullSave(plain, { encryption: passwordEncryption(user, owner, permissions) })
  mustSayAllOf(plain, new SavedFile(bytes, owner))
  // Whoever protects the document stays its owner for as long as it is open.
  host.reload(id, bytes, true, owner)
  return true
}

export function decrypt(host: EngineHost, id: string): true {
  mustOwn(host, id)
  host.reload(id, compacted(host, host.version(id), host.peek(id).pw, true), true)
  return true
}

/** PDFium itself would change the protection for everyone who can open the document. */
function mustOwn(host: EngineHost, id: string): void {
  const { m } = host
  const docPtr = host.docPtr(id)
  if (!m.EPDF_IsEncrypted(docPtr) || m.EPDF_IsOwnerUnlocked(docPtr)) return
  if (!isOpeningEnough(m.FPDF_GetDocPermissions(docPtr), host.peek(id).pw))
    throw new Error(
      'Removing security needs the permissions (owner) password set by whoever protected the file.'
    )
}

/** Whether this is the owner's password; the document is open with the owner's rights from then on. */
export function unlockOwner(host: EngineHost, id: string, ownerPassword: string): boolean {
  const unlocked = !!host.m.EPDF_UnlockOwnerPermissions(host.docPtr(id), ownerPassword)
  if (unlocked) {
    host.doc(id).isOwnerUnlocked = true
    host.st(id).pw = ownerPassword
  }
  return unlocked
}
