// The commands that change what the edit tool has selected.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'
import { editState, onePicture } from '../tool/state'

/**
 * Also false while a text is being edited, even though its block may still be selected.
 */
const hasSelection = () => editState.sels.length > 0 && !editState.editing
const hasPicture = () => !!onePicture()
/**
 * Returns a function, so `app.doc` is read when the command runs and not when this module loads,
 * at which time another document or none may be open.
 */
const opens = (dialog: string) => () => app.dialog(dialog, { doc: app.doc })

// The first two commands take any selected blocks, the picture ones exactly what `onePicture()`
// finds. Each dialog name given to `opens` must match a name registered below.
defs([
  {
    id: 'edit-size',
    label: 'Size and position',
    icon: 'move',
    tab: 'Edit',
    tip: 'Type the exact place, size and angle of what is selected.',
    kw: 'exact coordinates dimensions width height rotate angle',
    enabled: hasSelection,
    run: opens('size-position')
  },
  {
    id: 'edit-opacity',
    label: 'See-through',
    icon: 'blend',
    tab: 'Edit',
    tip: 'Make the selected text, shapes or pictures see-through.',
    kw: 'opacity transparency transparent alpha',
    enabled: hasSelection,
    run: opens('opacity')
  },
  {
    id: 'edit-many-pages',
    label: 'Put on many pages',
    icon: 'copy-plus',
    tab: 'Edit',
    tip: 'Copy what is selected (page content or comments) to other pages, at the same place.',
    kw: 'repeat duplicate every page',
    filePages: 'edit',
    // This command has no `enabled` test because selected comments count too, and `hasSelection`
    // above knows only blocks. `askPutOnPages` checks for itself and tells the user when nothing
    // is selected.
    run: async () => (await import('./many-pages')).askPutOnPages(app.doc!)
  },
  {
    id: 'picture-adjust',
    label: 'Brightness and contrast',
    icon: 'sun',
    tab: 'Edit',
    tip: 'Make the selected picture lighter, darker or crisper.',
    kw: 'image photo lighten darken',
    enabled: hasPicture,
    run: opens('picture-adjust')
  },
  {
    id: 'picture-crop',
    label: 'Crop picture',
    icon: 'crop',
    tab: 'Edit',
    tip: 'Cut away the edges of the selected picture.',
    kw: 'image photo trim',
    enabled: hasPicture,
    run: opens('picture-crop')
  },
  {
    id: 'picture-elsewhere',
    label: 'Edit in another program',
    icon: 'external-link',
    tab: 'Edit',
    tip: 'Open the selected picture in your picture program, then bring the changes back.',
    kw: 'image photo paint photoshop gimp',
    enabled: hasPicture,
    // The module is loaded when the command is run, so listing the command doesn't load the
    // picture code.
    run: async () => (await import('./pictures')).editElsewhere(app.doc!)
  }
])

// The import stands inside a function, so registering a dialog doesn't load its module. This one
// and the next share a module.
registerDialog(
  'size-position',
  lazy(async () => (await import('./object-dialogs')).SizePositionDialog)
)
registerDialog(
  'opacity',
  lazy(async () => (await import('./object-dialogs')).OpacityDialog)
)
// Both picture dialogs come from one module, which also brings their style sheet.
registerDialog(
  'picture-adjust',
  lazy(async () => (await import('./picture-dialogs')).PictureAdjustDialog)
)
registerDialog(
  'picture-crop',
  lazy(async () => (await import('./picture-dialogs')).PictureCropDialog)
)
