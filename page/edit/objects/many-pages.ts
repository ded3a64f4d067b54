// Repeating the selected content or comments on other pages, at the same place.
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { allPages } from '../../core/document/page-selection'
import { type Job, runJob } from '../../core/job'
import { fromE, parseRanges, plural } from '../../core/util'
import { keysOf } from '../tool/selection'
import { editState } from '../tool/state'
import { NOT_COPIED, SOME_NOT_COPIED } from './copies'

/** Every request loads the document anew; between two, Cancel is heard. */
const PAGES_AT_ONCE = 200

function hasSelection(doc: Doc): boolean {
  // Either kind of selection will do: blocks of the edit tool or comments. The notice is shown
  // here, so callers just stop.
  const isSelected = editState.sels.length > 0 || doc.sel?.kind === 'annots'
  if (!isSelected)
    app.toast('Select something on the page first: with Edit text & pictures, or a comment.')
  return isSelected
}

export async function askPutOnPages(doc: Doc): Promise<void> {
  if (!hasSelection(doc)) return
  const label = 'Which pages (for example 2-5, 8, or all)'
  const answer = await app.prompt('Put on many pages', label, 'all')
  if (answer === null) return
  // An empty answer means all pages, like "all" in any case; null, from a cancelled prompt, has
  // already ended the work.
  const pages = /^(all)?$/i.test(answer.trim())
    ? allPages(doc)
    : parseRanges(answer, doc.pages.length)
  if (!pages?.length) throw new Error('Those pages are not in this document.')
  const count = await putOnPages(doc, pages)
  if (count) app.toast(`Copied to ${plural(count, 'page')}.`, 'ok')
}

/** Answers how many pages got a copy; the selection's own page gets none. */
export async function putOnPages(doc: Doc, pages: number[]): Promise<number> {
  if (!hasSelection(doc)) return 0
  const ks = keysOf(editState.sels)
  // Blocks win when both kinds are selected. When there are no blocks, `hasSelection` has made
  // sure that comments are.
  const comments = !ks.length && doc.sel?.kind === 'annots' ? doc.sel : null
  const source = comments?.page ?? editState.page
  // Pages named twice get one copy, and the source page none: 0, 1, 1, 2 from page 0 leaves 1 and
  // 2.
  const targets = [...new Set(pages)].filter(page => page !== source)
  const label = `Put on ${plural(targets.length, 'page')}`
  // All pages are handled within a single `doc.change`, so one undo takes back every copy.
  await runJob(label, job =>
    comments
      ? doc.change(
          label,
          () => repeatComments(doc, source, comments.ids, targets, job),
          targets,
          'annotate'
        )
      : doc.change(label, () => repeatObjects(doc, source, ks, targets, job), targets)
  )
  return targets.length
}

async function repeatObjects(doc: Doc, source: number, ks: number[], targets: number[], job: Job) {
  let isWhole = true
  for (const [done, page] of targets.entries()) {
    job.step(done, targets.length)
    // Offsets of 0 keep the place, also on a page of another size; unlike comments, blocks aren't
    // pushed inwards.
    const copies = await doc.engine.call('duplicateObjects', doc.id, source, ks, page, 0, 0)
    if (!copies.made.length) throw new Error(NOT_COPIED)
    // Partly copied selections are only noted, so that the notice comes once at the end and not
    // for each page. A page that gets nothing at all stops the work above.
    isWhole &&= !copies.skipped
  }
  if (!isWhole) app.toast(SOME_NOT_COPIED)
}

async function repeatComments(
  doc: Doc,
  source: number,
  ids: string[],
  targets: number[],
  job: Job
): Promise<void> {
  const comments = (await doc.annots(source)).filter(({ id }) => ids.includes(id))
  // `Promise.all` keeps the order, so `copies[i]` belongs to `comments[i]`, whose rectangle is
  // needed below.
  const copies = await Promise.all(
    comments.map(({ id }) => doc.engine.call('copyComment', doc.id, source, id))
  )
  // With 450 pages the rounds start at 0, 200 and 400, the last with 50 pages. Each round sends
  // one request per comment.
  for (let done = 0; done < targets.length; done += PAGES_AT_ONCE)
    for (const [i, copy] of copies.entries()) {
      job.step(done, targets.length)
      const { x, y, w, h } = fromE(comments[i].rect)
      // The offset is 0 where the comment fits and negative where it doesn't: at x 250 and 40
      // wide, on a page of 200, it is 200 - 250 - 40 = -90.
      const places = targets.slice(done, done + PAGES_AT_ONCE).map(page => {
        const size = doc.pages[page]
        // On a smaller page it mustn't stick out.
        return { page, offset: { x: Math.min(0, size.w - x - w), y: Math.min(0, size.h - y - h) } }
      })
      await doc.engine.call('repeatComment', doc.id, copy, places)
    }
}
