// Passwords and permissions of the document. They reach the file when it is saved next.
import { fullSave } from '../file/full-save'
import { compacted } from '../file/loaded-file'
import { openSaved } from '../file/saved-file'
import type { EngineHost } from '../host'
import { withTempDoc } from '../temp-doc'

/** Other readers cut a password off here (ISO 32000-2, 7.6.4.3.3) and PDFium doesn't: they'd be locked out. */
const MAX_PASSWORD_BYTES = 127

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
  const failure = 'Vellumora could not protect the document with that password.'
  if (!owner) throw new Error(failure)
  if ([user, owner].some(text => new TextEncoder().encode(text).length > MAX_PASSWORD_BYTES))
    throw new Error('That password is too long for a PDF. Choose a shorter one.')
  const file = openSaved(host.written(id), host.peek(id).pw)
  const encrypted = withTempDoc(
    host,
    compacted(host, file.bytes, host.peek(id).pw, true),
    '',
    ptr => {
      if (!host.m.EPDF_SetEncryption(ptr, user, owner, permissions)) throw new Error(failure)
      return host.write(ptr)
    }
  )
  // PDFium has unpacked the object streams.
  const bytes = file.hasXrefStream
    ? fullSave(openSaved(encrypted, owner), { packed: true })
    : encrypted
  // Whoever protects the document stays its owner for as long as it is open.
  host.reload(id, bytes, true, owner)
  return true
}

export function decrypt(host: EngineHost, id: string): true {
  mustOwn(host, id)
  host.reload(id, compacted(host, host.written(id), host.peek(id).pw, true), true)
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

/** Whether this is the owner's password; the document is open with the owner's rights from then on. */
export function unlockOwner(host: EngineHost, id: string, ownerPassword: string): boolean {
  const unlocked = !!host.m.EPDF_UnlockOwnerPermissions(host.docPtr(id), ownerPassword)
  if (unlocked) {
    host.doc(id).isOwnerUnlocked = true
    host.st(id).pw = ownerPassword
  }
  return unlocked
}
