// Commands for passwords and permissions.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { removeSecurity } from '../../core/document/permissions'
import { attempt } from '../../core/job'
import { lazy } from '../../core/lazy'

/**
 * Deferred until a command or the answer below needs it; import() hands back the same module on
 * later calls.
 */
const security = () => import('./security')

// Core code that wants security removed goes through this hook, so it need not import the module
// that does it.
removeSecurity.answer(doc => attempt(async () => (await security()).removeSecurity(doc)))

defs([
  {
    id: 'protect-password',
    label: 'Add password',
    icon: 'lock',
    tab: 'Protect',
    tip: 'Require a password to open the PDF, or limit printing, copying and changes (AES-256 encryption).',
    kw: 'encrypt secure permissions',
    run: async () => (await security()).addPassword(app.doc!)
  },
  {
    id: 'protect-remove',
    label: 'Remove security',
    icon: 'lock-open',
    tab: 'Protect',
    tip: 'Take the password and restrictions off this PDF.',
    kw: 'decrypt unlock',
    run: async () => (await security()).removeSecurity(app.doc!),
    // Undefined, and so falsy, while no document is open.
    enabled: () => app.doc?.info?.encrypted
  }
])

// The name must match the one addPassword passes to app.dialog.
registerDialog(
  'security',
  lazy(async () => (await import('./security-dialog')).SecurityDialog)
)
