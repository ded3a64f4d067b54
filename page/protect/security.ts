// Taking the password and the restrictions off a document. It takes effect with the next save.

import { app } from '../core/app'
import type { Doc } from '../core/document/doc'
import { mayBreakSignatures } from '../core/document/permissions'
import { saveDoc } from '../core/files/files'

const OWNER_NEEDED =
  'Removing security needs the permissions (owner) password set by whoever protected the file.'

export async function removeSecurity(doc: Doc): Promise<void> {
  const { encrypted, ownerUnlocked } = doc.info!
  if (!encrypted && doc.securityPending !== 'encrypt') {
    app.toast('This PDF has no password or restrictions.')
    return
  }
  if (encrypted && !ownerUnlocked && !doc.securityPending && !(await unlockOwner(doc))) return
  if (!(await mayBreakSignatures(doc))) return
  await doc.change('Remove security', () => doc.engine.call('decrypt', doc.id), 'all')
  // An incremental update would stay encrypted like the rest of the file.
  doc.incremental = false
  await doc.refreshInfo()
  doc.securityPending = encrypted ? 'decrypt' : undefined
  app.toast('Security will be removed when you save.', 'ok', {
    label: 'Save',
    run: () => saveDoc(doc)
  })
}

/** Asks until the engine takes the password. False when the user gives up. */
async function unlockOwner(doc: Doc): Promise<boolean> {
  for (let wrong = ''; ; wrong = 'That is not the permissions password. ') {
    const password = await app.prompt('Permissions password', wrong + OWNER_NEEDED, '', {
      type: 'password'
    })
    if (password === null) return false
    if (!(await doc.engine.call('unlockOwner', doc.id, password))) continue
    doc.password = password
    await doc.refreshInfo()
    return true
  }
}
