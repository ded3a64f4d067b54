// Checking a document against a print standard, and the two fixes that only preflight offers.
import type { Standard } from '../../../common/print-standards'
import type { PreflightIssue } from '../../../engine/preflight/check'
import { countedChange } from '../../core/document/counted-change'
import type { Doc } from '../../core/document/doc'
import { EngineError } from '../../core/document/engine-client'
import { engineJob } from '../../core/document/engine-job'
import { currentBytes, withScratch } from '../../core/document/scratch'
import type { Job } from '../../core/job'
import { colorOptions } from '../colour/profiles'

interface PreflightOptions {
  /** For the ink check: null for the built-in profile, absent for the remembered one. */
  profilePath?: string | null
  /** In percent. */
  inkLimit?: number
  /** A finished copy, to be checked in place of the document. */
  bytes?: Uint8Array
}

export async function preflight(
  doc: Doc,
  std: Standard,
  { profilePath, inkLimit, bytes }: PreflightOptions,
  job: Job
): Promise<PreflightIssue[]> {
  const options = bytes
    ? { isCopy: true }
    : { inkLimit, colors: await colorOptions(profilePath === undefined ? {} : { profilePath }) }
  let issues: PreflightIssue[]
  try {
    issues = await withScratch(
      bytes?.slice() ?? (await currentBytes(doc)),
      doc.protection.password,
      job,
      scratch => scratch.engine.withProgress('preflight', scratch.report, scratch.id, std, options)
    )
  } catch (failure) {
    if (!(failure instanceof EngineError)) throw failure
    return [{ sev: 'error', text: 'Vellumora could not read the file to check it.', pages: [] }]
  }
  if (!bytes && doc.info!.encrypted)
    issues.unshift({
      sev: std === 'basic' ? 'warn' : 'error',
      text: 'The file has a password or limits. A print-shop file cannot be encrypted.',
      pages: [],
      fix: 'password'
    })
  return issues
}

/** Answers how many line widths were raised. */
export function thickenLines(doc: Doc, job: Job): Promise<number> {
  return countedChange(doc, 'Thicken thin lines', () => engineJob(doc, job, 'thickenLines', doc.id))
}

/** Answers how many pages got one. */
export function setTrimBoxes(doc: Doc): Promise<number> {
  return countedChange(doc, 'Set trim boxes', () => doc.engine.call('setTrimBoxes', doc.id))
}
