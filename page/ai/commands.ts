// Commands of the AI helper.
import { assistantItems } from '../comments/menu-hooks'
import { app } from '../core/app'
import { defs } from '../core/commands'
import { registerDialog } from '../core/dialogs'
import { lazy } from '../core/lazy'
import { aiMenu } from './selection'

registerDialog(
  'ai-consent',
  lazy(async () => (await import('./pane/consent-dialog')).ConsentDialog)
)
registerDialog(
  'ai-setup',
  lazy(async () => (await import('./pane/setup-dialog')).SetupDialog)
)
registerDialog(
  'ai-translate',
  lazy(async () => (await import('./translate-dialog')).TranslateDialog)
)
assistantItems.answer(aiMenu)

defs([
  {
    id: 'ai-pane',
    label: 'AI helper',
    icon: 'sparkles',
    tab: 'Home',
    tip: 'Ask questions about this PDF, summarize it, or explain, translate and rewrite text, with the AI service you choose.',
    kw: 'artificial intelligence assistant chat gpt claude gemini copilot summarize',
    keys: 'Ctrl+Shift+A',
    run() {
      app.ui.aiPane = !app.ui.aiPane
      app.ui.aiFocus = app.ui.aiPane
    },
    checked: () => app.ui.aiPane
  },
  {
    id: 'ai-summary',
    label: 'Summarize',
    icon: 'notebook-text',
    tab: 'Home',
    tip: 'Have the AI helper summarize this document.',
    kw: 'ai summary tldr',
    async run() {
      const [{ ask }, { REQUESTS }] = await Promise.all([import('./chat'), import('./texts')])
      await ask(app.doc!, REQUESTS.summary, { shown: 'Summarize this document' })
    }
  },
  {
    id: 'ai-translate-doc',
    label: 'Translate document',
    icon: 'languages',
    tab: 'Convert',
    tip: 'Make a translated copy of this PDF with the AI helper.',
    kw: 'ai translation language',
    run: () => app.dialog('ai-translate', { doc: app.doc })
  },
  {
    id: 'ai-setup',
    label: 'Set up the AI helper',
    icon: 'settings-2',
    tab: 'Home',
    tip: 'Choose the AI service and save your key.',
    kw: 'ai key api',
    needsDoc: false,
    run: () => app.dialog('ai-setup')
  }
])
