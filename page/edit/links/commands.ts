// The commands for links.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'
import { linkSelection } from '../../viewer/tools/select-tool'
import { loadTool, setTool } from '../../viewer/tools/tools'

defs([
  {
    id: 'edit-link',
    label: 'Links',
    icon: 'link-2',
    tab: 'Edit',
    tip: 'Make an area a link to a web page or another page, or change, move and delete the links already there.',
    act: 'annotate',
    filePages: 'edit',
    checked: () => app.ui.tool === 'link',
    run: () =>
      loadTool(async () => {
        // The tool registers itself while its module is being imported, so the import has to
        // finish before setTool names it.
        await import('./link-tool')
        setTool('link')
      })
  },
  {
    id: 'edit-links-detect',
    label: 'Link web addresses',
    icon: 'globe',
    tab: 'Edit',
    tip: 'Turn every web address written in the text into a clickable link.',
    act: 'annotate',
    filePages: 'edit',
    run: async () => (await import('./links')).linkWebAddresses(app.doc!)
  },
  {
    id: 'edit-links-remove',
    label: 'Remove all links',
    icon: 'ban',
    tab: 'Edit',
    act: 'annotate',
    filePages: 'edit',
    run: async () => (await import('./links')).removeAllLinks(app.doc!)
  }
])

// The name is what links.ts passes to app.dialog, so both must change together. The dialog's
// module is imported only inside the function that lazy gets.
registerDialog(
  'link',
  lazy(async () => (await import('./link-dialog')).LinkDialog)
)

// The import stands inside the callback, so handing it over here does not load links.ts yet.
linkSelection.answer(async doc => (await import('./links')).linkFromSelection(doc))
