// Page marks in a document: headers, watermarks and the like, found by the artifact marks they carry.

import type { EngineHost } from './host'
import { objectsOf, removeObject } from './loaded-page'
import { artifactsOf } from './marks'
import { editPage, withPage } from './page-edit'

/** A dialog that opens asks for these, so long documents are only looked into. */
const PAGES_FOR_SPEC = 60
const PAGES_FOR_KINDS = 30

/** Removes the page marks of these kinds; answers how many objects went. */
export function removeArtifacts(
  host: EngineHost,
  id: string,
  pages: number[],
  subtypes: string[]
): number {
  let removed = 0
  for (const page of pages) {
    const marked = withPage(host, id, page, ctx =>
      objectsOf(host, ctx).flatMap((object, k) =>
        artifactsOf(host, object).some(({ sub }) => sub !== undefined && subtypes.includes(sub))
          ? [k]
          : []
      )
    )
    // Pages without such marks keep their content as it was written.
    if (!marked.length) continue
    editPage(host, id, page, ctx => {
      const all = objectsOf(host, ctx)
      for (const k of marked) removeObject(host, ctx, all[k])
    })
    removed += marked.length
  }
  return removed
}

function* artifactsIn(host: EngineHost, id: string, pageLimit: number) {
  const count = Math.min(host.st(id).pages.length, pageLimit)
  for (let page = 0; page < count; page++)
    yield* withPage(host, id, page, ctx =>
      objectsOf(host, ctx).flatMap(object => artifactsOf(host, object))
    )
}

/** The settings that the first such page mark was made with. */
export function artifactSpec(host: EngineHost, id: string, subtypes: string[]): string | null {
  for (const { sub, spec } of artifactsIn(host, id, PAGES_FOR_SPEC))
    if (spec && sub !== undefined && subtypes.includes(sub)) return spec
  return null
}

/** Which kinds of page marks the document has. */
export function artifactKinds(host: EngineHost, id: string): string[] {
  const kinds = new Set<string>()
  for (const { sub } of artifactsIn(host, id, PAGES_FOR_KINDS))
    if (sub !== undefined) kinds.add(sub)
  return [...kinds]
}
