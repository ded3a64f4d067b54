// The document's bookmarks as a list to jump by.
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks'
import type { BookmarkNode } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { ctl } from '../controller'
import { followLink } from '../overlay/links'
import { PaneHeader } from './pane-header'
import './bookmarks-pane.css'

/** How a document's tree was left, for when its tab or the pane comes back. */
interface Tree {
  /** The unfolded bookmarks, each by its indices from the root: "/0/2". */
  open: Set<string>
  scrollTop: number
}

const trees = new WeakMap<Doc, Tree>()

function treeOf(doc: Doc): Tree {
  if (!trees.has(doc)) trees.set(doc, { open: new Set(), scrollTop: 0 })
  return trees.get(doc)!
}

export function BookmarksPane({ doc }: { doc: Doc }) {
  const [nodes, setNodes] = useState<BookmarkNode[] | null>(null)
  const list = useRef<HTMLElement>(null)
  const tree = treeOf(doc)
  useLayoutEffect(() => {
    if (list.current) list.current.scrollTop = tree.scrollTop
  }, [nodes])
  useEffect(() => {
    let shown = true
    doc.engine.call('bookmarks', doc.id).then(
      found => shown && setNodes(found),
      () => shown && setNodes([])
    )
    return () => {
      shown = false
    }
    // A change may have made other bookmarks, or moved the pages that they lead to.
  }, [doc, doc.undoStack.at(-1)])
  return (
    <>
      <PaneHeader title="Bookmarks" />
      {nodes?.length === 0 && <p class="pane-empty">This PDF has no bookmarks.</p>}
      {nodes && nodes.length > 0 && (
        <nav
          class="bookmarks"
          aria-label="Bookmarks"
          ref={list}
          onScroll={({ currentTarget }) => (tree.scrollTop = currentTarget.scrollTop)}
        >
          <BookmarkList doc={doc} nodes={nodes} path="" />
        </nav>
      )}
    </>
  )
}

function BookmarkList({ doc, nodes, path }: { doc: Doc; nodes: BookmarkNode[]; path: string }) {
  return (
    <ul>
      {nodes.map((node, at) => (
        <li key={at}>
          <Bookmark doc={doc} node={node} path={`${path}/${at}`} />
        </li>
      ))}
    </ul>
  )
}

function Bookmark({ doc, node, path }: { doc: Doc; node: BookmarkNode; path: string }) {
  const tree = treeOf(doc)
  const [open, setOpen] = useState(tree.open.has(path))
  const toggle = () => {
    if (!tree.open.delete(path)) tree.open.add(path)
    setOpen(!open)
  }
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
            onClick={toggle}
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
      {open && children && <BookmarkList doc={doc} nodes={children} path={path} />}
    </>
  )
}
