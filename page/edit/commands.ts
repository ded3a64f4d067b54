// Commands that change what is on the pages.
import { later } from '../core/commands'
import './tool/commands'
import './add/commands'
import './links/commands'
import './objects/commands'
import './spelling/commands'

later([
  {
    id: 'hf-add',
    label: 'Add header & footer',
    icon: 'heading-1',
    tab: 'Edit',
    tip: 'Put text such as a title, date or page number at the top and bottom of pages.'
  },
  {
    id: 'hf-remove',
    label: 'Remove header & footer',
    icon: 'x',
    tab: 'Edit'
  },
  {
    id: 'wm-add',
    label: 'Add watermark',
    icon: 'droplets',
    tab: 'Edit',
    tip: 'Put text or a picture across pages, such as DRAFT or CONFIDENTIAL.'
  },
  {
    id: 'wm-remove',
    label: 'Remove watermark',
    icon: 'x',
    tab: 'Edit'
  },
  {
    id: 'bg-add',
    label: 'Add background',
    icon: 'paint-bucket',
    tab: 'Edit',
    tip: 'Put a color or picture behind the page content.'
  },
  {
    id: 'bg-remove',
    label: 'Remove background',
    icon: 'x',
    tab: 'Edit'
  },
  {
    id: 'page-numbers',
    label: 'Page numbers',
    icon: 'list-ordered',
    tab: 'Edit',
    tip: 'Number the pages, like Page 1 of 10.'
  },
  {
    id: 'bates-add',
    label: 'Bates numbering',
    icon: 'hash',
    tab: 'Edit',
    tip: 'Stamp a running number with a prefix on every page, as legal documents use.'
  },
  {
    id: 'bates-remove',
    label: 'Remove Bates numbers',
    icon: 'x',
    tab: 'Edit'
  }
])
