// Bookmarks saved as a text file, made from one, or made for every few pages.
import { decodeText } from '../../../common/text-decoding'
import type { BookmarkNode, Point } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { unprotectedNote } from '../../core/files/results'
import { basename, fileBytes, plural, stripExt } from '../../core/util'
import { velm } from '../../core/velm'
import { targetAt } from '../../viewer/panes/bookmark-tree'
import { showPane } from '../../viewer/panes/pane-header'
import { bookmarksToText, textToBookmarks } from './bookmark-text'

const bookmarksOf = (doc: Doc) => doc.engine.call('bookmarks', doc.id)

/** Each page's top-left corner as displayed, in PDF user space: pages may be cropped or turned. */
function pageTops(doc: Doc): Promise<Point[]> {
  return Promise.all(
    doc.pages.map(async (_, page) => {
      const [x, y] = await doc.engine.call('toPdf', doc.id, page, 0, 0)
      return { x, y }
    })
  )
}

async function setBookmarks(doc: Doc, label: string, tree: BookmarkNode[], added: number) {
  await doc.change(label, () => doc.engine.call('setBookmarks', doc.id, tree), [], 'assemble')
  showPane('bookmarks')
  app.toast(`Added ${plural(added, 'bookmark')}.`, 'ok')
}

export async function saveBookmarksAsText(doc: Doc): Promise<void> {
  const tree = await bookmarksOf(doc)
  if (!tree.length) return app.toast('This PDF has no bookmarks.')
  const path = await velm.saveDialog({
    title: 'Save bookmarks',
    defaultPath: `${stripExt(doc.path ?? doc.name)} bookmarks.txt`,
    filters: [{ name: 'Text file', extensions: ['txt'] }]
  })
  if (!path) return
  await velm.writeFile(path, new TextEncoder().encode(bookmarksToText(tree)))
  const show = { label: 'Show', run: () => velm.showInFolder(path) }
  app.toast(`Saved the bookmarks as ${basename(path)}.${unprotectedNote(doc)}`, 'ok', show)
}

export async function bookmarksFromTextFile(doc: Doc): Promise<void> {
  const title = 'Bookmarks from a text file'
  const filters = [{ name: 'Text files', extensions: ['txt', 'csv', 'tsv'] }]
  const [path] = await velm.openDialog({ title, filters })
  if (!path) return
  const text = decodeText(await fileBytes(path))
  const tops = await pageTops(doc)
  const { list, n } = textToBookmarks(text, doc.count, page => tops[page]!)
  if (!n)
    return app.toast(
      'No bookmarks were found in that file. Write one per line: the title, a tab, then the page number.'
    )
  const present = await bookmarksOf(doc)
  const question = `This PDF already has ${plural(present.length, 'bookmark')} at the top level.`
  const choices = ['Replace them', 'Add to them', 'Cancel']
  const answer = present.length ? await app.ask(title, question, choices) : 0
  if (answer > 1) return
  await setBookmarks(doc, 'Bookmarks from a file', answer ? [...present, ...list] : list, n)
}

export async function bookmarkEveryPages(doc: Doc): Promise<void> {
  const question = 'Add a bookmark every how many pages? (1 bookmarks every page)'
  const answer = await app.prompt('Bookmark pages', question, '1', { type: 'number' })
  if (!answer) return
  const step = Math.max(1, Number.parseInt(answer, 10) || 1)
  const tops = await pageTops(doc)
  const labelOf = (page: number) => doc.pages[page]!.label || String(page + 1)
  const made: BookmarkNode[] = []
  for (let first = 0; first < doc.count; first += step) {
    const last = Math.min(doc.count, first + step) - 1
    const title = step === 1 ? `Page ${labelOf(first)}` : `Pages ${labelOf(first)}–${labelOf(last)}`
    made.push({ title, target: targetAt(first, tops[first]!) })
  }
  await setBookmarks(doc, 'Bookmark pages', [...(await bookmarksOf(doc)), ...made], made.length)
}
