// Reading the document outline, which users know as bookmarks.
import type { EngineHost } from '../host'
import type { BookmarkNode } from '../types'
import { otherFile } from './other-files'

/** Deeper ones stand beside their parents: the browser sends no record that has a thousand levels. */
const MOST_LEVELS = 200

/** Damaged files may lead in circles, so no bookmark is read twice. */
export function bookmarks(host: EngineHost, id: string): BookmarkNode[] {
  const { m, mem } = host
  const docPtr = host.docPtr(id)
  const seen = new Set<number>()
  const top: BookmarkNode[] = []
  /** The next bookmark of each level, and the list that it goes into. */
  const levels = [{ next: m.FPDFBookmark_GetFirstChild(docPtr, 0), list: top }]
  while (levels.length) {
    const level = levels[levels.length - 1]
    const { next: bookmark, list } = level
    if (!bookmark || seen.has(bookmark)) {
      levels.pop()
      continue
    }
    seen.add(bookmark)
    const title = mem.readUtf16((ptr, size) => m.FPDFBookmark_GetTitle(bookmark, ptr, size))
    const action = m.FPDFBookmark_GetAction(bookmark)
    const target =
      otherFile(host, action) ??
      host.e.readPdfBookmarkTarget(
        docPtr,
        () => action,
        () => m.FPDFBookmark_GetDest(docPtr, bookmark)
      )
    const node = { title, target, children: [] }
    list.push(node)
    level.next = m.FPDFBookmark_GetNextSibling(docPtr, bookmark)
    levels.push({
      next: m.FPDFBookmark_GetFirstChild(docPtr, bookmark),
      list: levels.length < MOST_LEVELS ? node.children : list
    })
  }
  return top
}
