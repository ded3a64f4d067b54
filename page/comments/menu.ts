// The context menu of a page.
import { app } from '../core/app'
import { can, cmd, run } from '../core/commands'
import type { MenuItem } from '../core/controls'
import type { ToolEvent } from '../viewer/controller'
import { annotsAt } from '../viewer/tools/comment-picking'

export function contextMenu({ doc, i, x, y, e, ppp }: ToolEvent): void {
  const [top] = annotsAt(doc, i, x, y, ppp)
  if (top && !(doc.sel?.kind === 'annots' && doc.sel.ids.includes(top.id))) {
    doc.sel = { kind: 'annots', page: i, ids: [top.id] }
    doc.touch()
  }
  const item = (id: string): MenuItem => {
    const { label, icon, keys } = cmd(id)!
    return { label, icon, keys: keys?.split(', ')[0], disabled: !can(id), run: () => void run(id) }
  }
  const groups = [
    ['copy', 'paste', 'select-all'],
    ['find', 'zoom-in', 'zoom-out']
  ]
  const rows = groups.map(ids => ids.filter(cmd).map(item)).filter(items => items.length)
  app.openMenu(
    e.clientX,
    e.clientY,
    rows.flatMap((items, at) => (at ? [{ sep: true }, ...items] : items))
  )
}
