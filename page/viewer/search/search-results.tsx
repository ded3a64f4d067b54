// The hits in a document's text, page by page. Only the rows in view are drawn: there can be a
// hundred thousand.
import type { VNode } from 'preact'
import { useLayoutEffect, useRef } from 'preact/hooks'
import type { SearchHit } from '../../../engine/types'
import type { Doc, SearchState } from '../../core/document/doc'
import { useRedraw } from '../../core/redraw'
import { place } from '../overlay/place'
import { show } from './search'

const HEADING_PX = 28
const HIT_PX = 58
/** Rows this far out of view are drawn as well. */
const NEAR_PX = 200

/** Where each result page starts in the list, and at last where the list ends. */
function layOut(results: SearchState['results']): number[] {
  const tops = [0]
  for (const { hits } of results) tops.push(tops.at(-1)! + HEADING_PX + hits.length * HIT_PX)
  return tops
}

export function SearchResults({ doc, search }: { doc: Doc; search: SearchState }) {
  const list = useRef<HTMLDivElement>(null)
  const redraw = useRedraw()
  const { results, index, query } = search
  const tops = layOut(results)
  const { scrollTop = 0, clientHeight = 600 } = list.current ?? {}
  const from = scrollTop - NEAR_PX
  const to = scrollTop + clientHeight + NEAR_PX

  const rows: VNode[] = []
  let currentTop = -1
  let before = 0
  results.forEach(({ page, hits }, r) => {
    const top = tops[r]!
    const first = before
    before += hits.length
    if (index >= first && index < before) currentTop = top + HEADING_PX + (index - first) * HIT_PX
    if (top > to || tops[r + 1]! < from) return
    rows.push(
      <h3 key={`page ${page}`} style={place(0, top)}>
        Page {doc.pages[page]?.label || page + 1} · {hits.length}
      </h3>
    )
    const start = Math.max(0, Math.floor((from - top - HEADING_PX) / HIT_PX))
    const end = Math.min(hits.length, Math.ceil((to - top - HEADING_PX) / HIT_PX))
    for (let n = start; n < end; n++) {
      const position = first + n
      rows.push(
        <button
          key={`${page} ${n}`}
          type="button"
          class={position === index ? 'search-hit on' : 'search-hit'}
          aria-current={position === index || undefined}
          style={place(0, top + HEADING_PX + n * HIT_PX)}
          onClick={() => {
            search.index = position
            show(doc)
          }}
        >
          <span translate={false}>…{withMark(hits[n]!, query)}…</span>
        </button>
      )
    }
  })

  // The list follows the current hit when that changes, not when the user scrolls the list.
  useLayoutEffect(() => {
    const box = list.current
    if (!box || currentTop < 0) return
    if (currentTop < box.scrollTop) box.scrollTop = currentTop - HEADING_PX
    else if (currentTop + HIT_PX > box.scrollTop + box.clientHeight)
      box.scrollTop = currentTop + HIT_PX - box.clientHeight
  }, [index])
  useLayoutEffect(() => {
    const sizes = new ResizeObserver(() => redraw())
    sizes.observe(list.current!)
    return () => sizes.disconnect()
  }, [])

  return (
    <div class="search-results" ref={list} onScroll={() => redraw()}>
      <div style={{ height: `${tops.at(-1)}px` }}>{rows}</div>
    </div>
  )
}

/** The rest of a word in which the context begins. Some scripts have no spaces. */
const CUT_WORD = /^\S{0,20}\s/

/**
 * A match with what stands around it, in bold. The engine gives up to 40 characters before it, fewer
 * where blanks were joined, so it is the last one that starts within them.
 */
function withMark({ context, start }: SearchHit, words: string) {
  const at = context.toLowerCase().lastIndexOf(words.toLowerCase(), Math.min(start, 40))
  if (at < 0) return context
  const end = at + words.length
  return (
    <>
      {start > 40 ? context.slice(0, at).replace(CUT_WORD, '') : context.slice(0, at)}
      <b>{context.slice(at, end)}</b>
      {context.slice(end)}
    </>
  )
}
