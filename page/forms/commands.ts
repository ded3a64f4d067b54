// Commands for filling in, signing and making forms.

import { later } from '../core/commands'
import './data/commands'
import './design/commands'
import './fill/commands'
import './xfa/commands'

later([
  {
    id: 'sign-add',
    label: 'Sign',
    icon: 'signature',
    tab: 'Fill & Sign',
    tip: 'Draw, type or pick a picture of your signature and put it on the page.',
    kw: 'signature e-sign'
  },
  {
    id: 'sign-initials',
    label: 'Initials',
    icon: 'pen-line',
    tab: 'Fill & Sign',
    tip: 'Put your initials on the page.'
  },
  {
    id: 'sign-date',
    label: 'Date',
    icon: 'calendar',
    tab: 'Fill & Sign',
    tip: "Put today's date on the page."
  },
  {
    id: 'sign-check',
    label: 'Check mark',
    icon: 'check',
    tab: 'Fill & Sign',
    tip: 'Put a check mark on the page, for paper forms that are not fillable.'
  },
  {
    id: 'sign-cross',
    label: 'Cross',
    icon: 'x',
    tab: 'Fill & Sign',
    tip: 'Put a cross on the page, for paper forms that are not fillable.'
  },
  {
    id: 'sign-dot',
    label: 'Dot',
    icon: 'circle-dot',
    tab: 'Fill & Sign',
    tip: 'Put a dot on the page, for paper forms that are not fillable.'
  },
  {
    id: 'sign-line',
    label: 'Line',
    icon: 'minus',
    tab: 'Fill & Sign',
    tip: 'Put a line on the page, for paper forms that are not fillable.'
  },
  {
    id: 'initials-all',
    label: 'Initial every page',
    icon: 'pen-line',
    tab: 'Fill & Sign',
    tip: 'Put your saved initials at the bottom of every page.'
  },
  {
    id: 'prepare-sign',
    label: 'Get it signed',
    icon: 'signature',
    tab: 'Fill & Sign',
    tip: 'Add a signature box and date for each person who must sign, then email the PDF.',
    kw: 'request signature send for signing prepare'
  },
  {
    id: 'profile-edit',
    label: 'My details',
    icon: 'contact',
    tab: 'Fill & Sign',
    tip: 'Save your name, address, email and phone to put on forms with one click.',
    kw: 'profile identity autofill',
    needsDoc: false
  },
  {
    id: 'detail-name',
    label: 'My name',
    icon: 'user',
    tab: 'Fill & Sign',
    tip: 'Click on the page to put your saved name there.'
  },
  {
    id: 'detail-initials',
    label: 'My initials',
    icon: 'user',
    tab: 'Fill & Sign',
    tip: 'Click on the page to put your saved initials there.'
  },
  {
    id: 'detail-company',
    label: 'My company',
    icon: 'user',
    tab: 'Fill & Sign',
    tip: 'Click on the page to put your saved company there.'
  },
  {
    id: 'detail-address',
    label: 'My address',
    icon: 'map-pin',
    tab: 'Fill & Sign',
    tip: 'Click on the page to put your saved address there.'
  },
  {
    id: 'detail-email',
    label: 'My email',
    icon: 'mail',
    tab: 'Fill & Sign',
    tip: 'Click on the page to put your saved email there.'
  },
  {
    id: 'detail-phone',
    label: 'My phone',
    icon: 'phone',
    tab: 'Fill & Sign',
    tip: 'Click on the page to put your saved phone there.'
  },
  {
    id: 'sign-flatten',
    label: 'Make final',
    icon: 'stamp',
    tab: 'Fill & Sign',
    tip: 'Turn filled-in fields, signatures you placed and comments into ordinary page content, so they cannot be moved or changed.'
  },
  {
    id: 'sign-digital',
    label: 'Certificate signature',
    icon: 'file-key',
    tab: 'Fill & Sign',
    tip: 'Sign with a digital ID (certificate). Others can check who signed and that nothing changed afterwards.',
    kw: 'digital signature certify pki'
  },
  {
    id: 'ids-manage',
    label: 'Digital IDs',
    icon: 'id-card',
    tab: 'Fill & Sign',
    tip: 'Make, import, export or delete the digital IDs you sign with.',
    needsDoc: false
  }
])
