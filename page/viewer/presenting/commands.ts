// Commands of presenting and of colours for easier reading.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { tryToEndTyping } from '../../core/document/typing'
import { lazy } from '../../core/lazy'
import { startPresenting } from './presenting'
import './page-themes.css'

// Registers two dialogs by the names the commands open them with, then defines three commands on
// the View tab. All of this runs when the module is loaded, so importing it is enough. The
// dialogs' modules are imported through lazy, while the code that starts a presentation comes in
// with this module.
registerDialog(
  'page-colors',
  lazy(async () => (await import('./page-colors-dialog')).PageColorsDialog)
)
registerDialog(
  'present-options',
  lazy(async () => (await import('./present-options-dialog')).PresentOptionsDialog)
)

defs([
  {
    id: 'present',
    label: 'Present',
    icon: 'presentation',
    tab: 'View',
    tip: 'Show one page at a time, full screen. Arrow keys or clicks move between pages; Esc stops.',
    keys: 'F5',
    async run() {
      // Esc ends the presentation, and would give up what was typed.
      await tryToEndTyping(app.doc!)
      // Reached only when the wait above did not throw. F5 during a running presentation changes
      // nothing, as startPresenting returns at once then.
      startPresenting()
    }
  },
  {
    id: 'present-options',
    label: 'Presenting options',
    icon: 'settings-2',
    tab: 'View',
    tip: 'How pages change while presenting, the pointer dot and the timer.',
    kw: 'transition slideshow timer laser pointer',
    needsDoc: false,
    run: () => app.dialog('present-options')
  },
  {
    id: 'page-colors',
    label: 'Page colors',
    icon: 'palette',
    tab: 'View',
    tip: 'Show pages in colors that are easier for you to read, such as white or yellow on black.',
    kw: 'high contrast accessibility invert dark replace document colors',
    needsDoc: false,
    run: () => app.dialog('page-colors')
  }
])
