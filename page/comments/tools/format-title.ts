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

let lastKnown: { docId: string; sel: unknown; list: Annot[] } | null = null

export function selectedComments(): SelectedComments | null {
  const { doc } = app
  if (doc?.sel?.kind !== 'annots') return null
  const { sel } = doc
  // After each change the page's comments are read anew; the tab must not vanish meanwhile.
  if (doc.cachedAnnots(sel.page))
    lastKnown = { docId: doc.id, sel, list: selectedAnnots(doc, sel.page) }
  const list = lastKnown?.docId === doc.id && lastKnown.sel === sel ? lastKnown.list : []
  return list.length ? { doc, page: sel.page, list } : null
}

/** Empty when there is nothing to format. */
export function formatTabLabel(): string {
  const model = selectedComments()?.list[0]
  if (model) return model.type === FREE_TEXT ? 'Text Format' : 'Comment Format'
  return app.doc && TOOL_DEFAULTS[app.ui.tool] ? 'Tool Format' : ''
}
