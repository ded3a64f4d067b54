// Pagination artifacts (headers, footers, watermarks): finding and removing them. ISO 32000-1,
// 14.8.2.2.

import { putChanges, readableFile } from '../file/document-edit'
import { Ref } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { ArtifactCutter } from '../marks/artifact-cutting'
import { pacer } from '../pacing'
import type { ObjectMark } from './content-types'
import { objectsOf, removeObject } from './loaded-page'
import { MarkNames } from './mark-names'
import { artifactsOf } from './marks'
import { editPage, withPage } from './page-edit'

/** Dialogs ask for these while they open, so only the first pages of a long document are searched. */
const PAGES_FOR_SPEC = 60

/** Removes the artifacts with these subtypes and returns how many objects were removed. */
export async function removeArtifacts(
  host: EngineHost,
  id: string,
  pages: number[],
  subtypes: string[],
  progress?: number
): Promise<number> {
  const pace = pacer(host, id, progress)
  const file = readableFile(host, id)
  const cutter = new ArtifactCutter(file, subtypes)
  const entangled: number[] = []
  let [removed, done] = [0, 0]
  for (const page of new Set(pages)) {
    await pace(done, pages.length)
    const count = cutter.cutFrom(new Ref(host.page(id, page).objectNumber!))
    if (count === null) entangled.push(page)
    else done++
    removed += count ?? 0
  }
  if (file.changed.size) putChanges(host, id, file)
  // Where the rest of a page depends on an artifact's operators, its objects go one by one.
  const names = new MarkNames(host, id)
  for (const page of entangled) {
    await pace(done++, pages.length)
    const marked = artifactsOn(host, id, page, names).flatMap((marks, k) =>
      marks.some(({ sub }) => sub !== undefined && subtypes.includes(sub)) ? [k] : []
    )
    if (!marked.length) continue
    editPage(host, id, page, ctx => {
      const all = objectsOf(host, ctx)
      for (const k of marked) removeObject(host, ctx, all[k])
    })
    removed += marked.length
  }
  return removed
}

/** The artifact marks of each object of a page. */
function artifactsOn(host: EngineHost, id: string, page: number, names: MarkNames): ObjectMark[][] {
  return withPage(host, id, page, ctx =>
    objectsOf(host, ctx).map((object, k) =>
      artifactsOf(host, object, (mark, key) => names.find(page, k, mark, key))
    )
  )
}

function* artifactsIn(host: EngineHost, id: string, pageLimit: number) {
  const names = new MarkNames(host, id)
  const count = Math.min(host.peek(id).pages.length, pageLimit)
  for (let page = 0; page < count; page++) yield* artifactsOn(host, id, page, names).flat()
}

/** The settings stored with the first artifact of one of these subtypes. */
export function artifactSpec(host: EngineHost, id: string, subtypes: string[]): string | null {
  for (const { sub, spec } of artifactsIn(host, id, PAGES_FOR_SPEC))
    if (spec && sub !== undefined && subtypes.includes(sub)) return spec
  return null
}
