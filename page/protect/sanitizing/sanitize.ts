// Finding out what a document holds besides its pages, and removing it.
import type { Cleaning, HiddenCounts } from '../../../engine/sanitizing/sanitizing'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { engineJob } from '../../core/document/engine-job'
import { mayBreakSignatures, mustAllow } from '../../core/document/permissions'
import { cancelled } from '../../core/errors'
import { type Job, runJob } from '../../core/job'
import { fileBytes, plural } from '../../core/util'
import { renewTraces } from '../traces'

export interface ExamineReport extends HiddenCounts {
  /** Earlier versions that the file on disk keeps under its incremental updates. */
  versions: number
}

/** How a notice speaks of what was removed, in this order. */
const PHRASES: [keyof Cleaning, (count: number) => string][] = [
  ['comments', count => plural(count, 'comment')],
  ['links', count => plural(count, 'link')],
  ['attachments', count => plural(count, 'attached file')],
  ['forms', () => 'form fields (flattened)'],
  ['bookmarks', () => 'bookmarks'],
  ['hiddenText', count => `${plural(count, 'piece')} of invisible text`],
  ['meta', () => 'document properties and metadata'],
  ['scripts', count => `${plural(count, 'script')} and automatic actions`],
  ['layers', () => 'layer settings'],
  ['mentions', count => `${plural(count, 'other mention')} of the redacted text`]
]

/** Removes the chosen kinds as one undo step, and answers phrases for those that were there. */
export async function sanitize(doc: Doc, options: Cleaning, job: Job): Promise<string[]> {
  mustAllow(doc, 'modify')
  if (doc.incremental && !(await mayBreakSignatures(doc))) throw cancelled()
  const counts = await doc.change('Remove hidden information', async () => {
    await doc.syncXfa()
    // An incremental update would keep all that was removed.
    doc.incremental = false
    return engineJob(doc, job, 'sanitize', doc.id, options)
  })
  await renewTraces(doc)
  return PHRASES.flatMap(([kind, phrase]) => (counts[kind] ? phrase(counts[kind]) : []))
}

export async function removeProperties(doc: Doc): Promise<void> {
  await runJob('Cleaning up', job => sanitize(doc, { meta: true }, job))
  app.toast('Removed the properties and metadata. Save to keep the change.', 'ok')
}

export async function examine(doc: Doc, job: Job): Promise<ExamineReport> {
  const counts = await doc.inTurn(() => engineJob(doc, job, 'examine', doc.id))
  // A file that has gone from its place keeps nothing.
  const file = doc.path && (await fileBytes(doc.path).catch(() => null))
  const versions = file
    ? await doc.engine.callT('earlierVersions', [file.buffer as ArrayBuffer], file)
    : 0
  return { ...counts, versions }
}
