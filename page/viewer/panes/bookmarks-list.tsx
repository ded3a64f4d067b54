// The bookmarks as a tree that the mouse and the keyboard go through, rename and rearrange.
import { useId, useLayoutEffect, useRef, useState } from 'preact/hooks'
import type { BookmarkNode } from '../../../engine/types'
import { app } from '../../core/app'
import type { MenuItem } from '../../core/controls'
import { rowPlace, rowsHeight, useRowWindow } from '../../core/controls/row-window'
import type { Doc } from '../../core/document/doc'
import {
  dropTyping,
  finishTyping,
  leaveTyping,
  openTyping,
  type Typing
} from '../../core/document/typing'
import { attempt } from '../../core/job'
import { followLink } from '../overlay/links'
import { type DropMode, move, targetAt } from './bookmark-tree'
import type { Outline } from './outline'

const DRAG_TYPE = 'text/bookmark'
/** Below this part of a row's height a dragged bookmark goes into it. */
const IN_FROM = 0.6

/**
 * Where the dragged bookmark would land. Null in its place means the end of the top level, or that
 * nothing is dragged.
 */
interface Drop {
  node: BookmarkNode
  mode: DropMode
}

/**
 * `add` and `remove` are not told a bookmark: the menu selects its row before offering them, and
 * the Delete key works only with a selection.
 */
export interface TreeActions {
  add: (inside: boolean) => unknown
  rename: (node: BookmarkNode) => void
  remove: () => void
}

interface TreeProps {
  doc: Doc
  outline: Outline
  actions: TreeActions
  /**
   * The bookmark whose title is being typed, or null. Its row can't be dragged, followed or opened
   * as a menu meanwhile.
   */
  renaming: BookmarkNode | null
  endRenaming: () => void
}

/**
 * Draws the rows that `outline` holds. Selection, folding and scroll position are written straight
 * into `outline`, so each change of the first two needs `outline.redraw()` to be seen. Changes to
 * the bookmarks themselves go through `outline.change` or `outline.rename`.
 */
export function BookmarkTree({ doc, outline, actions, renaming, endRenaming }: TreeProps) {
  const list = useRef<HTMLDivElement>(null)
  const id = useId()
  const [dragged, setDragged] = useState<BookmarkNode | null>(null)
  const [drop, setDrop] = useState<Drop | null>(null)
  const { rows, selected } = outline
  // -1 when nothing is selected or the selected bookmark lies in a folded one.
  const at = rows.findIndex(({ node }) => node === selected)
  // The selected and the dragged row are named as well: `aria-activedescendant` points at the
  // element of the one, and `dragend` is sent to that of the other.
  const inView = useRowWindow(list, rows.length, [
    at,
    rows.findIndex(({ node }) => node === dragged)
  ])

  // The position is kept in `outline` by `onScroll`, so a list that is built again starts where
  // the last one was left. This effect stands before the next one, which then brings the selected
  // row into view from there.
  useLayoutEffect(() => {
    if (list.current) list.current.scrollTop = outline.scrollTop
  }, [])
  useLayoutEffect(() => {
    inView.show(at)
  }, [selected])

  const select = (node: BookmarkNode | undefined) => {
    // Steps past either end of an empty list come here without a node and leave the selection
    // alone.
    if (node) outline.selected = node
    outline.redraw()
  }
  const go = (node: BookmarkNode) => {
    select(node)
    // A bookmark without a target is only selected, since `followLink` returns at once.
    return attempt(() => followLink(doc, node.target))
  }
  const fold = (node: BookmarkNode, open = !outline.open.has(node)) => {
    if (open) outline.open.add(node)
    else outline.open.delete(node)
    // A click on the fold button would otherwise take the focus from the tree, and the arrow keys
    // with it.
    list.current?.focus({ preventScroll: true })
    outline.redraw()
  }
  const setDestination = () =>
    attempt(async () => {
      // Bookmark and page are both read before the first wait, so selecting or scrolling in the
      // meantime doesn't change which bookmark is set or where it leads.
      const node = outline.selected!
      const { page } = doc.view
      // The page's 0, 0 has to be turned into the file's own space, which is what `targetAt`
      // expects.
      const [x, y] = await doc.engine.call('toPdf', doc.id, page, 0, 0)
      const isSet = await outline.change('Set bookmark destination', () => {
        node.target = targetAt(page, { x, y })
      })
      if (isSet) app.toast('The bookmark now goes to this page.')
    })
  const menu = (node: BookmarkNode): MenuItem[] => [
    { label: 'Go to bookmark', icon: 'bookmark', run: () => go(node) },
    { label: 'Rename', icon: 'pencil', keys: 'F2', run: () => actions.rename(node) },
    { label: 'Set destination to the current page', icon: 'map-pin', run: setDestination },
    { label: 'Add bookmark inside', icon: 'bookmark-plus', run: () => actions.add(true) },
    { sep: true },
    { label: 'Delete', icon: 'trash', keys: 'Del', run: actions.remove }
  ]
  const openMenu = (event: MouseEvent, node: BookmarkNode) => {
    event.preventDefault()
    // Keeps the tree's own `onContextMenu` from opening a second menu. That one serves the menu
    // key, for which the selected row is used.
    event.stopPropagation()
    select(node)
    app.openMenu(event.clientX, event.clientY, menu(node))
  }

  // The field is about to go, so the focus returns to the tree for the next key.
  const closeTitle = () => {
    endRenaming()
    list.current?.focus({ preventScroll: true })
  }

  const onKeyDown = (event: KeyboardEvent) => {
    // Keys held with Ctrl, Alt or Meta are left to others.
    if (renaming || event.ctrlKey || event.altKey || event.metaKey) return
    const node = selected
    const isOpen = !!node && outline.open.has(node)
    // For the path 2, 0, 1 this is "2,0", the joined path of the parent. At the top level it is
    // empty, which matches no row, so the left arrow then keeps the selection.
    const parent = rows[at]?.path.slice(0, -1).join()
    // An entry that is undefined, null, false or 0 means that the key has nothing to do here; it
    // then passes on with its usual effect.
    const steps: Record<string, (() => unknown) | undefined | false | null> = {
      // With nothing selected `at` is -1, so both the down and the up arrow choose the first row.
      ArrowDown: () => select(rows[Math.min(at + 1, rows.length - 1)]?.node),
      ArrowUp: () => select(rows[Math.max(at - 1, 0)]?.node),
      Home: () => select(rows[0]?.node),
      End: () => select(rows.at(-1)?.node),
      ArrowRight:
        node &&
        !!node.children?.length &&
        (() => (isOpen ? select(rows[at + 1]?.node) : fold(node))),
      ArrowLeft:
        node &&
        (() =>
          isOpen ? fold(node) : select(rows.find(({ path }) => path.join() === parent)?.node)),
      Enter: node && (() => go(node)),
      F2: node && (() => actions.rename(node)),
      Delete: node && actions.remove
    }
    const step = steps[event.key]
    if (!step) return
    event.preventDefault()
    event.stopPropagation()
    step()
  }

  /** Where a bookmark that is dragged here would go; below the last row, to the end. */
  const dropAt = ({ target, clientY }: DragEvent): Drop | null => {
    const row = (target as Element).closest<HTMLElement>('[role="treeitem"]')
    if (!row) return null
    const { top, height } = row.getBoundingClientRect()
    // In a row 20 high whose top is at 100, the border is at 112: down to there the bookmark goes
    // before the row, further down into it.
    const mode = clientY > top + IN_FROM * height ? 'in' : 'before'
    return { node: rows[Number(row.dataset.row)]!.node, mode }
  }
  const endDrag = () => {
    setDragged(null)
    setDrop(null)
  }

  return (
    <div
      class="bookmarks"
      role="tree"
      aria-label="Bookmarks"
      aria-activedescendant={at < 0 ? undefined : `${id}-${at}`}
      tabIndex={0}
      ref={list}
      onScroll={({ currentTarget }) => (outline.scrollTop = currentTarget.scrollTop)}
      onKeyDown={onKeyDown}
      onContextMenu={event => selected && selected !== renaming && openMenu(event, selected)}
      onDragOver={event => {
        // A drag that didn't start in this tree is not accepted: without `preventDefault` the
        // browser allows no drop.
        if (!dragged) return
        event.preventDefault()
        const to = dropAt(event)
        // `dragover` keeps firing while the pointer rests, and `dropAt` makes a new object each
        // time, so the fields are compared to avoid needless redraws.
        if (drop?.node !== to?.node || drop?.mode !== to?.mode) setDrop(to)
      }}
      onDrop={event => {
        if (!dragged) return
        event.preventDefault()
        // Below the last row there is no node, and `move` then puts the bookmark at the end.
        const { node = null, mode = 'before' } = dropAt(event) ?? {}
        // Unfolded first, so that the moved bookmark stays visible in its new parent.
        if (node && mode === 'in') outline.open.add(node)
        outline.change('Move bookmark', nodes => move(nodes, dragged, node, mode))
        endDrag()
      }}
      onDragEnd={endDrag}
    >
      <div role="presentation" style={rowsHeight(rows.length)}>
        {inView.rows.map(row => {
          const { node, path } = rows[row]!
          return (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the tree hears the keys
            // biome-ignore lint/a11y/useFocusableInteractive: the tree keeps the focus when rows scroll away
            <div
              key={path.join()}
              id={`${id}-${row}`}
              data-row={row}
              class="bookmark"
              role="treeitem"
              aria-level={path.length}
              aria-selected={node === selected}
              aria-expanded={node.children?.length ? outline.open.has(node) : undefined}
              data-drop={drop?.node === node ? drop.mode : undefined}
              style={{ ...rowPlace(row), paddingLeft: `min(${(path.length - 1) * 14}px, 60%)` }}
              title={node.title}
              translate={false}
              draggable={node !== renaming}
              onClick={() => node !== renaming && go(node)}
              onDblClick={() => actions.rename(node)}
              onContextMenu={event => node !== renaming && openMenu(event, node)}
              onDragStart={event => {
                // The drop takes the bookmark from `dragged` and doesn't read this data back.
                event.dataTransfer!.setData(DRAG_TYPE, path.join('.'))
                event.dataTransfer!.effectAllowed = 'move'
                setDragged(node)
              }}
            >
              <FoldButton node={node} isOpen={outline.open.has(node)} onFold={() => fold(node)} />
              {node === renaming ? (
                <TitleField doc={doc} outline={outline} node={node} onEnd={closeTitle} />
              ) : (
                <span class="bookmark-title" translate={!node.title}>
                  {node.title || 'Untitled'}
                </span>
              )}
            </div>
          )
        })}
      </div>
    </div>
  )
}

interface FoldButtonProps {
  node: BookmarkNode
  isOpen: boolean
  onFold: () => void
}

function FoldButton({ node, isOpen, onFold }: FoldButtonProps) {
  // A bookmark without children gets an empty element in the button's place.
  if (!node.children?.length) return <i />
  return (
    <button
      type="button"
      class="bookmark-fold"
      tabIndex={-1}
      // The row tells its state itself; this would be read as part of its title.
      aria-hidden="true"
      onClick={event => {
        // Otherwise the click would reach the row and follow the bookmark too.
        event.stopPropagation()
        onFold()
      }}
      onDblClick={event => event.stopPropagation()}
    >
      {isOpen ? '▾' : '▸'}
    </button>
  )
}

interface TitleFieldProps {
  doc: Doc
  outline: Outline
  node: BookmarkNode
  onEnd: () => void
}

/** Enter and leaving the field keep what was typed; Escape doesn't. */
function TitleField({ doc, outline, node, onEnd }: TitleFieldProps) {
  const field = useRef<HTMLInputElement>(null)
  const typing = useRef<Typing<string>>(null)
  useLayoutEffect(() => {
    const input = field.current!
    input.focus()
    input.select()
    typing.current = {
      doc,
      // A title left blank falls back to the one the bookmark had.
      text: () => input.value.trim() || node.title,
      write: (into, title) => outline.rename(node, title, into),
      leave: () => input.blur(),
      giveUp
    }
    openTyping(typing.current)
    // As the effect's cleanup this runs whenever the field goes away, also when its row or the
    // whole pane is removed without Enter or Escape. `keep` and `giveUp` are declared further down
    // but are set by the time the effect runs.
    return keep
  }, [])
  const keep = () => void attempt(() => leaveTyping(typing.current!))
  const giveUp = () => end(() => dropTyping(typing.current!))
  // Settles the typing while the field still exists, since `onEnd` takes it away.
  const end = (see: () => void) => {
    see()
    onEnd()
  }
  return (
    <input
      type="text"
      class="bookmark-field"
      aria-label="Bookmark title"
      defaultValue={node.title}
      ref={field}
      // Looking something up in another window doesn't end the typing.
      onBlur={({ currentTarget }) => {
        // When the whole window loses the focus, the field stays the document's active element.
        if (document.activeElement !== currentTarget) void finishTyping(typing.current!, onEnd)
      }}
      onKeyDown={event => {
        event.stopPropagation()
        // Enter and Escape belong to the input method while it composes a character.
        if (event.isComposing) return
        // At once: the next key is for the tree.
        if (event.key === 'Enter') end(keep)
        else if (event.key === 'Escape') giveUp()
      }}
    />
  )
}
