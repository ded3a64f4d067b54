// Commands of help and the problem report.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'
import { velm } from '../../core/velm'
import { showBackstage } from '../backstage-state'

registerDialog(
  'help',
  lazy(async () => (await import('./help-dialog')).HelpDialog)
)
registerDialog(
  'shortcuts',
  lazy(async () => (await import('./shortcuts-dialogs')).ShortcutsDialog)
)
registerDialog(
  'shortcut-editor',
  lazy(async () => (await import('./shortcuts-dialogs')).ShortcutEditor)
)
registerDialog(
  'welcome',
  lazy(async () => (await import('./welcome-dialog')).WelcomeDialog)
)
registerDialog(
  'problem-log',
  lazy(async () => (await import('./problem-dialog')).ProblemDialog)
)

/** Windows opens its own settings, which say the rest. */
async function makeDefault(): Promise<void> {
  const isDone = await velm.defaultApps()
  if (!isDone) throw new Error('This system does not let Vellumora change the default program.')
  if (app.info.platform !== 'win32') app.toast('PDF files now open in Vellumora.', 'ok')
}

defs([
  {
    id: 'about',
    label: 'About Vellumora',
    icon: 'info',
    tab: 'Help',
    needsDoc: false,
    run: () => showBackstage('about')
  },
  {
    id: 'check-updates',
    label: 'Check for updates',
    icon: 'refresh-cw',
    tab: 'Help',
    tip: 'See whether a newer Vellumora is out. This reads one small file from the Vellumora website.',
    kw: 'update upgrade new version',
    needsDoc: false,
    enabled: () => !app.info.store,
    run: async () => (await import('../updates')).checkUpdates()
  },
  {
    id: 'set-default',
    label: 'Default PDF app',
    icon: 'star',
    tab: 'Help',
    tip: 'Make Vellumora open PDFs when you double-click them.',
    needsDoc: false,
    run: makeDefault
  },
  {
    id: 'help',
    label: 'Help',
    icon: 'circle-question-mark',
    tab: 'Help',
    tip: 'How to do things in Vellumora.',
    keys: 'F1',
    needsDoc: false,
    run: () => app.dialog('help')
  },
  {
    id: 'shortcuts',
    label: 'Keyboard shortcuts',
    icon: 'keyboard',
    tab: 'Help',
    needsDoc: false,
    run: () => app.dialog('shortcuts')
  },
  {
    id: 'window-picture',
    label: 'Save a picture of the window',
    icon: 'camera',
    tab: 'Help',
    tip: 'Saves what Vellumora shows right now as a PNG picture, for a guide or a support question.',
    kw: 'screenshot screen shot capture picture image window png',
    needsDoc: false,
    run: async () => (await import('./window-picture')).saveWindowPicture()
  },
  {
    id: 'problem-log',
    label: 'Problem report',
    icon: 'bug',
    tab: 'Help',
    tip: 'See the problems Vellumora noted on this computer, and copy the details to send to someone who can help. Nothing is sent by itself.',
    kw: 'log error crash diagnostics support bug report',
    needsDoc: false,
    run: () => app.dialog('problem-log')
  },
  {
    id: 'welcome',
    label: 'Welcome tour',
    icon: 'sparkles',
    tab: 'Help',
    tip: 'A short tour of Vellumora, and a sample PDF to try things on.',
    kw: 'tour getting started tutorial sample first',
    needsDoc: false,
    run: () => app.dialog('welcome')
  }
])
