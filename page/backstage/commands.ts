// Commands for help and for the program itself.
import { app } from '../core/app'
import { defs } from '../core/commands'
import './help/commands'

async function toggleSimple(): Promise<void> {
  const simple = !app.settings.simple
  await app.saveSettings({ simple })
  app.toast(
    simple
      ? 'Simple mode: only the everyday buttons are shown. Every command still works from Tell me (Alt+Q).'
      : 'Every button is shown again.',
    'ok'
  )
}

defs([
  {
    id: 'options',
    label: 'Options',
    icon: 'settings',
    tab: 'File',
    needsDoc: false,
    run: () => {
      app.ui.backstage = 'options'
    }
  },
  {
    id: 'simple-mode',
    label: 'Simple mode (fewer buttons)',
    icon: 'layout-panel-top',
    tab: 'Help',
    tip: 'Show only the everyday buttons, all big and labeled; or show every button again. Every command still works from Tell me (Alt+Q) and the keyboard.',
    kw: 'simple easy basic fewer buttons beginner all buttons full ribbon',
    needsDoc: false,
    run: toggleSimple,
    checked: () => app.settings.simple
  }
])
