// Bookmarks made from a document's headings, nested by their size.
import type { BookmarkNode } from '../../../engine/types'
import { readHeadings } from '../../convert/export/export-bytes'
import type { Heading } from '../../convert/export/writers/headings'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { noneUnread, tellUnread } from '../../core/document/unread-pages'
import { runJob } from '../../core/job'
import { plural } from '../../core/util'
import { targetAt } from '../../viewer/panes/bookmark-tree'
import { showPane } from '../../viewer/panes/pane-header'

/**
 * Counted in characters, not in UTF-16 units.
 */
const LONGEST_TITLE = 120
/** How far above a heading its bookmark leads, in points. */
const ABOVE = 6

/** Asks what to do with the bookmarks that are there. */
export async function askForAutoBookmarks(doc: Doc): Promise<void> {
  const { length } = await doc.engine.call('bookmarks', doc.id)
  const question = `This PDF already has ${plural(length, 'bookmark')}.`
  const choices = ['Replace them', 'Add to them', 'Cancel']
  // The answer is the index of the choice. With no bookmarks there is nothing to lose, so it is 0,
  // as for replacing, and no question appears.
  const answer = length ? await app.ask('Bookmarks from headings', question, choices) : 0
  if (answer < 2) await autoBookmarks(doc, answer === 0)
}

/** Answers how many were made. */
export async function autoBookmarks(doc: Doc, replace: boolean): Promise<number> {
  // Filled while the headings are read, then reported, even if no heading was found.
  const unread = noneUnread()
  const headings = await runJob('Finding headings', job => readHeadings(doc, job, unread))
  tellUnread(unread)
  if (!headings.length) {
    app.toast('Vellumora did not find headings (larger text) to make bookmarks from.')
    return 0
  }
  // `Promise.all` keeps the order of the headings, which the nesting depends on.
  const made = nested(await Promise.all(headings.map(heading => bookmarkOf(doc, heading))))
  const write = async () => {
    // Read inside the change, so the new ones are added to the bookmarks that stand at that
    // moment.
    const present = replace ? [] : await doc.engine.call('bookmarks', doc.id)
    await doc.engine.call('setBookmarks', doc.id, [...present, ...made])
  }
  await doc.change('Make bookmarks', write, [], 'assemble')
  showPane('bookmarks')
  app.toast(`Made ${plural(headings.length, 'bookmark')} from the headings.`, 'ok')
  return headings.length
}

type Leveled = [node: BookmarkNode, level: number]

async function bookmarkOf(doc: Doc, { title, level, page, top }: Heading): Promise<Leveled> {
  // `top` counts down from the page's upper edge, so a heading at 4 gives 0 rather than a point
  // above the page.
  const [x, y] = await doc.engine.call('toPdf', doc.id, page, 0, Math.max(0, top - ABOVE))
  // Spreading splits by code point, so the cut cannot halve a surrogate pair.
  const words = [...title].slice(0, LONGEST_TITLE).join('')
  return [{ title: words, target: targetAt(page, { x, y }), children: [] }, level]
}

/** Each goes into the last one before it of a larger size. */
export function nested(nodes: Leveled[]): BookmarkNode[] {
  const top: BookmarkNode[] = []
  // The chain of headings that can still take children, with levels rising strictly from first to
  // last.
  const open: Leveled[] = []
  for (const [node, level] of nodes) {
    // Equal levels close too, which makes them siblings. For 2, 3, 1 the 3 goes into the 2, then
    // the 1 closes both and lands at the top.
    while (open.length && open.at(-1)![1] >= level) open.pop()
    ;(open.at(-1)?.[0].children ?? top).push(node)
    open.push([node, level])
  }
  return top
}
