// The text of a page for whoever looks for what must go. What can't be searched is noted, because nothing
// found there proves nothing.
import type { PageText } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import {
  noneUnread,
  notePictures,
  readOrNote,
  type UnreadPages
} from '../../core/document/unread-pages'
import { isLacking } from './misread'

/** What the last search of each document could not read. */
const lastUnread = new WeakMap<Doc, UnreadPages>()

/** The pages on which it may have missed something; pictures beside their text don't count. Told once. */
export function takeUnread(doc: Doc): UnreadPages {
  const { failed, withoutText, unclear } = lastUnread.get(doc) ?? noneUnread()
  lastUnread.delete(doc)
  return { failed, withoutText, unclear, withPictures: [] }
}

/** Null where there is none. Asked of the engine itself: the document would keep the text of every page. */
export async function searchableText(
  doc: Doc,
  page: number,
  unread: UnreadPages
): Promise<PageText | null> {
  const { engine, id } = doc
  lastUnread.set(doc, unread)
  const text = await readOrNote(doc, page, unread, () => engine.call('pageText', id, page))
  if (!text) return null
  const unreadWords = () => engine.call('hasUnreadWords', id, page)
  const isTextless = await readOrNote(doc, page, unread, async () =>
    text.chars.some(char => char.trim())
      ? isMarkedScan(doc, page, text)
      : (await engine.call('textlessPages', id, [page])).length > 0
  )
  if (isTextless) unread.withoutText.push(page)
  else if (text.unreadable || (await readOrNote(doc, page, unread, unreadWords)))
    unread.unclear.push(page)
  // Now, because the page is still loaded.
  await notePictures(doc, [page], unread)
  return text
}

export function noteUnclearPage({ unclear }: UnreadPages, page: number): void {
  if (!unclear.includes(page)) unclear.push(page)
}

/** Notes a page that paints these words where its text doesn't have them, as in a pattern or a soft mask. */
export async function noteInnerWords(
  doc: Doc,
  page: number,
  words: RegExp,
  text: PageText,
  unread: UnreadPages
): Promise<void> {
  const { engine, id } = doc
  const inner = await readOrNote(doc, page, unread, () => engine.call('innerTexts', id, page))
  const found = (inner ?? []).flatMap(text => words.exec(text)?.[0] ?? [])
  if (isLacking([text.chars.join('')], found)) noteUnclearPage(unread, page)
}

/** Page numbers and watermarks are never longer. */
const MOST_MARKED = 500

/** Whether the page is a scan with nothing but stamped marks for text. */
async function isMarkedScan({ engine, id }: Doc, page: number, text: PageText): Promise<boolean> {
  if (text.n > MOST_MARKED) return false
  if ((await engine.call('needsOcr', id, page)).chars) return false
  return (await engine.call('findScans', id, [page])).length > 0
}
