// Commands of the AI helper.
import { later } from '../core/commands'

later([
  {
    id: 'ai-pane',
    label: 'AI helper',
    icon: 'sparkles',
    tab: 'Home',
    tip: 'Ask questions about this PDF, summarize it, or explain, translate and rewrite text, with the AI service you choose.',
    kw: 'artificial intelligence assistant chat gpt claude gemini copilot summarize',
    keys: 'Ctrl+Shift+A'
  },
  {
    id: 'ai-summary',
    label: 'Summarize',
    icon: 'notebook-text',
    tab: 'Home',
    tip: 'Have the AI helper summarize this document.',
    kw: 'ai summary tldr'
  },
  {
    id: 'ai-translate-doc',
    label: 'Translate document',
    icon: 'languages',
    tab: 'Convert',
    tip: 'Make a translated copy of this PDF with the AI helper.',
    kw: 'ai translation language'
  },
  {
    id: 'ai-setup',
    label: 'Set up the AI helper',
    icon: 'settings-2',
    tab: 'Home',
    tip: 'Choose the AI service and save your key.',
    kw: 'ai key api',
    needsDoc: false
  }
])
