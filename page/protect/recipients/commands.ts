// Commands for encrypting a document for the holders of certificates.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

/**
 * Both commands load the same module through this, and only when one of them runs.
 */
const encrypting = () => import('./encrypting')

defs([
  {
    id: 'protect-certs',
    label: 'Encrypt for people',
    icon: 'key-round',
    tab: 'Protect',
    tip: 'Encrypt the file so it opens only for the people you choose, with their certificates (digital IDs) instead of a password.',
    kw: 'certificate public key encryption recipients digital id',
    run: async () => (await encrypting()).encryptForPeople(app.doc!)
  },
  {
    id: 'protect-certs-remove',
    label: 'Stop encrypting for people',
    icon: 'key-round',
    tab: 'Protect',
    tip: 'Save the file without the certificate encryption.',
    kw: 'decrypt certificate public key remove encryption',
    // Removing security in general ends here as well when the document has a certificate lock.
    run: async () => (await encrypting()).stopEncrypting(app.doc!),
    // False with no document open or with one that has no certificate lock; a password alone does
    // not enable it.
    enabled: () => !!app.doc?.protection.lock
  }
])

// The dialog is registered by name, and its code loads separately from the encrypting module.
registerDialog(
  'cert-encrypt',
  lazy(async () => (await import('./people-dialog')).CertEncryptDialog)
)
