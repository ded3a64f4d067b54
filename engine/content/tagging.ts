// Marked-content identifiers (MCIDs), which tie a page's objects to the structure tree.

import type { EngineHost } from '../host'
import { type McidItem, OBJECT, type ObjectTag } from './content-types'
import { objectsOf } from './loaded-page'
import { ARTIFACT, marksOf, mcidOf, nameOf, setText } from './marks'
import { boxOf, textOf } from './objects/object-reading'
import { editPage, withPage } from './page-edit'

/** Which structure element each object of a page belongs to. */
export function mcidsOf(host: EngineHost, id: string, page: number): McidItem[] {
  // A page index that the document doesn't have gives an empty list, before any geometry is asked
  // for or page loaded.
  if (!host.peek(id).pages[page]) return []
  const geo = host.geo(id, page)
  return withPage(host, id, page, ctx =>
    objectsOf(host, ctx).map((object, k) => {
      const type = host.m.FPDFPageObj_GetType(object)
      // An object without a box still gets an item, so that `k` stays its index in `objectsOf`, by
      // which `tagObjects` finds it again.
      const box = boxOf(host, geo, object) ?? { x: 0, y: 0, w: 0, h: 0 }
      // -1 stays when no mark of the object is an artifact or carries an MCID.
      const item: McidItem = { k, type, box, mcid: -1, tag: '' }
      for (const mark of marksOf(host, object)) {
        const tag = nameOf(host, mark)
        const mcid = tag === ARTIFACT ? -2 : mcidOf(host, mark)
        // The last mark with an MCID wins: 3 and then 7 gives 7 with the tag of that mark. Marks
        // without one change nothing.
        if (mcid !== undefined) Object.assign(item, { mcid, tag })
        // Ends the search, so that a later mark can't replace the -2.
        if (tag === ARTIFACT) break
      }
      if (type === OBJECT.text) item.text = textOf(host, ctx, object)
      return item
    })
  )
}

/** Ties objects to structure elements and makes others layout artifacts; marked ones stay. */
export function tagObjects(
  host: EngineHost,
  id: string,
  page: number,
  tags: ObjectTag[],
  artifacts: number[]
): number {
  const { m } = host
  return editPage(host, id, page, ctx => {
    const objects = objectsOf(host, ctx)
    // Asked anew for each entry: an object marked in the first loop is no longer free for a
    // repeated `k` or for `artifacts`. An index out of range is not free either.
    const free = (k: number) => objects[k] !== undefined && m.FPDFPageObj_CountMarks(objects[k]) < 1
    let tagged = 0
    for (const { k, tag, mcid } of tags) {
      if (!free(k)) continue
      const mark = m.FPDFPageObj_AddMark(objects[k], tag)
      if (mark && m.FPDFPageObjMark_SetIntParam(ctx.docPtr, objects[k], mark, 'MCID', mcid))
        tagged++
    }
    for (const k of artifacts)
      if (free(k)) {
        const mark = m.FPDFPageObj_AddMark(objects[k], ARTIFACT)
        if (mark) setText(host, ctx.docPtr, objects[k], mark, 'Type', 'Layout')
      }
    // Counts the objects that got their MCID, not the artifacts.
    return tagged
  })
}

/** Removes what ties the page's objects to the structure tree. */
export function untagObjects(host: EngineHost, id: string, page: number): number {
  return editPage(host, id, page, ctx => {
    let removed = 0
    // Marks without an MCID stay on their objects. The result counts marks, so an object that
    // loses two adds 2.
    for (const object of objectsOf(host, ctx).reverse())
      for (const mark of marksOf(host, object).reverse())
        if (mcidOf(host, mark) !== undefined && host.m.FPDFPageObj_RemoveMark(object, mark))
          removed++
    return removed
  })
}
