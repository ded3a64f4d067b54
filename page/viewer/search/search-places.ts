// Looking for words where page text doesn't reach: comments, bookmarks, form answers, names of
// attached files, and the other open documents.
import { noteFault } from '../../../common/faults'
import { wordsPattern } from '../../../common/words-pattern'
import type { BookmarkNode, LinkTarget } from '../../../engine/types'
import type { Doc, SearchState } from '../../core/document/doc'
import { MATCH_CASE, runSearch, searchNotes, WHOLE_WORDS } from './search'

/**
 * Counted in characters: up to 30 before a match and 40 after it, or the first 80 of a text
 * without one. A match of 4 letters thus shows at most 74, before blanks are joined.
 */
const CONTEXT_BEFORE = 30
const CONTEXT_AFTER = 40
const CONTEXT_WITHOUT = 80
/** Stands for the answer of a field that has none. */
export const EMPTY = '(empty)'
/** What a very long document has found by then is listed. */
const LONGEST_WAIT_MS = 30_000

export interface SearchPlaces {
  comments: boolean
  bookmarks: boolean
  fields: boolean
  attachments: boolean
  allDocs: boolean
}

/**
 * One shape for all five kinds, so that the pane can list them together. Which optional fields are
 * set depends on `kind`: `id` for comments and form fields, `target` for bookmarks, `count` for
 * documents. Pages count from 0, and attachments have 0 as well.
 */
export interface PlaceHit {
  doc: Doc
  kind: 'comment' | 'bookmark' | 'field' | 'attachment' | 'doc'
  /** The page to go to. */
  page: number
  label: string
  context: string
  /** The comment or form widget. */
  id?: string
  /** Where the bookmark leads. */
  target?: LinkTarget
  /** Hits in the document. */
  count?: number
}

export interface PlacesFound {
  hits: PlaceHit[]
  /** Sentences about what could not be searched. */
  notes: string[]
}

/** What was found in the places that are switched on, in the order of `SearchPlaces`. */
export async function searchPlaces(
  doc: Doc,
  query: string,
  flags: number,
  places: SearchPlaces,
  openDocs: Doc[]
): Promise<PlacesFound> {
  // Blank words end here, before a pattern is made or the engine is asked.
  const words = query.trim()
  const found: PlacesFound = { hits: [], notes: [] }
  if (!words) return found
  // One pattern serves the four places within the document. `searchDocs` gets the words and flags
  // themselves, because it starts a page search in each document.
  const pattern = patternOf(words, flags)
  // A place that fails becomes a note, and the next ones are still searched. Its hits are added
  // only when all of them are there, so a failed place adds none. Each call is awaited before the
  // next, which keeps the order of the list.
  const look = async (search: () => Promise<PlaceHit[]>, failed: string) => {
    try {
      found.hits.push(...(await search()))
    } catch (failure) {
      noteFault(failure)
      found.notes.push(failed)
    }
  }
  if (places.comments)
    await look(() => searchComments(doc, pattern), 'The comments could not be searched.')
  if (places.bookmarks)
    await look(() => searchBookmarks(doc, pattern), 'The bookmarks could not be searched.')
  if (places.fields)
    await look(() => searchFields(doc, pattern), 'The form answers could not be searched.')
  if (places.attachments)
    await look(() => searchAttachments(doc, pattern), 'The attached files could not be searched.')
  // Not passed through `look`: it adds hits and notes to `found` document by document.
  if (places.allDocs) await searchDocs(doc, words, flags, openDocs, found)
  return found
}

export function patternOf(words: string, flags: number): RegExp {
  return wordsPattern(words, {
    matchCase: !!(flags & MATCH_CASE),
    wholeWords: !!(flags & WHOLE_WORDS)
  })
}

/** The words with what stands around them, or the text's beginning when they aren't in it. */
export function contextOf(text: string, pattern: RegExp): string {
  // For a match of 4 letters at 50, the part from 20 to 94 is cut out, with "…" before it. For one
  // at 10 the start would be -20 and becomes 0, without the sign.
  const match = pattern.exec(text)
  const start = match ? Math.max(0, match.index - CONTEXT_BEFORE) : 0
  const end = match ? match.index + match[0].length + CONTEXT_AFTER : CONTEXT_WITHOUT
  // Blanks are joined after the cut, so the result can be shorter than the part cut out. A cut at
  // the end isn't marked.
  return (start > 0 ? '…' : '') + text.slice(start, end).replace(/\s+/g, ' ')
}

/** "3 matches on 1 page" */
export function matchSummary({ total, results }: Pick<SearchState, 'total' | 'results'>): string {
  // Relies on `results` holding only pages with hits.
  const pages = results.length
  return `${total} match${total === 1 ? '' : 'es'} on ${pages} page${pages === 1 ? '' : 's'}`
}

/**
 * Contents, author and subject are searched as one text, so that the context can show a match in
 * any of them. A comment gives one hit, however often the words stand in it.
 */
async function searchComments(doc: Doc, pattern: RegExp): Promise<PlaceHit[]> {
  const comments = await doc.engine.call('allComments', doc.id)
  return comments.flatMap(({ id, pageIndex, contents, author, subject }) => {
    const text = [contents, author, subject].filter(Boolean).join(' · ')
    if (!pattern.test(text)) return []
    const label = author ? `Comment by ${author}` : 'Comment'
    const context = contextOf(text, pattern)
    return [{ doc, kind: 'comment' as const, page: pageIndex ?? 0, label, context, id }]
  })
}

async function searchBookmarks(doc: Doc, pattern: RegExp): Promise<PlaceHit[]> {
  const tree = await doc.engine.call('bookmarks', doc.id)
  // Goes down the tree with each bookmark before its children, the order in which they are read.
  // Children are searched even where the title above them doesn't match.
  const search = ({ title, target, children = [] }: BookmarkNode): PlaceHit[] => [
    ...(pattern.test(title)
      ? [
          {
            doc,
            kind: 'bookmark' as const,
            page: pageOf(target),
            label: 'Bookmark',
            context: title,
            target
          }
        ]
      : []),
    ...children.flatMap(search)
  ]
  return tree.flatMap(search)
}

const pageOf = (target: LinkTarget | undefined) =>
  target?.type === 'destination' ? target.destination.pageIndex : 0

async function searchFields(doc: Doc, pattern: RegExp): Promise<PlaceHit[]> {
  const widgets = await doc.engine.call('fields', doc.id)
  const listed = new Set<string>()
  return widgets.flatMap(({ id, pageIndex, field }) => {
    const { name, alternateName } = field
    const value = String(field.value ?? '')
    // The buttons of a field all carry its value.
    const key = JSON.stringify([name, value])
    // Three buttons called "size" with the value "L" are listed once, with the page and id of the
    // first. As JSON the pair stays clear: "a b" with "c" isn't taken for "a" with "b c".
    if (listed.has(key)) return []
    listed.add(key)
    // "Off" is what a PDF check box holds when it isn't ticked. It counts as no answer, so a
    // search for "off" doesn't find every empty box.
    const filled = value !== '' && value !== 'Off'
    const found = (filled && pattern.test(value)) || pattern.test(name)
    if (!found && !pattern.test(alternateName ?? '')) return []
    // When only the name matches, the answer isn't where the words are, and `contextOf` gives its
    // beginning.
    const context = filled ? contextOf(value, pattern) : EMPTY
    const label = `Field ${alternateName || name}`
    return [{ doc, kind: 'field' as const, page: pageIndex, label, context, id }]
  })
}

/**
 * A match in the description alone counts too, though the hit shows the file's name.
 */
async function searchAttachments(doc: Doc, pattern: RegExp): Promise<PlaceHit[]> {
  const files = await doc.engine.call('attachments', doc.id)
  return files
    .filter(({ name, description }) => pattern.test(name) || pattern.test(description))
    .map(({ name }) => ({
      doc,
      kind: 'attachment' as const,
      page: 0,
      label: 'Attached file',
      context: name
    }))
}

async function searchDocs(
  doc: Doc,
  words: string,
  flags: number,
  openDocs: Doc[],
  { hits, notes }: PlacesFound
): Promise<void> {
  for (const other of openDocs) {
    // The pane searches `doc` itself. Whether another is closed is asked when its turn comes, as
    // that can happen while earlier ones are searched.
    if (other === doc || other.closed) continue
    let timer: ReturnType<typeof setTimeout> | undefined
    const patience = new Promise<void>(give => {
      timer = setTimeout(give, LONGEST_WAIT_MS)
    })
    // After 30 seconds only the waiting ends, not the search. What `other.search` holds by then is
    // listed.
    await Promise.race([runSearch(other, words, flags, false), patience])
    // When the search ends first, its timer would otherwise stay pending for the rest of the 30
    // seconds.
    clearTimeout(timer)
    const { search } = other
    // Added before the check for hits, so that unreadable pages are told of even when a document
    // has none.
    notes.push(...searchNotes(other).map(note => `${other.name}: ${note}`))
    if (!search?.total) continue
    hits.push({
      doc: other,
      kind: 'doc',
      page: search.results[0]!.page,
      label: other.name,
      context: matchSummary(search),
      count: search.total
    })
  }
}
