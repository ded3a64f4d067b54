// The document's bookmarks: a tree to jump by, and to change.
import { useEffect, useState } from 'preact/hooks'
import type { BookmarkNode } from '../../../engine/types'
import { Button, IconButton } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { childrenOf, insertAfter, remove } from './bookmark-tree'
import { BookmarkTree, type TreeActions } from './bookmarks-list'
import { bookmarkHere } from './new-bookmark'
import { outlineOf } from './outline'
import { PaneHeader } from './pane-header'
import './bookmarks-pane.css'

/**
 * The tree, the selection and the unfolded nodes live in the Outline that outlineOf keeps for each
 * document, so they outlast a closed pane. Only the node being renamed is state of the pane
 * itself.
 */
export function BookmarksPane({ doc }: { doc: Doc }) {
  const outline = outlineOf(doc)
  const [, setDrawn] = useState(0)
  const [renaming, setRenaming] = useState<BookmarkNode | null>(null)
  // The count itself is not read; a new one makes Preact draw again. This is set on each drawing,
  // so the outline redraws the pane that was drawn last.
  outline.redraw = () => setDrawn(count => count + 1)
  // After each drawing: a step that came and went between two of them has changed the bookmarks, too.
  useEffect(() => {
    // This comes to rest: refresh redraws after a read, but the next call finds the last undo step
    // unchanged and returns at once.
    outline.refresh()
  })

  const { tree, selected, failure } = outline
  const add = (inside: boolean) =>
    attempt(async () => {
      const added = await bookmarkHere(doc)
      const parent = inside ? outline.selected : null
      // Unfolded before the change, which redraws as soon as the tree is edited, so the new child
      // shows at once.
      if (parent) outline.open.add(parent)
      // Only an edit that gives false stops the write, and push gives the new length, 1 for a
      // first child.
      await outline.change('Add bookmark', nodes =>
        parent ? childrenOf(parent).push(added) : insertAfter(nodes, added, outline.selected)
      )
    })
  const actions: TreeActions = {
    rename: node => setRenaming(node),
    add,
    remove() {
      const node = outline.selected
      if (!node) return
      // Cleared first, so the drawing that the change starts already has the delete button
      // disabled.
      outline.selected = null
      outline.change('Delete bookmark', nodes => remove(nodes, node))
    }
  }
  return (
    <>
      <PaneHeader title="Bookmarks">
        <IconButton
          icon="bookmark-plus"
          label="Add a bookmark for this page (or the selected text)"
          disabled={!tree}
          onClick={() => add(false)}
        />
        <IconButton
          icon="trash"
          label="Delete the selected bookmark"
          disabled={!selected}
          onClick={actions.remove}
        />
        <IconButton
          icon="chevrons-down"
          label="Expand all"
          disabled={!tree?.some(({ children }) => children?.length)}
          onClick={() => {
            const openAll = (nodes: BookmarkNode[] = []) => {
              for (const node of nodes) {
                if (node.children?.length) outline.open.add(node)
                openAll(node.children)
              }
            }
            openAll(tree!)
            // `open` is a plain Set, which Preact doesn't watch.
            outline.redraw()
          }}
        />
      </PaneHeader>
      {failure && (
        <p class="pane-empty" role="alert">{`The bookmarks could not be read. ${failure}`}</p>
      )}
      {tree?.length === 0 && (
        <div class="pane-empty bookmarks-none">
          <p>This PDF has no bookmarks.</p>
          <Button label="Add one for this page" onClick={() => add(false)} />
        </div>
      )}
      {!!tree?.length && (
        <BookmarkTree
          doc={doc}
          outline={outline}
          actions={actions}
          renaming={renaming}
          endRenaming={() => setRenaming(null)}
        />
      )}
    </>
  )
}
