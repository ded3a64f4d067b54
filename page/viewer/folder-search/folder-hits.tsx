// The list of hits, file by file. Only those in view are drawn: there can be thousands of files.
import type { ComponentChildren, VNode } from 'preact'
import { useRef } from 'preact/hooks'
import { useRedraw } from '../../core/redraw'
import { basename, plural } from '../../core/util'
import { place } from '../overlay/place'
import type { FileHits, FolderHit } from './folder-texts'
import './folder-hits.css'

interface ListProps {
  found: FileHits[]
  open(hit: FolderHit): void
  /** What an empty list says. */
  children: ComponentChildren
}

/**
 * Hits beyond this many in one file are only counted, in one extra row.
 */
const MOST_ROWS = 40
const HEADING_PX = 30
const ROW_PX = 28
/** Files this far out of view are drawn as well. */
const NEAR_PX = 300

/**
 * Calculated without measuring, so it has to agree with the rows that `FileSection` draws and with
 * their styles. For 45 hits and one note it is 30 + (41 + 1) * 28 = 1206 pixels.
 */
const heightOf = ({ hits: { length }, notes }: FileHits) =>
  HEADING_PX + ((length > MOST_ROWS ? MOST_ROWS + 1 : length) + notes.length) * ROW_PX

export function FolderHits({ found, open, children }: ListProps) {
  const list = useRef<HTMLDivElement>(null)
  const redraw = useRedraw()
  // At the first render there is no element yet, so a height of 400 is assumed.
  const { scrollTop = 0, clientHeight = 400 } = list.current ?? {}
  const shown: VNode[] = []
  let top = 0
  for (const one of found) {
    const height = heightOf(one)
    // Scrolled to 1000 in a view 400 high, the list draws the files that reach into the range from
    // 700 to 1700.
    if (top < scrollTop + clientHeight + NEAR_PX && top + height > scrollTop - NEAR_PX)
      shown.push(<FileSection key={one.file} {...one} top={top} height={height} open={open} />)
    // Files that aren't drawn count as well. The final sum is the height of the inner element,
    // which keeps the scroll bar true to the whole list.
    top += height
  }
  return (
    <div class="folder-hits" ref={list} onScroll={() => redraw()}>
      {found.length ? (
        <div style={{ height: `${top}px` }}>{shown}</div>
      ) : (
        <p class="form-hint">{children}</p>
      )}
    </div>
  )
}

interface SectionProps extends FileHits {
  top: number
  height: number
  open(hit: FolderHit): void
}

/**
 * Shows page numbers from 1, while hits hold them from 0. `place` gets the same `top` and `height`
 * that the list has reckoned with.
 */
function FileSection({ file, hits, notes, top, height, open }: SectionProps) {
  return (
    <section style={place(0, top, undefined, height)}>
      <h3 data-tip={file} translate={false}>
        {basename(file)} <span translate>· {plural(hits.length, 'match', 'matches')}</span>
      </h3>
      {notes.map(note => (
        <p key={note} class="folder-unread" data-tip={note}>
          {note}
        </p>
      ))}
      {hits.slice(0, MOST_ROWS).map((hit, n) => (
        <button key={n} type="button" onClick={() => open(hit)}>
          <span>{`p. ${hit.page + 1}`}</span>
          <span translate={false}>
            {hit.before}
            <mark>{hit.match}</mark>
            {hit.after}
          </span>
        </button>
      ))}
      {hits.length > MOST_ROWS && <p>{`…and ${hits.length - MOST_ROWS} more in this file`}</p>}
    </section>
  )
}
