// Passwords and permissions of the document. They reach the file when it is saved next.
import type { EngineHost } from './host'

/** Replaces whatever protection the document has. */
export function encrypt(
  host: EngineHost,
  id: string,
  userPassword: string,
  ownerPassword: string,
  permissions: number
): true {
  mustOwn(host, id)
  if (!host.m.EPDF_SetEncryption(host.docPtr(id), userPassword, ownerPassword, permissions))
    throw new Error('Vellumora could not protect the document with that password.')
  host.st(id).pw = userPassword || ownerPassword
  return true
}

export function decrypt(host: EngineHost, id: string): true {
  mustOwn(host, id)
  if (!host.m.EPDF_RemoveEncryption(host.docPtr(id)))
    throw new Error('Vellumora could not remove the protection of the document.')
  return true
}

/** PDFium itself would change the protection for everyone who can open the document. */
function mustOwn(host: EngineHost, id: string): void {
  const { m } = host
  const docPtr = host.docPtr(id)
  if (m.EPDF_IsEncrypted(docPtr) && !m.EPDF_IsOwnerUnlocked(docPtr))
    throw new Error(
      'Removing security needs the permissions (owner) password set by whoever protected the file.'
    )
}

/** Whether this is the owner's password; the document is open with the owner's rights then. */
export function unlockOwner(host: EngineHost, id: string, ownerPassword: string): boolean {
  const unlocked = !!host.m.EPDF_UnlockOwnerPermissions(host.docPtr(id), ownerPassword)
  if (unlocked) host.doc(id).isOwnerUnlocked = true
  return unlocked
}
