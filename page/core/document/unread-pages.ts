// The pages whose text can't be read, or not all of it. Whoever looks for something on the pages goes on
// with the others, and names these at the end: what stands there may be just what was looked for.
import { noteFault } from '../../../common/faults'
import { app } from '../app'
import { isQuiet, Refusal } from '../errors'
import { listed } from '../listed'
import { rangesText } from '../util'
import type { Doc } from './doc'
import type { EngineError } from './engine-client'

export interface UnreadPages {
  /** Reading them failed. */
  failed: number[]
  /** They show something but have no text, such as scans. */
  withoutText: number[]
  /** Some of their letters can't be told. */
  unclear: number[]
  /** Beside their text, they have pictures with words. */
  withPictures: number[]
}

export const noneUnread = (): UnreadPages => ({
  failed: [],
  withoutText: [],
  unclear: [],
  withPictures: []
})

/** What `read` answers of the page. If that fails, the page is noted and the answer is null. */
export async function readOrNote<Result>(
  doc: Doc,
  page: number,
  { failed }: Pick<UnreadPages, 'failed'>,
  read: () => Promise<Result>
): Promise<Result | null> {
  try {
    return await readTwice(doc, read)
  } catch (failure) {
    // Forbidden, called off, or there is nobody left to read the other pages.
    const isOver = doc.closed || doc.engine.dead
    if (isOver || isQuiet(failure) || failure instanceof Refusal) throw failure
    noteFault(failure)
    if (!failed.includes(page)) failed.push(page)
    return null
  }
}

async function readTwice<Result>(doc: Doc, read: () => Promise<Result>): Promise<Result> {
  try {
    return await read()
  } catch (failure) {
    if ((failure as EngineError).code !== 'crash' || doc.unattended) throw failure
    // The engine starts anew, in turn.
    await doc.inTurn(async () => {})
    return read()
  }
}

/** Pages that are looked at in one go. The text of the first kind is mostly known. */
const AT_ONCE = { textlessPages: 200, unclearPages: 20, pagesWithPictureWords: 5 }

/** For whoever found nothing: notes on which of these pages there was nothing to search. */
export async function noteTextless(
  doc: Doc,
  pages: number[],
  { failed, withoutText }: UnreadPages,
  stopped = () => false
): Promise<void> {
  const read = pages.filter(page => !failed.includes(page))
  withoutText.push(...(await pagesThat('textlessPages', doc, read, stopped)))
}

/** The same for letters that can't be told, which takes about as long as the search itself. */
export async function noteUnclear(
  doc: Doc,
  pages: number[],
  { failed, withoutText, unclear }: UnreadPages,
  stopped: () => boolean
): Promise<void> {
  const read = pages.filter(page => !failed.includes(page) && !withoutText.includes(page))
  unclear.push(...(await pagesThat('unclearPages', doc, read, stopped)))
}

/** Pages that were searched, but whose pictures have words, too. */
export async function notePictures(
  doc: Doc,
  pages: number[],
  { failed, withoutText, withPictures }: UnreadPages,
  stopped = () => false
): Promise<void> {
  const read = pages.filter(page => !failed.includes(page) && !withoutText.includes(page))
  withPictures.push(...(await pagesThat('pagesWithPictureWords', doc, read, stopped)))
}

async function pagesThat(
  op: keyof typeof AT_ONCE,
  { engine, id }: Doc,
  pages: number[],
  stopped: () => boolean
): Promise<number[]> {
  const found: number[] = []
  for (let from = 0; from < pages.length && !stopped(); from += AT_ONCE[op]) {
    const some = engine.call(op, id, pages.slice(from, from + AT_ONCE[op]))
    // Those pages were read a moment ago.
    found.push(...((await some.catch(noteFault)) ?? []))
  }
  return found
}

/** "page 3", "pages 2 and 5", "pages 1-4, 7 and 9" */
export const pagesText = (pages: number[]): string =>
  `${new Set(pages).size === 1 ? 'page' : 'pages'} ${numbersText(pages)}`

/** "3", "2 and 5", "1-4, 7 and 9" */
function numbersText(pages: number[]): string {
  const ranges = rangesText(pages)
  const last = ranges.lastIndexOf(', ')
  return last < 0 ? ranges : `${ranges.slice(0, last)} and ${ranges.slice(last + 2)}`
}

/** A sentence for each reason; none when all was read. */
export function unreadNotes({ failed, withoutText, unclear, withPictures }: UnreadPages): string[] {
  const notes: string[] = []
  if (failed.length) {
    const where = pagesText(failed)
    notes.push(
      `The text of ${where} could not be read. Look at ${failed.length === 1 ? 'it' : 'them'} yourself.`
    )
  }
  if (withoutText.length) {
    const ranges = rangesText(withoutText)
    notes.push(
      withoutText.length === 1
        ? `Page ${ranges} has no text and could not be searched. If it is a scan, use Convert > Recognize text first.`
        : `Pages ${ranges} have no text and could not be searched. If they are scans, use Convert > Recognize text first.`
    )
  }
  if (unclear.length)
    notes.push(`Some text on ${pagesText(unclear)} can't be read. Look at it yourself.`)
  if (withPictures.length) {
    const numbers = numbersText(withPictures)
    notes.push(
      withPictures.length === 1
        ? `Page ${numbers} has pictures, which were not searched.`
        : `Pages ${numbers} have pictures, which were not searched.`
    )
  }
  return notes
}

/** A notice that names them, if there are any; with the document's name where there are several. */
export function tellUnread(unread: UnreadPages, name = ''): void {
  const notes = unreadNotes(unread)
  if (notes.length) app.toast((name && `${name}: `) + listed(notes, ' '), 'error')
}
