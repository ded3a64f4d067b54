// The commands that add pictures, whiteout and drawn shapes to the pages' content.
import { drawState } from '../../comments/records'
import { chooseTool } from '../../comments/tools/choose'
import { app } from '../../core/app'
import { type CommandDef, defs } from '../../core/commands'
import type { IconName } from '../../core/controls/icons'
import { loadTool, setTool } from '../../viewer/tools/tools'

/** The comment tools that can draw into the page's content. */
const DRAW_KINDS: [tool: string, label: string, icon: IconName, what: string][] = [
  ['rect', 'Rectangle', 'square', 'a rectangle'],
  ['ellipse', 'Ellipse', 'circle', 'an ellipse'],
  ['line', 'Line', 'minus', 'a line'],
  ['arrow', 'Arrow', 'move-up-right', 'an arrow'],
  ['polygon', 'Polygon', 'pentagon', 'a polygon'],
  ['pencil', 'Freehand', 'pencil', 'a freehand line']
]

defs([
  {
    id: 'edit-add-image',
    label: 'Add picture',
    icon: 'image-plus',
    tab: 'Edit',
    tip: 'Put a picture on the page.',
    act: 'modify',
    filePages: 'edit',
    checked: () => app.ui.tool === 'add-image',
    // Loading the module registers the tool. The tool isn't set here, because startAddPicture sets
    // it only after a picture has been chosen; cancelling leaves the current tool as it was.
    run: async () => (await import('./add-picture')).startAddPicture()
  },
  {
    id: 'edit-whiteout',
    label: 'Whiteout',
    icon: 'rectangle-horizontal',
    tab: 'Edit',
    tip: 'Cover part of a page with white.',
    act: 'modify',
    filePages: 'edit',
    checked: () => app.ui.tool === 'whiteout',
    run: () =>
      loadTool(async () => {
        // The module registers its tool while it loads, so the import has to finish before setTool
        // can name it.
        await import('./whiteout')
        setTool('whiteout')
      })
  },
  ...DRAW_KINDS.map(
    ([tool, label, icon, what]): CommandDef => ({
      id: `draw-${tool}`,
      label,
      icon,
      tab: 'Edit',
      tip: `Draw ${what} that becomes part of the page (not a comment).`,
      kw: 'shape page content draw vector',
      act: 'modify',
      filePages: 'edit',
      // The same tools also draw comments, so the tool's id alone doesn't tell which command is
      // on; toPage does.
      checked: () => app.ui.tool === tool && drawState.toPage,
      // The default lets the command run without arguments. With toPage set, the shape goes into
      // the page's content and not into a comment.
      run: ({ lock } = {}) => chooseTool(tool, { lock, toPage: true })
    })
  )
])
