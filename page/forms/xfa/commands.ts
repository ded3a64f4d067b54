// Commands for forms that build their own pages (XFA), and building them when they open.
import { app } from '../../core/app'
import { defs, run } from '../../core/commands'
import { buildsOwnPages, makeNormalCopy, shownXfa, xfaOf } from '../../core/document/file-pages'
import { docOpened } from '../../core/files/hooks'
import { attempt } from '../../core/job'

docOpened.listen(doc => {
  if (buildsOwnPages(doc) && !app.cli)
    void attempt(async () => (await import('./opening')).buildAndTell(doc))
})

makeNormalCopy.answer(() => run('xfa-normal-copy'))

defs([
  {
    id: 'xfa-normal-copy',
    label: 'Make a normal copy of this form',
    icon: 'file-check',
    tab: 'Forms',
    tip: 'An ordinary PDF form with the same pages and fields, which works in every PDF program (LiveCycle forms only).',
    kw: 'xfa livecycle convert static acroform',
    act: 'copy',
    enabled: () => !!xfaOf(app.doc),
    run: async () => (await import('./normal-copy')).makeNormalCopy(app.doc!)
  },
  {
    id: 'xfa-show',
    label: 'Show the form’s pages',
    icon: 'file-text',
    tab: 'Forms',
    tip: 'Switch between the pages the LiveCycle form builds and the page the PDF itself holds.',
    kw: 'xfa livecycle placeholder',
    enabled: () => buildsOwnPages(app.doc),
    checked: () => !!app.doc && !!shownXfa(app.doc),
    run: async () => (await import('./opening')).showXfa(app.doc!, !shownXfa(app.doc!))
  }
])
