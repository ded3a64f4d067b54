// Comments that were copied, and pasting them onto the page that shows.
import type { Annot } from '../../engine/types'
import { app } from '../core/app'
import type { Doc } from '../core/document/doc'
import { uid } from '../core/util'
import { mapAnnot } from '../viewer/tools/map-annot'

const STAMP = 13
const ATTACHMENT = 17
/** A copy lies this far right of and below its original. */
const SHIFT = 12

let copied: Annot[] = []

export function hasCopiedComments(): boolean {
  return copied.length > 0
}

/** Copies the selected comments; false when none is selected. */
export function copyComments(doc: Doc): boolean {
  const { sel } = doc
  if (sel?.kind !== 'annots') return false
  const found = doc.cachedAnnots(sel.page)?.filter(({ id }) => sel.ids.includes(id)) ?? []
  if (found.length) copied = found
  return found.length > 0
}

export async function pasteComments(doc: Doc): Promise<void> {
  const page = doc.view.page
  const ids: string[] = []
  for (const annot of copied) {
    if (annot.type === STAMP || annot.type === ATTACHMENT) {
      // Their picture or file isn't part of the record.
      app.toast('Stamps and attachments are copied with the Stamp tool; this one was skipped.')
      continue
    }
    const moved = mapAnnot(annot, ({ x, y }) => ({ x: x + SHIFT, y: y + SHIFT }))
    const copy = { ...moved, id: uid(), pageIndex: page, created: new Date() }
    await doc.addAnnot(page, copy, undefined, 'Paste comment')
    ids.push(copy.id)
  }
  if (ids.length) doc.sel = { kind: 'annots', page, ids }
  doc.touch()
}
