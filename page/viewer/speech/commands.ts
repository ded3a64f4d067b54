// Commands of reading aloud.
import { app } from '../../core/app'
import { defs } from '../../core/commands'

/**
 * Registers the commands that start and stop reading aloud. Each imports the reading module when
 * it runs and gets the same instance, so stopping reaches the reading that another began.
 */
const reader = () => import('./reading')

defs([
  {
    id: 'read-page',
    label: 'Read this page aloud',
    icon: 'volume-2',
    tab: 'View',
    kw: 'speech tts voice',
    keys: 'Ctrl+Shift+V',
    run: async () => (await reader()).readAloud(app.doc!, app.doc!.view.page),
    filePages: 'view'
  },
  {
    id: 'read-doc',
    label: 'Read to the end',
    icon: 'volume-2',
    tab: 'View',
    kw: 'speech tts voice',
    keys: 'Ctrl+Shift+B',
    run: async () => (await reader()).readAloud(app.doc!, app.doc!.view.page, true),
    filePages: 'view'
  },
  {
    id: 'read-stop',
    label: 'Stop reading',
    icon: 'circle-x',
    tab: 'View',
    keys: 'Ctrl+Shift+E',
    run: async () => (await reader()).stopReading(),
    // Set with the first sentence that is shown, and null again once the reading ends.
    enabled: () => !!app.reading
  }
])
