// Flattening comments together with what belongs to them.
import {
  FILE_ATTACHMENT,
  LINK,
  MEDIA_TYPES,
  POPUP,
  REDACTION,
  SOUND,
  THREE_D,
  WIDGET
} from '../../common/annot-subtypes'
import { isGrouped, withThreads } from '../../common/threads'
import { annotIndices, removeFromPages } from '../annots/annot-removal'
import { allComments, annots } from '../annots/annotations'
import { flatten } from '../annots/flattening'
import type { OpenDocument } from '../open-document'
import type { Annot, FlattenedComments } from '../types'

/** A flattened redaction mark would look like a redaction and leave the text under it. */
const KEPT = new Set([REDACTION, LINK, WIDGET, POPUP])
/** Flattened, these lose the file that they carry, so they have to be named. */
const CARRIERS = new Set([FILE_ATTACHMENT, SOUND, THREE_D, ...MEDIA_TYPES])

/** Flattens the named comments of a page, or all of the document. Their replies and states go. */
export function flattenComments(
  doc: OpenDocument,
  only?: { page: number; ids: string[] }
): FlattenedComments {
  doc.forChange()
  const byPage = new Map<number, Annot[]>()
  for (const annot of only ? annots(doc, only.page) : allComments(doc))
    if (!byPage.get(annot.pageIndex)?.push(annot)) byPage.set(annot.pageIndex, [annot])
  const painted = new Map<number, Annot[]>()
  const dropped = new Map<number, number[]>()
  for (const [page, all] of byPage) {
    const chosen = all.filter(
      ({ type, id, inReplyToId }) =>
        !KEPT.has(type) && (only ? only.ids.includes(id) : !inReplyToId && !CARRIERS.has(type))
    )
    if (!chosen.length) continue
    const shown = new Set(withThreads(all.filter(isGrouped), chosen))
    const replies = withThreads(all, chosen).filter(annot => !shown.has(annot))
    painted.set(page, [...shown])
    if (replies.length) dropped.set(page, annotIndices(doc, page, replies))
  }
  if (dropped.size)
    removeFromPages(doc, dropped.keys(), (_, page) =>
      dropped.get(page.index)!.map(at => page.annots[at])
    )
  const indices = new Map<number, number[]>()
  for (const [page, shown] of painted) indices.set(page, annotIndices(doc, page, shown))
  const kept = flatten(doc, indices)
  return { count: [...indices.values()].flat().length - kept, kept }
}
