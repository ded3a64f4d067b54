// The document's bookmarks as a list to jump by.
import { useEffect, useState } from 'preact/hooks'
import type { BookmarkNode } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { ctl } from '../controller'
import { followLink } from '../overlay/links'
import { PaneHeader } from './pane-header'
import './bookmarks-pane.css'

export function BookmarksPane({ doc }: { doc: Doc }) {
  const [nodes, setNodes] = useState<BookmarkNode[] | null>(null)
  useEffect(() => {
    let shown = true
    doc.engine.call('bookmarks', doc.id).then(
      found => shown && setNodes(found),
      () => shown && setNodes([])
    )
    return () => {
      shown = false
    }
  }, [doc])
  return (
    <>
      <PaneHeader title="Bookmarks" />
      {nodes?.length === 0 && <p class="pane-empty">This PDF has no bookmarks.</p>}
      {nodes && nodes.length > 0 && (
        <nav class="bookmarks" aria-label="Bookmarks">
          <BookmarkList doc={doc} nodes={nodes} />
        </nav>
      )}
    </>
  )
}

function BookmarkList({ doc, nodes }: { doc: Doc; nodes: BookmarkNode[] }) {
  return (
    <ul>
      {nodes.map((node, at) => (
        <li key={at}>
          <Bookmark doc={doc} node={node} />
        </li>
      ))}
    </ul>
  )
}

function Bookmark({ doc, node }: { doc: Doc; node: BookmarkNode }) {
  const [open, setOpen] = useState(false)
  const follow = async () => {
    try {
      await followLink(doc, ctl(doc), node.target)
    } catch (error) {
      app.error(error)
    }
  }
  const children = node.children?.length ? node.children : null
  return (
    <>
      <div class="bookmark">
        {children ? (
          <button
            type="button"
            class="bookmark-fold"
            aria-expanded={open}
            aria-label={open ? 'Fold' : 'Unfold'}
            onClick={() => setOpen(!open)}
          >
            {open ? '▾' : '▸'}
          </button>
        ) : (
          <i />
        )}
        <button type="button" class="bookmark-title" title={node.title} onClick={follow}>
          {node.title || 'Untitled'}
        </button>
      </div>
      {open && children && <BookmarkList doc={doc} nodes={children} />}
    </>
  )
}
