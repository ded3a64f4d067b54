// Comments that travel: as XFDF files, in the copies that reviewers send back, and out by email.

import type { Arrivals } from '../../../engine/comment-exchange/comment-merging'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { engineJob } from '../../core/document/engine-job'
import { cancelled } from '../../core/errors'
import { PDF_FILTER } from '../../core/files/filters'
import { emailDoc } from '../../core/files/mail'
import { type OtherPdf, openOtherPdf } from '../../core/files/other-pdf'
import { unprotectedNote, writeOut } from '../../core/files/results'
import { type Job, runJob } from '../../core/job'
import { basename, plural, stripExt } from '../../core/util'
import { velm } from '../../core/velm'

/**
 * Ends a sentence after a colon, so it starts in lower case and brings its own full stop.
 */
const STAYING = 'attached files, sounds, clips and redaction marks stay in the PDF.'

export async function exportComments(doc: Doc): Promise<void> {
  // Both counts are needed: nothing written but something skipped means that the comments there
  // are can't travel, which calls for another message than a document without comments.
  const { xfdf, written, skipped } = await doc.engine.call('exportXfdf', doc.id, doc.name)
  if (!written)
    return app.toast(
      skipped ? `There is nothing to export: ${STAYING}` : 'This document has no comments.'
    )
  const filters = [{ name: 'XFDF comments', extensions: ['xfdf'] }]
  if (!(await writeOut(doc, `${stripExt(doc.name)} comments.xfdf`, xfdf, filters))) return
  const left = skipped ? ` Left out ${skipped}: ${STAYING}` : ''
  app.toast(`Exported ${plural(written, 'comment')}.${left}${unprotectedNote(doc)}`, 'ok')
}

/** Runs work that brings comments as one undo step, or as none when nothing is new. */
async function adding<Result extends Arrivals>(
  doc: Doc,
  label: string,
  work: () => Promise<Result>
): Promise<Result> {
  // Kept outside the change so that it is still known when the change fails. The handler below
  // needs it to tell the reasons apart.
  let result: Result | undefined
  const change = async () => {
    result = await work()
    // Throwing inside the change is what keeps an empty undo step from being recorded.
    if (!hasAny(result)) throw cancelled()
  }
  await doc.change(label, change, 'all', 'annotate').catch(failure => {
    // A result with nothing new means that the failure is the cancellation thrown above, and it is
    // swallowed. Without a result the work itself failed, and with new comments something went
    // wrong after the work. Both of these are passed on.
    if (!result || hasAny(result)) throw failure
  })
  // It is set by now, since a failure without a result has been thrown again.
  return result!
}

/**
 * Skipped comments don't count: added 0 and changed 2 is worth an undo step, while 5 skipped and
 * nothing else is not.
 */
const hasAny = ({ added, changed }: Arrivals) => added + changed > 0

/** Says what has arrived: `verb` in front of the new comments, `none` when there is nothing. */
function tellArrivals(
  { added, changed }: Arrivals,
  verb: string,
  none: string,
  left: string
): void {
  // Either sentence can stand alone: added 3 and changed 0 tells just of the new ones. What was
  // left out is appended by the caller's text even when nothing arrived.
  const told = [
    ...(added ? [`${verb} ${plural(added, 'comment')}.`] : []),
    ...(changed ? [`Updated ${plural(changed, 'comment')} that had changed.`] : [])
  ]
  if (told.length) app.toast(told.join(' ') + left, 'ok')
  else app.toast(none + left)
}

export async function importComments(doc: Doc): Promise<void> {
  const filters = [{ name: 'Comment files', extensions: ['xfdf', 'xml', 'fdf'] }]
  // Closing the dialog without a choice leaves path undefined.
  const [path] = await velm.openDialog({ title: 'Import comments', filters })
  if (!path) return
  const bytes = await velm.readFile(path)
  // The job runs inside the change, so the import and its undo step succeed or fail together.
  const result = await adding(doc, 'Import comments', () =>
    runJob('Importing comments', job => engineJob(doc, job, 'importComments', doc.id, bytes))
  )
  const left = result.skipped
    ? ` Skipped ${result.skipped} that could not be read or had no page in this document.`
    : ''
  tellArrivals(result, 'Imported', 'No new comments in that file.', left)
}

/** A file that can't be opened fails the whole job before anything is added. */
async function mergeCommentsFrom(
  doc: Doc,
  paths: string[],
  job?: Job
): Promise<Arrivals & { skippedPages: number }> {
  const copies: OtherPdf[] = []
  for (const path of paths) {
    // The bar has two halves, opening and then merging. Three files give steps 0, 1, 2 here and 3,
    // 4, 5 below, out of 6.
    job?.step(copies.length, 2 * paths.length)
    const bytes = await velm.readFile(path)
    copies.push(
      await openOtherPdf(doc.engine, bytes, basename(path), 'annotate', doc.protection.password)
    )
  }
  // One change surrounds the whole loop, so a single undo takes back what came from several
  // copies. The sum decides whether there is anything to record, so one file with news is enough.
  return adding(doc, 'Bring in comments', async () => {
    const sum = { added: 0, changed: 0, skippedPages: 0 }
    // From here on the bytes and password are those that openOtherPdf gave back, not the ones read
    // from disk.
    for (const [at, { bytes, password }] of copies.entries()) {
      job?.step(paths.length + at, 2 * paths.length)
      const { added, changed, skippedPages } = await (job
        ? // The bar counts files, not the pages of one.
          engineJob(doc, { ...job, step() {} }, 'mergeComments', doc.id, bytes, password)
        : doc.engine.call('mergeComments', doc.id, bytes, password))
      sum.added += added
      sum.changed += changed
      sum.skippedPages += skippedPages
    }
    return sum
  })
}

/**
 * Here the job surrounds the change, unlike in importComments, because opening the copies comes
 * before it and belongs on the same progress bar.
 */
export async function bringInComments(doc: Doc): Promise<void> {
  const title = 'Copies with comments'
  const paths = await velm.openDialog({ title, multi: true, filters: PDF_FILTER })
  if (!paths.length) return
  const result = await runJob('Bringing in comments', job => mergeCommentsFrom(doc, paths, job))
  const { skippedPages } = result
  const left = skippedPages ? ` ${skippedPages} were on pages this copy does not have.` : ''
  tellArrivals(result, 'Brought in', 'No new comments in those files.', left)
}

/**
 * Asks for the file to be sent back with comments in it, which is the kind of copy that
 * bringInComments takes.
 */
export async function sendForReview(doc: Doc): Promise<void> {
  await emailDoc(doc, {
    subject: `Please review: ${doc.name}`,
    body: 'Please review the attached PDF.\n\nAdd your comments with any PDF reader (highlights, notes and so on), save the file, and send it back to me.\n'
  })
}
