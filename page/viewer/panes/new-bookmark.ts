// A bookmark for the selected text, or for the page that is being read.
import type { BookmarkNode } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { box } from '../../core/document/text-geometry'
import { selectedText } from '../tools/text-selection'
import { targetAt } from './bookmark-tree'
import { showPane } from './pane-header'

const LONGEST_TITLE = 120

/** It leads to the first selected line, else to the page's top. */
export async function bookmarkHere(
  doc: Doc,
  nameOf = (page: number) => doc.pages[page]?.label || String(page + 1)
): Promise<BookmarkNode> {
  const sel = doc.sel?.kind === 'text' ? doc.sel : null
  const page = sel?.page ?? doc.view.page
  const words = (await selectedText(doc)).replace(/\s+/g, ' ').trim()
  const title = [...words].slice(0, LONGEST_TITLE).join('') || `Page ${nameOf(page)}`
  // The end of a selection over several pages counts on another page.
  const first = sel && ((sel.page2 ?? page) === page ? Math.min(sel.start, sel.end) : sel.start)
  const top = first === null ? 0 : box(await doc.text(page), first).y || 0
  const [x, y] = await doc.engine.call('toPdf', doc.id, page, 0, top)
  return { title, target: targetAt(page, { x, y }), children: [] }
}

/** For the menu of selected text. */
export async function addBookmarkFromSelection(doc: Doc): Promise<void> {
  const added = await bookmarkHere(doc, page => String(page + 1))
  const append = async () => {
    const tree = await doc.engine.call('bookmarks', doc.id)
    await doc.engine.call('setBookmarks', doc.id, [...tree, added])
  }
  await doc.change('Add bookmark', append, [], 'assemble')
  showPane('bookmarks')
}
