// Commands of reading aloud.
import { later } from '../../core/commands'

later([
  {
    id: 'read-page',
    label: 'Read this page aloud',
    icon: 'volume-2',
    tab: 'View',
    kw: 'speech tts voice',
    keys: 'Ctrl+Shift+V'
  },
  {
    id: 'read-doc',
    label: 'Read to the end',
    icon: 'volume-2',
    tab: 'View',
    kw: 'speech tts voice',
    keys: 'Ctrl+Shift+B'
  },
  {
    id: 'read-stop',
    label: 'Stop reading',
    icon: 'circle-x',
    tab: 'View',
    keys: 'Ctrl+Shift+E'
  }
])
