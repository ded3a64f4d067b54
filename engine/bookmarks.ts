// The document's bookmark tree.
import type { EngineHost } from './host'
import { settled } from './layer'
import type { BookmarkNode, LinkTarget } from './types'

/** A bookmark as the engine layer reads it: entries without children may lack the list. */
interface ReadBookmark {
  title: string
  target?: unknown
  children?: ReadBookmark[]
}

export function bookmarks(host: EngineHost, id: string): BookmarkNode[] {
  return settled(host.e.getBookmarks(host.doc(id))).bookmarks.map(node)
}

function node({ title, target, children = [] }: ReadBookmark): BookmarkNode {
  return { title, target: target as LinkTarget | undefined, children: children.map(node) }
}
