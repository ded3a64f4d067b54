// The context menu of a thumbnail.
import { app } from '../../core/app'
import { can } from '../../core/commands'
import type { MenuItem } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { pagesText } from '../../core/document/page-selection'
import { mustAllow } from '../../core/document/permissions'
import { attempt } from '../../core/job'
import { type PageOps, withOps } from './load-ops'

export function thumbMenu(doc: Doc, pages: number[]): MenuItem[] {
  const what = pagesText(pages.length)
  const [first, behind] = [pages[0]!, pages.at(-1)! + 1]
  const item = (label: string, icon: MenuItem['icon'], work: (ops: PageOps) => unknown) => ({
    label,
    icon,
    run: () => withOps(work)
  })
  const print = () => {
    mustAllow(doc, 'print')
    return app.dialog('print', { doc, pages })
  }
  return [
    item(`Rotate ${what} clockwise`, 'rotate-cw', ops => ops.rotate(doc, pages, 1)),
    item(`Rotate ${what} counterclockwise`, 'rotate-ccw', ops => ops.rotate(doc, pages, 3)),
    { sep: true },
    item('Insert blank page before', 'file-plus', ops => ops.insertBlankAt(doc, first)),
    item('Insert blank page after', 'file-plus', ops => ops.insertBlankAt(doc, behind)),
    item('Insert pages from a file…', 'file-symlink', ops => ops.insertFromFileDialog(doc, behind)),
    { sep: true },
    item(`Duplicate ${what}`, 'copy', ops => ops.duplicate(doc, pages)),
    item(`Extract ${what}…`, 'file-output', ops => ops.extractDialog(doc, pages)),
    item(`Replace ${what}…`, 'replace', ops => ops.replaceDialog(doc, pages)),
    {
      label: `Print ${what}…`,
      icon: 'printer',
      disabled: !can('print'),
      run: () => attempt(print)
    },
    { sep: true },
    { ...item(`Delete ${what}`, 'trash', ops => ops.deletePages(doc, pages)), keys: 'Delete' }
  ]
}
