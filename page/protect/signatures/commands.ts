// The signatures pane, long-term validation, and the message over a signed document.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { docOpened } from '../../core/files/hooks'
import { lazy } from '../../core/lazy'
import { registerPane } from '../../viewer/panes/panes'
import { announceSignatures } from './message'

// Connects the signatures to the app: their pane, the message when a document opens, and the
// command for long-term validation. The pane and the validation code load on demand, while the
// message code is imported right away for the listener.
registerPane(
  'signatures',
  lazy(async () => (await import('./signatures-pane')).SignaturesPane)
)

docOpened.listen(announceSignatures)

defs([
  {
    id: 'sign-ltv',
    label: 'Add long-term validation',
    icon: 'shield-check',
    tab: 'Protect',
    tip: 'Keep proof in the signed file that the certificates were good when it was signed, so the signatures can still be checked years from now. Goes online to ask the certificate authorities.',
    kw: 'ltv pades dss ocsp crl revocation',
    // With no second argument, addLtv asks the user before it goes online.
    run: async () => (await import('./ltv')).addLtv(app.doc!)
  }
])
