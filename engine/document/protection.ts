// Passwords and permissions of the document. They reach the file when it is saved next.
import { isOpeningEnough, isTooLong, TOO_LONG } from '../../common/permissions'
import { fullSave } from '../file/full-save'
import { compacted } from '../file/loaded-file'
import { mustSayAllOf } from '../file/read-back'
import { SavedFile } from '../file/saved-file'
import { passwordEncryption } from '../file/security-handler'
import type { OpenDocument } from '../open-document'

/** Replaces whatever protection the document has. Without an owner's password, nobody is the owner. */
export function encrypt(
  doc: OpenDocument,
  userPassword: string,
  ownerPassword: string,
  permissions: number
): true {
  mustOwn(doc)
  // PDFium would read a password only up to such a character, which can't be typed anyway.
  const [user, stated] = [userPassword, ownerPassword].map(text => text.replaceAll('\0', ''))
  const owner = stated || (user && crypto.randomUUID())
  if (!owner) throw new Error('Vellumora could not protect the document with that password.')
  if ([user, owner].some(isTooLong)) throw new Error(TOO_LONG)
  const plain = new SavedFile(compacted(doc.engine, doc.version(), doc.password, true))
  const bytes = fullSave(plain, { encryption: passwordEncryption(user, owner, permissions) })
  mustSayAllOf(plain, new SavedFile(bytes, owner))
  // Whoever protects the document stays its owner for as long as it is open.
  doc.reload(bytes, true, owner)
  return true
}

export function decrypt(doc: OpenDocument): true {
  mustOwn(doc)
  doc.reload(compacted(doc.engine, doc.version(), doc.password, true), true)
  return true
}

/** PDFium itself would change the protection for everyone who can open the document. */
function mustOwn(doc: OpenDocument): void {
  const { m } = doc.engine
  const docPtr = doc.forReading().docPtr
  if (!m.EPDF_IsEncrypted(docPtr) || m.EPDF_IsOwnerUnlocked(docPtr)) return
  if (!isOpeningEnough(m.FPDF_GetDocPermissions(docPtr), doc.password))
    throw new Error(
      'Removing security needs the permissions (owner) password set by whoever protected the file.'
    )
}

/** Whether this is the owner's password; the document is open with the owner's rights from then on. */
export function unlockOwner(doc: OpenDocument, ownerPassword: string): boolean {
  const unlocked = !!doc.engine.m.EPDF_UnlockOwnerPermissions(
    doc.forReading().docPtr,
    ownerPassword
  )
  if (unlocked) {
    doc.forReading().password = ownerPassword
  }
  return unlocked
}
