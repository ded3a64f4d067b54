// The dialogs for signing, by hand and with a digital ID. Their commands are on the Fill & Sign tab.
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

registerDialog(
  'signature',
  lazy(async () => (await import('../pad/pad-dialog')).SignatureDialog)
)
registerDialog(
  'sign-digital',
  lazy(async () => (await import('./sign-dialog')).SignDialog)
)
registerDialog(
  'make-id',
  lazy(async () => (await import('../ids/make-id-dialog')).MakeIdDialog)
)
registerDialog(
  'digital-ids',
  lazy(async () => (await import('../ids/ids-dialog')).DigitalIdsDialog)
)
registerDialog(
  'sig-details',
  lazy(async () => (await import('../signatures/chain-dialog')).ChainDialog)
)
