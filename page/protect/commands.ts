// Commands for passwords, redaction and hidden information.
import { app } from '../core/app'
import { defs, later } from '../core/commands'
import type { Doc } from '../core/document/doc'
import { securityHooks } from '../core/document/permissions'
import { attempt } from '../core/job'

const removeSecurity = async (doc: Doc) => (await import('./security')).removeSecurity(doc)

securityHooks.removeSecurity = doc => attempt(() => removeSecurity(doc))

defs([
  {
    id: 'protect-remove',
    label: 'Remove security',
    icon: 'lock-open',
    tab: 'Protect',
    tip: 'Take the password and restrictions off this PDF.',
    kw: 'decrypt unlock',
    run: () => removeSecurity(app.doc!),
    enabled: () => app.doc?.info?.encrypted || app.doc?.securityPending === 'encrypt'
  }
])

later([
  {
    id: 'protect-password',
    label: 'Add password',
    icon: 'lock',
    tab: 'Protect',
    tip: 'Require a password to open the PDF, or limit printing, copying and changes (AES-256 encryption).',
    kw: 'encrypt secure permissions'
  },
  {
    id: 'protect-certs',
    label: 'Encrypt for people',
    icon: 'key-round',
    tab: 'Protect',
    tip: 'Encrypt the file so it opens only for the people you choose, with their certificates (digital IDs) instead of a password.',
    kw: 'certificate public key encryption recipients digital id'
  },
  {
    id: 'protect-certs-remove',
    label: 'Stop encrypting for people',
    icon: 'key-round',
    tab: 'Protect',
    tip: 'Save the file without the certificate encryption.',
    kw: 'decrypt certificate public key remove encryption'
  },
  {
    id: 'redact-mark',
    label: 'Mark for redaction',
    icon: 'square-dashed',
    tab: 'Protect',
    tip: 'Drag across text (or around anything) to mark it to be removed for good.',
    kw: 'black out censor'
  },
  {
    id: 'redact-area',
    label: 'Mark an area',
    icon: 'square-dashed-mouse-pointer',
    tab: 'Protect',
    tip: 'Drag a box over pictures, signatures or anything else to remove.'
  },
  {
    id: 'redact-search',
    label: 'Find & redact',
    icon: 'search',
    tab: 'Protect',
    tip: 'Find words, phone numbers, email addresses, Social Security numbers and more, and mark every one.'
  },
  {
    id: 'redact-pages',
    label: 'Redact pages',
    icon: 'file-x',
    tab: 'Protect',
    tip: 'Mark whole pages to be blacked out.'
  },
  {
    id: 'redact-apply',
    label: 'Apply redactions',
    icon: 'eraser',
    tab: 'Protect',
    tip: 'Remove everything under the redaction marks for good.'
  },
  {
    id: 'redact-review',
    label: 'Review and apply',
    icon: 'list-checks',
    tab: 'Protect',
    tip: 'Look over every redaction mark, add a reason code, and apply the ones you keep.',
    kw: 'redaction codes foia exemption review'
  },
  {
    id: 'sanitize',
    label: 'Sanitize',
    icon: 'sparkles',
    tab: 'Protect',
    tip: 'Remove hidden information before sharing: properties, metadata, attachments, scripts, comments and more.',
    kw: 'clean scrub hidden'
  },
  {
    id: 'remove-metadata',
    label: 'Remove properties',
    icon: 'file-minus',
    tab: 'Protect',
    tip: 'Clear the title, author and other properties and the metadata stored in the file.'
  },
  {
    id: 'remove-hidden',
    label: 'Remove hidden info',
    icon: 'eye-off',
    tab: 'Protect',
    tip: 'Choose hidden things to remove: attachments, scripts, invisible text, layers.'
  },
  {
    id: 'examine',
    label: 'Examine document',
    icon: 'scan-search',
    tab: 'Protect',
    tip: 'See what this PDF holds that readers might not notice, and remove any of it.',
    kw: 'inspect hidden metadata audit document inspector'
  }
])
