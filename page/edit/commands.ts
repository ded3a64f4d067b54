// Commands that change what is on the pages.
import { later } from '../core/commands'
import './tool/commands'
import './spelling/commands'

later([
  {
    id: 'edit-whiteout',
    label: 'Whiteout',
    icon: 'rectangle-horizontal',
    tab: 'Edit',
    tip: 'Cover part of a page with white.'
  },
  {
    id: 'edit-link',
    label: 'Links',
    icon: 'link-2',
    tab: 'Edit',
    tip: 'Make an area a link to a web page or another page, or change, move and delete the links already there.'
  },
  {
    id: 'edit-add-image',
    label: 'Add picture',
    icon: 'image-plus',
    tab: 'Edit',
    tip: 'Put a picture on the page.'
  },
  {
    id: 'edit-links-detect',
    label: 'Link web addresses',
    icon: 'globe',
    tab: 'Edit',
    tip: 'Turn every web address written in the text into a clickable link.'
  },
  {
    id: 'edit-links-remove',
    label: 'Remove all links',
    icon: 'ban',
    tab: 'Edit'
  },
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
  },
  {
    id: 'edit-size',
    label: 'Size and position',
    icon: 'move',
    tab: 'Edit',
    tip: 'Type the exact place, size and angle of what is selected.',
    kw: 'exact coordinates dimensions width height rotate angle'
  },
  {
    id: 'edit-opacity',
    label: 'See-through',
    icon: 'blend',
    tab: 'Edit',
    tip: 'Make the selected text, shapes or pictures see-through.',
    kw: 'opacity transparency transparent alpha'
  },
  {
    id: 'edit-many-pages',
    label: 'Put on many pages',
    icon: 'copy-plus',
    tab: 'Edit',
    tip: 'Copy what is selected (page content or comments) to other pages, at the same place.',
    kw: 'repeat duplicate every page'
  },
  {
    id: 'picture-adjust',
    label: 'Brightness and contrast',
    icon: 'sun',
    tab: 'Edit',
    tip: 'Make the selected picture lighter, darker or crisper.',
    kw: 'image photo lighten darken'
  },
  {
    id: 'picture-crop',
    label: 'Crop picture',
    icon: 'crop',
    tab: 'Edit',
    tip: 'Cut away the edges of the selected picture.',
    kw: 'image photo trim'
  },
  {
    id: 'picture-elsewhere',
    label: 'Edit in another program',
    icon: 'external-link',
    tab: 'Edit',
    tip: 'Open the selected picture in your picture program, then bring the changes back.',
    kw: 'image photo paint photoshop gimp'
  },
  {
    id: 'draw-rect',
    label: 'Rectangle',
    icon: 'square',
    tab: 'Edit',
    tip: 'Draw a rectangle that becomes part of the page (not a comment).',
    kw: 'shape page content draw vector'
  },
  {
    id: 'draw-ellipse',
    label: 'Ellipse',
    icon: 'circle',
    tab: 'Edit',
    tip: 'Draw a ellipse that becomes part of the page (not a comment).',
    kw: 'shape page content draw vector'
  },
  {
    id: 'draw-line',
    label: 'Line',
    icon: 'minus',
    tab: 'Edit',
    tip: 'Draw a line that becomes part of the page (not a comment).',
    kw: 'shape page content draw vector'
  },
  {
    id: 'draw-arrow',
    label: 'Arrow',
    icon: 'move-up-right',
    tab: 'Edit',
    tip: 'Draw a arrow that becomes part of the page (not a comment).',
    kw: 'shape page content draw vector'
  },
  {
    id: 'draw-polygon',
    label: 'Polygon',
    icon: 'pentagon',
    tab: 'Edit',
    tip: 'Draw a polygon that becomes part of the page (not a comment).',
    kw: 'shape page content draw vector'
  },
  {
    id: 'draw-pencil',
    label: 'Freehand',
    icon: 'pencil',
    tab: 'Edit',
    tip: 'Draw a freehand that becomes part of the page (not a comment).',
    kw: 'shape page content draw vector'
  }
])
