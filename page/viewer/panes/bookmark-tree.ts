// The bookmark tree as the pane changes it. A bookmark is addressed by its path: the indices from the top
// level down.
import type { BookmarkNode, LinkTarget, Point } from '../../../engine/types'

type Path = number[]
export type DropMode = 'in' | 'before'

interface BookmarkRow {
  node: BookmarkNode
  path: Path
}

/** An /XYZ destination at a point of PDF user space that keeps the reader's zoom. */
export function targetAt(page: number, { x, y }: Point): LinkTarget {
  const zoom = { mode: 1, params: { x, y, zoom: 0 } }
  return { type: 'destination', destination: { pageIndex: page, zoom, view: [x, y, 0] } }
}

/** Each bookmark before its children, those of folded ones left out. */
export function shownRows(
  tree: BookmarkNode[],
  open: ReadonlySet<BookmarkNode>,
  above: Path = []
): BookmarkRow[] {
  return tree.flatMap((node, at) => {
    const path = [...above, at]
    return [{ node, path }, ...(open.has(node) ? shownRows(node.children ?? [], open, path) : [])]
  })
}

function pathOf(tree: BookmarkNode[], wanted: BookmarkNode): Path | null {
  for (const [at, node] of tree.entries()) {
    if (node === wanted) return [at]
    const below = pathOf(node.children ?? [], wanted)
    if (below) return [at, ...below]
  }
  return null
}

/** The list that the bookmark at this path stands in. */
function siblings(tree: BookmarkNode[], path: Path): BookmarkNode[] {
  return path.slice(0, -1).reduce((list, at) => childrenOf(list[at]!), tree)
}

export function childrenOf(node: BookmarkNode): BookmarkNode[] {
  node.children ??= []
  return node.children
}

export function remove(tree: BookmarkNode[], node: BookmarkNode): void {
  const path = pathOf(tree, node)
  if (path) siblings(tree, path).splice(path.at(-1)!, 1)
}

/** Puts the bookmark right behind another, or at the end. */
export function insertAfter(
  tree: BookmarkNode[],
  node: BookmarkNode,
  other: BookmarkNode | null
): void {
  const path = other && pathOf(tree, other)
  if (path) siblings(tree, path).splice(path.at(-1)! + 1, 0, node)
  else tree.push(node)
}

/**
 * Moves a bookmark with all below it into another, as its last child, or before it; without another to the
 * end. False when it can't go there.
 */
export function move(
  tree: BookmarkNode[],
  node: BookmarkNode,
  to: BookmarkNode | null,
  mode: DropMode
): boolean {
  if (to && (to === node || pathOf(childrenOf(node), to))) return false
  remove(tree, node)
  const path = to && pathOf(tree, to)
  if (!path) tree.push(node)
  else if (mode === 'in') childrenOf(to).push(node)
  else siblings(tree, path).splice(path.at(-1)!, 0, node)
  return true
}

/** Finds bookmarks of the former tree again in one that was read anew: by their place and title. */
export function findAgain(
  before: BookmarkNode[],
  now: BookmarkNode[],
  wanted: ReadonlySet<BookmarkNode>
): Set<BookmarkNode> {
  const found = new Set<BookmarkNode>()
  const visit = (old: BookmarkNode[], fresh: BookmarkNode[]) => {
    const byTitle = new Map(fresh.toReversed().map(one => [one.title, one]))
    for (const [at, node] of old.entries()) {
      const same = fresh[at]?.title === node.title ? fresh[at] : byTitle.get(node.title)
      if (!same) continue
      if (wanted.has(node)) found.add(same)
      visit(node.children ?? [], same.children ?? [])
    }
  }
  visit(before, now)
  return found
}
