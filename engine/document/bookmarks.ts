// Reading the document outline, which users know as bookmarks.
import type { EngineHost } from '../host'
import type { BookmarkNode } from '../types'

/** Damaged files may lead in circles, so no bookmark is read twice. */
export function bookmarks(host: EngineHost, id: string): BookmarkNode[] {
  const { m, mem } = host
  const docPtr = host.docPtr(id)
  const seen = new Set<number>()
  const children = (parent: number): BookmarkNode[] => {
    const list: BookmarkNode[] = []
    for (
      let bookmark = m.FPDFBookmark_GetFirstChild(docPtr, parent);
      bookmark && !seen.has(bookmark);
      bookmark = m.FPDFBookmark_GetNextSibling(docPtr, bookmark)
    ) {
      seen.add(bookmark)
      const current = bookmark
      const title = mem.readUtf16((ptr, size) => m.FPDFBookmark_GetTitle(current, ptr, size))
      const target = host.e.readPdfBookmarkTarget(
        docPtr,
        () => m.FPDFBookmark_GetAction(current),
        () => m.FPDFBookmark_GetDest(docPtr, current)
      )
      list.push({ title, target, children: children(current) })
    }
    return list
  }
  return children(0)
}
