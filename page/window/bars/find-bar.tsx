// The quick search box over the active document.
import { useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { IconButton, onEscape } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { debounce, overlaps } from '../../core/util'
import { covers, ctl, viewScrolled } from '../../viewer/controller'
import {
  clearSearch,
  hitAt,
  MATCH_CASE,
  nextHit,
  runSearch,
  searchNotes,
  WHOLE_WORDS
} from '../../viewer/search/search'
import './find-bar.css'

const TYPING_PAUSE_MS = 280

export function FindBar({ doc }: { doc: Doc }) {
  const box = useRef<HTMLInputElement>(null)
  // Both fields start from a search the document already has, so a bar that mounts over one shows
  // its words and its switches.
  const [text, setText] = useState(doc.search?.query ?? '')
  const [flags, setFlags] = useState(doc.search?.flags ?? 0)
  // The debounced function below is made once per document and would keep the values of the render
  // that made it. This ref is rewritten on each render, so the timer reads what the box holds when
  // it fires.
  const typed = useRef({ text, flags })
  typed.current = { text, flags }
  // Memoized because a new debounce on each render would have a timer of its own, and one search
  // would start for each key.
  const searchSoon = useMemo(
    () =>
      debounce(() => {
        const { text, flags } = typed.current
        const { query, flags: searched } = doc.search ?? {}
        // Enter or a switch may have started this search, or the bar may be closed.
        if (app.ui.find && (query !== text || searched !== flags)) void runSearch(doc, text, flags)
      }, TYPING_PAUSE_MS),
    [doc]
  )

  useLayoutEffect(() => {
    box.current?.focus()
    box.current?.select()
    // The ref is read at unmount, not at mount, so the Escape handler released is the latest one.
    return () => leaveEscape.current()
  }, [])

  const bar = useRef<HTMLElement>(null)
  useLayoutEffect(() => {
    const { current } = bar
    if (!current) return
    // The same element has to go out of the set again on unmount or when the document changes, so
    // it is held in a constant: the ref may be empty by the time the cleanup runs.
    covers.add(current)
    const unlisten = viewScrolled.listen(() => leaveHit(doc, current))
    return () => {
      covers.delete(current)
      unlisten()
    }
  }, [doc])
  // No dependency list: stepping to another hit redraws the bar without necessarily scrolling, so
  // its place is checked after each render as well as on each scroll.
  useLayoutEffect(() => {
    if (bar.current) leaveHit(doc, bar.current)
  })

  // The notify comes last, so that the redraw finds the bar switched off and the search cleared.
  // Focusing with preventScroll keeps the reader's place.
  const close = () => {
    app.ui.find = false
    clearSearch(doc)
    // Back to reading.
    ctl(doc)?.el?.focus({ preventScroll: true })
    app.notify()
  }
  // While the focus is in the bar, Escape closes it before anything that it lies over.
  const leaveEscape = useRef(() => {})
  // The old handler goes before a new one is taken, so the bar holds one at most. Moving between
  // two controls of the bar fires focusout and then focusin, so the same release function can run
  // twice and has to bear that.
  const takeEscape = () => {
    leaveEscape.current()
    leaveEscape.current = onEscape(close)
  }
  // XOR flips one bit: flags 3 with flag 2 gives 1, and once more gives 3. The state changes only
  // with the next render, so the search is handed the new value directly.
  const toggle = (flag: number) => {
    setFlags(flags ^ flag)
    void runSearch(doc, text, flags ^ flag)
  }
  const pressed = (event: KeyboardEvent) => {
    const { key, isComposing, shiftKey } = event
    // The window knows which of the other keys type here: Ctrl+S still saves.
    if (!isComposing && !/^(Enter|F3)$/.test(key)) return
    event.stopPropagation()
    // While an input method is composing, the key is kept from the window, but its default action
    // stays, or the composition would break.
    if (isComposing) return
    event.preventDefault()
    // Only the words are compared, since toggle starts its own search for changed flags. The same
    // words step to the next hit, or back with Shift; new words are searched at once, without the
    // typing pause.
    if (doc.search?.query === text) nextHit(doc, shiftKey ? -1 : 1)
    else void runSearch(doc, text, flags)
  }

  const notes = text ? searchNotes(doc) : []

  return (
    <search
      ref={bar}
      class="find-bar"
      onFocusIn={takeEscape}
      onFocusOut={() => leaveEscape.current()}
    >
      <input
        ref={box}
        value={text}
        placeholder="Find in document"
        aria-label="Find"
        autocomplete="off"
        spellcheck={false}
        onInput={event => {
          setText(event.currentTarget.value)
          searchSoon()
        }}
        onKeyDown={pressed}
      />
      <span class="find-count" role="status">
        {countText(doc, text)}
      </span>
      <IconButton
        icon="case-sensitive"
        label="Match case"
        on={(flags & MATCH_CASE) > 0}
        onClick={() => toggle(MATCH_CASE)}
      />
      <IconButton
        icon="whole-word"
        label="Whole words only"
        on={(flags & WHOLE_WORDS) > 0}
        onClick={() => toggle(WHOLE_WORDS)}
      />
      <IconButton
        icon="chevron-up"
        label="Previous (Shift+Enter)"
        onClick={() => nextHit(doc, -1)}
      />
      <IconButton icon="chevron-down" label="Next (Enter)" onClick={() => nextHit(doc, 1)} />
      {/* A presentation has no room for the pane. */}
      {!app.ui.presenting && (
        <IconButton
          icon="list"
          label="List all results in the Search pane"
          onClick={() => {
            app.ui.leftPane = 'search'
            app.notify()
          }}
        />
      )}
      <IconButton icon="x" label="Close (Esc)" onClick={close} />
      {notes.length > 0 && (
        <div class="find-unread" role="status">
          {notes.map(note => (
            <p key={note}>{note}</p>
          ))}
        </div>
      )}
    </search>
  )
}

/** At the beginning of a document no scrolling brings a hit out from under the bar: the bar gives way. */
function leaveHit(doc: Doc, bar: HTMLElement): void {
  const found = doc.search && hitAt(doc, doc.search.index)
  const rect = found?.hit.rects[0]
  const hit = found && rect && ctl(doc)?.onScreen(found.page, rect)
  // The bar is measured in its ordinary place. Measured while lowered, it would no longer overlap
  // the hit, would go back up, and would jump to and fro with each scroll.
  bar.classList.remove('find-bar-low')
  const { x, y, width: w, height: h } = bar.getBoundingClientRect()
  if (hit && overlaps(hit, { x, y, w, h })) bar.classList.add('find-bar-low')
}

/**
 * The index counts from 0, so index 2 of 12 reads "3 of 12", with a "+" while the search runs and
 * the total can still grow. Hits are tested before running, so the count shows as soon as there is
 * one. A search with no hits that neither runs nor is done gives an empty text.
 */
export function countText({ search }: Pick<Doc, 'search'>, text: string): string {
  if (!text || !search) return ''
  if (search.total > 0) return `${search.index + 1} of ${search.total}${search.running ? '+' : ''}`
  if (search.running) return 'Searching…'
  return search.done ? 'No results' : ''
}
