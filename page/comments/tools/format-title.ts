// What the ribbon's format tab is about just now: the selected comments, the current tool, or nothing.
import { FREE_TEXT } from '../../../common/annot-subtypes'
import type { Annot } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { selectedAnnots } from '../../viewer/tools/comment-picking'
import { TOOL_DEFAULTS } from '../records'

export interface SelectedComments {
  doc: Doc
  page: number
  list: Annot[]
}

/** After each change the page's comments are read anew; the tab must not flicker meanwhile. */
let lastKnown: { sel: unknown; list: Annot[] } | null = null

export function selectedComments(): SelectedComments | null {
  const { doc } = app
  if (doc?.sel?.kind !== 'annots') return null
  const { sel } = doc
  if (doc.cachedAnnots(sel.page)) lastKnown = { sel, list: selectedAnnots(doc, sel.page) }
  else {
    // A page that can't be read has nothing to format.
    doc.annots(sel.page).then(
      () => app.notify(),
      () => {}
    )
  }
  const list = lastKnown?.sel === sel ? lastKnown.list : []
  return list.length ? { doc, page: sel.page, list } : null
}

/** Empty when there is nothing to format. */
export function formatTabLabel(): string {
  const { doc } = app
  const model = selectedComments()?.list[0]
  if (model?.type === FREE_TEXT) return 'Text Format'
  const isOnItsWay = doc?.sel?.kind === 'annots' && !doc.cachedAnnots(doc.sel.page)
  if (model || isOnItsWay) return 'Comment Format'
  return doc && TOOL_DEFAULTS[app.ui.tool] ? 'Tool Format' : ''
}
