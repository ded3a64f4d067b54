// The side pane that lists every place where the words stand.
import { useLayoutEffect, useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { Button, CheckBox, Icon, IconButton } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { plural } from '../../core/util'
import { ctl } from '../controller'
import { goPage } from '../navigate'
import { followLink } from '../overlay/links'
import { PaneHeader } from '../panes/pane-header'
import { MATCH_CASE, runSearch, searchNotes, show, WHOLE_WORDS } from './search'
import { highlightHits, redactHits } from './search-hooks'
import {
  EMPTY,
  matchSummary,
  type PlaceHit,
  type PlacesFound,
  type SearchPlaces,
  searchPlaces
} from './search-places'
import { SearchResults } from './search-results'
import './search-pane.css'

/**
 * With all five off, `isAsked` in `lookElsewhere` is false, so that a search stays with the text
 * of the pages.
 */
const NO_PLACES: SearchPlaces = {
  comments: false,
  bookmarks: false,
  fields: false,
  attachments: false,
  allDocs: false
}

/**
 * Stands for "no other place was searched". Its empty list gives a length of 0, which lets the
 * pane say that there are no matches, while null holds that back. The same object is set again and
 * again, so nothing may be added to its lists.
 */
const NOTHING: PlacesFound = { hits: [], notes: [] }

/**
 * The check boxes come in this order, the one in which `searchPlaces` looks and lists its hits.
 */
const PLACE_LABELS: [keyof SearchPlaces, string][] = [
  ['comments', 'Comments'],
  ['bookmarks', 'Bookmarks'],
  ['fields', 'Form answers'],
  ['attachments', 'Attached file names'],
  ['allDocs', 'All open documents']
]

/**
 * Two searches run side by side: the one of the page text leaves its results in `doc.search`, the
 * one of other places in `elsewhere`. The words in the box are a draft. They count only when
 * Enter, the button or a switch starts a search with them.
 */
export function SearchPane({ doc }: { doc: Doc }) {
  const { search } = doc
  const box = useRef<HTMLInputElement>(null)
  const [query, setQuery] = useState(search?.query ?? '')
  const [flags, setFlags] = useState(search?.flags ?? 0)
  const places = app.toolProps('searchPlaces', NO_PLACES)
  // Starts unfolded when a place is switched on, so that a switch which adds hits isn't hidden.
  // Later only the button changes it.
  const [morePlaces, setMorePlaces] = useState(Object.values(places).some(Boolean))
  /** Null while other places are searched. */
  const [elsewhere, setElsewhere] = useState<PlacesFound | null>(NOTHING)
  // Undefined while the other places are searched. That differs from a length of 0, so "No
  // matches" doesn't show before their answer is there.
  const found = elsewhere?.hits
  /** Tells the answer of the latest search from that of an earlier one. */
  const asked = useRef(0)

  useLayoutEffect(() => box.current?.focus(), [])
  // The find bar searches for other words meanwhile. At once, lest it replaces what is typed here.
  useLayoutEffect(() => {
    // When the search is cleared, the typed words and the switches stay as they are.
    if (!search) return
    setQuery(search.query)
    setFlags(search.flags)
  }, [search?.query, search?.flags])

  // A switch passes its new flags in, because `flags` keeps the old value until the next render.
  // The page search isn't waited for: the promise returned is that of the other places.
  const start = (chosen = flags) => {
    void runSearch(doc, query, chosen)
    return lookElsewhere(chosen, places)
  }
  const lookElsewhere = async (chosen: number, where: SearchPlaces) => {
    // Counted before anything else, even when nothing is asked. If search 1 is still on its way
    // when the last place is switched off, the count goes to 2, and the late answer to 1 is
    // dropped below.
    const question = ++asked.current
    const isAsked = query.trim() !== '' && Object.values(where).some(Boolean)
    setElsewhere(isAsked ? null : NOTHING)
    if (!isAsked) return
    const answer = await searchPlaces(doc, query, chosen, where, app.docs)
    if (question === asked.current) setElsewhere(answer)
  }
  // What is listed follows the switches.
  const toggle = (flag: number) => {
    // Flips one bit and leaves the other: 3 ^ 1 is 2, and 2 ^ 1 is 3 again.
    setFlags(flags ^ flag)
    // Before the first search a switch only changes its box.
    if (search?.query) void start(flags ^ flag)
  }
  const setPlace = (place: keyof SearchPlaces, on: boolean) => {
    // The new setting is laid over `places`, which still holds the old one in this render. The
    // page text isn't searched again, since its hits don't depend on the places.
    if (search?.query) void lookElsewhere(flags, { ...places, [place]: on })
    return app.setToolProps('searchPlaces', { [place]: on })
  }

  // Both searches can have notes. Those of the page text are there while the other places are
  // still searched.
  const notes = search?.query ? [...searchNotes(doc), ...(elsewhere?.notes ?? [])] : []

  return (
    <search class="search-pane">
      <PaneHeader title="Search" />
      <div class="search-controls">
        <div class="search-box">
          <input
            ref={box}
            value={query}
            placeholder="Words to find"
            aria-label="Words to find"
            spellcheck={false}
            onInput={event => setQuery(event.currentTarget.value)}
            onKeyDown={event => {
              // While an input method composes a word, Enter accepts its suggestion and Escape
              // drops it. Neither is meant for the pane.
              if (event.isComposing) return
              if (event.key === 'Enter') void start()
              else if (event.key === 'Escape') ctl(doc)?.el?.focus({ preventScroll: true })
            }}
          />
          <IconButton icon="search" label="Search" onClick={() => start()} />
        </div>
        <CheckBox
          label="Match case"
          value={(flags & MATCH_CASE) > 0}
          onChange={() => toggle(MATCH_CASE)}
        />
        <CheckBox
          label="Whole words"
          value={(flags & WHOLE_WORDS) > 0}
          onChange={() => toggle(WHOLE_WORDS)}
        />
        {morePlaces &&
          PLACE_LABELS.map(([place, label]) => (
            <CheckBox
              key={place}
              label={label}
              value={places[place]}
              onChange={on => setPlace(place, on)}
            />
          ))}
        <button type="button" class="search-more" onClick={() => setMorePlaces(!morePlaces)}>
          {morePlaces ? 'Fewer places' : 'Search more places…'}
        </button>
      </div>
      {search?.query && (
        <p class="search-status" role="status">
          {search.running
            ? `Searching… ${search.total} found so far`
            : search.total || !found?.length
              ? matchSummary(search)
              : `Not in the text of the pages, but in ${plural(found.length, 'other place')}`}
        </p>
      )}
      {notes.map(note => (
        <p key={note} class="search-unread" role="status">
          {note}
        </p>
      ))}
      {search && search.total > 0 && (
        // Their place is kept from the first match on: the list must not move away from a click.
        <div class="search-actions" style={{ visibility: search.done ? 'visible' : 'hidden' }}>
          <Button label="Mark all for redaction" onClick={() => redactHits(doc)} />
          <Button label="Highlight all" onClick={() => highlightHits(doc)} />
        </div>
      )}
      {found && found.length > 0 && (
        <ul class="search-places">
          {found.map(hit => (
            <li key={`${hit.doc.id} ${hit.kind} ${hit.id ?? hit.context}`}>
              <button type="button" class="search-hit" onClick={() => goToPlace(hit)}>
                <b translate={hit.kind !== 'doc'}>
                  {hit.kind === 'doc' && <Icon name="file-text" />}
                  <span class="search-place-name" title={hit.label}>
                    {hit.label}
                  </span>
                  {hit.kind !== 'doc' && hit.kind !== 'attachment' && (
                    <span class="search-place-page">· page {hit.page + 1}</span>
                  )}
                </b>
                <span translate={hit.kind === 'doc' || hit.context === EMPTY}>{hit.context}</span>
              </button>
            </li>
          ))}
        </ul>
      )}
      {search?.done && !search.total && search.query.trim() !== ''
        ? found?.length === 0 && (
            <p class="pane-empty">
              No matches. If this is a scanned document, run Recognize Text (OCR) first.
            </p>
          )
        : search && <SearchResults doc={doc} search={search} />}
    </search>
  )
}

/**
 * The document of the hit becomes the active one first, as the hit may lie in another. Bookmarks,
 * attachments and documents have their own ways and return early. Comments and form fields go to
 * their page.
 */
async function goToPlace({ doc, kind, page, id, target }: PlaceHit): Promise<void> {
  if (app.doc !== doc) app.setActive(app.docs.indexOf(doc))
  if (kind === 'bookmark') {
    await followLink(doc, target)
    return
  }
  if (kind === 'attachment') {
    // An attached file has no place on a page, so the pane for attachments opens instead.
    app.ui.leftPane = 'attachments'
    app.notify()
    return
  }
  // `searchDocs` left its search in that document, so its first hit can be shown at once. If that
  // search has been cleared since, the page noted in the hit is gone to instead.
  if (kind === 'doc' && doc.search) {
    doc.search.index = 0
    show(doc)
    return
  }
  goPage(doc, page)
  if (kind === 'comment' && id) doc.sel = { kind: 'annots', page, ids: [id] }
  doc.touch()
}
