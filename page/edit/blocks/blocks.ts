// The blocks of a page, grouped once for each version of its content.
import { noteFault } from '../../../common/faults'
import type { PageObject } from '../../../engine/content/content-types'
import type { ObjectParts } from '../../../engine/grouping/object-parts'
import type { Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { type ContentBlock, groupBlocks, isEditableText } from './grouping'

export type { ContentBlock }

interface PageBlocks {
  /** The page's content version that they were made for. */
  ver: number
  objs: PageObject[]
  blocks: ContentBlock[]
  /** The lines that flow on from each other, as the keys of their objects. */
  texts: number[][][]
  /** Each part of the page whose text is set in columns, as their areas. */
  columns: Rect[][]
  /** The areas of its tables. */
  tables: Rect[]
}

interface Entry {
  ver: number
  loading: Promise<PageBlocks>
  loaded?: PageBlocks
  hasFailed?: boolean
}

/** Whoever goes through a long document, as find and replace does, mustn't keep all its pages. */
const KEPT_PAGES = 40

const caches = new WeakMap<Doc, Map<string, Entry>>()

const keyOf = (page: number) => `${page}${app.settings.editByLine ? ':l' : ''}`

function entryOf(doc: Doc, page: number): Entry | undefined {
  const entry = caches.get(doc)?.get(keyOf(page))
  return entry?.ver === doc.pageVer[page] ? entry : undefined
}

/** The page's blocks when they are known, without asking the engine. */
export function cachedBlocks(doc: Doc, page: number): PageBlocks | undefined {
  return entryOf(doc, page)?.loaded
}

/** Whether they are on their way, which takes seconds for a page of 100,000 shapes. */
export function areBlocksComing(doc: Doc, page: number): boolean {
  const entry = entryOf(doc, page)
  return !!entry && !entry.loaded && !entry.hasFailed
}

export function pageBlocks(doc: Doc, page: number): Promise<PageBlocks> {
  const known = entryOf(doc, page)
  if (known) return known.loading
  const ver = doc.pageVer[page]
  const load = async () => {
    const objs = await readObjects(doc, page)
    const parts = await readParts(doc, page, objs)
    const blocks = grouped(doc, page, objs, parts)
    const { columns = [], tables = [] } = parts ?? {}
    entry.loaded = { ver, objs, blocks, texts: textsOf(blocks), columns, tables }
    return entry.loaded
  }
  const entry: Entry = { ver, loading: load() }
  entry.loading.catch(failure => {
    noteFault(failure)
    entry.hasFailed = true
  })
  const cache = caches.get(doc) ?? new Map<string, Entry>()
  cache.delete(keyOf(page))
  caches.set(doc, cache.set(keyOf(page), entry))
  if (cache.size > KEPT_PAGES) cache.delete(cache.keys().next().value!)
  return entry.loading
}

function textsOf(blocks: ContentBlock[]): number[][][] {
  const texts: number[][][] = []
  for (const { lines } of blocks)
    for (const [i, { soft, ks }] of lines.entries())
      if (soft && i) texts.at(-1)!.push(ks)
      else texts.push([ks])
  return texts
}

function grouped(
  doc: Doc,
  page: number,
  objects: PageObject[],
  parts?: ObjectParts
): ContentBlock[] {
  const { w = 0, h = 0 } = doc.pages[page] ?? {}
  return groupBlocks(objects, w, h, app.settings.editByLine, parts)
}

/** The blocks of new objects. Until the page changes again they keep apart from the text that they lie on. */
export async function blocksOfOwn(doc: Doc, page: number, ks: number[]): Promise<PageBlocks> {
  const listed = await pageBlocks(doc, page)
  const own = new Set(ks)
  const isMixed = ({ ks }: ContentBlock) => ks.some(k => own.has(k)) && !ks.every(k => own.has(k))
  if (listed.blocks.some(isMixed))
    listed.blocks = [false, true].flatMap(isOwn =>
      grouped(
        doc,
        page,
        listed.objs.filter(({ k }) => own.has(k) === isOwn)
      )
    )
  return { ...listed, blocks: listed.blocks.filter(({ ks }) => ks.every(k => own.has(k))) }
}

/** A page with more is a drawing, and looking at its layout takes long. */
const MOST_OBJECTS = 20_000

async function readParts(
  doc: Doc,
  page: number,
  objects: PageObject[]
): Promise<ObjectParts | undefined> {
  if (!objects.some(isEditableText) || objects.length > MOST_OBJECTS) return undefined
  try {
    return await doc.engine.call('objectParts', doc.id, page)
  } catch (failure) {
    // The places of the lines tell enough to go on with.
    noteFault(failure)
  }
}

/** So many take a few milliseconds to arrive. */
const PART = 20_000

async function readObjects(doc: Doc, page: number): Promise<PageObject[]> {
  const objects: PageObject[] = []
  for (;;) {
    const part = await doc.engine.call('objectsFrom', doc.id, page, objects.length, PART)
    for (const object of part) objects.push(object)
    if (part.length < PART) return objects
  }
}

/** For drawing and hit-testing, which never wait: none until they arrive, and then a redraw. */
export function blocksNow(doc: Doc, page: number): ContentBlock[] {
  if (!entryOf(doc, page))
    pageBlocks(doc, page).then(
      () => doc.touch(),
      failure => app.error(failure)
    )
  return cachedBlocks(doc, page)?.blocks ?? []
}
