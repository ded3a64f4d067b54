// Reading the document outline, which users know as bookmarks.

import { lookInto } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { type PdfValue, Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import type { BookmarkNode } from '../types'
import { targetOf } from './link-targets'

/** Deeper ones stand beside their parents: the browser sends no record that has a thousand levels. */
const MOST_LEVELS = 200

/** Damaged files may lead in circles, so no bookmark is read twice. */
export function bookmarks(doc: OpenDocument): BookmarkNode[] {
  const { engine } = doc
  const { m, mem } = engine
  const docPtr = doc.forReading().docPtr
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
    const at = seen.size
    seen.add(bookmark)
    const title = mem.readUtf16((ptr, size) => m.FPDFBookmark_GetTitle(bookmark, ptr, size))
    const target = targetOf(engine, docPtr, {
      action: m.FPDFBookmark_GetAction(bookmark),
      dest: m.FPDFBookmark_GetDest(docPtr, bookmark),
      owner: () => lookInto(doc, outlineItems)[at]?.num
    })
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

export function outlineOf(file: EditedFile): PdfValue | undefined {
  return file.catalog.get('Outlines')
}

/** The objects of the present bookmarks, in the same order as they are read. */
export function outlineItems(file: EditedFile): Ref[] {
  const items: Ref[] = []
  const seen = new Set<number>()
  const open = [file.dict(outlineOf(file)).get('First')]
  while (open.length) {
    const item = open.pop()
    if (!(item instanceof Ref) || seen.has(item.num) || !file.dict(item).size) continue
    seen.add(item.num)
    items.push(item)
    const dict = file.dict(item)
    // The children come before the next sibling.
    open.push(dict.get('Next'), dict.get('First'))
  }
  return items
}
