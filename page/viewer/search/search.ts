// Finding words in a document, page by page, and moving from hit to hit.
import type { SearchHit } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc, SearchState } from '../../core/document/doc'
import {
  noneUnread,
  notePictures,
  noteTextless,
  noteUnclear,
  readOrNote,
  type UnreadPages,
  unreadNotes
} from '../../core/document/unread-pages'
import { debounce } from '../../core/util'
import { ctl } from '../controller'
import { rememberView } from '../history'

/** The bits of a search's `flags`. */
export const MATCH_CASE = 1
export const WHOLE_WORDS = 2

/** A long search shows its first hits at once and the others in steps, so that scrolling stays smooth. */
const PUBLISH_MS = 150
/** After the last edit the words are looked for again. */
const EDITS_REST_MS = 300
/** Points between a hit and the top of the view. */
const ABOVE_HIT = 60

/** The number of each document's latest search; an older one stops when it sees a newer number. */
const searchGeneration = new WeakMap<Doc, number>()

function nextGeneration(doc: Doc): number {
  const generation = (searchGeneration.get(doc) ?? 0) + 1
  searchGeneration.set(doc, generation)
  return generation
}

/**
 * Searches from the page being read to the end and then from the start. `jump` brings the first hit
 * into view. Completes when the search has ended or was stopped by a newer one.
 */
export async function runSearch(doc: Doc, query: string, flags = 0, jump = true): Promise<void> {
  const generation = nextGeneration(doc)
  const stopped = () => searchGeneration.get(doc) !== generation || doc.closed
  const running = query.trim() !== ''
  let state: SearchState = {
    query,
    flags,
    results: [],
    index: -1,
    running,
    done: !running,
    total: 0
  }
  doc.search = state
  doc.touch()
  if (!running) return
  followEdits(doc)

  const start = doc.view.page
  const before: SearchState['results'] = []
  const after: SearchState['results'] = []
  let total = 0
  let totalBefore = 0
  /** How far `index` has already moved for hits that came in before it. */
  let moved = 0
  let publishedAt = 0
  let news = false
  const unread = noneUnread()

  const publish = () => {
    // The current hit stays the same one when pages before it turn out to hold hits.
    const index = state.index < 0 ? -1 : state.index + totalBefore - moved
    moved = totalBefore
    state = { ...state, results: [...before, ...after], index, total }
    doc.search = state
    publishedAt = performance.now()
    news = false
  }

  for await (const { page, hits } of hitsFrom(start, doc, query, flags, unread)) {
    if (stopped()) return
    if (hits.length) {
      if (page < start) {
        before.push({ page, hits })
        totalBefore += hits.length
      } else after.push({ page, hits })
      total += hits.length
      news = true
    }
    const isFirst = total > 0 && total === hits.length
    if (!news || (!isFirst && performance.now() - publishedAt < PUBLISH_MS)) continue
    publish()
    if (jump && state.index < 0) {
      state.index = firstHitOn(doc, page)
      show(doc)
    } else doc.touch()
  }
  if (!total) await noteTextless(doc, [...doc.pages.keys()], unread, stopped)
  if (stopped()) return
  publish()
  state.unread = unread
  state.running = false
  state.done = true
  if (state.index < 0 && total) state.index = 0
  doc.touch()
  app.notify()
  if (total) return
  await noteUnclear(doc, [...doc.pages.keys()], unread, stopped)
  if (unread.unclear.length && !stopped()) doc.touch()
  await notePictures(doc, [...doc.pages.keys()], unread, stopped)
  if (unread.withPictures.length && !stopped()) doc.touch()
}

const followed = new WeakSet<Doc>()

/** Edits change and move what was found. So it is looked for again, once they rest. */
function followEdits(doc: Doc): void {
  if (followed.has(doc)) return
  followed.add(doc)
  const edition = () => `${doc.count} ${doc.pageVer.reduce((sum, version) => sum + version, 0)}`
  let known = edition()
  const again = debounce(() => searchAgain(doc), EDITS_REST_MS)
  doc.listeners.add(() => {
    const now = edition()
    if (now === known) return
    known = now
    if (!doc.search?.query.trim()) return
    // Until then nobody acts on all hits.
    doc.search.done = false
    again()
  })
}

/** What was found before stays in view meanwhile. */
async function searchAgain(doc: Doc): Promise<void> {
  const { search } = doc
  if (!search || doc.closed) return
  const { query, flags, running } = search
  if (running) return runSearch(doc, query, flags, false)
  const generation = nextGeneration(doc)
  const stopped = () => searchGeneration.get(doc) !== generation || doc.closed
  const results: SearchState['results'] = []
  const unread = noneUnread()
  let total = 0
  for await (const { page, hits } of hitsFrom(0, doc, query, flags, unread)) {
    if (stopped()) return
    if (hits.length) results.push({ page, hits })
    total += hits.length
  }
  if (!total) await noteTextless(doc, [...doc.pages.keys()], unread, stopped)
  if (stopped()) return
  const index = Math.min(Math.max(search.index, 0), total - 1)
  doc.search = { ...search, results, total, index, unread, done: true }
  doc.touch()
  app.notify()
}

/** The hits of each page, from this one around the end. The engine searches the next while the window takes the last. */
async function* hitsFrom(
  start: number,
  doc: Doc,
  query: string,
  flags: number,
  unread: UnreadPages
): AsyncGenerator<SearchState['results'][number]> {
  const ask = (step: number) => {
    if (step >= doc.count) return null
    const page = (start + step) % doc.count
    return { page, hits: searchPage(doc, page, query, flags, unread) }
  }
  let step = 0
  for (let next = ask(step); next; ) {
    const { page, hits } = next
    next = ask(++step)
    yield { page, hits: await hits }
  }
}

/** A page that can't be searched is noted, and doesn't end the search. */
async function searchPage(
  doc: Doc,
  page: number,
  query: string,
  flags: number,
  unread: UnreadPages
): Promise<SearchHit[]> {
  const ask = () => doc.engine.call('search', doc.id, page, query, flags)
  // Without an engine, the document's own notice says so.
  return (await readOrNote(doc, page, unread, ask).catch(() => null)) ?? []
}

/** What a search that has ended has to say of pages that it couldn't read. */
export const searchNotes = ({ search }: Pick<Doc, 'search'>): string[] =>
  search?.done && search.unread ? unreadNotes(search.unread) : []

/** Stops the document's search and forgets what it found. */
export function clearSearch(doc: Doc): void {
  nextGeneration(doc)
  doc.search = null
  doc.touch()
}

/** The hit at a position among all hits in page order. */
export function hitAt({ search }: Doc, position: number): { page: number; hit: SearchHit } | null {
  let first = 0
  for (const { page, hits } of search?.results ?? []) {
    const hit = hits[position - first]
    if (hit) return { page, hit }
    first += hits.length
  }
  return null
}

/** The position of a page's first hit among all hits in page order; -1 when the page has none. */
export function firstHitOn({ search }: Doc, page: number): number {
  let first = 0
  for (const result of search?.results ?? []) {
    if (result.page === page) return first
    first += result.hits.length
  }
  return -1
}

/** Moves to the next (1) or previous (-1) hit, around the ends. */
export function nextHit(doc: Doc, step: number): void {
  const { search } = doc
  if (!search?.total) return
  search.index = (search.index + step + search.total) % search.total
  show(doc)
}

/** Brings the current hit into view. */
export function show(doc: Doc): void {
  const found = doc.search && hitAt(doc, doc.search.index)
  if (!found) return
  const { page, hit } = found
  const rect = hit.rects[0]
  const vc = ctl(doc)
  if (rect && !vc?.isInSight(page, rect)) rememberView(doc)
  const isUpright = vc && !vc.lay.rot && vc.box(page)
  const above = isUpright ? Math.min(ABOVE_HIT, vc.vh / 4 / vc.lay.ppp) : 0
  doc.goTo({ page, rect, y: isUpright && rect ? Math.max(0, rect.y - above) : undefined })
}
