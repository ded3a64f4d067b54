// The commands that start the content editor. Its code loads when it is first used.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { loadTool, setTool } from '../../viewer/tools/tools'
import { editState } from './state'

/**
 * Awaits the import before choosing the tool, because a tool's module registers itself as it
 * loads, as `add-text-tool` does with `registerTool`. The name passed here must be the id
 * registered there. If the import fails, `setTool` is not reached.
 */
function start(tool: string, load: () => Promise<unknown>): Promise<void> {
  return loadTool(async () => {
    await load()
    setTool(tool)
  })
}

defs([
  {
    id: 'edit-content',
    label: 'Edit text & pictures',
    icon: 'square-pen',
    tab: 'Edit',
    tip: 'Change, move, resize or delete the text and pictures already on the pages.',
    keys: 'Ctrl+E',
    act: 'modify',
    filePages: 'edit',
    checked: () => app.ui.tool === 'edit',
    // Works as a toggle: running it while the tool is on goes back to `select`.
    run: () =>
      app.ui.tool === 'edit' ? setTool('select') : start('edit', () => import('./edit-tool'))
  },
  {
    id: 'edit-by-line',
    label: 'Line by line',
    icon: 'rows-3',
    tab: 'Edit',
    tip: 'Edit text one line at a time instead of by paragraph, for pages where the paragraphs come out wrong (columns, forms, tables).',
    kw: 'edit lines separately paragraph grouping text blocks',
    needsDoc: false,
    checked: () => app.settings.editByLine,
    async run() {
      // Both selections are dropped before the setting flips, as what was selected under one
      // grouping may not exist under the other.
      editState.sel = null
      if (app.doc) app.doc.sel = null
      await app.saveSettings({ editByLine: !app.settings.editByLine })
      // Comes after the awaited save, and reads `app.doc` anew, since no document need be open.
      app.doc?.touch()
    }
  },
  {
    id: 'edit-add-text',
    label: 'Add text',
    icon: 'type',
    tab: 'Edit',
    tip: 'Type new text onto the page, as part of the page (not a comment).',
    act: 'modify',
    filePages: 'edit',
    checked: () => app.ui.tool === 'add-text',
    run: () => start('add-text', () => import('./add-text-tool'))
  }
])
