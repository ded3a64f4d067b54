// Marked-content identifiers (MCIDs), which tie a page's objects to the structure tree.

import type { EngineHost } from '../host'
import { type McidItem, OBJECT } from './content-types'
import { objectsOf } from './loaded-page'
import { ARTIFACT, marksOf, mcidOf, nameOf } from './marks'
import { boxOf, textOf } from './objects/object-reading'
import { withPage } from './page-edit'

/** Which structure element each object of a page belongs to. */
export function mcidsOf(host: EngineHost, id: string, page: number): McidItem[] {
  // An unknown page gives an empty list before its geometry is asked for or it is opened.
  if (!host.peek(id).pages[page]) return []
  const geo = host.geo(id, page)
  return withPage(host, id, page, ctx =>
    objectsOf(host, ctx).map((object, k) => {
      const type = host.m.FPDFPageObj_GetType(object)
      const box = boxOf(host, geo, object) ?? { x: 0, y: 0, w: 0, h: 0 }
      // An object keeps -1 and the empty tag when none of its marks has an MCID or is an artifact.
      const item: McidItem = { k, type, box, mcid: -1, tag: '' }
      for (const mark of marksOf(host, object)) {
        const tag = nameOf(host, mark)
        const mcid = tag === ARTIFACT ? -2 : mcidOf(host, mark)
        // Later marks override earlier ones, but those without an MCID change nothing: P with 3
        // followed by a plain Span stays 3 and P.
        if (mcid !== undefined) Object.assign(item, { mcid, tag })
        // An artifact outranks whatever came before it, and marks after it can't replace the -2.
        if (tag === ARTIFACT) break
      }
      if (type === OBJECT.text) item.text = textOf(host, ctx, object)
      return item
    })
  )
}
