// Pagination artifacts (headers, footers, watermarks): finding and removing them. ISO 32000-1,
// 14.8.2.2.

import { putChanges, readableFile } from '../file/document-edit'
import { Ref, readValue, textOfString } from '../file/pdf-syntax'
import { ArtifactCutter } from '../marks/artifact-cutting'
import type { OpenDocument } from '../open-document'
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
  doc: OpenDocument,
  pages: number[],
  subtypes: string[],
  progress?: number
): Promise<number> {
  const pace = pacer(doc, progress)
  const file = readableFile(doc)
  const cutter = new ArtifactCutter(file, subtypes)
  const entangled: number[] = []
  let [removed, done] = [0, 0]
  for (const page of new Set(pages)) {
    await pace(done, pages.length)
    const count = cutter.cutFrom(new Ref(doc.page(page).objectNumber))
    if (count === null) entangled.push(page)
    else done++
    removed += count ?? 0
  }
  if (file.changed.size) putChanges(doc, file)
  // Where the rest of a page depends on an artifact's operators, its objects go one by one.
  const names = new MarkNames(doc)
  for (const page of entangled) {
    await pace(done++, pages.length)
    const marked = artifactsOn(doc, page, names).flatMap((marks, k) =>
      marks.some(({ sub }) => sub !== undefined && subtypes.includes(sub)) ? [k] : []
    )
    if (!marked.length) continue
    editPage(doc, page, ctx => {
      const all = objectsOf(doc.engine, ctx)
      for (const k of marked) removeObject(doc.engine, ctx, all[k])
    })
    removed += marked.length
  }
  return removed
}

/** The artifact marks of each object of a page. */
function artifactsOn(doc: OpenDocument, page: number, names: MarkNames): ObjectMark[][] {
  return withPage(doc, page, ctx =>
    objectsOf(doc.engine, ctx).map((object, k) =>
      artifactsOf(doc.engine, object, (mark, key) => names.find(page, k, mark, key))
    )
  )
}

function* artifactsIn(doc: OpenDocument, pageLimit: number) {
  const names = new MarkNames(doc)
  const count = Math.min(doc.pages.length, pageLimit)
  for (let page = 0; page < count; page++) yield* artifactsOn(doc, page, names).flat()
}

/** In stored bytes. The program's own marks stand in streams of their own, which are short. */
const LONGEST_MARKS = 20_000

/** The settings stored with the artifacts of each of these pages, read without loading a page. */
export function storedSpecs(doc: OpenDocument, pages: number[]): Map<number, string[]> {
  const file = readableFile(doc)
  return new Map(
    pages.map(page => {
      const contents = file.dict(new Ref(doc.page(page).objectNumber)).get('Contents')
      const streams = file
        .items(contents)
        .filter(part => (file.stream(part)?.data?.length ?? LONGEST_MARKS) < LONGEST_MARKS)
      return [page, streams.flatMap(part => specsIn(file.joined(part)))]
    })
  )
}

function specsIn(content: string): string[] {
  const starts = content.matchAll(/\/Artifact (?=<<[^>]*\/TCSpec)/g)
  return Array.from(starts, ({ index, 0: { length } }) => {
    const properties = readValue(content, index + length)?.value
    const spec = properties instanceof Map && properties.get('TCSpec')
    return typeof spec === 'string' ? textOfString(spec) : ''
  }).filter(Boolean)
}

/** The settings stored with the first artifact of one of these subtypes. */
export function artifactSpec(doc: OpenDocument, subtypes: string[]): string | null {
  for (const { sub, spec } of artifactsIn(doc, PAGES_FOR_SPEC))
    if (spec && sub !== undefined && subtypes.includes(sub)) return spec
  return null
}
