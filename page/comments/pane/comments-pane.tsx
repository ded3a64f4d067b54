// The Comments pane: every comment of the document, to search, filter and sort.
import { useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks'
import { run } from '../../core/commands'
import { IconButton } from '../../core/controls'
import { Select } from '../../core/controls/form'
import type { Doc } from '../../core/document/doc'
import { PaneHeader } from '../../viewer/panes/pane-header'
import type { Thread } from '../review/threads'
import { useThreads } from './comment-list'
import { CommentRow, goToComment } from './comment-row'
import { filtersOf, groupOf, listed, SORTS, type SortKey } from './listing'
import { useRowWindow } from './windowed-rows'
import './comments-pane.css'

/**
 * Shows the document's threads after filtering, searching and sorting, and draws only a window of
 * them. `CommentsPane` holds those three choices; `Rows` holds the editing key and the keyboard's
 * moves. The selection is kept in the document: an arrow key goes to a comment, the next drawing
 * finds its row by key, and the effects then scroll to it and focus it. Rows and keys share one
 * order, so an index into one is valid for the other.
 */
const NO_COMMENTS = 'No comments yet. Use the Comment tab to highlight, add notes, draw and stamp.'

export function CommentsPane({ doc }: { doc: Doc }) {
  const { threads, loading } = useThreads(doc)
  const [search, setSearch] = useState('')
  const [sort, setSort] = useState<SortKey>('page')
  const [chosen, setFilter] = useState('all')
  // The choices come from all threads, not from those shown, so picking one filter doesn't make
  // the others vanish.
  const filters = useMemo(() => filtersOf(threads), [threads])
  // The last comment of that author or colour may have gone.
  const filter = filters.some(([key]) => key === chosen) ? chosen : 'all'
  const shown = useMemo(
    () => listed(threads, filter, search, sort),
    [threads, filter, search, sort]
  )
  // Seen only when no row is shown. Loading goes first, as an empty list proves nothing until all
  // pages are read.
  const note = loading ? 'Loading…' : threads.length ? 'No comments match.' : NO_COMMENTS

  return (
    <div class="comments-pane">
      <PaneHeader title={threads.length && !loading ? `Comments (${threads.length})` : 'Comments'}>
        <IconButton
          icon="list-checks"
          label="Summarize comments in a new PDF"
          onClick={() => run('comments-summary')}
        />
        <IconButton
          icon="file-output"
          label="Export comments"
          onClick={() => run('comments-export')}
        />
      </PaneHeader>
      <div class="comments-tools">
        <input
          type="search"
          value={search}
          placeholder="Search comments"
          aria-label="Search comments"
          onInput={event => setSearch(event.currentTarget.value)}
        />
        <span data-tip="Sort by">
          <Select label="Sort by" value={sort} options={SORTS} onChange={setSort} />
        </span>
        <span data-tip="Show">
          <Select
            label="Show"
            value={filter}
            options={filters}
            isName={key => key.startsWith('author:')}
            onChange={setFilter}
          />
        </span>
      </div>
      {shown.length ? (
        <Rows key={`${sort} ${filter} ${search}`} doc={doc} threads={shown} sort={sort} />
      ) : (
        <p class="pane-empty">{note}</p>
      )}
    </div>
  )
}

function Rows({ doc, threads, sort }: { doc: Doc; threads: Thread[]; sort: SortKey }) {
  const list = useRef<HTMLDivElement>(null)
  // The key of the row being edited, so there is one at most. The pane gives `Rows` a new key for
  // each sort, filter and search, which starts this state afresh.
  const [editing, setEditing] = useState<string | null>(null)
  const keys = useMemo(() => keysOf(threads), [threads])
  const { first, end, top, beforePx, afterPx, reveal } = useRowWindow(list, keys)
  const { sel } = doc
  // Must be spelled as in `keysOf`. The empty string equals no key there, so without a selected
  // comment `selected` is -1.
  const selectedKey = sel?.kind === 'annots' ? `${sel.page} ${sel.ids[0]}` : ''
  const selected = keys.indexOf(selectedKey)
  // One row takes the Tab key. With rows 10 to 29 drawn and row 50 selected, the stop falls to
  // `top`, since a row that isn't drawn can't be focused.
  const tabStop = selected >= first && selected < end ? selected : top
  // Empty outside the list, so the row at 0 differs from the one "before" it and gets its header.
  const groupAt = (row: number) => (threads[row] ? groupOf(doc, threads[row].comment, sort) : '')

  // Depends on the key and on whether the row is listed, not on its index. Comments that come or
  // go above don't scroll the list back to the selection.
  useLayoutEffect(() => {
    if (selected >= 0) reveal(selected)
  }, [selected >= 0 && selectedKey])

  /** The row that the arrow keys went to takes the focus once it is drawn. */
  const arrowedTo = useRef(-1)
  // Runs after every drawing, because the row may appear only once `reveal` has moved the window.
  // Until then the target stays pending.
  useLayoutEffect(() => {
    const row = list.current!.querySelector<HTMLElement>('.comment-row.on')
    if (!row || arrowedTo.current !== selected) return
    row.focus({ preventScroll: true })
    arrowedTo.current = -1
  })

  // When the row or button with the focus goes, the keyboard stays in the list.
  const focusedPx = list.current?.querySelector(':focus')?.getBoundingClientRect().top
  useLayoutEffect(() => {
    // The position was measured during drawing, while the old row still stood. The focus falls to
    // the body when its element is removed; if it is anywhere else, it is left there.
    if (focusedPx === undefined || document.activeElement !== document.body) return
    const rows = [...list.current!.querySelectorAll<HTMLElement>('.comment-row')]
    // The row now at the old height, or else the last: with the focus lost at 200 and rows ending
    // at 180 and 240, the second one takes it.
    const next = rows.find(row => row.getBoundingClientRect().bottom > focusedPx + 1) ?? rows.at(-1)
    next?.focus({ preventScroll: true })
  })

  const onKeyDown = (event: KeyboardEvent) => {
    const row = (event.target as Element).closest<HTMLElement>('[data-row]')
    // While a move is pending, the next one counts from its target, so quick presses from row 4
    // lead to 5 and then 6. With no row focused this is -1, and the down arrow leads to row 0.
    const at = arrowedTo.current >= 0 ? arrowedTo.current : keys.indexOf(row?.dataset.row ?? '')
    const to = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: keys.length - 1 }[event.key]
    if (to === undefined) return
    event.preventDefault()
    event.stopPropagation()
    // Past either end there is no thread. The key is still used up, so it doesn't scroll the list
    // instead.
    if (!threads[to]) return
    arrowedTo.current = to
    goToComment(doc, threads[to].comment)
  }

  return (
    <div class="comments-list" ref={list} role="feed" aria-label="Comments" onKeyDown={onKeyDown}>
      {groupAt(top) && (
        <div class="comments-stuck" aria-hidden="true">
          <h3>{groupAt(top)}</h3>
        </div>
      )}
      <div class="comments-gap" style={{ height: `${beforePx}px` }} />
      {threads.slice(first, end).map((thread, i) => {
        // The index in the whole list; `i` counts only within the drawn part.
        const row = first + i
        return (
          <div key={keys[row]} data-row={keys[row]}>
            {groupAt(row) !== groupAt(row - 1) && <h3>{groupAt(row)}</h3>}
            <CommentRow
              doc={doc}
              thread={thread}
              selected={row === selected}
              tabStop={row === tabStop}
              editing={editing === keys[row]}
              showsPage={sort !== 'page'}
              setEditing={on =>
                setEditing(now => (on ? keys[row]! : now === keys[row] ? null : now))
              }
            />
          </div>
        )
      })}
      <div class="comments-gap" style={{ height: `${afterPx}px` }} />
    </div>
  )
}

/** Names are unique on their page only, and in some files not even there. */
function keysOf(threads: Thread[]): string[] {
  const keys = new Set<string>()
  for (const { comment } of threads) {
    const key = `${comment.pageIndex} ${comment.id}`
    // The set grows with each thread, so its size makes a fresh key: a second "0 a" right after
    // the first becomes "again 1". Leaving the duplicate out would shift all later keys against
    // their threads.
    keys.add(keys.has(key) ? `again ${keys.size}` : key)
  }
  return [...keys]
}
